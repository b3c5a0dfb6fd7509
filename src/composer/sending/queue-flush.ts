/**
 * Sends what the queue holds: one message at a time, in the order of writing. The answer decides whether an item is
 * done, refused, or waits for another attempt; the server stores a message once however often it arrives.
 */
import { msUntil, wait } from '../../core/clock.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { num } from '../../core/text.ts'
import { fileUnread, kvdQxIsOfflineApiError } from '../../core/wire/api-failures.ts'
import { kvdQxIsDefinitelyOfflineV537, kvdQxMayRecoverWhileHiddenV621, kvdQxNetMark } from '../../core/wire/network.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { qxClearDraftFor } from '../box/drafts.ts'
import { rememberRefused } from './confirmed-nonces.ts'
import { takeOverSend } from './confirmed-sends.ts'
import { goingUp, kvdQxOfflineRemoveRenderedRowV772, repaintQueued } from './queued-rows.ts'
import { noRoom, passingRefusals, verdictOf, type SendAnswer } from './send-answer.ts'
import {
  changeQueueItem,
  kvdQxOfflineQueueLoad,
  kvdQxOfflineQueueSave,
  kvdQxOfflineRemoveByNonce,
  nonceOf,
  ownQueue,
  putBackLostItems,
  type OfflineQueueItem,
} from './send-queue.ts'
import { tellOfRefusal } from './send-refusals.ts'
import { sendFileItem, sendTextItem } from './send-request.ts'

const offlineWaitMs = 5000
const uncertainWaitMs = 2800
const longestWaitMs = 60_000
/** A random part keeps many devices from coming back at the same moment. */
const spreadMs = 500

/** A file that takes longer goes on beside what was written after it. */
const longestHoldUpMs = 8000

let timer = 0
/** By the clock that nobody puts right. */
let dueAt = 0
let busy = false
let pass: Promise<void> | undefined
let askedAgain = false

/** Starts a pass after the delay; one that is due earlier stays. */
export function kvdQxScheduleOfflineFlush(delay: number): void {
  const wait = Math.max(0, delay)
  const due = performance.now() + wait
  if (busy) askedAgain = true
  if (busy || (timer && dueAt <= due)) return
  clearTimeout(timer)
  dueAt = due
  timer = window.setTimeout(() => {
    timer = 0
    void flush()
  }, wait)
}

/** Starts a pass at once. Its first request leaves before the browser draws anything. */
export function flushNow(): void {
  clearTimeout(timer)
  timer = 0
  askedAgain = true
  void flush()
}

async function flush(): Promise<void> {
  if (busy || !kvdQxMayRecoverWhileHiddenV621()) return
  const queue = ownQueue()
  if (!queue.length) return
  if (!nextDue(queue)) {
    if (!kvdQxIsDefinitelyOfflineV537()) kvdQxScheduleOfflineFlush(Math.max(500, nearestWait(queue)))
    return
  }
  busy = true
  askedAgain = false
  pass = guardAsync(sendAllDue)
  await pass
  busy = false
  const left = ownQueue()
  if (left.length) kvdQxScheduleOfflineFlush(askedAgain ? 0 : Math.max(700, nearestWait(left)))
}

/** Settles when what the queue can send now has gone. */
export const queueRests = (): Promise<void> => Promise.resolve(pass)

async function sendAllDue(): Promise<void> {
  const tried = new Set<string>()
  while (await sendNext(tried));
}

/** Sends the first item that is due. Answers whether the next one may follow. */
async function sendNext(tried: Set<string>): Promise<boolean> {
  putBackLostItems()
  const item = nextDue(ownQueue(), tried)
  if (!item) return false
  tried.add(nonceOf(item))
  if (item.kind === 'media') {
    const isSent = aloneAmongTabs(() => sendItem(item, sendFileItem))
    return Promise.race([isSent, wait(longestHoldUpMs).then(() => true)])
  }
  return sendItem(item, sendTextItem)
}

/**
 * Sends queued files beside the texts that follow, in their order. What must wait, or what the site doesn't take now, is
 * left to the next passes.
 */
export async function sendFilesNow(nonces: readonly string[]): Promise<void> {
  await aloneAmongTabs(async () => {
    for (const nonce of nonces) {
      const queue = oldestFirst(ownQueue())
      const item = queue.find((queued) => nonceOf(queued) === nonce)
      const first = queue.find(
        (queued) => queued.conversation_id === item?.conversation_id && !isStuck(nonceOf(queued)),
      )
      // What is left of before goes first.
      if (item !== first || (item && isHeldBack(item, queue))) break
      const answer = item && (await answerTo(item, sendFileItem))
      if (answer) guard(() => settle(item, answer))
      if (answer && verdictOf(answer) === 'offline') break
    }
    return true
  })
  if (ownQueue().length) kvdQxScheduleOfflineFlush(700)
}

async function sendItem(
  item: OfflineQueueItem,
  request: (item: OfflineQueueItem) => Promise<SendAnswer>,
): Promise<boolean> {
  const answer = await answerTo(item, request)
  return guard(() => settle(item, answer), false)
}

const unread: SendAnswer = { ok: false, err: fileUnread, retry: 1 }

const answerTo = (
  item: OfflineQueueItem,
  request: (item: OfflineQueueItem) => Promise<SendAnswer>,
): Promise<SendAnswer> => guardAsync(() => request(item), unread)

