/**
 * Paints the open conversation from what the device has kept: from the archive, or from the small cache when the
 * archive has nothing or can't be waited for. The server is not asked; what these rows still lack, the first load
 * after them brings (first-load.ts).
 */
import { kvdQxHydrateNewMessagesOnly } from '../../appearance/row-colours.ts'
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { sinceMs, whenIdle } from '../../core/clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdQxFilterMessagesForClearV766 } from '../../core/model/clear-cutoffs.ts'
import { kvdChatFriendBlocksOpen } from '../../core/model/friend-gate.ts'
import { page } from '../../core/page.ts'
import type { DisplayItem, Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { forceLogBottom } from '../../message-view/log/log-end.ts'
import { isChatView } from '../../message-view/log/log-scroll.ts'
import { qxChatGroupMediaMessages } from '../../message-view/media/media-grouping.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { confirmedRows, kvdQxCommitResidentRowsV737, kvdQxRowOrderIdV734 } from '../../message-view/rows/row-order.ts'
import { archiveIsUpToDate, kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchiveGetMetaV741, kvdQxArchiveReadPageV2, type ArchivePage } from '../../store/archive.ts'
import {
  kvdQxSameHistoryVisibilityV1,
  kvdQxThreadHistoryVersionV1,
  type ThreadRecord,
} from '../../store/history-record.ts'
import {
  kvdQxCanonicalMessageSortV734,
  qxQueueMsgCacheFromStoreV639,
  qxReadMsgCache,
  readConfirmedCopy,
} from '../../store/message-cache.ts'
import {
  kvdQxRestoreHistoryPositionV1,
  kvdQxThreadHistoryOwnsV1,
  kvdQxThreadHistoryPositionV1,
  kvdQxThreadHistoryScopeV1,
} from '../history/confirmed-position.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../history/older-rows.ts'
import { kvdQxForgetMessageNodeRoot } from '../loading/row-release.ts'
import { addNewestFirst } from './newest-first.ts'
import { knownNews } from './news.ts'

/** As many rows as an opened conversation begins with. */
const firstRows = { app: 8, browser: 96 }
const KVD_QXCHAT_ANDROID_RECENT_CACHE_SLICE_V821 = 16
const KVD_QXCHAT_ANDROID_PREVIEW_DEFER_V821 = 900
const pruneMs = 170

const firstRowCount = (): number => firstRows[kvdQxNativeAndroidRuntimeV800() ? 'app' : 'browser']

const mayPaint = (conversation: number): boolean =>
  conversation > 0 && conversation === chat.current && !kvdChatFriendBlocksOpen(conversation)

/** What the device has is older than what came meanwhile, for example with an event. */
const serverHasAnswered = (conversation: number): boolean => kvdQxThreadHistoryPositionV1(conversation) !== undefined

function readNewest(conversation: number): Promise<ArchivePage | undefined> {
  const count = firstRowCount()
  const cached = qxReadMsgCache(conversation)
  const probablyFrom = cached.length ? num(cached.at(-count)?.id) || 1 : 0
  return kvdQxArchiveReadPageV2(conversation, 0, count, probablyFrom)
}

let ahead: { conversation: number; since: number; page: Promise<ArchivePage | undefined> } | undefined
const longestTapMs = 1000

/** A touch takes a moment to become the tap that opens a conversation: the archive answers meanwhile. */
export function readAhead(conversation: number): void {
  if (newestAtHand(conversation)) return
  ahead = { conversation, since: Date.now(), page: guardAsync(() => readNewest(conversation)) }
}

/** What has changed since it was read, the server's answer says. */
async function newestPage(conversation: number): Promise<ArchivePage | undefined> {
  const wanted = ahead?.conversation === conversation && sinceMs(ahead.since) < longestTapMs ? ahead : undefined
  ahead = undefined
  return (await wanted?.page) ?? readNewest(conversation)
}

/** The newest messages, when the small cache and the list have all of them. */
function newestAtHand(id: number): { kept: Message[]; news: Message[]; version: string } | undefined {
  const conversation = conversationById(id)
  const copy = conversation && readConfirmedCopy(id)
  const news = copy && knownNews(conversation, copy.position)
  return news && { kept: copy.messages, news, version: copy.position.key }
}

/** Paints them at once. Answers in which version the server has confirmed the copy, "" when there was nothing to paint. */
export function paintNewestAtHand(conversation: number): string {
  const found = mayPaint(conversation) && newestAtHand(conversation)
  if (!found || !paint(conversation, [...found.kept, ...found.news].slice(-firstRowCount()))) return ''
  keepNews(conversation, found.news)
  return found.version
}

/** What the list has told of joins rows from any other place. */
export function addNews(conversation: number): void {
  const position = kvdQxThreadHistoryPositionV1(conversation)
  const news = chat.currentConv && position && knownNews(chat.currentConv, position)
  if (news && kvdQxApplyLocalMessageDiffV800(conversation, news, true)) keepNews(conversation, news)
}

/** What was on screen must be there without the network, too: the member may leave before the site has answered. */
const keepNews = (conversation: number, news: readonly Message[]): void =>
  void kvdQxArchivePutManyV741(conversation, news)

/**
 * For the copy's rows: from here on the archive answers for them, if it has the same version. It may have more: a page can
 * end right after a send.
 */
export async function takeArchivePosition(conversation: number, version: string): Promise<void> {
  if (serverHasAnswered(conversation) || kvdQxIsDefinitelyOfflineV537()) return
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  await archiveIsUpToDate()
  const meta = await kvdQxArchiveGetMetaV741(conversation)
  if (meta?.contentChangeKey !== version || !kvdQxThreadHistoryOwnsV1(scope) || serverHasAnswered(conversation)) return
  if (meta.maxId > chat.lastId) await kvdQxRestoreConversationFromArchiveV800(conversation)
  else kvdQxRestoreHistoryPositionV1(scope, meta)
}

/** Answers whether it painted anything. */
export async function kvdQxRestoreConversationFromArchiveV800(conversation: number): Promise<boolean> {
  if (!mayPaint(conversation)) return false
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  const kept = await newestPage(conversation)
  if (!kvdQxThreadHistoryOwnsV1(scope) || !mayPaint(conversation) || serverHasAnswered(conversation)) return false
  const version = kvdQxThreadHistoryVersionV1(chat.currentConv)
  if (!kept || !kvdQxSameHistoryVisibilityV1(kept.meta.contentChangeKey, version)) return false
  const { rows, meta } = kept
  const floor = oldestShown(meta)
  const shown = rows.filter(({ id }) => num(id) >= floor)
  if (!paint(conversation, withStatuses(conversation, shown))) return false
  kvdQxRestoreHistoryPositionV1(scope, meta)
  qxQueueMsgCacheFromStoreV639(conversation, chat.msgStore, kvdQxThreadHistoryPositionV1(conversation))
  return true
}

/** The archive has messages as they first came. Faces and pills that come later would push the rows apart. */
function withStatuses(conversation: number, messages: readonly Message[]): Message[] {
  const kept = new Map(qxReadMsgCache(conversation).map((message) => [message.id, message]))
  return messages.map((message) => {
    const { seen = [], reactions = {} } = kept.get(message.id) ?? {}
    return {
      ...message,
      ...(seen.length > 0 && { seen }),
      ...(Object.keys(reactions).length > 0 && { reactions }),
    }
  })
}

/**
 * Below what the server has confirmed there may be a hole, which a member with a network need not see: what lies there
 * comes when they scroll up.
 */
function oldestShown(record: ThreadRecord): number {
  const confirmed = kvdQxIsDefinitelyOfflineV537() ? 0 : num(record.trustedHistoryFloor)
  return Math.max(confirmed, num(record.historyPrivacyFloor))
}

/** The same from the small cache, which answers at once. */
export function qxRenderCachedMessages(conversation: number): boolean {
  if (!mayPaint(conversation) || serverHasAnswered(conversation)) return false
  const limit = kvdQxNativeAndroidRuntimeV800() ? KVD_QXCHAT_ANDROID_RECENT_CACHE_SLICE_V821 : 0
  return paint(conversation, qxReadMsgCache(conversation, limit).slice(-firstRowCount()))
}

function paint(conversation: number, messages: readonly Message[]): boolean {
  dropRowsBefore(num(messages[0]?.id))
  if (!kvdQxApplyLocalMessageDiffV800(conversation, messages, false, inViewFirst)) return false
  // The app asks for older messages only when the member does.
  if (kvdQxNativeAndroidRuntimeV800()) return true
  const hydrate = () => void kvdQxArchiveHydrateCurrentThreadV741(conversation)
  // Before the log has come to its end, it would look as if the member read at its beginning.
  kvdQxAfterPaintOrTimeoutV685(() => whenIdle(hydrate, 350, 16))
  return true
}

/** Rows from an older copy, when all of them end before this message: nobody would ask for what lies between. */
function dropRowsBefore(first: number): void {
  const rows = confirmedRows()
  if (rows.some((row) => kvdQxRowOrderIdV734(row) >= first)) return
  for (const row of rows) kvdQxForgetMessageNodeRoot(row, chat.msgStore)
}

type Draw = (items: DisplayItem[]) => void

/** Also in view: the messages that the member has not read, and what stands above the first of them. */
const inViewFirst = (items: DisplayItem[], draw: Draw): void =>
  kvdQxLogHasRealChatRows() ? draw(items) : addNewestFirst(items, draw, num(chat.currentConv?.unread))

/**
 * Merges messages from the device into the open conversation. `sorted`: they are in their order. `inParts` may draw
 * some of them later.
 */
export function kvdQxApplyLocalMessageDiffV800(
  conversation: number,
  messages: readonly Message[],
  sorted = false,
  inParts = (items: DisplayItem[], draw: Draw): void => draw(items),
): boolean {
  if (!mayPaint(conversation)) return false
  const visible = kvdQxFilterMessagesForClearV766(conversation, [...messages])
  if (!visible.length) return false
  const inOrder = sorted ? visible : kvdQxCanonicalMessageSortV734(visible)
  for (const notice of page.log.querySelectorAll('.kvdQxThreadNotice')) notice.remove()
  for (const message of inOrder) {
    const id = String(message.id)
    chat.msgStore.set(id, { ...chat.msgStore.get(id), ...message })
    chat.lastId = Math.max(chat.lastId, num(message.id))
  }
  const wasEmpty = !kvdQxLogHasRealChatRows()
  inParts(qxChatGroupMediaMessages(inOrder), (items) =>
    kvdQxCommitResidentRowsV737(addMessages(items, null, { canonicalBatch: true })),
  )
  if (wasEmpty) forceLogBottom(false, true)
  hydrateLater(conversation)
  ask.kvdQxScheduleAndroidLivePruneV832(pruneMs)
  return true
}

let hydrationTimer = 0

/** Colours are in the rows; link cards are completed when the member has read the first lines. */
function hydrateLater(conversation: number): void {
  const hydrate = () => {
    if (conversation === chat.current && isChatView()) kvdQxHydrateNewMessagesOnly()
  }
  clearTimeout(hydrationTimer)
  const delay = kvdQxNativeAndroidRuntimeV800() ? KVD_QXCHAT_ANDROID_PREVIEW_DEFER_V821 : 0
  hydrationTimer = window.setTimeout(() => whenIdle(hydrate, delay ? 1200 : 350, 32), delay)
}
