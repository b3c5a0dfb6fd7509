/**
 * Turns the chat's story composer into a full-screen editor. The composer keeps what it does: audience, upload and its
 * failures stay the chat's. The editor adds layers, effects and sound around it, and one way back through all of them.
 */
import { chatAsks, isLaidOut } from '../../core/page.ts'
import { html } from '../../core/text.ts'
import { loopPreview } from '../ground/loop-preview.ts'
import { linkSheet } from '../module-folder.ts'
import type { StoryLayer } from '../story-layer.ts'
import { createStoryStage } from './story-stage-186.ts'
import { openSheet, studioPages } from './studio-page.ts'
import { editToRestore, isEdited, publishEdit, restoreEdit } from './studio-publish.ts'
import { buildScreen, findComposer, mediaFrame } from './studio-screen.ts'
import { studioSound } from './studio-sound.ts'
import {
  openDiscard,
  openEffects,
  openOptions,
  openSound,
  openStickers,
  openText,
  type Studio,
} from './studio-tools.ts'

/** What the page offers to the editor and to the app. */
type Page = Window & {
  kvdChatStickerBridge?: { owner?(): string }
  /** The app's Back key: one step. True when the editor was there to take it. */
  kvdStoryStudioBack?(): boolean
}

const world = window as Page

await linkSheet('kvd-story-studio-185', 'story-studio-185.css')

export function attachStoryStudio(dialog: HTMLDialogElement): void {
  const parts = dialog.open && !dialog.dataset.storyStudio && !isInUse(dialog) && findComposer(dialog)
  if (!parts) return
  const { media, publish, audience, status } = parts
  const owner = world.kvdChatStickerBridge?.owner?.() || ''
  const edit = editToRestore(owner, status.textContent.trim())
  const life = new AbortController()
  const { signal } = life
  const frame = mediaFrame(media)
  dialog.dataset.storyStudio = '186'
  if (edit?.loops) loopPreview(dialog)

  const stage = createStoryStage(frame, media, editLayer, undefined, ({ kind }) => {
    if (kind === 'music') sound.apply({ ...sound.mix, music: undefined })
  })
  const sound = studioSound(media, {
    isResting: () => isResting(dialog),
    resumed: () => dialog.dispatchEvent(new Event('kvd:studio-resume')),
    changed: ({ music }) => screen.showMusic(music?.name, Boolean(music)),
    signal,
  })
  const pages = studioPages(dialog, () => {
    if (dialog.dataset.studioPage) stage.select(null)
    sound.resume()
  })
  const fromCamera = edit?.fromCamera || dialog.dataset.storyCameraSource === 'camera'
  const studio: Studio = { dialog, media, publish, audience, status, owner, fromCamera, stage, sound, pages }
  const screen = buildScreen(parts, signal, {
    Zene: () => openSound(studio, true),
    Matricák: () => openStickers(studio),
    Szöveg: () => openText(studio, null),
    Hatások: () => openEffects(studio),
    Említés: () => openText(studio, null, true),
    Hangerő: () => openSound(studio, false),
    more: () => openOptions(studio),
  })
  window.addEventListener('beforeunload', (leaving) => isEdited(studio) && leaving.preventDefault(), { signal })
  followPlayback(studio, signal)
  takeWaysBack(studio, parts.backButton, signal)
  takePublishing(studio, signal)
  if (edit) void restore()

  dialog.addEventListener(
    'close',
    () => {
      pages.leave()
      life.abort()
      stage.dispose()
    },
    { once: true },
  )

  function editLayer(layer: StoryLayer): void {
    if (layer.kind === 'music') openSound(studio, true)
    else openText(studio, layer)
  }

  /** A half-restored story must not go out. */
  async function restore(): Promise<void> {
    const waiting = [publish, screen.tool('Hatások')]
    const before = waiting.map((button) => button.inert)
    for (const button of waiting) button.inert = true
    await restoreEdit(edit!, studio)
    waiting.forEach((button, at) => (button.inert = before[at]!))
  }
}

/** On a slow network the member has begun with the composer's own tools, which the editor would take away. */
const isInUse = (dialog: HTMLDialogElement): boolean =>
  Boolean(dialog.dataset.storyEditMode || dialog.querySelector('.kvdStoryLayerPlane > *'))

