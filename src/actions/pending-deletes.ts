/** Messages whose deletion has begun: nothing opens on them, and a second press does nothing. */
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import type { GroupActionMessage, MessageRow } from '../message-view/rows/row-lookup.ts'

export const kvdQxDeletePendingIds = new Set<number>()

/** All that goes with a message: an album's pictures, or the message alone. */
export function kvdQxDeleteIdsFromMessage(message: Message | GroupActionMessage): number[] {
  const { items = [] } = message as Partial<GroupActionMessage>
  const ids = [...items, message].map(({ id }) => num(id))
  return [...new Set(ids)].filter((id) => id > 0)
}

/** Nonces of an album's pictures that are still on their way. */
export const unsentPictures = ({ items = [] }: Partial<GroupActionMessage>): string[] =>
  items.flatMap(({ id, client_nonce: nonce }) => (num(id) > 0 ? [] : (nonce ?? [])))

export const kvdQxDeleteHasPending = (ids: readonly number[]): boolean =>
  ids.some((id) => kvdQxDeletePendingIds.has(id))

export const kvdQxRowIsDeleting = (row: MessageRow | null, message: Message): boolean =>
  row?.dataset.deleteBusy === '1' || kvdQxDeleteHasPending(kvdQxDeleteIdsFromMessage(message))
