/**
 * Pictures and films at the size of the screen, one at a time. The viewer steps through the list that it was given, by
 * buttons, arrow keys and swipes; how a picture of the log gets its list stands in conversation-photos.ts.
 */
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { kvdQxComposerLayoutSyncV780 } from '../core/layers/phone-layout.ts'
import { kvdQxPublicImageName } from '../core/model/message-kinds.ts'
import { chatAsks } from '../core/page.ts'
import { build, cssUrl, fill, html, num, type Markup } from '../core/text.ts'
import { harmlessAddress, webAddress } from '../core/web-address.ts'
import { forceLogBottom } from '../message-view/log/log-end.ts'
import { filmTooLarge, letFilmGo, watchFilm } from '../message-view/media/films.ts'
import { bringFirst } from '../message-view/media/photos-in-sight.ts'
import { rowActions, type Media } from '../message-view/rows/row-actions.ts'
import { onTakenBack } from '../message-view/rows/taken-back.ts'
import { followSwipes } from './viewer-swipe.ts'

const arrows: Record<string, 1 | -1> = { ArrowLeft: -1, ArrowRight: 1 }

export const mediaViewer = {
  /** What can be stepped through: a new list for every opening, an empty one while the viewer is closed. */
  items: [] as readonly Media[],
  index: 0,
}

let viewer: HTMLElement | undefined

const part = <T extends HTMLElement = HTMLElement>(name: string): T =>
  viewer!.querySelector<T>(`.kvdQxMediaViewer${name}`)!

const isFilm = (item: Media | undefined): boolean => Boolean(item?.file_mime?.startsWith('video/'))

export function installMediaViewer(): void {
  Object.assign(rowActions, { openMediaViewer, closeMediaViewer: closeMediaViewer2 })
  onTakenBack(dropTakenBack)
}

/** Shows the items, beginning with one of them. Nothing opens without any. */
export function openMediaViewer(items: readonly Media[], index = 0): HTMLElement | undefined {
  if (!items.length) return undefined
  viewer ??= makeViewer()
  if (!viewer.isConnected) document.body.append(viewer)
  renderMediaViewer2([...items], Math.min(Math.max(0, Math.trunc(num(index))), items.length - 1))
  if (viewer.hidden) openLayer(viewer, closeMediaViewer2)
  return viewer
}

export function closeMediaViewer2(): void {
  if (!viewer || viewer.hidden) return
  const wasFilm = isFilm(mediaViewer.items[mediaViewer.index])
  kvdQxStopViewerVideos()
  part('Stage').replaceChildren()
  closeLayer(viewer)
  mediaViewer.items = []
  if (!wasFilm) return
  // For a film the phone may have been turned.
  kvdQxComposerLayoutSyncV780('media-viewer')
  forceLogBottom()
}

/** Sets list and place without touching what is shown. */
export function setMediaViewerPosition(items: readonly Media[], index: number): void {
  Object.assign(mediaViewer, { items, index })
  const several = items.length > 1
  part('Counter').textContent = `${index + 1} / ${items.length}`
  for (const [name, end] of Object.entries({ Prev: 0, Next: items.length - 1 })) {
    part(name).hidden = !several
    part<HTMLButtonElement>(name).disabled = index === end
  }
  viewer!.classList.toggle('has-photo-navigation', several && !isFilm(items[index]))
  viewer!.style.setProperty('--previous', background(items[index - 1]))
  viewer!.style.setProperty('--next', background(items[index + 1]))
}

/** The pictures beside the shown one are there before a step leads to them. */
function background(item: Media | undefined): string {
  const address = isFilm(item) ? null : webAddress(item?.file_url)
  return address ? cssUrl(address.href) : 'none'
}

function renderMediaViewer2(items: readonly Media[], index: number): void {
  setMediaViewerPosition(items, index)
  kvdQxStopViewerVideos()
  const stage = part('Stage')
  fill(stage, isFilm(items[index]) ? film(items[index]!) : picture(items[index]!))
  bringFirst(stage)
  const video = stage.querySelector('video')
  if (video) watchFilm(video, () => fill(stage, html`<p role="alert">${filmTooLarge}</p>`))
}

const film = ({ file_url }: Media): Markup =>
  html`<video
    class="kvdQxChatVideoPlayer"
    src="${harmlessAddress(file_url)}"
    controls
    controlslist="nodownload"
    autoplay
    playsinline
  ></video>`

const picture = (item: Media): Markup =>
  html`<img
    src="${harmlessAddress(item.file_url)}"
    alt="${kvdQxPublicImageName(item)}"
    decoding="sync"
    draggable="false"
  />`

/** A picture that is taken back goes from before the member's eyes, too; the next one takes its place. */
function dropTakenBack(ids: readonly number[]): void {
  const { items, index } = mediaViewer
  const isLeft = ({ id }: Media) => !ids.includes(num(id))
  const left = items.filter(isLeft)
  if (left.length === items.length) return
  const before = items.slice(0, index).filter(isLeft).length
  if (!left.length) closeMediaViewer2()
  else if (isLeft(items[index]!)) setMediaViewerPosition(left, before)
  else renderMediaViewer2(left, Math.min(before, left.length - 1))
}

function stepMediaViewer(offset: 1 | -1): void {
  const { items, index } = mediaViewer
  if (items[index + offset]) renderMediaViewer2(items, index + offset)
}

function kvdQxStopViewerVideos(): void {
  for (const video of part('Stage').querySelectorAll('video')) letFilmGo(video)
}

function makeViewer(): HTMLElement {
  const made = build(
    html`<div id="kvdQxMediaViewer2" role="dialog" aria-modal="true" aria-label="Képek" tabindex="-1" hidden>
      <div class="kvdQxMediaViewerCounter" aria-live="polite"></div>
      <button type="button" class="kvdQxMediaViewerClose round" aria-label="Bezárás">×</button>
      <button type="button" class="kvdQxMediaViewerNav kvdQxMediaViewerPrev round" aria-label="Előző">‹</button>
      <button type="button" class="kvdQxMediaViewerNav kvdQxMediaViewerNext round" aria-label="Következő">›</button>
      <div class="kvdQxMediaViewerStage"></div>
    </div>`,
  )
  made.addEventListener('click', ({ target }) => {
    const on = (name: string) => (target as Element).closest(`.kvdQxMediaViewer${name}`)
    if (target === made || on('Close')) closeMediaViewer2()
    else if (on('Prev')) stepMediaViewer(-1)
    else if (on('Next')) stepMediaViewer(1)
  })
  const stage = made.querySelector<HTMLElement>('.kvdQxMediaViewerStage')!
  // It doesn't bubble.
  stage.addEventListener('ended', () => forceLogBottom(true), true)
  followSwipes(stage, {
    canSwipe: () => made.classList.contains('has-photo-navigation'),
    hasNeighbour: (offset) => mediaViewer.items[mediaViewer.index + offset] !== undefined,
    step: stepMediaViewer,
  })
  document.addEventListener('keydown', pressKey)
  return made
}

function pressKey(press: KeyboardEvent): void {
  const offset = arrows[press.key]
  if (!offset || viewer!.hidden || press.altKey || press.ctrlKey || press.metaKey) return
  // In a film the arrows wind, and in a question above the viewer they move through its text.
  if (press.target instanceof HTMLVideoElement || chatAsks()) return
  press.preventDefault()
  stepMediaViewer(offset)
}