const openAudience = () => document.querySelector<HTMLDialogElement>('dialog.kvdChatStoryAudience[open]')

/** The story plays on the main screen and under the effects only. */
function isResting(dialog: HTMLDialogElement): boolean {
  const { studioPage } = dialog.dataset
  return document.hidden || !dialog.open || Boolean(openAudience() || (studioPage && studioPage !== 'effects'))
}

function followPlayback({ audience, sound }: Studio, signal: AbortSignal): void {
  document.addEventListener('visibilitychange', sound.resume, { signal })
  // The composer opens the audience dialog in the same click, after this listener. A closed dialog may be out of the
  // page by the time it tells, so it is asked itself.
  audience.addEventListener(
    'click',
    () =>
      setTimeout(() => {
        sound.resume()
        openAudience()?.addEventListener('close', sound.resume, { once: true, signal })
      }),
    { signal },
  )
}

/** The header's button, Escape, the dialog's own cancel request and the app's Back key are one chain. */
function takeWaysBack(studio: Studio, backButton: HTMLButtonElement, signal: AbortSignal): void {
  const { dialog } = studio
  const take = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    stepBack(studio)
  }
  const whenFirst = { signal, capture: true }
  backButton.addEventListener('click', take, whenFirst)
  dialog.addEventListener('cancel', (event) => event.target === dialog && take(event), whenFirst)
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Escape' && dialog.open && !event.isComposing && !chatAsks()) take(event)
    },
    whenFirst,
  )
  const back = () => !chatAsks() && stepBack(studio)
  world.kvdStoryStudioBack = back
  signal.addEventListener('abort', () => {
    if (world.kvdStoryStudioBack === back) delete world.kvdStoryStudioBack
  })
}

function stepBack(studio: Studio): boolean {
  const { dialog, pages } = studio
  const question = document.querySelector<HTMLDialogElement>('dialog.kvdChatStoryConfirm[open]')
  const audience = openAudience()
  if (!dialog.open) return false
  if (question) question.close()
  else if (audience) leaveAudiencePage(audience)
  else if (!pages.back()) openDiscard(studio)
  return true
}

function leaveAudiencePage(audience: HTMLDialogElement): void {
  const buttons = [...audience.querySelectorAll<HTMLElement>('.kvdChatStorySettingsBack')]
  const back = buttons.find(isLaidOut)
  if (back) back.click()
  else audience.close()
}

/** Without an edit, and once the edit is rendered, the chat saves as usual. */
function takePublishing(studio: Studio, signal: AbortSignal): void {
  const { dialog, publish, status, pages } = studio
  let goesThrough = false
  let exporting: AbortController | null = null

  publish.addEventListener(
    'click',
    (event) => {
      if (goesThrough || !isEdited(studio)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      if (!exporting && dialog.open && !publish.disabled) void render()
    },
    { signal, capture: true },
  )
  signal.addEventListener('abort', () => exporting?.abort())

  async function render(): Promise<void> {
    const running = (exporting = new AbortController())
    const showProgress = openExport(studio, () => running.abort())
    try {
      await publishEdit(studio, running.signal, showProgress, (deliver) => {
        goesThrough = true
        try {
          deliver()
        } finally {
          goesThrough = false
        }
      })
    } catch (failure) {
      const { name, message } = failure as Error
      if (name !== 'AbortError' && dialog.open) status.textContent = message || 'A történet mentése nem sikerült.'
    } finally {
      exporting = null
      if (dialog.open) pages.leave()
    }
  }
}

function openExport({ dialog, pages }: Studio, abort: () => void): (percent: number) => void {
  const label = 'Történet előkészítése'
  const content = html`
    <p aria-live="polite">${label}…</p>
    <button type="button">Mégsem</button>
  `
  const sheet = { label, content, choices: { Mégsem: abort }, back: abort }
  pages.open('export', () => openSheet(dialog, sheet, 'studio-export'))
  const text = dialog.querySelector('.studio-export p')!
  return (percent) => {
    text.textContent = `${label} · ${percent}%`
  }
}
