/**
 * How a member's colour is drawn. Rows, quotes and the panel carry it as the member chose it, but white words must stay
 * readable on it: so it keeps its hue and loses what is too bright. Each colour in use has a rule, by which the style
 * sheet finds the drawn one; to blend them there would cost every bubble a picture of its own.
 */
import { kvdQxHexRgb, kvdQxRgbToHex } from './colour-keys.ts'

type Rgb = [red: number, green: number, blue: number]

const greatestBrightness = 0.4 * 255
const greatest: Rgb = [202, 117, 222]

let sheet: CSSStyleSheet | undefined
const known = new Set<string>()

/** Sees to it that the elements whose style names the gradient know how it is drawn. */
export function drawColour(gradient: string): void {
  if (known.has(gradient)) return
  known.add(gradient)
  const drawn = gradient.replace(/#[0-9a-f]{6}/g, (colour) => kvdQxRgbToHex(...readable(kvdQxHexRgb(colour))))
  sheet ??= newSheet()
  sheet.insertRule(`[style*="${gradient}"] { --drawn: ${drawn} }`, sheet.cssRules.length)
}

/** For a colour that was only tried: every rule costs all elements time. Who else has it must be painted again. */
export function forgetColour(gradient: string): void {
  const place = [...known].indexOf(gradient)
  if (place < 0) return
  known.delete(gradient)
  sheet?.deleteRule(place)
}

function newSheet(): CSSStyleSheet {
  const added = new CSSStyleSheet()
  document.adoptedStyleSheets.push(added)
  return added
}

/** The colour where it is dark enough, else the same hue at the greatest brightness. */
function readable(colour: Rgb): Rgb {
  const dimmed = atBrightness(colour, greatestBrightness)
  return colour.map((channel, at) => Math.min(channel, dimmed[at]!, greatest[at]!)) as Rgb
}

const brightnessOf = ([red, green, blue]: Rgb): number => 0.3 * red + 0.59 * green + 0.11 * blue

/** Moves all channels alike; a colour that then leaves the range is drawn towards grey. */
function atBrightness(colour: Rgb, brightness: number): Rgb {
  const distances = colour.map((channel) => channel - brightnessOf(colour))
  const least = Math.min(...distances)
  const most = Math.max(...distances)
  const fits = Math.min(1, brightness / Math.max(1, -least), (255 - brightness) / Math.max(1, most))
  return distances.map((distance) => brightness + distance * fits) as Rgb
}
