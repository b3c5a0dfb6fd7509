/**
 * The order of the rows, whatever the order in which they arrive. Messages that the server has stand by their id, and
 * what is on its way to it comes after them all, since that is where it will arrive. What has been refused stays by the
 * second in which it was written. Separators and notices between the rows are not ordered: they follow later.
 */
import { unconfirmedOrder } from '../../core/model/message-signatures.ts'
import { page } from '../../core/page.ts'
import { messagesIn } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { groupItemIds, isMessageRow, messageRows, type MessageRow } from './row-lookup.ts'

/** The notice that one can't write here is always the last thing in the log. */
const tailNotice = '[data-kvd-blocked-notice="1"], [data-kvd-readonly-notice="1"]'

const isConfirmed = (order: number): boolean => order > 0 && order < unconfirmedOrder

/** The id by which a row is ordered; the largest safe number while the server has no id for it. */
export function kvdQxRowOrderIdV734(row: HTMLElement | null | undefined): number {
  if (!row) return unconfirmedOrder
  // Asked for by the thousand: `dataset` would take ten times as long.
  const stamped = num(row.getAttribute('data-order-id'))
  if (stamped > 0) return stamped
  const pictures = row.dataset.mediaGroup === '1' ? groupItemIds(row) : []
  if (pictures.length) return Math.max(...pictures)
  const id = num(row.dataset.mid)
  return id > 0 ? id : unconfirmedOrder
}

/** It, or a picture of it, is on its way to the server. */
const isUnderWay = ({ __kvdMsg: shown }: MessageRow): boolean =>
  shown !== undefined && messagesIn(shown).some((message) => message._send_pending === 1)

const placeOf = (row: MessageRow): number => (isUnderWay(row) ? unconfirmedOrder : kvdQxRowOrderIdV734(row))

const isSlow = ({ __kvdMsg: shown }: MessageRow): boolean =>
  shown !== undefined && messagesIn(shown).some((message) => message._slow === 1)

const createdAt = (row: MessageRow): number => num(row.dataset.createdAt) || num(row.__kvdMsg?.created_at)

/** Negative when the first row goes first, 0 when they keep the order of their arrival. */
function kvdQxCompareMessageRowsV748(one: MessageRow, other: MessageRow): number {
  const order = placeOf(one)
  const otherOrder = placeOf(other)
  if (isConfirmed(order) && isConfirmed(otherOrder)) return order - otherOrder
  const underWay = isUnderWay(one)
  if (underWay !== isUnderWay(other)) return underWay ? 1 : -1
  if (underWay && isSlow(one) !== isSlow(other)) return isSlow(one) ? 1 : -1
  const created = createdAt(one)
  const otherCreated = createdAt(other)
  if (created > 0 && otherCreated > 0 && created !== otherCreated) return created - otherCreated
  return order - otherOrder
}

/** What new rows at the end go before: the tail notice, or nothing. */
function endOfRows(log: HTMLElement): Element | null {
  let child = log.lastElementChild
  while (child && !isMessageRow(child) && !child.matches(tailNotice)) child = child.previousElementSibling
  return isMessageRow(child) ? null : child
}

/** The server has what the row shows. */
export const isConfirmedRow = (row: MessageRow): boolean => kvdQxRowOrderIdV734(row) < unconfirmedOrder

export const confirmedRows = (): MessageRow[] => messageRows().filter(isConfirmedRow)

function standsRight(row: MessageRow): boolean {
  if (row.parentElement !== page.log) return false
  const rows = messageRows()
  const place = rows.indexOf(row)
  const [last, next] = [rows[place - 1], rows[place + 1]]
  return (
    (!last || kvdQxCompareMessageRowsV748(last, row) <= 0) && (!next || kvdQxCompareMessageRowsV748(row, next) <= 0)
  )
}

/**
 * The places at which rows can be cut apart, for their lists of ids: all messages above are older than all below. An
 * album stands where its newest picture does, and others may have written since its oldest; but whoever fetches what was
 * cut off asks by one id.
 */
export function seams(rows: readonly (readonly number[])[]): number[] {
  const confirmed = rows.map((ids) => ids.filter((id) => id > 0))
  const oldestFrom = [Infinity]
  for (const ids of confirmed.toReversed()) oldestFrom.unshift(Math.min(oldestFrom[0]!, ...ids))
  let newestAbove = 0
  return oldestFrom.flatMap((oldestBelow, at) => {
    newestAbove = Math.max(newestAbove, ...(confirmed[at - 1] ?? []))
    return newestAbove < oldestBelow ? at : []
  })
}

/** Puts a row in its place; one that is in the log already moves there. */
export function insertMsgSorted(row: MessageRow): void {
  const { log } = page
  if (!log || standsRight(row)) return
  const end = endOfRows(log)
  const before = (sibling: Element | null | undefined): MessageRow | null => {
    let other = sibling
    while (other && (other === row || !isMessageRow(other))) other = other.previousElementSibling
    return (other as MessageRow) ?? null
  }
  const last = before(end ? end.previousElementSibling : log.lastElementChild)
  const isNewest = !last || kvdQxCompareMessageRowsV748(last, row) <= 0
  const next = isNewest
    ? end
    : (messageRows().find((other) => other !== row && kvdQxCompareMessageRowsV748(other, row) > 0) ?? end)
  if (row.parentElement !== log || row.nextElementSibling !== next) log.insertBefore(row, next)
}

/**
 * Puts the rows that are not in the page yet in their places, neighbours in one step. Rows in a fragment count as
 * not in the page. Answers how many there were.
 */
export function kvdQxCommitResidentRowsV737(rows: readonly MessageRow[]): number {
  const { log } = page
  const fresh = rows.filter((row) => !row.isConnected)
  if (!log || !fresh.length) return 0
  const confirmed = fresh.filter((row) => isConfirmed(placeOf(row))).sort(kvdQxCompareMessageRowsV748)
  const anchorOf = anchors(messageRows(), endOfRows(log))
  const neighbours = document.createDocumentFragment()
  let anchor: Element | null = null
  for (const row of confirmed) {
    const next = anchorOf(row)
    if (next !== anchor) log.insertBefore(neighbours, anchor)
    anchor = next
    neighbours.append(row)
  }
  log.insertBefore(neighbours, anchor)
  for (const row of fresh) if (!row.isConnected) insertMsgSorted(row)
  return fresh.length
}

/**
 * Answers what a row goes before, for rows asked about in rising order: the row after the last one of the log that
 * belongs above it. One that the server doesn't have may stand among those that it has: it is passed, but ends no search.
 */
function anchors(resident: MessageRow[], end: Element | null): (row: MessageRow) => Element | null {
  let cursor = 0
  return (row) => {
    for (let at = cursor; at < resident.length; at++) {
      const other = resident[at]!
      if (kvdQxCompareMessageRowsV748(other, row) <= 0) cursor = at + 1
      else if (isConfirmed(placeOf(other))) break
    }
    return resident[cursor] ?? end
  }
}
