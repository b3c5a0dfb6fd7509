/**
 * Who goes next. In each conversation everything waits for the words that were written before it, and a film or document
 * for other such files, too. Words wait for no file but those that words-behind-files.ts names. What has failed pauses,
 * longer each time, and holds back others until it has failed too often. queue-flush.ts sends what may go.
 */
import { msUntil } from '../../core/clock.ts'
import { num } from '../../core/text.ts'
import { kvdQxIsOfflineApiError } from '../../core/wire/api-failures.ts'
import { goingUp } from './queued-rows.ts'
import { noRoom, passingRefusals } from './send-answer.ts'
import {
  changeQueueItem,
  kvdQxOfflineQueueLoad,
  kvdQxOfflineQueueSave,
  nonceOf,
  type OfflineQueueItem,
} from './send-queue.ts'
import { filesBefore } from './words-behind-files.ts'

/** Where something stands that waits: in the queue, or among the photos of the page's outbox. */
interface Place extends Pick<OfflineQueueItem, 'conversation_id' | 'created_at' | 'after_files'> {
  kind: OfflineQueueItem['kind'] | 'photo'
}

/**
 * The oldest item that may go now. Before it go the words there that are stuck: it may have been the site that took none.
 */
export function nextDue(
  queue: readonly OfflineQueueItem[],
  tried: ReadonlySet<string> = new Set(),
): OfflineQueueItem | undefined {
  const free = queue
    .filter((item) => !tried.has(nonceOf(item)) && !goingUp.has(nonceOf(item)))
    .toSorted((one, other) => one.created_at - other.created_at)
  const due = free.find((item) => !pauseOf(item) && !mustWait(item, queue))
  return due && (free.find((item) => item.kind === 'text' && isBefore(item, due)) ?? due)
}

/** Whether something has to go first. */
export const mustWait = (item: Place, queue: readonly OfflineQueueItem[]): boolean =>
  filesBefore(item).length > 0 ||
  queue.some(
    (earlier) => isBefore(earlier, item) && (earlier.kind === 'text' || item.kind === 'media') && !isStuck(earlier),
  )

const isBefore = (earlier: Place, item: Place): boolean =>
  earlier.conversation_id === item.conversation_id && earlier.created_at < item.created_at

/** How often an item has failed although the site could be reached. */
const troubles = new Map<string, number>()
const troublesThatHoldBack = 5

/** It holds back no others. A line that breaks is no reason to let words change places, though. */
const isStuck = (item: OfflineQueueItem): boolean =>
  (troubles.get(nonceOf(item)) ?? 0) > troublesThatHoldBack && !(item.kind === 'text' && kvdQxIsOfflineApiError(item))

/** Answers whether it is worth another attempt soon. */
export function noteTrouble(item: OfflineQueueItem): boolean {
  const count = (troubles.get(nonceOf(item)) ?? 0) + 1
  troubles.set(nonceOf(item), count)
  return count <= troublesThatHoldBack
}

export const forgetTroubles = (item: OfflineQueueItem): void => void troubles.delete(nonceOf(item))

const longestPauseMs = 60_000
/** Each attempt takes the whole file up again, at the member's cost. */
export const roomPauseMs = 15 * 60_000
/** A random part keeps many devices from coming back at the same moment. */
const spreadMs = 500

/** Time until the next attempt, in ms. */
const pauseOf = ({ next_retry_at, err }: OfflineQueueItem): number =>
  msUntil(num(next_retry_at), spreadMs + (err === noRoom ? roomPauseMs : longestPauseMs))

/** The shortest pause, in ms; 0 when none pauses. */
export function shortestPause(queue: readonly OfflineQueueItem[]): number {
  const pauses = queue.map(pauseOf).filter(Boolean)
  return pauses.length ? Math.min(...pauses) : 0
}

/** Has an item pause before its next attempt, longer each time. Answers for how many ms, 0 when it is not queued. */
export function kvdQxOfflineMarkRetry(nonce: string, code = '', baseMs = 2500): number {
  const queued = kvdQxOfflineQueueLoad().find((item) => nonceOf(item) === nonce)
  if (!queued) return 0
  const attempt = Math.max(0, num(queued.retry_count)) + 1
  const grown = Math.round(Math.max(1200, baseMs) * 1.75 ** Math.min(6, attempt - 1))
  const pause = Math.min(Math.max(longestPauseMs, baseMs), grown) + Math.floor(Math.random() * spreadMs)
  const err = (code || 'válasz ellenőrzése').slice(0, 80)
  changeQueueItem(nonce, { retry_count: attempt, next_retry_at: Date.now() + pause, err })
  return pause
}

/**
 * The server has answered something: what waits for the network need not wait any longer. An answer that was not the
 * server's came over a network that was there: unless that was lost meanwhile, the next one will be the same. So it is
 * with what breaks off again and again while everything else gets through.
 */
export function releaseQueueWaits(wasOffline: boolean): void {
  const queue = kvdQxOfflineQueueLoad()
  const others = [...passingRefusals, noRoom, ...(wasOffline ? [] : ['bad_json'])]
  const released = queue.filter((item) => {
    if (!item.next_retry_at || others.includes(item.err ?? '')) return false
    return wasOffline || !kvdQxIsOfflineApiError(item) || noteTrouble(item)
  })
  if (!released.length) return
  const dueNow = { next_retry_at: 0, retry_count: 0, sending: 0 }
  kvdQxOfflineQueueSave(queue.map((item) => (released.includes(item) ? { ...item, ...dueNow } : item)))
}
