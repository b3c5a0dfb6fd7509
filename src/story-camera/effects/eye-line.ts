/** Where the eyes are, so that glasses sit on them; steadied, since detectors tremble. */
import type { Face } from './vision.ts'

export interface EyeLine {
  /** Its centre, in output pixels. */
  x: number
  y: number
  /** How wide something worn over the eyes is. */
  span: number
  angle: number
}

const nearestEyes = 5
const newShare = 0.65

export function eyeLineOf(faces: Face[], width: number, height: number, before: EyeLine | null): EyeLine | null {
  const [first, second] = faces[0]?.keyPoints ?? []
  if (!first || !second) return null
  const [left, right] = first.x <= second.x ? [first, second] : [second, first]
  const across = (right.x - left.x) * width
  const down = (right.y - left.y) * height
  const distance = Math.hypot(across, down)
  if (distance < nearestEyes) return null
  const found: EyeLine = {
    x: ((left.x + right.x) / 2) * width,
    y: ((left.y + right.y) / 2) * height,
    span: Math.min(2.3 * distance, width),
    angle: Math.atan2(down, across),
  }
  if (!before) return found
  const steady = (key: keyof EyeLine) => newShare * found[key] + (1 - newShare) * before[key]
  return { x: steady('x'), y: steady('y'), span: steady('span'), angle: steady('angle') }
}
