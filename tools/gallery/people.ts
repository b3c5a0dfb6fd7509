/** Members whose faces and colours fill the gallery, and the small pieces of markup that show them. */
import { drawColour } from '../../src/appearance/drawn-colours.ts'
import { cssUrl, html, type Markup } from '../../src/core/text.ts'

/**
 * The two stops of each member's gradient, ready to be put into linear-gradient. Being listed here
 * is also what makes a name known: avatar and groupAvatar then use a portrait, so a new entry
 * needs a portrait file.
 */
const gradients: Record<string, string> = {
  Anna: '#8b5cf6,#6d28d9',
  Bence: '#06b6d4,#0e7490',
  Dani: '#2f7cff,#1264e8',
  Eszter: '#ef4444,#b91c1c',
  Gergő: '#64748b,#334155',
  Kata: '#84cc16,#4d7c0f',
  Lilla: '#eab308,#a16207',
  Máté: '#22c55e,#15803d',
  Nóra: '#ffffff,#cbd5e1',
  Réka: '#fb923c,#ea580c',
  Tamás: '#b45309,#78350f',
  Zsófi: '#ec4899,#be185d',
}

/**
 * NFD splits an accented letter into the letter and its mark, and the replacement drops the mark:
 * Gergő becomes gergo.
 */
const file = (name: string): string =>
  name
    .normalize('NFD')
    .replace(/[^a-z]/gi, '')
    .toLowerCase()

export const portrait = (name: string): string => `../art/portraits/${file(name)}.webp`
export const picture = (name: string): string => `../art/pictures/${name}.jpg`

/**
 * Written into the style attribute with !important, so that the box keeps 48 pixels whatever size
 * the style sheet gives it.
 */
const fixedBox = ['width', 'height', 'min-width', 'min-height', 'max-width', 'max-height']
  .map((side) => `${side}:48px!important`)
  .concat('flex:0 0 48px!important')
  .join(';')

/**
 * A known name gets its portrait as background, an unknown one only its initial. The style
 * attribute is left out when there is nothing to put in it.
 */
export function avatar(name: string, classes = '', fixed = false): Markup {
  const known = name in gradients
  const style = [fixed && fixedBox, known && `background-image:${cssUrl(portrait(name))}`].filter(Boolean).join(';')
  return html`<span
    class="kvdPelorixAvatar ${classes} ${known && 'has-avatar-bg'}"
    title="${name}"
    ${style && html`style="${style}"`}
    ><span>${name[0]}</span></span
  >`
}

export const seenBy = (...names: string[]): Markup =>
  html`<span class="kvdPelorixSeenAvatarStack"
    >${names.map(
      (name) => html`<span class="kvdPelorixSeenAvatarBtn"> ${avatar(name, 'kvdPelorixSeenAvatar')} </span>`,
    )}</span
  >`

/** The colours that the client writes on a row, a reply quote or the panel. */
export function colours(name: string, prefix: 'row' | 'reply' | 'my'): string {
  // Nóra's gradient is nearly white, so her text must be dark.
  const light = name === 'Nóra'
  const start = `--kvd-${prefix}-bubble`
  const gradient = `linear-gradient(135deg,${gradients[name]})`
  drawColour(gradient)
  return [
    `${start}-bg:${gradient}`,
    `${start}-fg:${light ? '#111827' : '#ffffff'}`,
    `${start}-border:rgba(255,255,255,.24)`,
  ].join(';')
}

/**
 * Cuts the circle into equal sectors, clockwise from the top. For three names each has 120
 * degrees: the first runs from -90 to 30, in 5 steps of 24 degrees, so its arc has 6 points.
 */
export function groupAvatar(...names: string[]): Markup {
  const { length } = names
  const point = (degrees: number, radius: number) =>
    [Math.cos, Math.sin].map((part) => `${(50 + radius * part((degrees * Math.PI) / 180)).toFixed(2)}%`)
  const slices = names.map((name, i) => {
    const start = (i * 360) / length - 90
    // At least four steps, and none wider than 24 degrees, so that the straight edges pass for an
    // arc.
    const steps = Math.max(4, Math.ceil(360 / length / 24))
    const arc = Array.from({ length: steps + 1 }, (_, step) =>
      point(start + (step * 360) / length / steps, 50).join(' '),
    )
    const sector = ['50% 50%', ...arc].join(',')
    const known = name in gradients
    // The initial's place, halfway through the sector. For the first of three that is -30 degrees,
    // or 72.52% and 37.00%.
    const [x, y] = point(start + 180 / length, 26)
    const style = `--kvd-sector:${sector};${known ? `background-image:${cssUrl(portrait(name))}` : ''}`
    return html`<span class="kvdGroupPieSlice" style="${style}"></span>${
        !known && html`<span class="kvdGroupPieLabel" style="--kvd-lx:${x};--kvd-ly:${y}">${name[0]}</span>`
      }`
  })
  return html`<span class="kvdPelorixGroupAvatarV50" data-count="${Math.max(2, length)}">${slices}</span>`
}