const lockName = 'kvd-chat-send-queue'
let sendsFiles = false

/**
 * Two tabs may send the same text: the server knows it again. A file takes too long for that: while one tab sends files,
 * the others pass theirs over, and so does this one's next pass.
 */
async function aloneAmongTabs(step: () => Promise<boolean>): Promise<boolean> {
  if (sendsFiles) return true
  sendsFiles = true
  // A browser that stores nothing has no right to locks. The step itself never fails.
  const passed = navigator.locks
    ? navigator.locks.request(lockName, { ifAvailable: true }, (lock) => !lock || step()).catch(step)
    : step()
  return passed.finally(() => (sendsFiles = false))
}

/** How often an item has failed although the site could be reached; after a few times it holds back no others. */
const troubles = new Map<string, number>()
const troublesThatHoldBack = 5

const isStuck = (nonce: string): boolean => (troubles.get(nonce) ?? 0) > troublesThatHoldBack

/** Answers whether it still holds back others. */
function noteTrouble(nonce: string): boolean {
  troubles.set(nonce, (troubles.get(nonce) ?? 0) + 1)
  return !isStuck(nonce)
}

/** Each attempt takes the whole file up again, at the member's cost. */
const roomWaitMs = 15 * 60_000

function retryIn({ next_retry_at, err }: OfflineQueueItem): number {
  return msUntil(num(next_retry_at), spreadMs + (err === noRoom ? roomWaitMs : longestWaitMs))
}

const oldestFirst = (queue: readonly OfflineQueueItem[]): OfflineQueueItem[] =>
  queue.toSorted((one, other) => one.created_at - other.created_at)

/** What waits for its next attempt holds back what was written after it there; what waits for room, only files. */
function isHeldBack(item: OfflineQueueItem, queue: readonly OfflineQueueItem[]): boolean {
  return queue.slice(0, queue.indexOf(item)).some((earlier) => {
    if (earlier.conversation_id !== item.conversation_id || !retryIn(earlier)) return false
    if (earlier.err === noRoom) return item.kind === 'media'
    // A line that breaks is no reason to let texts change places. It may never last for a film.
    if (earlier.kind === 'text' && kvdQxIsOfflineApiError(earlier)) return true
    return !isStuck(nonceOf(earlier))
  })
}

/**
 * Reads the queue once, and tells whether a text that was written in a conversation before a second still has to go. One
 * that is stuck holds nobody up.
 */
export function textsAhead(): (conversation: number, written: number) => boolean {
  const texts = ownQueue().filter((item) => item.kind === 'text' && !isStuck(nonceOf(item)))
  return (conversation, written) =>
    texts.some((text) => text.conversation_id === conversation && text.created_at < written)
}

/**
 * The oldest item that may go now. Before it goes what is stuck of the texts that were written earlier there: it may have
 * been the site that took none.
 */
function nextDue(
  queue: readonly OfflineQueueItem[],
  tried: ReadonlySet<string> = new Set(),
): OfflineQueueItem | undefined {
  const all = oldestFirst(queue)
  const free = all.filter((item) => !tried.has(nonceOf(item)) && !goingUp.has(nonceOf(item)))
  const due = free.find((item) => !retryIn(item) && !isHeldBack(item, all))
  return free.find(
    (item) =>
      item === due || (item.kind === 'text' && item.conversation_id === due?.conversation_id && isStuck(nonceOf(item))),
  )
}

/** Acts on an answer. Answers whether the pass may go on: not against a network that fails. */
function settle(item: OfflineQueueItem, answer: SendAnswer): boolean {
  const nonce = nonceOf(item)
  const verdict = verdictOf(answer)
  if (verdict === 'offline') {
    kvdQxOfflineMarkRetry(nonce, answer.err, offlineWaitMs)
    kvdQxNetMark(false)
    return false
  }
  if (answer.err === noRoom) {
    kvdQxOfflineMarkRetry(nonce, noRoom, roomWaitMs)
    repaintQueued(item.conversation_id, [nonce])
    return true
  }
  if (verdict === 'uncertain') {
    kvdQxOfflineMarkRetry(nonce, answer.err || 'delivery_unknown', uncertainWaitMs)
    return !noteTrouble(nonce)
  }
  troubles.delete(nonce)
  const isNews = verdict === 'sent' || rememberRefused(nonce)
  kvdQxOfflineRemoveByNonce(nonce, verdict === 'sent')
  if (verdict === 'sent') {
    takeOverSend(answer, item.conversation_id, nonce)
    qxClearDraftFor(item.conversation_id, item.body)
    kvdQxHomeStateChangedV770(80)
  } else {
    kvdQxOfflineRemoveRenderedRowV772(nonce)
    if (isNews) tellOfRefusal(answer, item)
  }
  return true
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

/** Time until the first waiting item is due, in ms; 0 when none waits. */
function nearestWait(items: readonly OfflineQueueItem[]): number {
  const waits = items.map(retryIn).filter(Boolean)
  return waits.length ? Math.min(...waits) : 0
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
    return wasOffline || !kvdQxIsOfflineApiError(item) || noteTrouble(nonceOf(item))
  })
  if (!released.length) return
  const dueNow = { next_retry_at: 0, retry_count: 0, sending: 0 }
  kvdQxOfflineQueueSave(queue.map((item) => (released.includes(item) ? { ...item, ...dueNow } : item)))
}
