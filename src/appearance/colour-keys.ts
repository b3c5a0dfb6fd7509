/**
 * The colours of the bubbles and the keys under which they are stored and sent: a name of the palette, or "hex_" and
 * six digits for a colour from the wheel.
 */

/** Key, solid colour, text colour, background. */
export type BubbleColor = readonly [key: string, solid: string, text: string, background: string]

const darkText = '#111827'
const lightText = '#ffffff'

/** Key, solid colour, both ends of the gradient. Only the white one has dark text. */
const palette = [
  ['blue', '#1877f2', '#2f7cff', '#1264e8'],
  ['cyan', '#0891b2', '#06b6d4', '#0e7490'],
  ['teal', '#0f766e', '#14b8a6', '#0f766e'],
  ['green', '#16a34a', '#22c55e', '#15803d'],
  ['lime', '#65a30d', '#84cc16', '#4d7c0f'],
  ['yellow', '#ca8a04', '#eab308', '#a16207'],
  ['orange', '#ea580c', '#fb923c', '#ea580c'],
  ['red', '#dc2626', '#ef4444', '#b91c1c'],
  ['rose', '#e11d48', '#fb7185', '#be123c'],
  ['pink', '#db2777', '#ec4899', '#be185d'],
  ['fuchsia', '#c026d3', '#d946ef', '#a21caf'],
  ['purple', '#7c3aed', '#8b5cf6', '#6d28d9'],
  ['violet', '#6d28d9', '#7c3aed', '#5b21b6'],
  ['indigo', '#4f46e5', '#6366f1', '#4338ca'],
  ['slate', '#475569', '#64748b', '#334155'],
  ['zinc', '#3f3f46', '#52525b', '#27272a'],
  ['brown', '#92400e', '#b45309', '#78350f'],
  ['black', '#111827', '#1f2937', '#030712'],
  ['white', '#e5e7eb', '#ffffff', '#cbd5e1'],
  ['gold', '#b45309', '#f59e0b', '#92400e'],
] as const

const gradient = (from: string, to: string): string => `linear-gradient(135deg,${from},${to})`

const kvdQxBubbleColors: ReadonlyMap<string, BubbleColor> = new Map(
  palette.map(([key, solid, from, to]) => [
    key,
    [key, solid, key === 'white' ? darkText : lightText, gradient(from, to)],
  ]),
)

const firstColour = kvdQxBubbleColors.get('blue')!
const customKey = /^hex_[0-9a-f]{6}$/

/** A key from outside as one that is known; "blue" for everything else. */
export function kvdQxNormalizeBubbleColorKey(key: unknown): string {
  const clean = String(key ?? '')
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '')
  return customKey.test(clean) || kvdQxBubbleColors.has(clean) ? clean : 'blue'
}

/** A colour in any of its written forms as "#" and six digits. */
export function kvdQxHexNormalize(colour: unknown): string {
  const digits = /^(?:hex_|#)?([0-9a-f]{6})$/.exec(
    String(colour ?? '')
      .trim()
      .toLowerCase(),
  )
  return digits ? `#${digits[1]}` : firstColour[1]
}

export const kvdQxHexToBubbleKey = (colour: unknown): string => `hex_${kvdQxHexNormalize(colour).slice(1)}`

export const kvdQxHexRgb = (colour: unknown): [red: number, green: number, blue: number] => {
  const value = parseInt(kvdQxHexNormalize(colour).slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** Three channels as "#" and six digits. */
export const kvdQxRgbToHex = (...channels: [red: number, green: number, blue: number]): string =>
  `#${channels
    .map((channel) => Math.max(0, Math.min(255, Math.round(channel))))
    .map((channel) => channel.toString(16).padStart(2, '0'))
    .join('')}`

export const kvdQxBubbleKeyToHex = (key: unknown): string => {
  const text = String(key ?? '').toLowerCase()
  return customKey.test(text) ? kvdQxHexNormalize(text) : (kvdQxBubbleColors.get(text)?.[1] ?? firstColour[1])
}

/** What a key looks like. A colour from the wheel gets a darker end, and dark text when it is light. */
export function kvdQxBubbleColorDef(key: string): BubbleColor {
  if (!/^hex_[0-9a-f]{6}$/i.test(key)) return kvdQxBubbleColors.get(key) ?? firstColour
  const solid = kvdQxHexNormalize(key)
  const [red, green, blue] = kvdQxHexRgb(solid)
  const luminance = (0.299 * red + 0.587 * green + 0.114 * blue) / 255
  const darker = kvdQxRgbToHex(red * 0.78, green * 0.78, blue * 0.78)
  return [kvdQxHexToBubbleKey(solid), solid, luminance > 0.68 ? darkText : lightText, gradient(solid, darker)]
}
