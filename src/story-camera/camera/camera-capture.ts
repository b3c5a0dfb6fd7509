/** Photos and videos, taken from what the member sees: the effect is part of them. */
import { largestFileBytes } from '../../core/largest-file.ts'
import { setText } from '../../core/page.ts'
import { encodeJpeg, encodePoster, makeRecorder, videoFile } from '../ground/camera-recorder.ts'
import { microphoneInTime, type RecordedSound } from '../ground/late-sound.ts'
import { keepScreenOn } from '../ground/screen-light.ts'
import { updateControls } from './camera-controls.ts'
import { deliverCapture } from './camera-delivery.ts'
import { drawForCapture, endClip, say, stopTracks, type Camera, type VideoClip } from './camera.ts'
import { finishCaptureFlash, prepareCaptureFlash } from './flash.ts'

const sliceMs = 500
/** Some ten seconds of film. */
const nearEndBytes = 2.5 * 1024 * 1024
/** Some seconds of a lively picture: a calm film may end with them. */
const livelyPieceBytes = 2 * 1024 * 1024

function setBusy(camera: Camera, busy: boolean): void {
  camera.busy = busy
  updateControls(camera)
}

export async function takePhoto(camera: Camera): Promise<void> {
  setBusy(camera, true)
  try {
    if (!(await prepareCaptureFlash(camera))) return
    drawForCapture(camera)
    const encoding = encodeJpeg(camera.part.output, 0.9)
    finishCaptureFlash(camera)
    const picture = await encoding
    if (!picture?.size) throw new Error('The photo is empty')
    deliverCapture(camera, new File([picture], 'tortenet.jpg', { type: 'image/jpeg' }))
  } catch {
    say(camera, 'A fotót nem sikerült elkészíteni.')
  } finally {
    finishCaptureFlash(camera)
    setBusy(camera, false)
  }
}

export async function recordVideo(camera: Camera): Promise<void> {
  setBusy(camera, true)
  camera.microphone = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => null)
  const sound = await microphoneInTime(camera.microphone)
  try {
    if (!camera.closed.aborted && (await prepareCaptureFlash(camera))) startClip(camera, sound)
  } catch {
    say(camera, 'A videófelvétel nem indult el.')
  }
  if (!camera.clip) {
    finishCaptureFlash(camera)
    endSound(camera, sound)
  }
  setBusy(camera, false)
}

function endSound(camera: Camera, sound: RecordedSound): void {
  stopTracks(camera.microphone)
  camera.microphone = null
  sound.end()
}

function startClip(camera: Camera, sound: RecordedSound): void {
  const { output, timer } = camera.part
  drawForCapture(camera)
  const poster = encodePoster(output)
  const stream = output.captureStream()
  for (const track of sound.tracks) stream.addTrack(track)
  try {
    const recorder = makeRecorder(stream, camera.videoTypes)
    const letScreenRest = keepScreenOn()
    const release = (): void => {
      stopTracks(stream)
      endSound(camera, sound)
      letScreenRest()
    }
    const begun = new Promise((resolve) => recorder.addEventListener('start', resolve))
    const clip: VideoClip = { stream, recorder, begun, startedAt: Infinity, discarded: false, release }
    void begun.then(() => (clip.startedAt = performance.now()))
    const chunks = keepPieces(camera, clip)
    recorder.onerror = () => {
      finishCaptureFlash(camera)
      clip.discarded = true
      say(camera, 'A videófelvétel megszakadt.')
    }
    recorder.onstop = () => void finishClip(camera, clip, chunks, poster)
    recorder.start(sliceMs)
    camera.clip = clip
    timer.textContent = '00:00'
    say(camera, sound.tracks.length ? '' : 'Felvétel hang nélkül')
  } catch (failure) {
    stopTracks(stream)
    throw failure
  }
}

/** What has been recorded so far. A film ends by itself before it is too large to be shared. */
function keepPieces(camera: Camera, clip: VideoClip): Blob[] {
  const chunks: Blob[] = []
  let size = 0
  let largest = livelyPieceBytes
  clip.recorder.ondataavailable = ({ data }) => {
    if (!data.size) return
    chunks.push(data)
    size += data.size
    largest = Math.max(largest, data.size)
    // An MP4 comes in pieces of several seconds: the next one is told of when it is there, and the end brings another.
    const room = largestFileBytes - size - 2 * largest
    if (room < 0) endClip(clip)
    else if (room < nearEndBytes) say(camera, 'Mindjárt vége: ennél hosszabb nem lehet')
  }
  return chunks
}

async function finishClip(
  camera: Camera,
  clip: VideoClip,
  chunks: Blob[],
  poster: Promise<Blob | null>,
): Promise<void> {
  finishCaptureFlash(camera)
  clip.release()
  camera.clip = null
  if (camera.closed.aborted || clip.discarded) return updateControls(camera)
  setBusy(camera, true)
  const file = await videoFile(chunks, clip.recorder, 'tortenet')
  if (file) return deliverCapture(camera, file, await poster)
  say(camera, 'A videó nem menthető.')
  setBusy(camera, false)
}

/** Minutes and seconds of the running video. */
export function showRecordingTime({ clip, part: { timer } }: Camera, now: number): void {
  if (!clip) return
  const seconds = Math.max(0, Math.floor((now - clip.startedAt) / 1000))
  const text = [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':')
  setText(timer, text)
}
