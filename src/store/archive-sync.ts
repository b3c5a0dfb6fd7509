/**
 * Copies the conversations that the member opens into the archive, one after another, while the page has nothing
 * better to do: what is newer than the copy first, then older pages, until some thousand messages are there. Whoever
 * reads on further up loads what is older then. Each run goes on where the last one stopped, and a copy that holds
 * enough costs no request. Inside the phone app nothing is copied ahead.
 */
import { conversationById } from '../core/chat.ts'
import { wait, whenIdle } from '../core/clock.ts'
import { followers } from '../core/followers.ts'
import { guardAsync } from '../core/guard.ts'
import {
  kvdQxConversationClearAcceptsV766,
  kvdQxConversationClearCaptureV766,
  type ClearSnapshot,
} from '../core/model/clear-cutoffs.ts'
import { kvdQxApplyDeleteTombstonesToMessages } from '../core/model/delete-tombstones.ts'
import { kvdAliasMsg } from '../core/names.ts'
import type { ApiResult, Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { qxCanPoll } from '../core/wire/poll-permission.ts'
import { api } from '../core/wire/transport.ts'
import { inArchive, recordOf } from './archive-database.ts'
import { kvdQxArchivePutManyV741 } from './archive-put.ts'
import { kvdQxArchiveGetMetaV741 } from './archive.ts'
import { kvdQxThreadHistoryVersionV1, type ThreadRecord } from './history-record.ts'
import { kvdQxArchiveOwnerV741, kvdQxHistoryOwnerAllowedV1 } from './local-owner.ts'

const KVD_QXCHAT_ARCHIVE_PAGE_V741 = 320
const smallestPage = 20
const mostPagesForward = 200
/** Hardly anybody reads back so far, and a large group has a hundred times as many. */
const enoughMessages = 3000

const shortestDelayMs = 1200
const pauseMs = { forward: 90, backward: 120, conversation: 420 }

const scrollLimitMs = 2000
const lookAgainMs = 100

let queue: number[] = []
let timer = 0
let running = false
let isScrolling = (): boolean => false

/** Names the moments at which the page has better things to do: a scroll by the member. */
export function putOffArchiveWhile(test: () => boolean): void {
  isScrolling = test
}

const synced = followers<[conversation: number, oldest: number]>()
/** Follows every copy, with the id of the oldest message that it holds now. */
export const onArchiveSynced = synced.add

/** The conversation is copied next. */
export function kvdQxArchiveScheduleConversationV743(conversation: number, delayMs = 2200): void {
  const cid = num(conversation)
  if (cid <= 0) return
  queue = [cid, ...queue.filter((other) => other !== cid)]
  if (!running) timer ||= window.setTimeout(kvdQxArchiveDrainV741, Math.max(shortestDelayMs, delayMs))
}

/** What is left when polling stops waits for the next schedule. */
async function kvdQxArchiveDrainV741(): Promise<void> {
  timer = 0
  if (running) return
  running = true
  await guardAsync(async () => {
    while (queue.length && qxCanPoll()) {
      await kvdQxArchiveSyncConversationV741(queue.shift()!)
      await idle(pauseMs.conversation)
    }
  })
  running = false
}

const idle = (ms: number): Promise<void> => new Promise((done) => whenIdle(done, Math.max(120, ms), ms))

interface PageWish {
  /** The page just before this message, or the one just after it; the newest without either. */
  before?: number
  after?: number
  limit?: number
}

/** Asks the server for a plain page, without any effect there. */
export async function kvdQxArchiveFetchPageV741(
  conversation: number,
  { before = 0, after = 0, limit = KVD_QXCHAT_ARCHIVE_PAGE_V741 }: PageWish = {},
): Promise<ApiResult> {
  if (!(await scrollIsOver())) return { ok: false, err: 'archive_scroll_busy' }
  const fields = [
    `conversation_id=${conversation}`,
    before > 0 && `before=${before}`,
    after > 0 && `after=${after}`,
    `limit=${Math.min(KVD_QXCHAT_ARCHIVE_PAGE_V741, Math.max(smallestPage, limit))}`,
    'archive_sync=1&mark_read=0&content_receipt=1',
  ]
  return api(`messages&${fields.filter(Boolean).join('&')}`, {}, 'GET')
}

async function scrollIsOver(): Promise<boolean> {
  for (let waited = 0; isScrolling() && waited < scrollLimitMs; waited += lookAgainMs) await wait(lookAgainMs)
  return !isScrolling()
}

/** The messages of a page as they are kept. */
export function messagesOf({ messages }: ApiResult): Message[] {
  const list = Array.isArray(messages) ? (messages as Message[]) : []
  return kvdQxApplyDeleteTombstonesToMessages(list.map((message) => kvdAliasMsg(message)))
}

/** One run of the copy. It ends without a trace when the member leaves or clears the conversation meanwhile. */
interface Run {
  coverage: ThreadRecord
  clear: ClearSnapshot
  isValid(): boolean
}

/** Answers whether the archive now holds the whole conversation. */
export async function kvdQxArchiveSyncConversationV741(cid: number): Promise<boolean> {
  const owner = kvdQxArchiveOwnerV741()
  if (cid <= 0 || !qxCanPoll()) return false
  const clear = kvdQxConversationClearCaptureV766(cid)
  const isValid = () => kvdQxHistoryOwnerAllowedV1(owner) && kvdQxConversationClearAcceptsV766(clear)
  const coverage = await kvdQxArchiveGetMetaV741(cid)
  // Whoever can't read how much there is would copy all of it again.
  if (!coverage || !isValid()) return false
  if (holdsEnough(coverage) && coverage.maxId >= num(conversationById(cid)?.last?.id)) return coverage.complete === 1

  const run = { coverage, clear, isValid }
  const reached = (await copyNewer(run)) && (await copyNewest(run)) && (await copyOlder(run))
  if (!reached || !(await kvdQxMergeHistoryCoverageV1(coverage, isValid))) return false
  synced.tell(cid, coverage.minId)
  return coverage.complete === 1
}

const holdsEnough = ({ complete, count }: ThreadRecord): boolean => complete === 1 || count >= enoughMessages

/** Each step answers false when the run is over; a page that fails only ends the step. */
async function copyNewer(run: Run): Promise<boolean> {
  const { coverage } = run
  for (let page = 0; coverage.maxId > 0 && page < mostPagesForward; page++) {
    const answer = await kvdQxArchiveFetchPageV741(coverage.cid, { after: coverage.maxId })
    if (!run.isValid()) return false
    const messages = answer.ok ? messagesOf(answer) : []
    if (!messages.length) break
    await keep(run, answer, messages)
    if (messages.length < KVD_QXCHAT_ARCHIVE_PAGE_V741) break
    await idle(pauseMs.forward)
  }
  return true
}

async function copyNewest(run: Run): Promise<boolean> {
  const { coverage } = run
  if (coverage.minId > 0) return true
  const answer = await kvdQxArchiveFetchPageV741(coverage.cid)
  if (!run.isValid() || !answer.ok) return false
  await keep(run, answer, messagesOf(answer))
  if (!answer.has_more_before) coverage.complete = 1
  return true
}

async function copyOlder(run: Run): Promise<boolean> {
  const { coverage } = run
  while (!holdsEnough(coverage) && coverage.minId > 0) {
    const oldest = coverage.minId
    const answer = await kvdQxArchiveFetchPageV741(coverage.cid, { before: oldest })
    if (!run.isValid()) return false
    if (!answer.ok) break
    const messages = messagesOf(answer)
    await keep(run, answer, messages)
    if (!messages.length || !answer.has_more_before) coverage.complete = 1
    if (coverage.minId >= oldest) break
    if (!holdsEnough(coverage)) await idle(pauseMs.backward)
  }
  return true
}

async function keep({ coverage }: Run, answer: ApiResult, messages: readonly Message[]): Promise<void> {
  if (!messages.length) return
  await kvdQxArchivePutManyV741(coverage.cid, messages, { sourceKey: kvdQxThreadHistoryVersionV1(answer) })
  const ids = messages.map(({ id }) => num(id))
  coverage.minId = Math.min(coverage.minId || Infinity, ...ids)
  coverage.maxId = Math.max(coverage.maxId, ...ids)
  coverage.count += messages.length
}

/** Widens the conversation's record to what a run has reached. */
async function kvdQxMergeHistoryCoverageV1(reached: ThreadRecord, isValid: () => boolean): Promise<boolean> {
  const { owner, cid, minId, maxId, count, complete } = reached
  const merged = await guardAsync(() =>
    inArchive('readwrite', isValid, async ({ threads }) => {
      const record = await recordOf(threads, owner, cid)
      if (minId > 0) record.minId = Math.min(record.minId || Infinity, minId)
      record.maxId = Math.max(record.maxId, maxId)
      record.count = Math.max(record.count, count)
      record.complete = record.complete || complete
      record.syncedAt = Date.now()
      threads.put(record)
      return true
    }),
  )
  return merged ?? false
}
