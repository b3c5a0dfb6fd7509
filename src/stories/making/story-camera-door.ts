/** The way to the story camera: modules of its own, which the page loads when a member asks for it. */
import { guardAsync } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import type { openStoryCamera } from '../../story-camera/camera/camera-185.ts'
import { kvdChatStoryRefresh } from '../lists/story-lists.ts'
import { kvdChatStory, kvdChatStoryOwner } from '../lists/story-model.ts'
import { kvdChatStoryAcceptFile } from './pick-media.ts'

export const storyCameraFile = (name: string): string =>
  new URL(`assets/modules/story-camera-v1/${name}`, document.baseURI).href

export const kvdChatStoryCameraSupported = (): boolean =>
  isSecureContext &&
  typeof navigator.mediaDevices?.getUserMedia === 'function' &&
  'showModal' in HTMLDialogElement.prototype

/** Settles when the camera is open, or won't be. */
export async function kvdChatStoryOpenCamera(): Promise<void> {
  const owner = kvdChatStoryOwner()
  const { saving, editor, composer } = kvdChatStory
  if (!owner || saving || editor?.open || composer?.open || kvdChatStory.camera || !kvdChatStoryCameraSupported())
    return
  const leave = (): void => {
    if (kvdChatStory.camera === entry) kvdChatStory.camera = null
  }
  const entry = { close: leave }
  const isWanted = (): boolean => kvdChatStory.camera === entry
  kvdChatStory.camera = entry

  async function open(): Promise<boolean> {
    const camera: { openStoryCamera: typeof openStoryCamera } = await import(
      /* @vite-ignore */ storyCameraFile('camera-story')
    )
    if (!isWanted() || owner !== kvdChatStoryOwner()) leave()
    else entry.close = camera.openStoryCamera({ owner, onGallery, onCapture, onClose: leave }).close
    return true
  }

  /** The composer is open when it returns: the camera marks it. */
  function onCapture(file: File, poster?: Blob | null): void {
    kvdChatStory.creator?.close()
    kvdChatStoryAcceptFile(file, owner, poster)
  }

  if ((await guardAsync(open, false)) || !isWanted()) return
  leave()
  kvdChatStory.status = 'A történetkamera most nem nyitható meg.'
  kvdChatStoryRefresh()
  // The status stands on the pages below the creator.
  void kvdAlert(kvdChatStory.status)
}

const onGallery = (): void => doors.kvdChatStoryPick?.()
