/** Draws a camera frame, a picture or a video frame through an effect onto a drawing surface. */
import { guard } from '../../core/guard.ts'
import { drawCover, makeSurface, pictureSize, tint, type Picture, type Surface } from '../ground/drawing-surface.ts'
import { loadPicture } from '../ground/load-picture.ts'
import type { EffectView, Look, MakeLook } from './effect-view.ts'
import { eyeLineOf, type EyeLine } from './eye-line.ts'
import { makeFaceGuide } from './face-guide.ts'
import { makeFilm } from './film-look.ts'
import { makeFisheye } from './fisheye-look.ts'
import { makeHearts } from './hearts-look.ts'
import { natural, type EffectKind, type StoryEffect } from './packaged-effects.ts'
import { makePersonCutOut } from './person-cut-out.ts'
import { makeSharp } from './sharp-look.ts'
import { isGlitching, makeGlitch, makeLightLeak } from './split-looks.ts'
import { loadedOnce, loadFaceDetector, loadPersonSegmenter, type Face, type FaceDetector } from './vision.ts'
import type { PersonSegmenter } from './vision.ts'

/** An effect with its picture decoded and its model loaded. `natural` needs neither. */
export interface PreparedEffect extends Omit<StoryEffect, 'image'> {
  readonly image?: HTMLImageElement | null
  readonly model?: FaceDetector | PersonSegmenter | null
}

export interface DrawOptions {
  source?: Picture
  /** Holds an animated effect at this moment, in milliseconds. */
  elapsed?: number
}

export interface EffectRenderer {
  readonly filtersAvailable: boolean
  prepare(effect: StoryEffect): Promise<PreparedEffect>
  /** Makes a prepared effect current; its animation begins anew. */
  reset(effect: PreparedEffect): void
  /** Paints one frame; false while the source has no picture. `force` looks for faces and people in this very frame. */
  draw(timestamp: number, mirrored: boolean, force?: boolean, options?: DrawOptions): boolean
  dispose(): void
}

interface Style {
  /** The colour filter under which the frame is drawn. */
  grade?: string
  /** Filled over it in soft light. */
  tint?: string
  /** Painted over all that. */
  over?: MakeLook
  /** Painted in place of all that, always or at times. */
  instead?: MakeLook
  /**
   * Without it, instead is painted on every frame.
   */
  when?: (elapsed: number) => boolean
}

const styles: Partial<Record<EffectKind, Style>> = {
  'soft-light': { tint: '#959c98' },
  projector: { grade: 'saturate(0.6) sepia(0.29) contrast(0.88) brightness(0.96)', over: makeFilm },
  phone: { grade: 'saturate(1.19) contrast(1.055) brightness(1.07)', tint: '#939aa7' },
  detail: { grade: 'saturate(1.18) contrast(1.23) brightness(0.94)', over: makeSharp },
  hearts: { grade: 'saturate(1.16) contrast(1.12) brightness(1.06)', tint: '#be829d', over: makeHearts },
  portrait: { grade: 'saturate(1.035) contrast(0.985) brightness(1.025)', tint: '#96918c' },
  fisheye: { instead: makeFisheye },
  'light-leak': { instead: makeLightLeak },
  glitch: { instead: makeGlitch, when: isGlitching },
}
const plain: Style = {}

const sampleSide = 320
const modelEveryMs = 100
const duotoneMs = 500

