/** The way from the phone's camera to the dialog, and what happens when it breaks. */
import { guard } from '../../core/guard.ts'
import { updateControls } from './camera-controls.ts'
import { cancelLoop, discardClip, say, stopTracks, trackOf, type Camera } from './camera.ts'
import { takeThumbnail } from './effect-buttons.ts'
import { refreshFlashButton } from './flash-button.ts'
import { dropFlash, finishCaptureFlash, flashFailure } from './flash.ts'
import { readTorch, torchOff } from './torch.ts'

interface Start {
  /** The stream is opened anew to put its torch out. */
  resetsTorch?: boolean
  reportsFailure?: boolean
}

export async function startCamera(camera: Camera, facing: string, start: Start = {}): Promise<void> {
  const { resetsTorch = false, reportsFailure = resetsTorch } = start
  const isSilent = resetsTorch && !reportsFailure
  const isNewest = camera.starts.begin()
  const counts = () => isNewest() && !camera.closed.aborted
  releaseCamera(camera)
  if (!resetsTorch) clearPicture(camera)
  delete camera.dialog.dataset.camera
  camera.facing = facing
  if (!isSilent) say(camera, 'Kamera megnyitása…')
  updateControls(camera)
  try {
    const stream = await requestCamera(facing, resetsTorch)
    if (!counts()) return stopTracks(stream)
    takeStream(camera, stream, resetsTorch)
    await camera.part.video.play()
    if (!counts()) return
    camera.ready = true
    camera.renderer.reset(camera.active)
    if (!isSilent) say(camera, camera.loading ? 'Effekt betöltése…' : reportsFailure ? flashFailure : '')
    updateControls(camera)
    guard(() => takeThumbnail(camera))
  } catch {
    if (!counts()) return
    releaseCamera(camera)
    clearPicture(camera)
    camera.dialog.dataset.camera = 'missing'
    say(camera, 'A kamera nem érhető el. A Galériából választhatsz.')
    updateControls(camera)
  }
}

const requestCamera = (facing: string, resetsTorch: boolean): Promise<MediaStream> =>
  navigator.mediaDevices.getUserMedia({
    video: {
      facingMode: { ideal: facing },
      width: { ideal: 1280 },
      height: { ideal: 720 },
      ...(resetsTorch && { advanced: [torchOff] }),
    },
  })

function takeStream(camera: Camera, stream: MediaStream, resetsTorch: boolean): void {
  camera.stream = stream
  const track = trackOf(camera)!
  if (resetsTorch && readTorch(track) === undefined) camera.flash.unreadable = track
  camera.facing = track.getSettings().facingMode || camera.facing
  camera.part.video.srcObject = stream
  const onOurs = (event: string, step: () => void) =>
    track.addEventListener(event, () => track === trackOf(camera) && step())
  onOurs('ended', () => loseCamera(camera))
  onOurs('mute', () => {
    finishCaptureFlash(camera)
    refreshFlashButton(camera)
  })
  onOurs('unmute', () => refreshFlashButton(camera))
}

/** Another app took the camera, or its cable was pulled. */
function loseCamera(camera: Camera): void {
  cancelLoop(camera)
  discardClip(camera)
  releaseCamera(camera)
  clearPicture(camera)
  say(camera, 'A kamera kapcsolata megszakadt.')
  updateControls(camera)
}

/** The last frame must not pass for a live one. */
function clearPicture({ part: { output } }: Camera): void {
  output.getContext('2d')!.clearRect(0, 0, output.width, output.height)
}

export function releaseCamera(camera: Camera): void {
  dropFlash(camera)
  camera.ready = false
  stopTracks(camera.stream)
  camera.stream = null
  camera.part.video.srcObject = null
}
