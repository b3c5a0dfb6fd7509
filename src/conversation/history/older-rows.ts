/**
 * Older messages above the rows on screen: a log never holds a whole conversation, so they are put there page by page
 * when the member comes near its beginning. Rows never move under the member's hand: a page that comes while they
 * scroll is dropped and read again afterwards.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { chat } from '../../core/chat.ts'
import { wait, whenIdle } from '../../core/clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { subjectFollowers } from '../../core/followers.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdQxFilterMessagesForClearV766 } from '../../core/model/clear-cutoffs.ts'
import { page } from '../../core/page.ts'
import { messagesIn, type DisplayItem, type Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { qxCanPoll } from '../../core/wire/poll-permission.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { kvdQxIsNearBottom } from '../../message-view/log/log-place.ts'
import { isChatView, kvdQxNativeScrollingV733 } from '../../message-view/log/log-scroll.ts'
import { holdLog } from '../../message-view/log/steady-log.ts'
import { kvdQxIncrementalMediaDisplayV770, qxChatGroupMediaMessages } from '../../message-view/media/media-grouping.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import {
  kvdQxFindMediaGroupContainingId,
  kvdQxOldestVisibleMessageId,
  kvdQxRowByMid,
  type MessageRow,
} from '../../message-view/rows/row-lookup.ts'
import { seams } from '../../message-view/rows/row-order.ts'
import { kvdQxPrependDateRowsV1 } from '../../message-view/times/date-separators.ts'
import { kvdQxArchiveGetMetaV741 } from '../../store/archive.ts'
import {
  clearCutoff,
  kvdQxThreadHistoryOwnsV1,
  kvdQxThreadHistoryPositionV1,
  kvdQxThreadHistoryScopeV1,
  verified,
  type HistoryScope,
} from './confirmed-position.ts'
import { noteBeginning, olderHistory, whileReadingOlder } from './older-history.ts'
import { kvdQxReadVerifiedOlderHistoryV1 } from './older-page-source.ts'

const KVD_QXCHAT_LOCAL_OLDER_TRIGGER_TOP_V742 = 2600
const atEndPx = 180
const pageSize = { app: 32, browser: 48 }
const rowsPerFrame = 4

interface OlderHistoryFollower {
  /** Is an older message of the conversation wanted, however far up it is? */
  seeks?(conversation: number): boolean
  /** Older rows stand in the log. */
  grown?(conversation: number): void
}

const older = subjectFollowers<OlderHistoryFollower>()
export const followOlderHistory = older.add

/** The member is near the beginning of what is loaded. */
const kvdQxHistoryNeedsPage = (conversation: number): boolean =>
  kvdQxNativeAndroidRuntimeV800() ||
  older.tell((follower) => follower.seeks?.(conversation)).some(Boolean) ||
  (page.log.scrollTop <= KVD_QXCHAT_LOCAL_OLDER_TRIGGER_TOP_V742 && !kvdQxIsNearBottom(atEndPx))

/** The log shows this view and rests, so its rows may change. */
export const mayPrepend = (scope: HistoryScope): boolean =>
  kvdQxThreadHistoryOwnsV1(scope) && isChatView() && !kvdQxNativeScrollingV733()

/** Puts the next older page into the log when one is wanted, or in any case. Answers how many messages it added. */
export async function kvdQxArchiveHydrateCurrentThreadV741(conversation: number, force = false): Promise<number> {
  if (!conversation || olderHistory.qxOlderMessagesBusy) return 0
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  if (!mayPrepend(scope) || !(force || kvdQxHistoryNeedsPage(conversation))) return 0
  const added = await whileReadingOlder(() => guardAsync(() => readPage(scope), 0))
  if (added && !kvdQxNativeAndroidRuntimeV800() && !olderHistory.qxOlderMessagesDone) {
    whenIdle(() => mayPrepend(scope) && void kvdQxArchiveHydrateCurrentThreadV741(conversation), 500, 16)
  }
  return added
}

async function readPage(scope: HistoryScope): Promise<number> {
  // Until the archive has said how far it is confirmed, only the server could give older messages, and a weak line none.
  if (verified.inquiry) await verified.inquiry
  const before = kvdQxOldestVisibleMessageId()
  if (before <= 1) {
    noteBeginning(true)
    return 0
  }
  const size = pageSize[kvdQxNativeAndroidRuntimeV800() ? 'app' : 'browser']
  const messages = await kvdQxReadVerifiedOlderHistoryV1(scope.cid, before, size)
  if (!messages || !mayPrepend(scope)) return 0
  const added = await kvdQxPrependHistoryRowsV837(messages, before, scope)
  const done = await reachesBeginning(scope.cid, messages)
  if (kvdQxThreadHistoryOwnsV1(scope)) noteBeginning(done)
  return added
}

