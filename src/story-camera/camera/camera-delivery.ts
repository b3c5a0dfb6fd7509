/** The end of an opening: everything is let go, and what was captured goes to the story composer. */
import { guard } from '../../core/guard.ts'
import { loopPreview } from '../ground/loop-preview.ts'
import { releaseCamera } from './camera-stream.ts'
import { type Camera, cancelLoop, discardClip, stopTracks } from './camera.ts'

/** `close` marks the camera as closed, which ends all that listens and waits. */
export function dismissCamera(camera: Camera, close: AbortController): void {
  if (camera.closed.aborted) return
  const { dialog, part, renderer, options } = camera
  part.library.hidden = true
  close.abort()
  discardClip(camera)
  stopTracks(camera.clip?.stream)
  cancelLoop(camera)
  releaseCamera(camera)
  stopTracks(camera.microphone)
  renderer.dispose()
  if (dialog.open) dialog.close()
  dialog.remove()
  guard(() => options.onClose())
}

const openComposer = (): HTMLDialogElement | null => document.querySelector('dialog.kvdChatStoryComposer[open]')

export function deliverCapture(camera: Camera, file: File, poster?: Blob | null, isLoop = false): void {
  if (camera.closed.aborted || !file.size) return
  const { pointer, released } = camera.loop?.gesture ?? {}
  const heldPointer = isLoop && !released ? pointer : undefined
  camera.ask.dismiss()
  const composerBefore = openComposer()
  guard(() => (poster === undefined ? camera.options.onCapture(file) : camera.options.onCapture(file, poster)))
  const composer = openComposer()
  if (!composer || composer === composerBefore) return
  composer.dataset.storyCameraSource = 'camera'
  if (isLoop) loopPreview(composer, heldPointer)
}
