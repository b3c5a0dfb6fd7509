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
import { framePace } from '../ground/frame-pace.ts'
import { mediaSize, scaledCanvas } from '../ground/media-size.ts'
import type { StageEffect, StageSource } from '../story-layer.ts'

/** What moves becomes a film, and films are smaller than pictures. */
const filmLimitPx = 1280
const pictureLimitPx = 2048
const previewsPerSecond = 25

interface Drawing {
  surface: HTMLCanvasElement
  renderer: EffectRenderer
}

interface StageEffects {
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
  const drawings = new Map<number, Drawing>()
  let firstFrame: Promise<void> | null = null
  let effect: StageEffect | null = null
  let effectStart = 0
  let last: { source: StageSource; time: number; phase: number } | null = null
  let nextPreview = 0
  let isDue = framePace(previewsPerSecond)

  for (const event of ['load', 'loadeddata', 'play', 'pause', 'seeked'])
    media.addEventListener(event, refresh, { signal })
  dialog?.addEventListener('kvd:studio-resume', refresh, { signal })
  signal.addEventListener('abort', () => {
    cancelAnimationFrame(nextPreview)
    for (const { renderer } of drawings.values()) renderer.dispose()
  })

  return { current: () => effect, prepare, set, frameOf }

  async function prepare(definition: StoryEffect | null | undefined): Promise<StageEffect | null> {
    if (!definition || definition.id === natural.id) return null
    if (!hasFrame(media)) {
      firstFrame ??= waitForFrame(media, signal).finally(() => (firstFrame = null))
      await firstFrame
    }
    if (signal.aborted) throw new DOMException('Bezárva', 'AbortError')
    const animated = isAnimatedEffect(definition)
    return { definition, prepared: await drawingFor(animated).renderer.prepare(definition), animated }
  }

  function drawingFor(animated: boolean): Drawing {
    const limit = video || animated ? filmLimitPx : pictureLimitPx
    const known = drawings.get(limit)
    if (known) return known
    if (!mediaSize(media).every(Boolean)) throw new Error('Várd meg a média betöltését.')
    const surface = scaledCanvas(media, limit)
    surface.className = 'studio-effect-preview'
    surface.ariaHidden = 'true'
    surface.hidden = true
    plane.prepend(surface)
    const drawing = { surface, renderer: createRenderer(surface, media) }
    drawings.set(limit, drawing)
    return drawing
  }

  function set(next: StageEffect | null): void {
    if (next === effect) return
    const before = effect && drawingFor(effect.animated)
    const drawing = next && drawingFor(next.animated)
    effect = next
    last = null
    effectStart = performance.now()
    if (before !== drawing) before?.renderer.reset(natural)
    drawing?.renderer.reset(next!.prepared)
    if (before && before !== drawing) showPreview(before, false)
    refresh()
  }

  function frameOf(source: StageSource, elapsed: number): HTMLCanvasElement | null {
    if (!effect) return null
    const { surface, renderer } = drawingFor(effect.animated)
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
    isDue = framePace(previewsPerSecond)
    preview(performance.now())
  }

  function preview(now: number): void {
    const page = dialog?.dataset.studioPage
    if (!effect || signal.aborted || document.hidden || !dialog?.open || (page && page !== 'effects')) return
    const drawing = drawingFor(effect.animated)
    if (isDue(now) && frameOf(media, now - effectStart) && drawing.surface.hidden) showPreview(drawing, true)
    if (effect.animated || (video && !video.paused && !video.ended)) nextPreview = requestAnimationFrame(preview)
  }

  function showPreview({ surface }: Drawing, shown: boolean): void {
    surface.hidden = !shown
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