/** `messages`: the page that was read last. */
async function reachesBeginning(conversation: number, messages: readonly Message[]): Promise<boolean> {
  const position = kvdQxThreadHistoryPositionV1(conversation)
  const confirmed = Boolean(position && position.floor > 0 && position.floor <= clearCutoff(conversation) + 1)
  if (!messages.length && confirmed) return true
  const record = await kvdQxArchiveGetMetaV741(conversation)
  if (!record?.complete) return false
  return !messages.length || (record.minId > 0 && kvdQxOldestVisibleMessageId() <= record.minId)
}

/**
 * Puts the messages before one into the log, some at each frame. Answers how many were not there yet. They join only a
 * log that still begins with that message, since nobody would ever ask for what lies between.
 */
export async function kvdQxPrependHistoryRowsV837(
  messages: readonly Message[],
  before: number,
  scope: HistoryScope,
): Promise<number> {
  const missing = new Map(
    kvdQxFilterMessagesForClearV766(scope.cid, [...messages])
      .filter(({ id }) => num(id) > 0 && !isShown(num(id)))
      .map((message) => [String(message.id), message]),
  )
  const display = qxChatGroupMediaMessages([...missing.values()])
  const cuts = seams(display.map((item) => messagesIn(item).map(({ id }) => num(id))))
  let added = 0
  let first = before
  const joins = () => mayPrepend(scope) && kvdQxOldestVisibleMessageId() === first
  while (display.length && joins()) {
    const items = display.splice(cuts.findLast((at) => at <= display.length - rowsPerFrame) ?? 0)
    const fragment = document.createDocumentFragment()
    const rows = addMessages(items, fragment)
    // The first rows don't wait for a frame: whoever keeps turning the wheel would never get any.
    await (added ? betweenFrames() : wait(0))
    if (!joins()) break
    added += prepend(rows, items)
    first = kvdQxOldestVisibleMessageId()
    if (display.length) await betweenFrames()
  }
  if (!added) return 0
  joinAlbums()
  older.tell((follower) => follower.grown?.(scope.cid))
  return added
}

/** Pictures that stood on both sides of the log's old beginning. */
function joinAlbums(): void {
  if (kvdQxIncrementalMediaDisplayV770([]).length) addMessages([])
}

/** Between two frames: rows are built before one, laid out before the next, which then only has to draw them. */
const betweenFrames = (): Promise<void> => new Promise((go) => kvdQxAfterPaintOrTimeoutV685(go))

/** Answers how many messages these rows show. */
function prepend(rows: readonly MessageRow[], display: readonly DisplayItem[]): number {
  const messages = display.flatMap(messagesIn)
  for (const message of messages) {
    const id = String(message.id)
    chat.msgStore.set(id, { ...chat.msgStore.get(id), ...message })
  }
  const release = holdLog()
  kvdQxPrependDateRowsV1(rows)
  release()
  for (const row of rows) kvdQxScheduleHydrate(row)
  return messages.length
}

/** Whatever has a row is in the store, so that the log is walked for those alone. */
const isShown = (id: number): boolean =>
  chat.msgStore.has(String(id)) && Boolean(kvdQxRowByMid(id) ?? kvdQxFindMediaGroupContainingId(id))

/** A log that is too short to be scrolled would never ask for more. */
export function kvdQxFillShortThreadHistoryV1(scope: HistoryScope): void {
  const { log } = page
  const mayFill = !kvdQxNativeAndroidRuntimeV800() && qxCanPoll() && !kvdQxIsDefinitelyOfflineV537()
  if (!mayFill || !mayPrepend(scope) || !log.clientHeight) return
  const first = clearCutoff(scope.cid) + 1
  const position = kvdQxThreadHistoryPositionV1(scope.cid)
  if (!position || position.floor <= first || kvdQxOldestVisibleMessageId() <= first) return
  if (log.scrollHeight - log.clientHeight <= atEndPx) void kvdQxArchiveHydrateCurrentThreadV741(scope.cid, true)
}
