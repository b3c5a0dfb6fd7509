/** What leaves the log for good. Media would go on playing and keep their memory. */
import { chat } from '../../core/chat.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import { groupItemIds, messageRows, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { isConfirmedRow, seams } from '../../message-view/rows/row-order.ts'

/** The message rows and notices of a log, in order, without the notice that one can't write there. */
export const kvdQxMessageRowsInRootRoot = (root: ParentNode | null): MessageRow[] =>
  [...(root?.children ?? [])].filter((child): child is MessageRow =>
    child.classList.contains('kvdPelorixMsg')
      ? child.hasAttribute('data-mid')
      : child.classList.contains('kvdPelorixSystemNotice') &&
        !child.classList.contains('kvdQxBlockedUnavailableNotice'),
  )

/** The ids of all messages that a row shows, as they stand in a message store. */
export const idsOfRow = (row: MessageRow): string[] => [row.dataset.mid ?? '', ...groupItemIds(row).map(String)]

/** Where a log can be cut so that what was cut off can be fetched again. */
export const rowSeams = (rows: readonly MessageRow[]): number[] => seams(rows.map((row) => idsOfRow(row).map(num)))

/**
 * The oldest rows, for a log that keeps so many of the newest, or a few more. What was refused stays in any case: it is
 * on this device alone, and would not come back with the others.
 */
export const allButNewest = (rows: readonly MessageRow[], count: number): MessageRow[] =>
  rows.slice(0, rowSeams(rows).findLast((at) => at <= rows.length - count) ?? 0).filter(isConfirmedRow)

/** Takes a row out, and its messages out of the store. */
export function kvdQxForgetMessageNodeRoot(row: MessageRow, store: Map<string, Message>): void {
  for (const id of idsOfRow(row)) store.delete(id)
  for (const media of row.querySelectorAll<HTMLMediaElement>('audio, video')) {
    media.pause()
    media.removeAttribute('src')
    media.load()
  }
  row.remove()
}

/** An album keeps its other pictures, and pictures that nothing stands between any longer become one. */
export function forgetMessages(ids: ReadonlySet<number>): void {
  for (const row of messageRows()) {
    const left = row._mediaItems?.filter(({ id }) => !ids.has(num(id)))
    if (left?.length) row._mediaItems = left
    else if (left || ids.has(num(row.getAttribute('data-mid')))) kvdQxForgetMessageNodeRoot(row, chat.msgStore)
  }
  for (const id of ids) chat.msgStore.delete(String(id))
  addMessages([])
}
