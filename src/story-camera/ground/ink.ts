/** What of a drawing is there to be seen. */
import { makeSurface } from './drawing-surface.ts'

interface Ink {
  art: HTMLCanvasElement
  /** Where it lay in the drawing. */
  left: number
  top: number
}

/** The smallest part that holds every pixel of at least this opacity, of 255. Null for an empty drawing. */
export function cutToInk(drawing: HTMLCanvasElement, leastOpacity: number): Ink | null {
  const { width, height } = drawing
  const { data } = drawing.getContext('2d')!.getImageData(0, 0, width, height)
  const isInk = (x: number, y: number) => data[4 * (y * width + x) + 3]! >= leastOpacity
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    let first = 0
    while (first < width && !isInk(first, y)) first++
    if (first === width) continue
    let last = width - 1
    while (!isInk(last, y)) last--
    left = Math.min(left, first)
    right = Math.max(right, last)
    top = Math.min(top, y)
    bottom = y
  }
  if (bottom < 0) return null
  const [inkWidth, inkHeight] = [right - left + 1, bottom - top + 1]
  if (inkWidth === width && inkHeight === height) return { art: drawing, left, top }
  const cut = makeSurface(inkWidth, inkHeight)
  cut.drawImage(drawing, -left, -top)
  return { art: cut.canvas, left, top }
}
