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

/** One text, given in its parts: markup in it stays as it is. */
export function bearable(parts: readonly (Markup | string)[]): Markup {
  if (parts.join('').length <= pieceLength) return rowHtml`${parts}`
  let breaks = 0
  const shownBreak = () => (breaks++ < mostLineBreaks ? '\n' : ' ')
  return rowHtml`${parts.map((part) => (typeof part === 'string' ? breakable(part.replaceAll('\n', shownBreak)) : part))}`
}

const longRun = new RegExp(`([^ \\n]{${pieceLength + 1},})`)

/**
 * For thousands of letters without a blank, browsers look for the end of each line again and again: Chromium in scripts
 * that need a dictionary for it, Safari where the direction changes.
 */
const breakable = (text: string): (Markup | string)[] =>
  text
    .split(longRun)
    .map((part, at) => (at % 2 ? rowHtml`<span class="kvdPelorixLongRun">${inPieces(part)}</span>` : part))

/** Letters stay whole, with their marks and all that joins them. Firefox, which may not know them, needs no pieces. */
function inPieces(run: string): (Markup | string)[] {
  const letters = Intl.Segmenter && new Intl.Segmenter().segment(run)
  const pieces: (Markup | string)[] = []
  for (let from = 0, end; from < run.length; from = end) {
    const last = letters?.containing(from + pieceLength - 1)
    end = last ? last.index + last.segment.length : run.length
    if (from) pieces.push(lineMayEnd)
    pieces.push(run.slice(from, end))
  }
  return pieces
}

const lineMayEnd = raw('<wbr>')
