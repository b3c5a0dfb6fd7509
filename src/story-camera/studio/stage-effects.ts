/**
 * The effect on a story's picture: made ready, shown live over the media, and drawn frame by frame for whoever
 * composes the story. Preview and export share one surface, so the preview rests while another page is open.
 */
import { addEffectVideoControls } from '../effects/effect-transport.ts'
import {
  createRenderer,
  isAnimatedEffect,
  natural,
  type EffectRenderer,
  type StoryEffect,
} from '../effects/effects-185.ts'
import { mediaSize, scaledCanvas } from '../ground/media-size.ts'
import type { StageEffect, StageSource } from '../story-layer.ts'

const videoLimitPx = 1280
const pictureLimitPx = 2048
const previewPaceMs = 40

export interface StageEffects {
  current(): StageEffect | null
  prepare(definition: StoryEffect | null | undefined): Promise<StageEffect | null>
  set(effect: StageEffect | null): void
  /** The source through the effect; null without one, or when it can't be drawn yet. */
  frameOf(source: StageSource, elapsed: number): HTMLCanvasElement | null
}

export function createStageEffects(
  frame: HTMLElement,
  plane: HTMLElement,
  media: HTMLImageElement | HTMLVideoElement,
  signal: AbortSignal,
): StageEffects {
  const video = media instanceof HTMLVideoElement ? media : null
  const transport = video?.controls ? addEffectVideoControls(frame, video, signal) : null
  const dialog = frame.closest('dialog')
  let surface: HTMLCanvasElement | null = null
  let renderer: EffectRenderer | null = null
  let firstFrame: Promise<void> | null = null
  let effect: StageEffect | null = null
  let effectStart = 0
  let last: { source: StageSource; time: number; phase: number } | null = null
  let nextPreview = 0
  let previewedAt = 0

  for (const event of ['load', 'loadeddata', 'play', 'pause', 'seeked'])
    media.addEventListener(event, refresh, { signal })
  dialog?.addEventListener('kvd:studio-resume', refresh, { signal })
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(nextPreview)
    renderer?.dispose()
  })

  return { current: () => effect, prepare, set, frameOf }

  async function prepare(definition: StoryEffect | null | undefined): Promise<StageEffect | null> {
    if (!definition || definition.id === natural.id) return null
    if (!hasFrame(media)) {
      firstFrame ??= waitForFrame(media, signal).finally(() => (firstFrame = null))
      await firstFrame
    }
    if (signal.aborted) throw new DOMException('Bezárva', 'AbortError')
    renderer ??= makeRenderer()
    return { definition, prepared: await renderer.prepare(definition), animated: isAnimatedEffect(definition) }
  }

  function makeRenderer(): EffectRenderer {
    if (!mediaSize(media).every(Boolean)) throw new Error('Várd meg a média betöltését.')
    surface = scaledCanvas(media, video ? videoLimitPx : pictureLimitPx)
    surface.className = 'studio-effect-preview'
    surface.ariaHidden = 'true'
    surface.hidden = true
    plane.prepend(surface)
    return createRenderer(surface, media)
  }

  function set(next: StageEffect | null): void {
    if (next === effect) return
    effect = next
    last = null
    effectStart = performance.now()
    renderer?.reset(next?.prepared ?? natural)
    if (!next) showPreview(false)
    refresh()
  }

  function frameOf(source: StageSource, elapsed: number): HTMLCanvasElement | null {
    if (!effect || !renderer) return null
    const time = source instanceof HTMLVideoElement ? source.currentTime : 0
    const phase = effect.animated ? elapsed : 0
    if (last?.source === source && last.time === time && last.phase === phase) return surface
    const force = last?.source !== source || time < last.time
    if (!renderer.draw(performance.now(), false, force, { source, elapsed: phase })) return null
    last = { source, time, phase }
    return surface
  }

  function refresh(): void {
    cancelAnimationFrame(nextPreview)
    previewedAt = -Infinity
    preview(performance.now())
  }

  function preview(now: number): void {
    const page = dialog?.dataset.studioPage
    if (!effect || signal.aborted || document.hidden || !dialog?.open || (page && page !== 'effects')) return
    if (now - previewedAt >= previewPaceMs) {
      previewedAt = now
      if (frameOf(media, now - effectStart) && surface!.hidden) showPreview(true)
    }
    if (effect.animated || (video && !video.paused && !video.ended)) nextPreview = requestAnimationFrame(preview)
  }

  function showPreview(shown: boolean): void {
    if (surface) surface.hidden = !shown
    transport?.show(shown)
  }
}

const hasFrame = (media: HTMLImageElement | HTMLVideoElement): boolean =>
  media instanceof HTMLVideoElement ? media.readyState >= media.HAVE_CURRENT_DATA : media.naturalWidth > 0

function waitForFrame(media: HTMLImageElement | HTMLVideoElement, signal: AbortSignal): Promise<void> {
  if (media instanceof HTMLImageElement) return media.decode()
  return new Promise((resolve, reject) => {
    const fail = () => reject(new Error('A videó előnézete nem tölthető be.'))
    if (media.error || signal.aborted) return fail()
    // Adding music sets the video back, which leaves it without a frame for a moment.
    for (const event of ['loadeddata', 'seeked']) media.addEventListener(event, () => resolve(), { signal, once: true })
    media.addEventListener('error', fail, { signal, once: true })
    signal.addEventListener('abort', fail)
  })
}
