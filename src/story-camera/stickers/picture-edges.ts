/** Pictures as numbers: their edges, the division along them, and other sizes of the same picture. */
import { clamp } from '../../core/clamp.ts'

/** Three numbers a pixel, lightness and two of hue: equal distances look equally different. */
export interface Picture {
  width: number
  height: number
  lab: Float32Array
}

/** How much each pixel belongs to the subject, from 0 to 1. */
export type Mask = Float32Array

/** The squared difference of two colours. */
export const apart = (lab: Float32Array, one: number, other: number, ofOther = lab): number =>
  (lab[3 * one]! - ofOther[3 * other]!) ** 2 +
  (lab[3 * one + 1]! - ofOther[3 * other + 1]!) ** 2 +
  (lab[3 * one + 2]! - ofOther[3 * other + 2]!) ** 2

/** The larger difference of each pixel to those on its right and below it. */
export function sharpness({ width, height, lab }: Picture): Float32Array {
  return Float32Array.from({ length: width * height }, (_, at) => {
    const right = at % width < width - 1 ? at + 1 : at
    const below = at + width < width * height ? at + width : at
    return Math.sqrt(Math.max(apart(lab, at, right), apart(lab, at, below)))
  })
}

/** How much neighbours belong together, from 0 to 1. */
interface Ties {
  right: Float32Array
  below: Float32Array
}

/** Differences as small as the picture's noise separate nothing. */
export function tiesOf({ width, height, lab }: Picture, noise: number): Ties {
  const soft = 2 * Math.max(4, 1.5 * noise) ** 2
  const each = (step: number, isInside: (at: number) => boolean) =>
    Float32Array.from({ length: width * height }, (_, at) =>
      isInside(at) ? Math.exp(-apart(lab, at, at + step) / soft) : 0,
    )
  return {
    right: each(1, (at) => at % width < width - 1),
    below: each(width, (at) => at + width < width * height),
  }
}

/**
 * Divides the picture: each pixel goes where it leans to, above 0 to the subject, unless too strong ties would break.
 * Tension between neighbours and their values settle against each other until nothing moves.
 */
export function divide(width: number, { right, below }: Ties, lean: Float32Array, start: Mask, times: number): Mask {
  const mask = start.slice()
  const ahead = start.slice()
  const across = new Float32Array(mask.length)
  const along = new Float32Array(mask.length)
  const pull = 0.06
  const pace = 2
  for (let time = 0; time < times; time++) {
    for (let at = 0; at < mask.length; at++) {
      const [tie, other] = [right[at]!, below[at]!]
      if (tie) across[at] = clamp(across[at]! + pull * (ahead[at + 1]! - ahead[at]!), -tie, tie)
      if (other) along[at] = clamp(along[at]! + pull * (ahead[at + width]! - ahead[at]!), -other, other)
    }
    for (let at = 0; at < mask.length; at++) {
      const before = (at % width ? across[at - 1]! : 0) + (at >= width ? along[at - width]! : 0)
      const next = clamp(mask[at]! + pace * (across[at]! + along[at]! - before + lean[at]!), 0, 1)
      ahead[at] = 2 * next - mask[at]!
      mask[at] = next
    }
  }
  return mask
}

/** Mixes neighbours, again and again. */
export function soften(mask: Mask, width: number, times: number): Mask {
  const mix = (from: Mask, step: number, isInside: (at: number) => boolean) =>
    from.map((value, at) => (isInside(at) ? (from[at - step]! + 2 * value + from[at + step]!) / 4 : value))
  let soft = mask
  for (let time = 0; time < times; time++) {
    soft = mix(soft, 1, (at) => at % width > 0 && at % width < width - 1)
    soft = mix(soft, width, (at) => at >= width && at < mask.length - width)
  }
  return soft
}

export function halved({ width, height, lab }: Picture): Picture {
  const small = { width: Math.max(1, width >> 1), height: Math.max(1, height >> 1) }
  const half = new Float32Array(3 * small.width * small.height)
  half.forEach((_, i) => {
    const [part, at] = [i % 3, Math.floor(i / 3)]
    const [x, y] = [2 * (at % small.width), 2 * Math.floor(at / small.width)]
    const [right, below] = [Math.min(x + 1, width - 1), Math.min(y + 1, height - 1)]
    const value = (column: number, row: number) => lab[3 * (row * width + column) + part]!
    half[i] = (value(x, y) + value(right, y) + value(x, below) + value(right, below)) / 4
  })
  return { ...small, lab: half }
}

/** The mask of a halved picture for the picture itself. */
export function doubled(mask: Mask, small: Picture, { width, height }: Picture): Mask {
  return Float32Array.from({ length: width * height }, (_, at) => {
    const x = clamp(((at % width) - 0.5) / 2, 0, small.width - 1)
    const y = clamp((Math.floor(at / width) - 0.5) / 2, 0, small.height - 1)
    const [left, top] = [Math.floor(x), Math.floor(y)]
    const [right, bottom] = [Math.min(left + 1, small.width - 1), Math.min(top + 1, small.height - 1)]
    const row = (from: number) =>
      mask[from * small.width + left]! * (1 - x + left) + mask[from * small.width + right]! * (x - left)
    return row(top) * (1 - y + top) + row(bottom) * (y - top)
  })
}
