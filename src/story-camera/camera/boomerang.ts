/** Records a boomerang while the member holds the shutter, and hands it over once it has played back. */
import { clamp } from '../../core/clamp.ts'
import { videoFile } from '../ground/camera-recorder.ts'
import { aborted, waitUntil } from '../ground/waits.ts'
import { updateControls } from './camera-controls.ts'
import { deliverCapture } from './camera-delivery.ts'
import { say, drawForCapture, stopTracks, type Camera, type LoopCapture, type LoopGesture } from './camera.ts'
import { finishCaptureFlash, prepareCaptureFlash } from './flash.ts'
import {
  filled,
  filmForwards,
  longestMs,
  playBackwards,
  shortestMs,
  startFilm,
  takeFrame,
  type LoopFilm,
} from './loop-film.ts'

export async function recordBoomerang(camera: Camera, gesture: LoopGesture, startedAt: number): Promise<void> {
  const { dialog, part } = camera
  const cancelled = new AbortController()
  const turned = new AbortController()
  let film: LoopFilm | undefined
  let lastPicture: Promise<Blob | null> | undefined
  const loop: LoopCapture = { gesture, startedAt, finishedAt: null, cancelled, finish }

  function finish(at = performance.now()): void {
    if (!film || loop.finishedAt !== null || cancelled.signal.aborted) return
    const least = startedAt + shortestMs
    if (performance.now() < least) return void waitUntil(least, cancelled.signal).then(() => finish(least))
    loop.finishedAt = clamp(at, startedAt, startedAt + longestMs)
    lastPicture = takeFrame(film)
    part.output.after(film.playback.canvas)
    turned.abort()
    finishCaptureFlash(camera)
    part['loop-progress'].hidden = true
    dialog.dataset.boomerang = 'saving'
    say(camera, 'Mentés…')
    updateControls(camera)
  }

  async function record(): Promise<void> {
    drawForCapture(camera)
    film = startFilm(part.output, camera.videoTypes, () => {
      if (cancelled.signal.aborted) return
      say(camera, 'A Boomerang felvétele megszakadt.')
      cancelled.abort()
    })
    showProgress(camera, 0)
    part['loop-progress'].hidden = false
    dialog.dataset.boomerang = 'recording'
    say(camera, '')
    const frames = await filmForwards(film, startedAt, turned.signal)
    if (cancelled.signal.aborted) return
    finish(startedAt + longestMs)
    const duration = loop.finishedAt! - startedAt
    const kept = frames.filter(({ at }, i) => i === 0 || at <= duration)
    kept.push({ at: duration, picture: filled(await lastPicture!) })
    await playBackwards(film, kept, loop.finishedAt!, cancelled.signal)
    await save(film)
  }

  async function save({ recorder, chunks, started, stopped, poster }: LoopFilm): Promise<void> {
    const orCancelled = (event: Promise<unknown>) => Promise.race([event, aborted(cancelled.signal)])
    // A very short press is over before the recorder has begun.
    await orCancelled(started)
    if (cancelled.signal.aborted) return
    recorder.stop()
    await orCancelled(stopped)
    const picture = filled(await poster)
    const file = await videoFile(chunks, recorder, 'boomerang')
    if (!file) throw new Error('The boomerang is no video')
    if (!cancelled.signal.aborted) deliverCapture(camera, file, picture, true)
  }

  cancelled.signal.addEventListener('abort', () => turned.abort())
  camera.loop = loop
  camera.busy = true
  updateControls(camera)
  // The lamp may come on while it films.
  void prepareCaptureFlash(camera)
  try {
    await record()
  } catch {
    if (!cancelled.signal.aborted) say(camera, 'A Boomerang nem menthető.')
  } finally {
    turned.abort()
    finishCaptureFlash(camera)
    film?.playback.canvas.remove()
    if (film && film.recorder.state !== 'inactive') film.recorder.stop()
    stopTracks(film?.stream)
    camera.loop = null
    camera.busy = false
    part['loop-progress'].hidden = true
    delete dialog.dataset.boomerang
    updateControls(camera)
  }
}

/** The ring around the shutter fills as time runs out; when it is full, the film turns. */
export function advanceProgress(camera: Camera, now: number): void {
  const { loop } = camera
  if (loop?.finishedAt !== null || camera.part['loop-progress'].hidden) return
  const percent = clamp(((now - loop.startedAt) * 100) / longestMs, 0, 100)
  showProgress(camera, percent)
  if (percent === 100) loop.finish(loop.startedAt + longestMs)
}

function showProgress({ part: { 'loop-progress': ring } }: Camera, percent: number): void {
  ring.ariaValueNow = String(Math.round(percent))
  ring.querySelector<SVGElement>('circle:last-child')!.style.strokeDashoffset = String(100 - percent)
}
