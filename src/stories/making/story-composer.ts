/**
 * The composer: shows the picture or video that becomes a story, with what the member puts on it, asks who may see it,
 * and shares it. The phone app's studio finds its elements by their classes, names, texts and places.
 */
import backArrow from '../../../art/icons/back.svg'
import swap from '../../../art/icons/replace.svg'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { guardAsync } from '../../core/guard.ts'
import { icon } from '../../core/icons.ts'
import { largestFileBytes } from '../../core/largest-file.ts'
import { doors } from '../../core/later.ts'
import { ignoreSecondTap } from '../../core/layers/second-tap.ts'
import { same } from '../../core/names.ts'
import { page, setText } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { kvdChatStoryChooseAudience } from '../audience/audience-dialog.ts'
import { kvdChatStoryAudiencePeople, kvdChatStoryAudienceText, namesMembers } from '../audience/audience.ts'
import { kvdChatStorySave, tooLarge } from '../lists/save-story.ts'
import { kvdChatStoryLoadLocal } from '../lists/story-lists.ts'
import { kvdChatStoryCaptureThumbnail, mediaSize, type StoryMedia } from '../lists/story-media.ts'
import { kvdChatStory, kvdChatStoryOnServer, kvdChatStoryOwner, type ComposedStory } from '../lists/story-model.ts'
import { kvdChatStoryPreferences, kvdChatStoryStorePreferences } from '../lists/story-preferences.ts'
import { kvdStoryEditor } from './overlay-editor.ts'
import { unsharedWork } from './unshared-work.ts'
import { videoPoster } from './video-poster.ts'

/**
 * The dialog is open when it returns. A story that was kept on this device so far is deleted there once the server has
 * it: `deviceSource` names it.
 */
export function kvdChatStoryCompose(story: ComposedStory, message = '', deviceSource = ''): void {
  if (story.owner !== kvdChatStoryOwner() || kvdChatStory.composer?.open) return
  const onServer = kvdChatStoryOnServer()
  const dialog = buildDialog(onServer)
  const [back, replace, audience, publish] = dialog.querySelectorAll('button') as unknown as Buttons
  const status = dialog.querySelector<HTMLElement>('.kvdChatStoryComposerStatus')!
  const media = mediaElement(story.kind)
  const address = URL.createObjectURL(story.file)
  const poster = media instanceof HTMLVideoElement ? videoPoster(media, story.thumbnail) : undefined
  const isTooLarge = onServer && story.kind === 'video' && story.file.size > largestFileBytes
  let isReady = false

  const isCurrent = (): boolean => story.owner === kvdChatStoryOwner() && onServer === kvdChatStoryOnServer()

  function paint(): void {
    const hasAudience = canBeSeen(story, onServer)
    audience.title = kvdChatStoryAudienceText(story)
    // In the phone app its editor makes smaller ones of large films.
    const isRefused = isTooLarge && !kvdQxNativeAndroidRuntimeV800()
    publish.disabled = !isReady || !hasAudience || isRefused
    if (!isReady) return
    setText(status, isRefused ? tooLarge : hasAudience ? message || readyText(onServer) : audienceGone)
  }

  function showReady(): void {
    isReady = mediaSize(media)[0] > 0
    paint()
    if (!isReady) status.textContent = 'A média előnézete nem nyitható meg.'
    else poster?.seek()
  }

  function showBroken(): void {
    isReady = false
    paint()
    status.textContent = 'A média előnézete nem nyitható meg. Válassz másik fájlt.'
  }

  function chooseAudience(): void {
    if (media instanceof HTMLVideoElement) media.pause()
    const { owner, audience, members } = story
    kvdChatStoryChooseAudience({ owner, audience, members }, 'compose', (choice) => {
      Object.assign(story, { audience: choice.audience, members: choice.members })
      paint()
    })
  }

  async function share(press: MouseEvent): Promise<void> {
    if (publish.disabled || !isCurrent()) return
    // The editor presses by itself when its film is ready.
    if (isTooLarge && press.isTrusted) return setText(status, tooLarge)
    ignoreSecondTap(press)
    publish.disabled = true
    if (editor) story.overlays = editor.overlays()
    showChatsPage()
    poster?.capture()
    const still = poster ? poster.still() : kvdChatStoryCaptureThumbnail(media, false)
    const { storyCameraSource } = dialog.dataset
    const saving = kvdChatStorySave({ ...story, thumbnail: still }, false, onServer)
    work.follow(saving)
    close()
    const isSaved = await saving
    if (!isCurrent()) return
    if (isSaved) return afterSharing(story, deviceSource)
    kvdChatStoryCompose(story, kvdChatStory.status || failureText(onServer), deviceSource)
    if (storyCameraSource) kvdChatStory.composer!.dataset.storyCameraSource = storyCameraSource
  }

  async function discard(next?: () => void): Promise<void> {
    const mayGo = work.mayGo()
    if (mayGo !== true && !(await mayGo)) return
    close()
    next?.()
  }

  /** The browser tells of a closed dialog a moment later: who goes on at once must find it gone. */
  function close(): void {
    dialog.close()
    leave()
  }

  function leave(): void {
    if (!dialog.isConnected) return
    editor?.dispose()
    poster?.dispose()
    if (media instanceof HTMLVideoElement) media.pause()
    URL.revokeObjectURL(address)
    dialog.remove()
    work.leave()
    if (kvdChatStory.composer === dialog) kvdChatStory.composer = null
  }

  media.addEventListener(media instanceof HTMLVideoElement ? 'loadedmetadata' : 'load', showReady)
  media.addEventListener('error', showBroken)
  // Before the editor comes, which takes its backdrop from it.
  media.src = address
  const editor = hasEditor(onServer) ? kvdStoryEditor(dialog, media, story.overlays) : undefined
  const work = unsharedWork(dialog, () => editor?.overlays() ?? [])
  dialog.classList.toggle('kvdStoryDecorating', Boolean(editor))
  status.before(editor?.stage ?? media)
  dialog.append(...(editor?.controls ?? []))

  back.addEventListener('click', () => void discard())
  replace.addEventListener('click', () => void discard(doors.kvdChatStoryPick))
  audience.addEventListener('click', chooseAudience)
  publish.addEventListener('click', (press) => void share(press))
  dialog.addEventListener('cancel', (event) => {
    if (event.target !== dialog) return
    event.preventDefault()
    if (!editor?.cancel()) void discard()
  })
  dialog.addEventListener('close', (event) => {
    if (event.target !== dialog || !dialog.isConnected) return
    // The phone app's editor has asked.
    if (!isCurrent() || 'storyStudio' in dialog.dataset) return leave()
    // Asked again and again, the browser closes it without a word to the page.
    dialog.showModal()
    void discard()
  })

  status.textContent = message || 'Előnézet betöltése…'
  paint()
  page.panel.append(dialog)
  kvdChatStory.composer = dialog
  dialog.showModal()
  // After a failure it opens while the member may be typing elsewhere: no key shall press a button.
  dialog.focus()
}

