/**
 * Where every new story begins: the creator shows the member's own pictures and videos, and has a button for the
 * camera.
 */
import { doors } from '../../core/later.ts'
import { takeAppBack } from '../../core/layers/back-press.ts'
import { page } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { kvdChatStory, kvdChatStoryOwner } from '../lists/story-model.ts'
import { prepareGallery } from './phone-gallery.ts'
import { kvdChatStoryAcceptFile } from './pick-media.ts'
import { storyCameraFile } from './story-camera-door.ts'
import { kvdChatStoryOpenMediaGallery } from './story-gallery.ts'

export function installStoryCreator(): void {
  doors.kvdChatStoryPick = kvdChatStoryPick
}

/** The creator is open when it returns, with everything in it. */
export function kvdChatStoryPick(): void {
  const owner = kvdChatStoryOwner()
  const { saving, editor, composer, creator, camera } = kvdChatStory
  if (!owner || saving || editor?.open || composer?.open || creator?.open || camera) return
  kvdChatStory.status = ''
  if ('showModal' in HTMLDialogElement.prototype) return kvdChatStoryOpenCreator(owner)
  const input = kvdChatStoryInput()
  kvdChatStory.selectionOwner = owner
  input.value = ''
  prepareGallery()
  input.click()
}

/** For browsers in which nothing can lie over the page. */
function kvdChatStoryInput(): HTMLInputElement {
  if (kvdChatStory.input) return kvdChatStory.input
  const input = build<HTMLInputElement>(
    html`<input type="file" id="kvdChatStoryFile" accept="image/*,video/*" hidden />`,
  )
  const endSelection = (): string => {
    const { selectionOwner } = kvdChatStory
    kvdChatStory.selectionOwner = ''
    return selectionOwner
  }
  input.addEventListener('change', () => kvdChatStoryAcceptFile(input.files?.[0], endSelection()))
  input.addEventListener('cancel', endSelection)
  page.panel.append(input)
  return (kvdChatStory.input = input)
}

function kvdChatStoryOpenCreator(owner: string): void {
  linkSheet()
  const dialog = build<HTMLDialogElement>(html`<dialog class="kvdChatStoryDialog kvdChatStoryCreator"></dialog>`)
  document.body.append(dialog)
  kvdChatStory.creator = dialog
  const back = takeAppBack(
    () => dialog.open,
    () => dialog.close(),
  )
  dialog.showModal()
  const dispose = kvdChatStoryOpenMediaGallery(dialog, owner, true)
  dialog.addEventListener('close', () => {
    dispose()
    back.release()
    dialog.remove()
    if (kvdChatStory.creator !== dialog) return
    kvdChatStory.creator = null
    // It may still be on its way.
    kvdChatStory.camera?.close()
  })
}

/** It comes from where the camera comes from. */
function linkSheet(): void {
  const id = 'kvdChatStoryCreatorStyle'
  if (document.getElementById(id)) return
  document.head.append(build(html`<link id="${id}" rel="stylesheet" href="${storyCameraFile('create-story')}" />`))
}
