/**
 * Room in the full key-value store. Kept messages only copy what the server has, so they make way for everything that
 * exists nowhere else: texts that wait to be sent, drafts, settings.
 */
import { forget, recall, storedKeys } from '../core/device/device-store.ts'
import { messageCachePrefix } from './message-cache.ts'
import { kvdQxHistoryJournalPrefixV1 } from './write-journal.ts'

/** Drops the oldest copy. False when none is left. */
export function dropSpareCopy(): boolean {
  const keys = storedKeys()
  const copies = keys.filter((key) => key.startsWith(messageCachePrefix))
  const oldest = copies.map((key) => ({ key, at: writtenAt(key) })).sort((one, other) => one.at - other.at)[0]?.key
  const spare = oldest ?? keys.find((key) => key.startsWith(kvdQxHistoryJournalPrefixV1))
  if (!spare) return false
  forget(spare)
  return true
}

/** In ms. Stands at the beginning of a record, which may be long. */
const writtenAt = (key: string): number => Number(/"ts":(\d+)/.exec(recall(key).slice(0, 40))?.[1] ?? 0)