type Buttons = [
  back: HTMLButtonElement,
  replace: HTMLButtonElement,
  audience: HTMLButtonElement,
  publish: HTMLButtonElement,
]

const audienceGone = 'Állítsd be újra, kik láthatják a történetet.'
const readyText = (onServer: boolean): string => (onServer ? '' : 'Próbamentés ezen a telefonon')
const failureText = (onServer: boolean): string =>
  onServer ? 'A feltöltés nem sikerült. Próbáld újra.' : 'A történet mentése nem sikerült. Próbáld újra.'

function buildDialog(onServer: boolean): HTMLDialogElement {
  const share = onServer ? 'Azonnali megosztás' : 'Mentés a történethez'
  return build<HTMLDialogElement>(
    html`<dialog class="kvdChatStoryDialog kvdChatStoryComposer" aria-label="Új történet" tabindex="-1">
      <header class="storyTop">
        <button type="button" aria-label="Vissza">${icon(backArrow)}</button>
        <h2>Új történet</h2>
        <button type="button" aria-label="Másik fájl választása">${icon(swap)}Csere</button>
      </header>
      <p class="kvdChatStoryComposerStatus" role="status"></p>
      <footer>
        <button type="button" class="kvdChatStoryComposerAudience" aria-label="Közönség">Beállítások</button>
        <button type="button" class="kvdChatStoryComposerPublish" aria-label="${share}">${share}</button>
      </footer>
    </dialog>`,
  )
}

function mediaElement(kind: ComposedStory['kind']): StoryMedia {
  const media = document.createElement(kind === 'video' ? 'video' : 'img')
  media.className = 'kvdChatStoryMedia'
  if (media instanceof HTMLVideoElement) Object.assign(media, { controls: true, playsInline: true, preload: 'auto' })
  else media.alt = 'A kiválasztott történetfotó'
  return media
}

/** A server that doesn't know layers would lose them. */
const hasEditor = (onServer: boolean): boolean => !onServer || Number(chat.state?.story_editor_supported) === 1

/** Whoever was chosen must still be somebody who can be chosen. */
function canBeSeen({ audience, members }: ComposedStory, onServer: boolean): boolean {
  if (!namesMembers(audience)) return true
  const people = kvdChatStoryAudiencePeople(onServer)
  return members.length > 0 && members.every((member) => people.some((person) => same(person, member)))
}

/** There the member sees the story go out. */
function showChatsPage(): void {
  kvdChatStory.archive?.dialog.close()
  if (page.panel.dataset.chatHomePage !== 'chats') ask.kvdChatHomeSelect('chats')
}

function afterSharing({ owner, audience, members }: ComposedStory, deviceSource: string): void {
  if (deviceSource) void guardAsync(() => kvdChatStoryLoadLocal(owner, 'delete', { id: deviceSource }))
  kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), audience, members })
  if (kvdChatStory.input) kvdChatStory.input.value = ''
}
