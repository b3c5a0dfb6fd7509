/**
 * What one member writes without a break reads as one block: the first message shows the name, the last the face and
 * the time, and a delivery state stands where it changes. This room only marks the rows; the style sheet draws the
 * block. The marks are attributes, since a style rule that looks at neighbours costs a long log dearly.
 */
import { followers } from '../../core/followers.ts'
import { same } from '../../core/names.ts'
import { markLastReads } from '../status/last-reads.ts'
import type { MessageRow } from './row-lookup.ts'

type Continues = (before: MessageRow, row: MessageRow) => boolean

const facesShown = followers<[readonly MessageRow[]]>()

/** Follows rows in which another face may show: new ones, those whose runs have changed, and those drawn again. */
export const onFacesShown = facesShown.add
export const tellFacesShown = facesShown.tell

/** Marks the runs among the rows, given in their order. A separator between two rows ends a run. */
export function kvdChatGroupIncomingMessages(rows: readonly MessageRow[]): void {
  markRuns(rows, 'run', ofOneSender)
  markRuns(
    rows,
    'chat-run',
    (before, row) => isIncomingUnread(before) && isIncomingUnread(row) && ofOneSender(before, row),
  )
  markRuns(rows, 'story-run', ofOneStory)
  for (const row of rows) markRepeatedStatus(row)
  markLastReads()
  tellFacesShown(rows)
}

/** Marks an own row when the next one shows the same delivery state. */
export function markRepeatedStatus(row: Element | null): void {
  if (!row) return
  const status = row.getAttribute('data-status')
  mark(row, 'data-status-repeated', Boolean(status) && row.nextElementSibling?.getAttribute('data-status') === status)
}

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
