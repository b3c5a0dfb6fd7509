/** The strip in which an album's pictures stand side by side; a tap on one shows it large. */
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { kvdQxPublicImageName } from '../../core/model/message-kinds.ts'
import type { Message } from '../../core/records.ts'
import { build, fill, html, num, type Markup } from '../../core/text.ts'
import { harmlessAddress } from '../../core/web-address.ts'
import { rowActions } from '../rows/row-actions.ts'
import { onTakenBack } from '../rows/taken-back.ts'
import { image } from './file-cards.ts'

let gallery: HTMLElement | undefined
let shown: readonly Message[] = []

const part = (name: string): HTMLElement => gallery!.querySelector<HTMLElement>(`.kvdQxMediaGallery${name}`)!

export function installMediaGallery(): void {
  Object.assign(rowActions, { openMediaGallery, closeMediaGallery })
}

function openMediaGallery(items: readonly Message[], start = 0): void {
  if (!items.length) return
  rowActions.closeOverlay?.()
  gallery ??= makeGallery()
  if (!gallery.isConnected) document.body.append(gallery)
  shown = [...items]
  part('Title').textContent = `Média csokor (${items.length})`
  fill(part('Track'), html`${items.map(slide)}`)
  const first = part('Track').children[start] as HTMLElement | undefined
  openLayer(gallery, closeMediaGallery, first)
  first?.scrollIntoView({ behavior: 'instant', inline: 'center', block: 'nearest' })
}

function closeMediaGallery(): void {
  if (!gallery || gallery.hidden) return
  closeLayer(gallery)
  part('Track').replaceChildren()
}

function slide(item: Message, at: number): Markup {
  const name = kvdQxPublicImageName(item)
  const hint = rowActions.openMediaViewer && html`<span class="kvdQxMediaGalleryZoomHint">Megnyitás nagyban</span>`
  return html`<button type="button" class="kvdQxMediaGallerySlide" data-gallery-idx="${at}" aria-label="${name}">
    ${image('', harmlessAddress(item.file_url), name)}${hint}
  </button>`
}

function makeGallery(): HTMLElement {
  const made = build(
    html`<div id="kvdQxMediaGallery" role="dialog" aria-modal="true" aria-label="Média csokor" hidden>
      <div class="kvdQxMediaGalleryTitle"></div>
      <button type="button" class="kvdQxMediaGalleryClose round" aria-label="Bezárás">×</button>
      <div class="kvdQxMediaGalleryTrack"></div>
    </div>`,
  )
  made.addEventListener('click', (event) => {
    const target = event.target as Element
    const picture = target.closest<HTMLElement>('[data-gallery-idx]')
    if (target === made || target.closest('.kvdQxMediaGalleryClose')) closeMediaGallery()
    else if (picture) rowActions.openMediaViewer?.(shown, Number(picture.dataset.galleryIdx))
  })
  onTakenBack((ids) => shown.some(({ id }) => ids.includes(num(id))) && closeMediaGallery())
  const track = made.querySelector('.kvdQxMediaGalleryTrack')!
  // The wheel of a mouse turns up and down only.
  made.addEventListener('wheel', ({ deltaX, deltaY }) => track.scrollBy({ left: deltaX ? 0 : deltaY }), {
    passive: true,
  })
  return made
}
