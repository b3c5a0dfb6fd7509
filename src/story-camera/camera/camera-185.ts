/**
 * The story camera: photos, videos and boomerangs through a live effect, full screen over the chat. Everything that is
 * captured is taken from the surface that the member sees.
 */
import { takeAppBack } from '../../core/layers/back-press.ts'
import { ignoreSecondTap } from '../../core/layers/second-tap.ts'
import { createRenderer } from '../effects/effect-renderer.ts'
import { videoTypesFor } from '../ground/camera-recorder.ts'
import { framePace } from '../ground/frame-pace.ts'
import { fileAddress, linkSheet } from '../module-folder.ts'
import { recordBoomerang, advanceProgress } from './boomerang.ts'
import { recordVideo, showRecordingTime, takePhoto } from './camera-capture.ts'
import { updateControls } from './camera-controls.ts'
import { dismissCamera } from './camera-delivery.ts'
import { buildCameraDialog } from './camera-dialog.ts'
import { startCamera } from './camera-stream.ts'
import {
  endClip,
  isFilmingLoop,
  isLocked,
  isMirrored,
  newCamera,
  type Camera,
  type CameraMode,
  type StoryCameraOptions,
} from './camera.ts'
import { failEffect } from './effect-choice.ts'
import { closeLibrary, installEffectRail, loadCatalogue, readBookmarks } from './effect-rail.ts'
import { compareLamp, refreshFlashButton } from './flash-button.ts'
import { darkenHidden, pressFlash } from './flash.ts'
import { installLoopGesture } from './loop-gesture.ts'

export type { StoryCameraOptions } from './camera.ts'

const framesPerSecond = 25

await linkSheet('kvdStoryCameraCss', 'camera-182.css')

export function openStoryCamera(options: StoryCameraOptions): { close(): void } {
  const { dialog, part } = buildCameraDialog()
  const close = new AbortController()
  const dismiss = () => dismissCamera(camera, close)
  const camera = newCamera({
    options,
    closed: close.signal,
    dialog,
    part,
    renderer: createRenderer(part.output, part.video),
    videoTypes: videoTypesFor(part.output),
    bookmarks: readBookmarks(options.owner),
    ask: {
      dismiss,
      restart: (reportsFailure) => void startCamera(camera, camera.facing, { resetsTorch: true, reportsFailure }),
    },
  })

  part.modes.hidden = !camera.videoTypes.length
  part.credits.href = fileAddress('sources.txt')
  document.body.append(dialog)
  dialog.showModal()
  // Not the first button, which would close the camera again.
  dialog.focus()
  const back = takeAppBack(
    () => !camera.closed.aborted,
    () => closeLibrary(camera) || dismiss(),
  )
  camera.closed.addEventListener('abort', back.release)
  installEffectRail(camera, (event) => pressShutter(camera, event))
  installLoopGesture(camera)
  installButtons(camera)
  watchPage(camera, back.answer)
  void loadCatalogue(camera)
  runFrames(camera)
  void startCamera(camera, camera.facing)
  return { close: dismiss }
}

function installButtons(camera: Camera): void {
  const { part, ask, options } = camera
  part.close.addEventListener('click', ask.dismiss)
  part.flash.addEventListener('click', () => void pressFlash(camera))
  part.flip.addEventListener('click', () => void startCamera(camera, isMirrored(camera) ? 'environment' : 'user'))
  part.gallery.addEventListener('click', () => {
    ask.dismiss()
    options.onGallery()
  })
  part.modes.addEventListener('click', ({ target }) => {
    const mode = (target as Element).closest<HTMLElement>('[data-mode]')?.dataset.mode
    if (!mode || isLocked(camera)) return
    camera.mode = mode as CameraMode
    updateControls(camera)
  })
}

function pressShutter(camera: Camera, press: PointerEvent): void {
  if (camera.closed.aborted || camera.busy) return
  ignoreSecondTap(press)
  const { clip, mode } = camera
  if (clip) {
    if (clip.recorder.state === 'inactive') return
    camera.part.effects.querySelector<HTMLButtonElement>('[data-role="capture"]')!.disabled = true
    endClip(clip)
  } else if (mode === 'loop') {
    // Hands hold the shutter; a screen reader can only press it.
    if (press.pointerType || press.detail) return
    void recordBoomerang(camera, {}, performance.now())
    if (isFilmingLoop(camera)) camera.loop!.finish()
  } else void (mode === 'video' ? recordVideo(camera) : takePhoto(camera))
}

function watchPage(camera: Camera, goBack: () => unknown): void {
  const { dialog, ask, closed } = camera
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault()
    goBack()
  })
  dialog.addEventListener('close', ask.dismiss)
  window.addEventListener('pagehide', ask.dismiss, { signal: closed })
  document.addEventListener(
    'visibilitychange',
    () => {
      if (!document.hidden) refreshFlashButton(camera)
      else if (camera.mode === 'loop' || !isLocked(camera) || camera.flash.switching?.on) ask.dismiss()
      else darkenHidden(camera)
    },
    { signal: closed },
  )
}

function runFrames(camera: Camera): void {
  let lampCheckedAt = 0
  const isDue = framePace(framesPerSecond)
  const run = (now: number) => {
    if (camera.closed.aborted) return
    requestAnimationFrame(run)
    lampCheckedAt = compareLamp(camera, now, lampCheckedAt)
    advanceProgress(camera, now)
    // A boomerang is being played back.
    if (camera.loop && !isFilmingLoop(camera)) return
    if (camera.ready && isDue(now)) drawFrame(camera, now)
    showRecordingTime(camera, now)
  }
  requestAnimationFrame(run)
}

function drawFrame(camera: Camera, now: number): void {
  try {
    camera.renderer.draw(now, isMirrored(camera))
  } catch {
    failEffect(camera)
  }
}
