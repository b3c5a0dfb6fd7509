/** Texts of members on their way into the database: what cannot be shown goes, everything else stays as written. */
import { withoutSentenceSigns } from '../../../src/core/text.ts'
import { Refusal } from '../ground/refusal.ts'

/** The client's composer ends at 1200, not counting line breaks; other clients may be more generous. */
const longestBody = 10_000

export function messageBody(written: unknown): string {
  const body = (typeof written === 'string' ? written : '').replace(/\r\n?/g, '\n').replace(unshowable, '')
  if (body.length > longestBody)
    throw new Refusal('too_long', { detail: 'Az üzenet túl hosszú. Küldd el több részletben.' })
  return body.trim() ? body : ''
}

/** Control characters but tab and line break, and halves of emoji that a length limit has cut. */
const unshowable = /(?![\t\n])\p{Cc}|\p{Cs}/gu

/** On one line, so that it can stand in a title or in a header. */
export const oneLine = (text: string, longest: number): string =>
  [...text.replace(/[\p{Cc}\p{Cs}\p{Zl}\p{Zp}\s]+/gu, ' ').trim()].slice(0, longest).join('')

/** The first web address in a text, without the punctuation that follows it; '' for none. */
export const firstLink = (text: string): string => withoutSentenceSigns(/https?:\/\/[^\s<>'"]+/i.exec(text)?.[0] ?? '')
