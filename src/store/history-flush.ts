/** Writes at once what waits for an idle moment: the page goes into the background or ends. */
import { guard } from '../core/guard.ts'
import { flushMessageCache } from './message-cache.ts'
import { flushStateCache } from './state-cache.ts'
import { kvdQxHistoryJournalPendingV1 } from './write-journal.ts'

export function kvdQxFlushHistoryCacheV1(): void {
  guard(kvdQxHistoryJournalPendingV1)
  flushMessageCache()
  guard(flushStateCache)
}
