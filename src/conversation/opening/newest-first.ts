/**
 * An opened conversation shows what is in view first: a dozen rows are laid out and painted several times as fast as a
 * hundred. The others join above them right after that paint, and nothing on the screen moves.
 */
import { page } from '../../core/page.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { scrollToEnd } from '../../message-view/log/log-place.ts'
import { holdLog } from '../../message-view/log/steady-log.ts'
import { kvdQxSyncDateSeparatorsV1 } from '../../message-view/times/date-separators.ts'

const dozen = 12
/** The first row may lose its name and its date to those above it. */
const sparePx = 100

let addRest: (() => void) | undefined

/** Puts pieces into an empty log, the last ones first: as many as fill the view, and at least so many. */
export function addNewestFirst<Piece>(pieces: readonly Piece[], add: (some: Piece[]) => void, least = 0): void {
  const left = [...pieces]
  const addLast = (count: number) => {
    add(left.splice(-count))
    // Before the browser lays the rows out: afterwards it would have to do so again.
    kvdQxSyncDateSeparatorsV1(page.log, false)
  }
  addLast(least + dozen)
  while (left.length && !isFull()) addLast(dozen)
  // While the layout is at hand: in the next frame, who has a mouse would first get the tools of another row.
  scrollToEnd()
  addRest = left.length ? () => addLast(left.length) : undefined
  if (left.length) kvdQxAfterPaintOrTimeoutV685(joinRest)
}

const isFull = ({ scrollHeight, clientHeight } = page.log): boolean => scrollHeight > clientHeight + sparePx

/** For whoever needs all rows now. */
export function joinRest(): void {
  const add = addRest
  if (!add) return
  addRest = undefined
  const release = holdLog()
  add()
  release()
}
