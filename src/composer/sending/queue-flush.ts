/**
 * Sends what the queue holds: one message at a time, as queue-order.ts says. The answer decides whether an item is done,
 * refused, or waits for another attempt; the server stores a message once however often it arrives.
 */
import { guard, guardAsync } from '../../core/guard.ts'
import { fileUnread } from '../../core/wire/api-failures.ts'
import { kvdQxIsDefinitelyOfflineV537, kvdQxMayRecoverWhileHiddenV621, kvdQxNetMark } from '../../core/wire/network.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { qxClearDraftFor } from '../box/drafts.ts'
import { rememberRefused } from './confirmed-nonces.ts'
import { takeOverSend } from './confirmed-sends.ts'
import {
  forgetTroubles,
  kvdQxOfflineMarkRetry,
  mustWait,
  nextDue,
  noteTrouble,
  roomPauseMs,
  shortestPause,
} from './queue-order.ts'
import { kvdQxOfflineRemoveRenderedRowV772, repaintQueued } from './queued-rows.ts'
import { noRoom, verdictOf, type SendAnswer } from './send-answer.ts'
import { kvdQxOfflineRemoveByNonce, nonceOf, ownQueue, putBackLostItems, type OfflineQueueItem } from './send-queue.ts'
import { isClosed, tellOfRefusal } from './send-refusals.ts'
import { sendFileItem, sendTextItem } from './send-request.ts'

const offlinePauseMs = 5000
const uncertainPauseMs = 2800

let timer = 0
/** By the clock that nobody puts right. */
let dueAt = 0
/** The one that runs. */
let pass: Promise<void> | undefined
let askedAgain = false

/** Starts a pass after the delay; one that is due earlier stays. */
export function kvdQxScheduleOfflineFlush(delay: number): void {
  const wait = Math.max(0, delay)
  const due = performance.now() + wait
  if (pass) askedAgain = true
  if (pass || (timer && dueAt <= due)) return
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
  if (pass || !kvdQxMayRecoverWhileHiddenV621()) return
  const queue = ownQueue()
  if (!queue.length) return
  if (!nextDue(queue)) {
    if (!kvdQxIsDefinitelyOfflineV537()) kvdQxScheduleOfflineFlush(Math.max(500, shortestPause(queue)))
    return
  }
  askedAgain = false
  pass = guardAsync(sendAllDue)
  await pass
  pass = undefined
  const left = ownQueue()
  if (left.length) kvdQxScheduleOfflineFlush(askedAgain ? 0 : Math.max(700, shortestPause(left)))
}

/** Settles when what the queue can send now has gone. */
export const queueRests = (): Promise<void> => Promise.resolve(pass)

async function sendAllDue(): Promise<void> {
  const tried = new Set<string>()
  while (await sendNext(tried));
}

/** Sends the first item that is due; a file beside those that follow. Answers whether the next one may go. */
async function sendNext(tried: Set<string>): Promise<boolean> {
  putBackLostItems()
  const item = nextDue(ownQueue(), tried)
  if (!item) return false
  tried.add(nonceOf(item))
  if (item.kind === 'text') return sendItem(item, sendTextItem)
  void aloneAmongTabs(() => sendItem(item, sendFileItem))
  return true
}

/** Sends files that were just queued, in their order. What must wait, or breaks off, is left to the next passes. */
export async function sendFilesNow(nonces: readonly string[]): Promise<void> {
  await aloneAmongTabs(async () => {
    for (const nonce of nonces) {
      const queue = ownQueue()
      const item = queue.find((queued) => nonceOf(queued) === nonce)
      if (item && (mustWait(item, queue) || !(await sendItem(item, sendFileItem)))) break
    }
  })
  if (ownQueue().length) kvdQxScheduleOfflineFlush(700)
}

const unread: SendAnswer = { ok: false, err: fileUnread, retry: 1 }

async function sendItem(
  item: OfflineQueueItem,
  request: (item: OfflineQueueItem) => Promise<SendAnswer>,
): Promise<boolean> {
  const answer = await guardAsync(() => request(item), unread)
  return guard(() => settle(item, answer), false)
}

const lockName = 'kvd-chat-send-queue'
let sendsFiles = false

/**
 * Two tabs may send the same text: the server knows it again. A file takes too long for that: while one tab sends files,
 * the others pass theirs over, and so does this one's next pass.
 */
async function aloneAmongTabs(step: () => Promise<unknown>): Promise<void> {
  if (sendsFiles) return
  sendsFiles = true
  // A browser that stores nothing has no right to locks.
  const passed = navigator.locks
    ? navigator.locks.request(lockName, { ifAvailable: true }, (lock) => lock && step()).catch(step)
    : step()
  await passed.finally(() => (sendsFiles = false))
}

/** Acts on an answer. Answers whether the next one may go: not against a network that fails. */
function settle(item: OfflineQueueItem, answer: SendAnswer): boolean {
  const nonce = nonceOf(item)
  const verdict = verdictOf(answer)
  if (verdict === 'offline') {
    kvdQxOfflineMarkRetry(nonce, answer.err, offlinePauseMs)
    kvdQxNetMark(false)
    return false
  }
  if (answer.err === noRoom) {
    kvdQxOfflineMarkRetry(nonce, noRoom, roomPauseMs)
    repaintQueued(item.conversation_id, [nonce])
    return true
  }
  if (verdict === 'uncertain') {
    kvdQxOfflineMarkRetry(nonce, answer.err || 'delivery_unknown', uncertainPauseMs)
    return !noteTrouble(item)
  }
  forgetTroubles(item)
  if (verdict === 'refused') refuse(item, answer)
  else {
    kvdQxOfflineRemoveByNonce(nonce, true)
    takeOverSend(answer, item.conversation_id, nonce)
    qxClearDraftFor(item.conversation_id, item.body)
    kvdQxHomeStateChangedV770(80)
  }
  return true
}

/** The site never takes it. Who may not write there any more gets all texts that wait back together, in their order. */
function refuse(item: OfflineQueueItem, answer: SendAnswer): void {
  const sharesFate = (other: OfflineQueueItem) =>
    other.kind === item.kind && other.conversation_id === item.conversation_id && nonceOf(other) !== nonceOf(item)
  const refused = [item, ...(isClosed(answer) ? ownQueue().filter(sharesFate) : [])]
  const news = refused.filter((each) => rememberRefused(nonceOf(each)))
  for (const nonce of refused.map(nonceOf)) {
    kvdQxOfflineRemoveByNonce(nonce, false)
    kvdQxOfflineRemoveRenderedRowV772(nonce)
  }
  if (news.length) tellOfRefusal(answer, news)
}