export function createRenderer(output: HTMLCanvasElement, media: Picture): EffectRenderer {
  const view = makeView(output)
  const { width, height, frame } = view
  // Models look at a small copy whose longer side is at most 320 pixels. An output of 432 by 768
  // gives 320 / 768, about 0.417, and so a sample of 180 by 320; a smaller output is not enlarged.
  const scale = Math.min(1, sampleSide / Math.max(width, height))
  const sampleWidth = Math.max(1, Math.round(width * scale))
  const sampleHeight = Math.max(1, Math.round(height * scale))
  const sample = makeSurface(sampleWidth, sampleHeight, { alpha: false, willReadFrequently: true })
  const person = makePersonCutOut(view)
  const guide = makeFaceGuide(output, detectFaces)
  // Keyed by the function that makes the look, so each is built on first use and kept when the
  // effect changes.
  const looks = new Map<MakeLook, Look>()
  const models: (FaceDetector | PersonSegmenter)[] = []
  let disposed = false
  let effect: PreparedEffect = natural
  let duotone: CanvasGradient[] | null = null
  let eyeLine: EyeLine | null = null
  // Minus infinity lets the first frame after a reset run the model at once.
  let modelRanAt = -Infinity
  let facesSeenAt = -Infinity
  let personSeenAt = -Infinity
  let clockStart: number | null = null

  /** Loads a model once, and closes even one that comes after the renderer's end. */
  const kept = <T extends FaceDetector | PersonSegmenter>(load: () => Promise<T>) =>
    loadedOnce(async () => {
      const model = await load()
      // After dispose the list has already been emptied and nobody would close a late model, so it
      // is closed here.
      if (disposed) guard(() => model.close())
      else models.push(model)
      return model
    })
  const faceDetector = kept(loadFaceDetector)
  const personSegmenter = kept(loadPersonSegmenter)

  function modelFor(kind: EffectKind): Promise<FaceDetector | PersonSegmenter> | null {
    if (kind === 'face') return faceDetector()
    return kind === 'blur' || kind === 'background' ? personSegmenter() : null
  }

  async function prepare(definition: StoryEffect): Promise<PreparedEffect> {
    // Picture and model load side by side, and a failure of either rejects the whole preparation.
    const [image, model] = await Promise.all([
      definition.image ? loadPicture(definition.image) : null,
      modelFor(definition.kind),
    ])
    // By now dispose may have closed the model, so the effect must not be handed out.
    if (disposed) throw new DOMException('The renderer is closed', 'AbortError')
    return { ...definition, image, model }
  }

  // Drops what belongs to the previous effect, so that an old eye line or cut-out can't show up
  // under the new one. Loaded models and built looks stay.
  function reset(next: PreparedEffect): void {
    effect = next
    eyeLine = null
    person.forget()
    modelRanAt = -Infinity
    // The clock starts with the first frame drawn, not here, so a wait between the two doesn't eat
    // into the animation.
    clockStart = null
    guide.watch(null)
    duotone = next.kind === 'duotone' ? duotoneGradients(view, next.colors) : null
    const isMadeForFaces = next.kind === 'phone' || next.kind === 'detail'
    if (isMadeForFaces && output.parentElement?.classList.contains('kvd-story-camera-stage')) void guideToFace(next)
  }

  async function guideToFace(forEffect: PreparedEffect): Promise<void> {
    // A site without the vision runtime has no guide: that is no failure.
    const detector = await faceDetector().catch(() => null)
    // The effect may have changed while the detector was loading. Comparing the object itself also
    // rules out a later preparation of the same effect.
    if (detector && effect === forEffect && !disposed) guide.watch(detector)
  }

  function detectFaces(detector: FaceDetector, timestamp: number): Face[] {
    // The face guide and the face effect share this detector, so its times are kept strictly
    // increasing here: two calls at 500 are passed on as 500 and 501.
    facesSeenAt = Math.max(timestamp, facesSeenAt + 1)
    // The sample comes from the frame, which is already cropped and mirrored but not yet filtered,
    // so what is found there fits the output once scaled.
    sample.drawImage(frame.canvas, 0, 0, sampleWidth, sampleHeight)
    return detector.detect(sample.canvas, facesSeenAt)
  }

  function segmentPerson(segmenter: PersonSegmenter, timestamp: number): void {
    personSeenAt = Math.max(timestamp, personSeenAt + 1)
    sample.drawImage(frame.canvas, 0, 0, sampleWidth, sampleHeight)
    // The result goes to person.take, and paint later uses it through person.replaceBackground.
    segmenter.segment(sample.canvas, personSeenAt, person.take)
  }

  function runModel(timestamp: number, force: boolean): void {
    const { model } = effect
    // Between runs the last result is reused: after a run at 1000 a frame at 1060 skips the model
    // and one at 1100 runs it. A forced draw ignores the interval.
    if (!model || (!force && timestamp - modelRanAt < modelEveryMs)) return
    // A forced draw may repeat a timestamp; the small step still moves the time on.
    modelRanAt = Math.max(timestamp, modelRanAt + 0.01)
    // Only the face detector has a detect method, which tells the two kinds of model apart. The
    // previous eye line goes in with the new faces.
    if ('detect' in model) eyeLine = eyeLineOf(detectFaces(model, modelRanAt), width, height, eyeLine)
    else segmentPerson(model, modelRanAt)
  }

  function lookOf(make: MakeLook): Look {
    const look = looks.get(make) ?? make(view)
    looks.set(make, look)
    return look
  }

  function paint(elapsed: number): void {
    const style = styles[effect.kind] ?? plain
    // Such a look paints the whole frame itself, so none of the layers below are drawn. Glitch
    // does so only while isGlitching agrees, and is otherwise drawn plain.
    if (style.instead && (!style.when || style.when(elapsed))) return lookOf(style.instead)(elapsed)
    // A filter of the effect's own takes precedence over the grade of its kind. This draws the
    // base picture, so it must come before the layers.
    drawGraded(view, effect.filter || style.grade)
    // The two gradients take turns every half second: at 700 ms floor(1.4) is 1 and picks the
    // second, at 1200 ms floor(2.4) % 2 is 0 and picks the first again.
    if (duotone) tint(view.output, 'multiply', duotone[Math.floor(elapsed / duotoneMs) % 2]!)
    if (style.tint) tint(view.output, 'soft-light', style.tint)
    if (style.over) lookOf(style.over)(elapsed)
    // Until a face has given an eye line, the frame is shown without the picture.
    if (effect.kind === 'face' && effect.image && eyeLine) drawOverEyes(view.output, effect.image, eyeLine)
    if (effect.kind === 'blur' || effect.kind === 'background') person.replaceBackground(effect.image)
  }

  return {
    filtersAvailable: view.filters,
    prepare,
    reset,
    draw(timestamp, mirrored, force = false, options) {
      const source = options?.source ?? media
      const [sourceWidth, sourceHeight] = pictureSize(source)
      // Leaves before anything is touched, so a source that isn't ready yet neither starts the
      // clock nor runs a model.
      if (!sourceWidth || !sourceHeight) return false
      // Maps x to width - x. The frame surface is kept between draws, so the transform is undone
      // right after, or the next frame would be flipped as well.
      if (mirrored) frame.setTransform(-1, 0, 0, 1, width, 0)
      drawCover(frame, source, width, height, sourceWidth, sourceHeight)
      if (mirrored) frame.setTransform(1, 0, 0, 1, 0, 0)
      // The guide and the model read the frame, and paint uses what they found, so both must run
      // between drawing the frame and painting it.
      guide.check(timestamp)
      runModel(timestamp, force)
      clockStart ??= timestamp
      // A given elapsed time replaces the clock. Otherwise a timestamp before the start counts as
      // 0.
      paint(options?.elapsed ?? Math.max(0, timestamp - clockStart))
      return true
    },
    dispose() {
      // Set first, so that models and preparations still on their way see that the renderer has
      // ended.
      disposed = true
      guide.remove()
      // Taking the models out of the list means a second call closes none of them twice.
      for (const model of models.splice(0)) guard(() => model.close())
    },
  }
}

