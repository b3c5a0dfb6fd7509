/** The flash: off, on, or automatic, which lights the lamp for a capture in the dark and for no longer. */
import { drawCover, makeSurface } from '../ground/drawing-surface.ts'
import { nextCameraFrame, waitUntil } from '../ground/waits.ts'
import { updateControls } from './camera-controls.ts'
import { say, trackOf, type Camera, type FlashTake, type TorchSwitch } from './camera.ts'
import { hasFlash } from './flash-button.ts'
import { applyTorch, canSwitchTorch, readTorch } from './torch.ts'

export const flashFailure = 'A vakut nem sikerült átkapcsolni.'
const applyMs = 1500
const readBackMs = 350
const readAgainMs = 45
const afterglowMs = 120
const exposureMs = 90
const dimmest = 70

export async function pressFlash(camera: Camera): Promise<void> {
  const { flash } = camera
  const track = trackOf(camera)
  if (!track || camera.part.flash.disabled) return
  const isLit = readTorch(track) === true
  if (flash.automatic) {
    flash.automatic = false
    if (isLit) await switchTorch(camera, track, false)
  } else if (isLit) {
    if ((await switchTorch(camera, track, false)) && track === trackOf(camera)) flash.automatic = true
  } else await switchTorch(camera, track, true)
  updateControls(camera)
}

/** Answers whether the lamp did what it should. `ensureOff`: better a new stream than a lamp that stays on. */
async function switchTorch(camera: Camera, track: MediaStreamTrack, on: boolean, ensureOff = false): Promise<boolean> {
  const { flash } = camera
  if (!canSwitchTorch(track) || flash.switching) {
    if (ensureOff) releaseFlashSource(camera, track, true)
    return false
  }
  const pending: TorchSwitch = { track, on, ensureOff, over: new AbortController() }
  const isCurrent = () => !camera.closed.aborted && flash.switching === pending && track === trackOf(camera)
  flash.switching = pending
  updateControls(camera)
  try {
    return await switchAndRead(camera, pending, isCurrent)
  } finally {
    pending.over.abort()
    if (isCurrent()) {
      flash.switching = null
      updateControls(camera)
    }
  }
}

async function switchAndRead(camera: Camera, pending: TorchSwitch, isCurrent: () => boolean): Promise<boolean> {
  const { track, on, over } = pending
  const isApplied = await appliedInTime(track, on, over.signal)
  if (!isCurrent()) return false
  if (!isApplied) return releaseFlashSource(camera, track, true)
  const readUntil = performance.now() + readBackMs
  while (readTorch(track) !== on && performance.now() < readUntil) {
    await waitUntil(performance.now() + readAgainMs, over.signal)
    if (!isCurrent()) return false
  }
  const reading = readTorch(track)
  if (on && reading === undefined) {
    applyTorch(track, false).catch(() => {})
    return releaseFlashSource(camera, track, true)
  }
  if (reading !== on) {
    if (pending.ensureOff && reading !== false) return releaseFlashSource(camera, track, true)
    say(camera, flashFailure)
    return false
  }
  if (!on) camera.flash.meterAfter = performance.now() + afterglowMs
  if (camera.part.status.textContent === flashFailure) say(camera, '')
  return true
}

async function appliedInTime(track: MediaStreamTrack, on: boolean, signal: AbortSignal): Promise<boolean> {
  const applying = applyTorch(track, on).then(
    () => true,
    () => false,
  )
  const late = waitUntil(performance.now() + applyMs, signal).then(() => false)
  return Promise.race([applying, late])
}

/** A lamp that can't be trusted goes out with its stream. Answers false, as whoever gives up does. */
function releaseFlashSource(camera: Camera, track: MediaStreamTrack, reportsFailure: boolean): false {
  if (camera.closed.aborted || track !== trackOf(camera)) return false
  if (document.hidden) camera.ask.dismiss()
  else camera.ask.restart(reportsFailure)
  return false
}

/** Answers whether the capture may be taken now; false drops it without a word. */
export async function prepareCaptureFlash(camera: Camera): Promise<boolean> {
  const { flash, part } = camera
  const track = trackOf(camera)
  const isLive = () =>
    !camera.closed.aborted &&
    camera.ready &&
    !document.hidden &&
    track === trackOf(camera) &&
    track?.readyState === 'live' &&
    !track.muted
  if (!isLive()) return false
  if (!flash.automatic || !hasFlash(camera, track)) return true
  const take: FlashTake = { track, requested: false, over: new AbortController() }
  const isCurrent = () => isLive() && flash.take === take
  const { signal } = take.over
  flash.take = take
  let isDark = isDim(camera)
  if (performance.now() < flash.meterAfter) {
    await waitUntil(flash.meterAfter, signal)
    await nextCameraFrame(part.video, signal)
    if (!isCurrent()) return false
    isDark = isDim(camera)
  }
  if (isDark || readTorch(track) === true) {
    take.requested = true
    const isLit = readTorch(track) === true || (await switchTorch(camera, track, true))
    if (!isCurrent()) return false
    if (isLit) {
      await waitUntil(performance.now() + exposureMs, signal)
      await nextCameraFrame(part.video, signal)
    }
  }
  return isCurrent()
}

/** Called as soon as a capture needs no more light, and again when it ends. */
export function finishCaptureFlash(camera: Camera): void {
  const { flash } = camera
  const { take } = flash
  if (!take) return
  flash.take = null
  take.over.abort()
  if (!take.requested || camera.closed.aborted || take.track !== trackOf(camera)) return
  // A lamp that was asked to light may do so any moment: only a new stream prevents it.
  if (flash.switching?.on) releaseFlashSource(camera, take.track, false)
  else if (readTorch(take.track) !== false) void switchTorch(camera, take.track, false, true)
}

/** The page is hidden in the middle of a capture: the picture goes on, the lamp goes out. */
export function darkenHidden(camera: Camera): void {
  const { flash } = camera
  const track = trackOf(camera)
  if (flash.switching) flash.switching.ensureOff = true
  finishCaptureFlash(camera)
  if (track && !flash.switching && readTorch(track) === true) void switchTorch(camera, track, false, true)
}

/** Forgets everything that belonged to a stream which is being given up. */
export function dropFlash({ flash }: Camera): void {
  flash.take?.over.abort()
  flash.switching?.over.abort()
  Object.assign(flash, { take: null, switching: null, unreadable: null, meterAfter: 0 })
}

function isDim({ part: { video }, flash }: Camera): boolean {
  if (!video.videoWidth || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return false
  try {
    flash.meter ??= makeSurface(18, 32, { alpha: false, willReadFrequently: true })
    drawCover(flash.meter, video, 18, 32, video.videoWidth, video.videoHeight)
    const { data } = flash.meter.getImageData(0, 0, 18, 32)
    let light = 0
    for (let i = 0; i < data.length; i += 4) light += 0.2126 * data[i]! + 0.7152 * data[i + 1]! + 0.0722 * data[i + 2]!
    return light / (18 * 32) < dimmest
  } catch {
    return false
  }
}
