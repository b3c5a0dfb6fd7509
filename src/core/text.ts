/** Text on its way into the page: escaping, markup, small readings of values from outside. */

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Any value as text that is safe in markup and in quoted attributes. */
export const esc = (value: unknown): string => String(value ?? '').replace(/[&<>"']/g, (sign) => entities[sign]!)

/** Text that is markup already. Only `html` and `raw` make it. */
export class Markup {
  constructor(private readonly text: string) {}
  toString(): string {
    return this.text
  }
}

type Piece = Markup | string | number | null | undefined | false | readonly Piece[]

/**
 * Markup from a template. What is put in is escaped, unless it is markup itself; lists are joined, and nothing
 * stands for null, undefined and false.
 */
export function html(strings: TemplateStringsArray, ...pieces: Piece[]): Markup {
  let text = strings[0]!
  for (let i = 0; i < pieces.length; i++) text += written(pieces[i]) + strings[i + 1]!
  return new Markup(text)
}

function written(piece: Piece): string {
  if (piece == null || piece === false) return ''
  if (piece instanceof Markup) return piece.toString()
  if (Array.isArray(piece)) return piece.map(written).join('')
  return esc(piece)
}

/** Takes a text as markup: for our own drawings, never for anything that a member or a server wrote. */
export const raw = (text: string): Markup => new Markup(text)

export const noMarkup = raw('')

/** Replaces what an element holds. */
export function fill(element: Element, content: Markup): void {
  element.innerHTML = content.toString()
}

/** The one element that the markup describes, not yet in the page. */
export function build<T extends HTMLElement = HTMLElement>(content: Markup): T {
  const template = document.createElement('template')
  template.innerHTML = content.toString().trim()
  return template.content.firstElementChild as T
}

/** A picture address for a style: quoted, and unable to leave its quotes. */
export function cssUrl(address: string): string {
  return `url("${address.replace(/["\\\n\r\f]/g, (sign) => '%' + sign.charCodeAt(0).toString(16).padStart(2, '0'))}")`
}

/** Two lower-case digits for each byte. */
export const hexOf = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

/** A value from outside as a finite number, 0 when it is none. */
export function num(value: unknown): number {
  const number = Number(value ?? 0)
  return Number.isFinite(number) ? number : 0
}

/** A value from outside as trimmed text. */
export const trimmed = (value: unknown): string => String(value ?? '').trim()

/** Text that can be seen: keyboards leave invisible characters behind. */
export const visibleText = (text: string | null | undefined): string =>
  (text ?? '').replace(/[\u200b-\u200d\u2060\ufeff]/g, '').trim()

/** For the end of a text that was cut: an emoji takes two units, and one alone would be a broken sign. */
export const withoutHalfSign = (text: string): string => text.replace(/[\ud800-\udbff]$/, '')

const sentenceSigns = '.,;:!?…)]}”»'
/** Names of songs stand in their links as they are, and may end with any other sign. */
const signsAfterName = '.,;)]}'

/** A found link without what belongs to the sentence around it; brackets that it opened itself stay whole. */
export function withoutSentenceSigns(link: string): string {
  const signs = link.includes('?file=') ? signsAfterName : sentenceSigns
  let end = link.length
  let unopened = link.split(')').length - link.split('(').length
  while (end && signs.includes(link[end - 1]!) && (link[end - 1] !== ')' || unopened-- > 0)) end--
  return link.slice(0, end)
}

export const withoutAccents = (text: string): string => text.normalize('NFD').replace(/[\u0300-\u036f]/g, '')

/** Parsed JSON, or undefined for text that is none: a broken text from outside is no failure of ours. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Every answer of the server brings new records, mostly of the same content. */
export function isAlike(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => isAlike(one[key as keyof typeof one], other[key as keyof typeof other]))
  )
}
