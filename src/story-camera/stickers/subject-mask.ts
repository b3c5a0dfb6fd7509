/**
 * Finds the subject of a photo: what sharp edges or other colours separate from what lies along the photo's sides. It
 * works for calm backgrounds, smooth, blurred or of one texture, and says so when a photo isn't like that.
 */
import { clamp } from '../../core/clamp.ts'
import { colourModel, misfits } from './colour-model.ts'
import { apart, divide, doubled, halved, sharpness, soften, tiesOf, type Mask, type Picture } from './picture-edges.ts'

/** The subject is found on a small copy; larger ones only make its border finer. */
const smallSide = 128

/** Fails without a clear subject. */
export function findSubject(photo: Picture): Mask {
  const sizes = [photo]
  while (Math.max(sizes[0]!.width, sizes[0]!.height) > smallSide) sizes.unshift(halved(sizes[0]!))
  let previous = sizes.shift()!
  if (!isCalm(previous)) throw new Error('No calm background')
  let mask = wholePieces(learn(previous), previous.width)
  if (!isConvincing(previous, mask)) throw new Error('No clear subject')
  for (const picture of sizes) {
    mask = refine(picture, doubled(mask, previous, picture))
    previous = picture
  }
  // A little inside the border, so that nothing of the background shines around the sticker.
  return soften(wholePieces(mask, photo.width), photo.width, 2).map((value) => clamp((value - 0.4) / 0.5, 0, 1))
}

/** Top and upper sides, where the background is: subjects often stand on the lower edge. */
function marginOf({ width, height }: Picture): boolean[] {
  const band = Math.max(2, Math.round(0.03 * Math.min(width, height)))
  return Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)]
    return y < band || (y < 0.6 * height && (x < band || x >= width - band))
  })
}

/** A texture is restless only from near, a blurred street only from afar. A background that is both can't be told. */
function isCalm(picture: Picture): boolean {
  const unrest = (size: Picture) => {
    const isMargin = marginOf(size)
    const steps = sharpness(size).filter((_, at) => isMargin[at])
    return steps.reduce((sum, step) => sum + step, 0) / steps.length
  }
  return unrest(picture) * unrest(halved(halved(halved(picture)))) < 100
}

/** Everything leans to the subject a little: whatever the ties to the margin don't hold goes there. */
const usualLean = 0.005
const marginLean = -0.5
const learningRounds = 5

/** Finds the border from the colours, and the colours of both sides from the border, in a few rounds. */
function learn(picture: Picture): Mask {
  const { width, height } = picture
  const isMargin = marginOf(picture)
  const sharp = sharpness(picture)
  const inMargin = (values: Float32Array) => values.filter((_, at) => isMargin[at])
  const ties = tiesOf(picture, quantile(inMargin(sharp), 0.5))
  const strangeness = misfits(
    picture,
    colourModel(picture, (at) => isMargin[at]!),
  )
  const usual = quantile(inMargin(strangeness), 0.95)
  // Before the background is known as a whole, a new colour says something only in the midst of texture.
  const texture = soften(
    sharp.map((step) => (step > 5 ? 1 : 0)),
    width,
    8,
  ).map((part) => clamp((part - 0.35) / 0.3, 0, 1))
  let lean = strangeness.map((value, at) =>
    isMargin[at] ? marginLean : usualLean + 0.06 * texture[at]! * clamp((value - usual - 1) / 2, -1, 1),
  )
  let mask = divide(width, ties, lean, new Float32Array(width * height), 600)
  for (let round = 1; round < learningRounds; round++) {
    const subject = misfits(
      picture,
      colourModel(picture, (at) => mask[at]! > 0.5),
    )
    const background = misfits(
      picture,
      colourModel(picture, (at) => mask[at]! <= 0.5),
    )
    lean = subject.map((value, at) => {
      const colour = clamp(background[at]! - value, -5, 5)
      return isMargin[at] && colour < 1 ? marginLean : usualLean + 0.012 * colour
    })
    mask = divide(width, ties, lean, mask, 250)
  }
  return mask
}

const quantile = (values: Float32Array, part: number): number =>
  values.toSorted()[Math.floor(part * (values.length - 1))]!

/** Only the border is decided anew, from the colours on its two sides. */
function refine(picture: Picture, mask: Mask): Mask {
  const subject = misfits(
    picture,
    colourModel(picture, (at) => mask[at]! > 0.9),
  )
  const background = misfits(
    picture,
    colourModel(picture, (at) => mask[at]! < 0.1),
  )
  const lean = mask.map((value, at) => {
    if (value < 0.02 || value > 0.98) return value - 0.5
    return 0.1 * (value - 0.5) + 0.03 * clamp(background[at]! - subject[at]!, -5, 5)
  })
  return divide(picture.width, tiesOf(picture, quantile(sharpness(picture), 0.3)), lean, mask, 60)
}

/** Drops crumbs beside the subject, and fills small holes in it. Fails when there are only crumbs. */
function wholePieces(mask: Mask, width: number): Mask {
  const isIn = (at: number) => mask[at]! > 0.5
  const pieceOf = new Int32Array(mask.length).fill(-1)
  const areas: number[] = []
  for (let first = 0; first < mask.length; first++) {
    if (pieceOf[first]! >= 0) continue
    const open = [first]
    pieceOf[first] = areas.length
    let area = 0
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      area++
      const x = at % width
      for (const next of [at - width, at + width, x ? at - 1 : -1, x < width - 1 ? at + 1 : -1]) {
        if (next < 0 || next >= mask.length || pieceOf[next]! >= 0 || isIn(next) !== isIn(first)) continue
        pieceOf[next] = areas.length
        open.push(next)
      }
    }
    areas.push(area)
  }
  const areaAt = (at: number) => areas[pieceOf[at]!]!
  const largest = mask.reduce((most, _, at) => (isIn(at) ? Math.max(most, areaAt(at)) : most), 0)
  if (largest < 0.04 * mask.length) throw new Error('No clear subject')
  return mask.map((value, at) => {
    if (isIn(at)) return areaAt(at) > 0.2 * largest ? value : 0
    return areaAt(at) < 0.03 * largest ? 1 : value
  })
}

/** No ground that goes across the photo, not nearly everything, and with a border that can be seen. */
function isConvincing({ width, height, lab }: Picture, mask: Mask): boolean {
  const isIn = (at: number) => mask[at]! > 0.5
  const share = mask.filter((value) => value > 0.5).length / mask.length
  let across = 0
  for (let at = 0; at < mask.length; at += width) if (isIn(at) && isIn(at + width - 1)) across++
  let [border, unseen] = [0, 0]
  for (let at = width; at < mask.length - 2 * width; at++) {
    for (const step of [1, width]) {
      if (isIn(at) === isIn(at + step)) continue
      border++
      if (apart(lab, at - step, at + 2 * step) < 64) unseen++
    }
  }
  return across < 0.28 * height && share < 0.85 && unseen < 0.13 * border
}
