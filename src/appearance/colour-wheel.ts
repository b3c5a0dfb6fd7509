/** The geometry of the colour wheel: pure red at the top, hues clockwise, white in the middle. */
import { kvdQxHexRgb, kvdQxRgbToHex } from './colour-keys.ts'

interface Point {
  x: number
  y: number
}

const degrees = 180 / Math.PI

/** The colour at a point, given from the wheel's centre. */
export function colourAt({ x, y }: Point, radius: number): string {
  const saturation = Math.min(1, Math.hypot(x, y) / Math.max(1, radius))
  return fromHue((Math.atan2(y, x) * degrees + 90 + 360) % 360, saturation)
}

/** Where a colour lies, from the wheel's centre. */
export function placeOf(colour: string, radius: number): Point {
  const [hue, saturation] = hueAndSaturation(colour)
  const angle = (hue - 90) / degrees
  return { x: Math.cos(angle) * radius * saturation, y: Math.sin(angle) * radius * saturation }
}

/** The brightest colour of a hue (0 to 360) and a saturation (0 to 1). */
function fromHue(hue: number, saturation: number): string {
  const channel = (offset: number) => {
    const sector = (offset + hue / 60) % 6
    return 255 * (1 - saturation * Math.max(0, Math.min(sector, 4 - sector, 1)))
  }
  return kvdQxRgbToHex(channel(5), channel(3), channel(1))
}

function hueAndSaturation(colour: string): [hue: number, saturation: number] {
  const [red, green, blue] = kvdQxHexRgb(colour)
  const most = Math.max(red, green, blue)
  const range = most - Math.min(red, green, blue)
  if (!range) return [0, 0]
  const sector =
    most === red ? (green - blue) / range : most === green ? 2 + (blue - red) / range : 4 + (red - green) / range
  return [((sector + 6) % 6) * 60, range / most]
}
