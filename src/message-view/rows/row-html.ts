/**
 * Markup that is drawn by the hundred: the template's line breaks and indentation don't become nodes of the page.
 * Between attributes they become a blank, so a piece that is an attribute brings its own.
 */
import { html, type Markup } from '../../core/text.ts'

type Piece = Parameters<typeof html>[1]

const tightened = new WeakMap<TemplateStringsArray, TemplateStringsArray>()

/** Like `html`, which does the escaping, without the white space between elements. */
export function rowHtml(strings: TemplateStringsArray, ...pieces: Piece[]): Markup {
  let tight = tightened.get(strings)
  if (!tight) {
    tight = Object.assign(strings.map(tighten), { raw: strings.raw })
    tightened.set(strings, tight)
  }
  return html(tight, ...pieces)
}

const tighten = (text: string): string =>
  text
    .replace(/>\s*\n\s*/g, '>')
    .replace(/\s*\n\s*(?=<|$)/g, '')
    .replace(/\s*\n\s*/g, ' ')
