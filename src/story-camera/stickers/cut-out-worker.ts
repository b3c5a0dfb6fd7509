/** A worker that cuts the subject out of one photo. An error tells the page that there is no clear subject. */
import type { CutoutReply, CutoutRequest } from './photo-sticker.ts'
import { findSubject } from './subject-mask.ts'

/**
 * Must equal the page's workSide, since the page refuses a reply of any other length.
 */
const side = 512

addEventListener('message', ({ data }: MessageEvent<CutoutRequest>) => {
  const { id, rgba, bounds } = data
  const alpha = new Uint8ClampedArray(side * side)
  const pixels = new Uint8ClampedArray(rgba)
  // Covers the photo's bounds alone, so the plain border around it can't pass for background
  // colours.
  const lab = new Float32Array(3 * bounds.w * bounds.h)
  // From a pixel's number within the bounds to its number in the square. With w 512, x 0 and y 64,
  // pixel 513 is in row 1, column 1: 65 * 512 + 1 = 33281.
  const place = (at: number) => (bounds.y + Math.floor(at / bounds.w)) * side + bounds.x + (at % bounds.w)
  for (let at = 0; at < bounds.w * bounds.h; at++) {
    const from = 4 * place(at)
    lab.set(labOf(pixels[from]!, pixels[from + 1]!, pixels[from + 2]!), 3 * at)
  }
  findSubject({ width: bounds.w, height: bounds.h, lab }).forEach((value, at) => (alpha[place(at)] = 255 * value))
  const reply: CutoutReply = { id, alpha }
  postMessage(reply, { transfer: [alpha.buffer] })
})

/**
 * From sRGB through linear light and XYZ to CIE Lab. The divisors are the sums of their rows, so
 * white gives exactly 100, 0, 0 and greys get no colour.
 */
function labOf(red: number, green: number, blue: number): [number, number, number] {
  const [r, g, b] = [red, green, blue].map((value) => {
    const part = value / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  const bend = (value: number) => (value > 0.008856 ? Math.cbrt(value) : 7.787 * value + 16 / 116)
  const x = bend((0.4124 * r + 0.3576 * g + 0.1805 * b) / 0.9505)
  const y = bend(0.2126 * r + 0.7152 * g + 0.0722 * b)
  const z = bend((0.0193 * r + 0.1192 * g + 0.9505 * b) / 1.089)
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)]
}
