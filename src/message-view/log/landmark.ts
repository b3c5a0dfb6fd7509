/** What the member reads, told by a row: where it is on the screen, and how far it has moved since. */
import { page } from '../../core/page.ts'
import { findRow, kvdQxDateAdjacentMessageV1, kvdQxRowByMid, type MessageRow } from '../rows/row-lookup.ts'

export interface Landmark {
  row: MessageRow
  /** Of the log: with another one all its lines have broken anew. */
  width: number
  /**
   * Keyboard, composer and window take room from the log: what stood at its lower edge was being read, and stays there. What
   * is pinned stays on the screen where it is. Undefined when nothing is left that could tell.
   */
  movedBy(isPinned: boolean): number | undefined
}

export function landmark(row: MessageRow): Landmark {
  const log = page.log.getBoundingClientRect()
  const below = kvdQxDateAdjacentMessageV1(row, 1)
  const moved = follow(row, log)
  // The row may be taken back.
  const movedBelow = below ? follow(below, log) : () => undefined
  return { row, width: log.width, movedBy: (isPinned) => moved(isPinned) ?? movedBelow(isPinned) }
}

function follow(row: MessageRow, log: DOMRect): Landmark['movedBy'] {
  const before = row.getBoundingClientRect()
  const above = (log.top - before.top) / before.height
  // Names come and go above the words, and much below them. Of a row that the log's upper edge cuts the end is read.
  const isCut = above > 0 && before.bottom < log.bottom
  const edgeOf = (now: MessageRow): number =>
    isCut
      ? now.getBoundingClientRect().bottom
      : (now.querySelector('.kvdPelorixBubblePack') ?? now).getBoundingClientRect().top
  const edge = edgeOf(row)

  return (isPinned) => {
    const now = rowNow(row)
    if (!now) return undefined
    const { top, bottom, width } = page.log.getBoundingClientRect()
    if (width === log.width) return edgeOf(now) - edge - (isPinned ? 0 : bottom - log.bottom)
    const box = now.getBoundingClientRect()
    return box.top + above * box.height - top
  }
}

/** It may have been drawn into a new element. */
export const rowNow = (row: MessageRow): MessageRow | undefined =>
  row.isConnected ? row : (kvdQxRowByMid(row.dataset.mid) ?? undefined)

/** Looked for from a row that was in view before: a scroll leads to one of those beside it. */
export function firstInView(near: MessageRow | undefined): MessageRow | undefined {
  const { top } = page.log.getBoundingClientRect()
  const isInView = (row: MessageRow | null): boolean => row !== null && row.getBoundingClientRect().bottom > top
  const beside = kvdQxDateAdjacentMessageV1
  let row = near?.isConnected ? near : findRow(() => true)
  while (row && isInView(beside(row, -1))) row = beside(row, -1)
  while (row && !isInView(row)) row = beside(row, 1)
  return row ?? undefined
}
