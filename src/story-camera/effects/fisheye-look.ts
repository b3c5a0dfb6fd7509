/** A round lens on black that enlarges its middle. Where each of its pixels comes from is worked out once. */
import { clamp } from '../../core/clamp.ts'
import { makeSurface } from '../ground/drawing-surface.ts'
import type { MakeLook } from './effect-view.ts'

const widest = 400
const lensAngle = 0.72
const brightest = 250

interface Lens {
  /** Places in the lens that show something. */
  shown: Uint32Array
  /** For each of them the source pixel to its upper left. */
  source: Uint32Array
  /** How far the source point lies right of that pixel and below it, 0 to 255. */
  right: Uint8Array
  below: Uint8Array
  exposure: Uint8Array
}

export const makeFisheye: MakeLook = ({ output, frame, width, height }) => {
  const lensWidth = Math.min(width, widest)
  // Keeps the picture's proportions: 1080 by 1920 is worked out at 400 by 711 and enlarged when it
  // is drawn to the output.
  const lensHeight = Math.round((height * lensWidth) / width)
  const lens = makeLens(lensWidth, lensHeight)
  const reading = makeSurface(lensWidth, lensHeight, { alpha: false, willReadFrequently: true })
  const writing = makeSurface(lensWidth, lensHeight, { alpha: false })
  const bent = writing.createImageData(lensWidth, lensHeight)
  // Alpha is set once, as bend writes only red, green and blue. Places outside the lens are not
  // written at all and stay black.
  for (let i = 3; i < bent.data.length; i += 4) bent.data[i] = 255
  return () => {
    reading.drawImage(frame.canvas, 0, 0, lensWidth, lensHeight)
    bend(reading.getImageData(0, 0, lensWidth, lensHeight).data, bent.data, lens, lensWidth)
    writing.putImageData(bent, 0, 0)
    output.drawImage(writing.canvas, 0, 0, width, height)
  }
}

function makeLens(width: number, height: number): Lens {
  const lens: Lens = {
    shown: new Uint32Array(width * height),
    source: new Uint32Array(width * height),
    right: new Uint8Array(width * height),
    below: new Uint8Array(width * height),
    exposure: new Uint8Array(width * height),
  }
  const radius = Math.min(0.42 * height, 0.81 * width)
  const middleX = (width - 1) / 2
  const middleY = (height - 1) / 2
  let count = 0
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const distance = Math.hypot(x - middleX, y - middleY) / radius
      const edge = Math.min(1, (1 - distance) / 0.095)
      // Full exposure reaches to 0.905 of the radius, then falls smoothly to nothing at the rim:
      // at a distance of 0.9525 edge is 0.5 and the exposure 125.
      const exposure = edge > 0 ? Math.round(brightest * edge * edge * (3 - 2 * edge)) : 0
      if (!exposure) continue
      const warp = warpAt(distance)
      // Stopping 1.001 short of the size keeps the rounded-down source at the last pixel but one
      // at most, so bend can read the neighbours to the right and below without leaving the row or
      // the image.
      const fromX = clamp(middleX + (x - middleX) * warp, 0, width - 1.001)
      const fromY = clamp(middleY + (y - middleY) * warp, 0, height - 1.001)
      lens.shown[count] = y * width + x
      lens.source[count] = Math.floor(fromY) * width + Math.floor(fromX)
      lens.right[count] = (fromX % 1) * 255
      lens.below[count] = (fromY % 1) * 255
      lens.exposure[count++] = exposure
    }
  // Only the first count places were filled; cutting the rest off makes shown.length the number of
  // pixels that bend goes through.
  for (const name of Object.keys(lens) as (keyof Lens)[]) lens[name] = lens[name].slice(0, count) as never
  return lens
}

/**
 * At the rim the factor is 1. Towards the middle it falls to 0.72 / tan(0.72), about 0.82, so
 * source points lie closer together and the middle looks about 1.22 times larger. The first branch
 * gives that limit where the formula would divide 0 by 0.
 */
const warpAt = (distance: number): number =>
  distance < 0.001 ? lensAngle / Math.tan(lensAngle) : Math.tan(lensAngle * distance) / (distance * Math.tan(lensAngle))

/** Each shown pixel is a blend of the four around its source point. */
function bend(from: Uint8ClampedArray, to: Uint8ClampedArray, lens: Lens, width: number): void {
  const { shown, source, right, below, exposure } = lens
  const line = width * 4
  for (let i = 0; i < shown.length; i++) {
    const target = shown[i]! * 4
    const first = source[i]! * 4
    const x = right[i]! / 255
    const y = below[i]! / 255
    const light = exposure[i]! / 255
    // The four weights add up to light. With x 0.5, y 0.25 and light 1, the two lower pixels get
    // 0.125 each and the two upper ones 0.375 each.
    const bottomRight = x * y * light
    const bottomLeft = y * light - bottomRight
    const topRight = x * light - bottomRight
    const topLeft = light - topRight - bottomLeft - bottomRight
    for (let channel = 0; channel < 3; channel++) {
      const at = first + channel
      to[target + channel] =
        from[at]! * topLeft +
        from[at + 4]! * topRight +
        from[at + line]! * bottomLeft +
        from[at + line + 4]! * bottomRight
    }
  }
}