function makeView(canvas: HTMLCanvasElement): EffectView {
  // The size is read once, and every surface and the sample follow from it: a canvas resized later
  // needs a new renderer.
  const { width, height } = canvas
  const output = canvas.getContext('2d')!
  return {
    width,
    height,
    output,
    frame: makeSurface(width, height, { alpha: false }),
    cutOut: makeSurface(width, height),
    filters: typeof output.filter === 'string',
  }
}

/** From the first colour to the second, and the other way round. */
function duotoneGradients({ output, width }: EffectView, [first, second]: readonly [string, string]): CanvasGradient[] {
  return [
    [first, second],
    [second, first],
  ].map(([left, right]) => {
    const gradient = output.createLinearGradient(0, 0, width, 0)
    gradient.addColorStop(0, left!)
    gradient.addColorStop(1, right!)
    return gradient
  })
}

function drawGraded({ output, frame, filters }: EffectView, filter: string | undefined): void {
  // Where the context has no filters the frame is drawn ungraded, while tints and looks still
  // apply.
  const isFiltered = filters && filter
  if (isFiltered) output.filter = filter
  output.drawImage(frame.canvas, 0, 0)
  // Without this the tints and pictures drawn next would be filtered too.
  if (isFiltered) output.filter = 'none'
}

function drawOverEyes(output: Surface, picture: HTMLImageElement, { x, y, span, angle }: EyeLine): void {
  // Keeps the picture's proportions: with a span of 200, a picture of 400 by 200 becomes 100 high.
  const height = (span * picture.naturalHeight) / picture.naturalWidth
  output.save()
  output.translate(x, y)
  output.rotate(angle)
  // The origin now lies on the eye line, so the picture is centred across it with 52% of its
  // height above: at a height of 100 it reaches from -52 to 48.
  output.drawImage(picture, -span / 2, -0.52 * height, span, height)
  output.restore()
}
