/**
 * What one member writes without a break reads as one block: the first message shows the name, the last the face and
 * the time, and a delivery state stands where it changes. This room only marks the rows; the style sheet draws the
 * block. The marks are attributes, since a style rule that looks at neighbours costs a long log dearly.
 */
import { followers } from '../../core/followers.ts'
import { same } from '../../core/names.ts'
import { followsNews } from '../log/log-end.ts'
import { markLastReads } from '../status/last-reads.ts'
import type { MessageRow } from './row-lookup.ts'

type Continues = (before: MessageRow, row: MessageRow) => boolean

const facesShown = followers<[readonly MessageRow[]]>()

/** Follows rows in which another face may show: new ones, those whose runs have changed, and those drawn again. */
export const onFacesShown = facesShown.add
export const tellFacesShown = facesShown.tell

/** Rows that have been on screen with their marks. */
const settled = new WeakSet<Element>()
let newest: MessageRow | undefined

/**
 * Marks the runs among the rows, given in their order. A separator between two rows ends a run. What a later message
 * makes needless under an earlier one goes with the next message that comes, since the rows then move anyway: not for
 * whoever reads further up.
 */
export function kvdChatGroupIncomingMessages(rows: readonly MessageRow[]): void {
  const moves = rows.at(-1) !== newest && followsNews()
  newest = rows.at(-1)
  markRuns(rows, 'run', ofOneSender)
  markRuns(
    rows,
    'chat-run',
    (before, row) => isIncomingUnread(before) && isIncomingUnread(row) && ofOneSender(before, row),
  )
  markRuns(rows, 'story-run', ofOneStory)
  for (const row of rows) markRepeatedStatus(row, moves || !settled.has(row))
  for (const row of rows) settled.add(row)
  markLastReads(moves)
  tellFacesShown(rows)
}

const changed = new Set<Element>()

/** Several change at once, and how they look together counts. */
export function statusHasChanged(row: MessageRow): void {
  if (!changed.size) queueMicrotask(markChanged)
  changed.add(row)
}

function markChanged(): void {
  for (const row of changed) {
    markRepeatedStatus(row)
    if (row.previousElementSibling) markRepeatedStatus(row.previousElementSibling)
  }
  changed.clear()
}

/** Marks an own row when the next one tells as much of its delivery. `mayHide`: the row may lose its line now. */
function markRepeatedStatus(row: Element, mayHide = false): void {
  const isRepeated = tellsAsMuch(row.nextElementSibling, row.getAttribute('data-status'))
  if (!isRepeated || mayHide) mark(row, 'data-status-repeated', isRepeated)
}

/** One that is on its way will soon have been delivered too, but not read. */
function tellsAsMuch(next: Element | null, status: string | null): boolean {
  if (!next || !status) return false
  return status === 'read' ? next.matches('[data-status="read"]') : next.matches(onItsWay)
}

const onItsWay = '.kvdQxSendPending, .kvdQxOfflinePending, [data-status="sent"], [data-status="delivered"]'

function markRuns(rows: readonly MessageRow[], kind: string, continues: Continues): void {
  let continued = false
  rows.forEach((row, at) => {
    const next = rows[at + 1]
    const followed = Boolean(next) && row.nextElementSibling === next && continues(row, next!)
    mark(row, `data-${kind}-continued`, continued)
    mark(row, `data-${kind}-followed`, followed)
    continued = followed
  })
}

function ofOneSender(before: MessageRow, row: MessageRow): boolean {
  const sender = row.getAttribute('data-sender')
  return Boolean(sender) && same(before.getAttribute('data-sender'), sender)
}

/** Reactions of one member to one story: its picture stands over the first. */
const ofOneStory = (before: MessageRow, row: MessageRow): boolean =>
  reactedStory(row) !== undefined && reactedStory(before) === reactedStory(row) && ofOneSender(before, row)

const reactedStory = ({ __kvdMsg: message }: MessageRow): string | undefined =>
  message?.deleted_at ? undefined : message?.client_nonce?.match(/^story\.\w+\.\w+\.r/)?.[0]

const isIncomingUnread = (row: MessageRow): boolean =>
  row.__kvdMsg?.was_unread_for_me === 1 &&
  row.getAttribute('data-mine') !== '1' &&
  row.getAttribute('data-msg-deleted') !== '1' &&
  row.firstElementChild?.classList.contains('kvdPelorixMsgInner') === true

function mark(row: Element, attribute: string, on: boolean): void {
  if (row.hasAttribute(attribute) !== on) row.toggleAttribute(attribute, on)
}
