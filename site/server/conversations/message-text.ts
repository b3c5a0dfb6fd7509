/** Texts of members on their way into the database: what cannot be shown goes, everything else stays as written. */
import { visibleText, withoutSentenceSigns } from '../../../src/core/text.ts'
import { Refusal } from '../ground/refusal.ts'

/** The client's composer ends at 1200, not counting line breaks; other clients may be more generous. */
const longestBody = 10_000

export function messageBody(written: unknown): string {
  const text = typeof written === 'string' ? written : ''
  // What can't be shown may be a part of it, but not most.
  const body = text.length > 4 * longestBody ? text : showableText(text)
  if (body.length > longestBody)
    throw new Refusal('too_long', { detail: 'Az üzenet túl hosszú. Küldd el több részletben.' })
  return visibleText(body) ? body : ''
}

export const showableText = (text: string): string =>
  text.replace(/\r\n?/g, '\n').replace(unshowable, '').replace(heapOfAccents, '$1')

/** The name that a message has on its sender's device. */
export const isNonce = (text: string): boolean => /^[\w.:-]{1,96}$/.test(text)

/** Control characters but tab and line break, and halves of emoji that a length limit has cut. */
const unshowable = /(?![\t\n])\p{Cc}|\p{Cs}/gu

/** No letter of any language has so many; the pages of all readers would stand still while they lay out thousands. */
const heapOfAccents = /(\p{M}{30})\p{M}+/gu

/** On one line, so that it can stand in a title or in a header, and nothing in it that can't be seen. */
export function oneLine(text: string, longest: number): string {
  const line = text
    .replace(/[\p{Cc}\p{Cs}\p{Zl}\p{Zp}\s\u2800]+/gu, ' ')
    .replace(unseen, '$1')
    .trim()
  // First cut, then composed: accents without an end would keep the server busy for minutes.
  return [
    ...[...line]
      .slice(0, 2 * longest)
      .join('')
      .normalize('NFC'),
  ]
    .slice(0, longest)
    .join('')
}

/**
 * Signs without a look, which turn a text's direction or make two names differ, by themselves; whole emoji, which are
 * joined by some of them, as `$1`.
 */
const unseen =
  /(\p{RI}{2}|[\d#*]\ufe0f\u20e3|\p{ExtPict}[\p{EMod}\ufe0f]?(?:[\u{e0020}-\u{e007e}]+\u{e007f})?(?:\u200d\p{ExtPict}[\p{EMod}\ufe0f]?)*)|[\p{Cf}\p{DI}]/gu

const webAddress = /https?:\/\/[^\s<>'"]+/i
const webAddresses = new RegExp(webAddress, 'gi')

/** The web addresses in a text, each once, without the punctuation that follows them. */
export const linksIn = (text: string): string[] => [
  ...new Set([...new Set(text.match(webAddresses))].map(withoutSentenceSigns)),
]

/** '' for none. A script's text may hold hundreds more. */
export const firstLinkIn = (text: string): string => withoutSentenceSigns(webAddress.exec(text)?.[0] ?? '')
