/**
 * When each waiting message may go: in the order of writing, after a pause when an attempt has failed, and past others
 * that fail again and again. queue-flush.ts sends them.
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
  ownQueue,
  type OfflineQueueItem,
} from './send-queue.ts'

const longestWaitMs = 60_000
/** Each attempt takes the whole file up again, at the member's cost. */
export const roomWaitMs = 15 * 60_000
/** A random part keeps many devices from coming back at the same moment. */
const spreadMs = 500

/** How often an item has failed although the site could be reached; after a few times it holds back no others. */
const troubles = new Map<string, number>()
const troublesThatHoldBack = 5

const isStuck = (item: OfflineQueueItem): boolean => (troubles.get(nonceOf(item)) ?? 0) > troublesThatHoldBack

/** Answers whether it still holds back others. */
export function noteTrouble(item: OfflineQueueItem): boolean {
  troubles.set(nonceOf(item), (troubles.get(nonceOf(item)) ?? 0) + 1)
  return !isStuck(item)
}

export const forgetTroubles = (item: OfflineQueueItem): void => void troubles.delete(nonceOf(item))

function retryIn({ next_retry_at, err }: OfflineQueueItem): number {
  return msUntil(num(next_retry_at), spreadMs + (err === noRoom ? roomWaitMs : longestWaitMs))
}

/** Time until the first waiting item is due, in ms; 0 when none waits. */
export function nearestWait(items: readonly OfflineQueueItem[]): number {
  const waits = items.map(retryIn).filter(Boolean)
  return waits.length ? Math.min(...waits) : 0
}

const oldestFirst = (queue: readonly OfflineQueueItem[]): OfflineQueueItem[] =>
  queue.toSorted((one, other) => one.created_at - other.created_at)

/** What was written before an item in its conversation, of a sorted queue. */
const before = (item: OfflineQueueItem, queue: readonly OfflineQueueItem[]): OfflineQueueItem[] =>
  queue.slice(0, queue.indexOf(item)).filter(({ conversation_id }) => conversation_id === item.conversation_id)

/** What waits for its next attempt holds back what was written after it there; what waits for room, only files. */
const isHeldBack = (item: OfflineQueueItem, queue: readonly OfflineQueueItem[]): boolean =>
  before(item, queue).some((earlier) => {
    if (!retryIn(earlier)) return false
    if (earlier.err === noRoom) return item.kind === 'media'
    // A line that breaks is no reason to let texts change places. It may never last for a film.
    return (earlier.kind === 'text' && kvdQxIsOfflineApiError(earlier)) || !isStuck(earlier)
  })

/**
 * The oldest item that may go now. Before it goes what is stuck of the texts that were written earlier there: it may have
 * been the site that took none.
 */
export function nextDue(
  queue: readonly OfflineQueueItem[],
  tried: ReadonlySet<string> = new Set(),
): OfflineQueueItem | undefined {
  const all = oldestFirst(queue)
  const free = all.filter((item) => !tried.has(nonceOf(item)) && !goingUp.has(nonceOf(item)))
  const due = free.find((item) => !retryIn(item) && !isHeldBack(item, all))
  return due && (before(due, free).find((item) => item.kind === 'text' && isStuck(item)) ?? due)
}

/** For a file that was just picked: whether nothing that was written before it there still has to go. */
export function isFirst(item: OfflineQueueItem): boolean {
  const queue = oldestFirst(ownQueue())
  const own = queue.find((queued) => nonceOf(queued) === nonceOf(item))!
  return before(own, queue).every(isStuck) && !isHeldBack(own, queue)
}

/**
 * Reads the queue once, and tells whether a text that was written in a conversation before a second still has to go. One
 * that is stuck holds nobody up.
 */
export function textsAhead(): (conversation: number, written: number) => boolean {
  const texts = ownQueue().filter((item) => item.kind === 'text' && !isStuck(item))
  return (conversation, written) =>
    texts.some((text) => text.conversation_id === conversation && text.created_at < written)
}

/** Has an item wait for its next attempt, longer each time. Answers the wait in ms, 0 when it is not queued. */
export function kvdQxOfflineMarkRetry(nonce: string, code = '', baseMs = 2500): number {
  const queued = kvdQxOfflineQueueLoad().find((item) => nonceOf(item) === nonce)
  if (!queued) return 0
  const attempt = Math.max(0, num(queued.retry_count)) + 1
  const grown = Math.round(Math.max(1200, baseMs) * 1.75 ** Math.min(6, attempt - 1))
  const wait = Math.min(Math.max(longestWaitMs, baseMs), grown) + Math.floor(Math.random() * spreadMs)
  const err = (code || 'válasz ellenőrzése').slice(0, 80)
  changeQueueItem(nonce, { retry_count: attempt, next_retry_at: Date.now() + wait, err })
  return wait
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
