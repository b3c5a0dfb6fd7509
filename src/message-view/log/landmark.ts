/** What the member reads, told by one row: where it is on the screen, and how far it has moved since. */
import { page } from '../../core/page.ts'
import { kvdQxRowByMid, messageRows, type MessageRow } from '../rows/row-lookup.ts'

export interface Landmark {
  /**
   * Undefined when the row has gone. Keyboard, composer and window take room from the log: what stood at its lower edge was
   * being read, and stays there. A `pinned` row stays on the screen where it is.
   */
  movedBy(pinned: boolean): number | undefined
  /** The log has another width: all lines have broken anew. */
  hasTurned(): boolean
  /** The same row, where it is now. */
  again(): Landmark | undefined
}

/** Of a row, or of the first one in view. */
export function landmark(given = firstInView()): Landmark | undefined {
  if (!given) return undefined
  const { mid } = given.dataset
  const before = given.getBoundingClientRect()
  const log = page.log.getBoundingClientRect()
  const above = (log.top - before.top) / before.height
  // Names come and go above the words, and much below them. Of a row that the log's upper edge cuts the end is read.
  const isCut = above > 0 && before.bottom < log.bottom
  const edgeOf = (row: MessageRow): number =>
    isCut
      ? row.getBoundingClientRect().bottom
      : (row.querySelector('.kvdPelorixBubblePack') ?? row).getBoundingClientRect().top
  const edge = edgeOf(given)

  // It may have been drawn into a new element.
  const rowNow = (): MessageRow | null => (given.isConnected ? given : kvdQxRowByMid(mid))
  const hasTurned = (): boolean => page.log.getBoundingClientRect().width !== log.width
  return {
    movedBy(pinned) {
      const row = rowNow()
      if (!row) return undefined
      const { top, bottom } = page.log.getBoundingClientRect()
      if (!hasTurned()) return edgeOf(row) - edge - (pinned ? 0 : bottom - log.bottom)
      const now = row.getBoundingClientRect()
      return now.top + above * now.height - top
    },
    hasTurned,
    again: () => landmark(rowNow() ?? undefined),
  }
}

function firstInView(): MessageRow | undefined {
  const rows = messageRows()
  const { top } = page.log.getBoundingClientRect()
  let [first, last] = [0, rows.length - 1]
  while (first < last) {
    const middle = (first + last) >> 1
    if (rows[middle]!.getBoundingClientRect().bottom > top) last = middle
    else first = middle + 1
  }
  return rows[first]
}
