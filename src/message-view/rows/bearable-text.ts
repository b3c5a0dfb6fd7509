/**
 * What members write, as rows show it: no text may stop the pages of those who read it, or stand in their way for
 * hundreds of screens. Copying, editing and answering take the message's own text.
 */
import { raw, type Markup } from '../../core/text.ts'
import { rowHtml } from './row-html.ts'

/** So many letters without a blank are no burden, and no more stand between two places where a line may end. */
const pieceLength = 200

/** The breaks that follow show as blanks. Nobody comes so far with words in the message box. */
const mostLineBreaks = 200

/**
 * A text that turns from right to left and back with every letter takes twenty times as long as others. Nobody reads it,
 * and it goes one way; sentences in two languages have fewer turns.
 */
const mostTurns = 1000
const leftward = '[\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc\\u{10800}-\\u{10fff}\\u{1e800}-\\u{1efff}]'
const turn = new RegExp(`(?=\\p{L})${leftward}[^\\p{L}\\p{N}]*(?:\\p{N}|(?!${leftward})\\p{L})`, 'gu')

/** One text, given in its parts: markup in it stays as it is. */
export function bearable(parts: readonly (Markup | string)[]): Markup {
  if (parts.join('').length <= pieceLength) return rowHtml`${parts}`
  let breaks = 0
  const shownBreak = () => (breaks++ < mostLineBreaks ? '\n' : ' ')
  const shown = parts.map((part) => (typeof part === 'string' ? inPieces(part.replaceAll('\n', shownBreak)) : part))
  // A run may go on behind a link.
  const words = parts.filter((part) => typeof part === 'string').join('')
  const turns = (words.match(turn)?.length ?? 0) > mostTurns
  if (!turns && !words.split(longRun).some(isHeavy)) return rowHtml`${shown}`
  const kind = turns ? 'kvdPelorixLongRuns is-one-way' : 'kvdPelorixLongRuns'
  return rowHtml`<span class="${kind}">${joined(shown, lineMayEnd)}</span>`
}

const lineMayEnd = raw('<wbr>')

const longRun = new RegExp(`([^ \\n]{${pieceLength + 1},})`)

/**
 * Latin letters, signs and emoji are light however many they are: who laughs for three hundred letters fills whole lines.
 */
const heavyLetter = /(?!\p{Script=Latin})\p{L}|\p{Bidi_Control}/u
const isHeavy = (part: string, at: number): boolean => at % 2 === 1 && heavyLetter.test(part)

/** Where a piece ends, the next letter may stand a quarter of a pixel further. Who writes at most so much sees it nowhere. */
const lightWords = 2000
const someWords = new RegExp(`[^]{1,${pieceLength}}[^ \\n]*[ \\n]?`, 'g')

/**
 * For thousands of letters without a blank, browsers look for the end of each line again and again: Chromium in scripts
 * that need a dictionary for it, Safari where the direction changes. For thousands of words it does so, too, when they
 * are one piece of text; a comment between them changes nothing else.
 */
const inPieces = (text: string): (Markup | string)[] =>
  text
    .split(longRun)
    .flatMap((part, at) =>
      isHeavy(part, at)
        ? joined(piecesOf(part), lineMayEnd)
        : part.length > lightWords
          ? joined(part.match(someWords)!, raw('<!---->'))
          : part,
    )

const joined = <Piece>(pieces: readonly Piece[], by: Markup): (Markup | Piece)[] =>
  pieces.flatMap((piece, at) => (at ? [by, piece] : [piece]))

/** Letters stay whole, with their marks and all that joins them. Firefox, which may not know them, needs no pieces. */
function piecesOf(run: string): string[] {
  const letters = Intl.Segmenter && new Intl.Segmenter().segment(run)
  const pieces: string[] = []
  for (let from = 0, end; from < run.length; from = end) {
    const last = letters?.containing(from + pieceLength - 1)
    end = last ? last.index + last.segment.length : run.length
    pieces.push(run.slice(from, end))
  }
  return pieces
}
