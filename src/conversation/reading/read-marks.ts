/**
 * Tells the server what the member has read: only of the conversation that they have in front of them, which every
 * touch and key in it confirms. The test for it stands in read-active.ts. An opening also shows the first message that
 * was unread, however far up it is.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { inHomeMode, page, qxPageVisible } from '../../core/page.ts'
import type { ApiResult } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { qxNotifyServiceWorkerState } from '../../core/wire/client-state.ts'
import { noteChange } from '../../core/wire/own-changes.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxNativeScrollingV733, memberHoldsLog } from '../../message-view/log/log-scroll.ts'
import { kvdQxScrollUnreadAnchorV752 } from '../../message-view/log/opening-scroll.ts'
import {
  groupItemIds,
  kvdQxFindMediaGroupContainingId,
  kvdQxOldestVisibleMessageId,
  kvdQxRecentMessageRowsV737,
  kvdQxRowByMid,
} from '../../message-view/rows/row-lookup.ts'
import { keepStateAsItIs } from '../../store/state-cache.ts'
import { followOlderHistory } from '../history/older-rows.ts'
import { kvdQxAndroidLoadOlderOnDemandV820 } from '../history/phone-app-log.ts'
import { qxClearPushForConversation } from './clear-notifications.ts'
import { kvdQxCanMarkRead, kvdQxIsConversationArchivedLocal, readActive } from './read-active.ts'

const activeMs = 6 * 60 * 60 * 1000
/** A burst of touches and keys sends one mark and one report. */
const markMs = { opening: 140, activity: 80 }
const reportMs = 180
const mostIds = 160

/** What names a conversation on rows, buttons and links. */
const namingElements = '[data-cid], [data-open-conv], [data-conversation-id]'

/** The panel, and the menus and sheets that open over it: who presses in one is still with the conversation below. */
const chatsOwn = '[id^="kvd"]'

let markTimer = 0
let reportTimer = 0
/** The conversation whose mark is on its way, 0 for none. */
let kvdQxFastReadBusyV737 = 0

export function installReadActivity(): void {
  const onTheWayDown = { capture: true, passive: true }
  document.addEventListener('pointerdown', followActivity, onTheWayDown)
  document.addEventListener('keydown', followActivity, onTheWayDown)
  followOlderHistory({ seeks: isFurtherUp, grown: (conversation) => void kvdQxTryCachedUnreadAnchorV810(conversation) })
}

function followActivity({ type, target }: Event): void {
  if (!(target instanceof Element)) return
  const { cid, openConv, conversationId } = target.closest<HTMLElement>(namingElements)?.dataset ?? {}
  const isInChat = page.panel.contains(target)
  const conversation = num(cid || openConv || conversationId) || (isInChat && !inHomeMode() ? chat.current : 0)
  if (conversation > 0) kvdQxArmReadForConversation(conversation)
  else if (type !== 'keydown' && !target.closest(chatsOwn)) kvdQxClearReadActive()
}

/** The member has turned to a conversation. Answers whether it may be marked read from now on. */
export function kvdQxArmReadForConversation(id: number, reason?: 'open_initial'): boolean {
  // What an earlier opening still looked for is long read.
  if (reason) kvdQxPendingFirstUnreadAnchorV810 = undefined
  if (!id || !qxPageVisible() || kvdQxIsConversationArchivedLocal(id)) return false
  readActive.kvdQxReadActiveCid = id
  readActive.kvdQxReadActiveUntil = Date.now() + activeMs
  clearTimeout(reportTimer)
  reportTimer = window.setTimeout(() => {
    if (readActive.kvdQxReadActiveCid === id) qxNotifyServiceWorkerState()
  }, reportMs)
  markSoon(id, reason ? markMs.opening : markMs.activity, reason !== undefined)
  return true
}

/** The member has turned away. */
export function kvdQxClearReadActive(): void {
  readActive.kvdQxReadActiveCid = 0
  readActive.kvdQxReadActiveUntil = 0
  clearTimeout(markTimer)
  qxNotifyServiceWorkerState(true)
}

function markSoon(id: number, delayMs: number, opens: boolean): void {
  clearTimeout(markTimer)
  markTimer = window.setTimeout(() => {
    if (id !== chat.current || !kvdQxCanMarkRead(id)) return
    if (kvdQxNativeScrollingV733()) markSoon(id, delayMs, opens)
    else if (opens) void kvdQxConsumeAllUnreadOnOpenV849(id)
    else if (num(chat.currentConv?.unread) > 0) void kvdQxMarkConversationReadFastV737(id)
    else qxClearPushForConversation(id)
  }, delayMs)
}

/** Who goes back to the list has seen what stands here, also without a touch before: no wait could mark it later. */
export function markReadOnLeaving(): void {
  if (!num(chat.currentConv?.unread) || !kvdQxArmReadForConversation(chat.current)) return
  void kvdQxMarkConversationReadFastV737(chat.current)
}

const everything = { message_ids: [], consume_all: 1 }

const kvdQxConsumeAllUnreadOnOpenV849 = (id: number): Promise<boolean> => markOnce(id, everything)

/** Marks the newest messages of the log. */
const kvdQxMarkConversationReadFastV737 = (id: number): Promise<boolean> => markOnce(id, { message_ids: newestIds() })

function newestIds(): number[] {
  const rows = kvdQxRecentMessageRowsV737(mostIds)
  const ids = rows.flatMap((row) => (row.dataset.mediaGroup === '1' ? groupItemIds(row) : num(row.dataset.mid)))
  return [...new Set(ids.filter((id) => id > 0))].sort((one, other) => one - other).slice(-mostIds)
}

/** One mark of a conversation at a time: the next touch brings another. */
async function markOnce(id: number, what: Record<string, unknown>): Promise<boolean> {
  if (kvdQxFastReadBusyV737 === id) return false
  kvdQxFastReadBusyV737 = id
  const answer = await mark(id, what)
  if (kvdQxFastReadBusyV737 === id) kvdQxFastReadBusyV737 = 0
  return answer !== undefined
}

/** Answers undefined when nothing was marked, or when the member has left the conversation. */
async function mark(id: number, what: Record<string, unknown>): Promise<ApiResult | undefined> {
  if (!id || id !== chat.current || !kvdQxCanMarkRead(id)) return undefined
  const answer = await api('mark_read_fast', { conversation_id: id, ...what })
  if (!answer.ok) return undefined
  kvdQxSetConversationUnreadLocalV750(id, num(answer.unread))
  if (!chat.current) ask.renderHome()
  return id === chat.current ? answer : undefined
}

/** Takes over the server's count of unread messages. */
export function kvdQxSetConversationUnreadLocalV750(id: number, count: number): void {
  if (!id) return
  const unread = Math.max(0, count)
  const records = [chat.currentConv, ...(chat.state?.conversations ?? [])].filter((record) => record?.id === id)
  if (records.some((record) => record!.unread !== unread)) noteChange()
  for (const record of records) record!.unread = unread
  keepStateAsItIs()
  if (!unread) qxClearPushForConversation(id)
}

export const kvdQxMarkConversationReadLocal = (id: number): void => kvdQxSetConversationUnreadLocalV750(id, 0)

/** The first unread message of an opened conversation, as long as its row is missing. */
let kvdQxPendingFirstUnreadAnchorV810: { conversation: number; id: number } | undefined

/** For a conversation that opened with rows from the device: marks everything and shows the first unread message. */
export async function kvdQxMarkCachedOpenReadV810(id: number): Promise<boolean> {
  const answer = await mark(id, everything)
  if (!answer) return false
  // There the log stands at its end, and stays there.
  const first = kvdPelorixIsIOS() ? 0 : num(answer.first_unread_id)
  if (first > 0 && !kvdQxTryCachedUnreadAnchorV810(id, first) && isFurtherUp(id)) {
    await kvdQxAndroidLoadOlderOnDemandV820(id, first)
    kvdQxTryCachedUnreadAnchorV810(id)
  }
  return true
}

/** Older messages are loaded for as long as this is true. */
function isFurtherUp(conversation: number): boolean {
  const wanted = kvdQxPendingFirstUnreadAnchorV810
  return wanted?.conversation === conversation && wanted.id < kvdQxOldestVisibleMessageId()
}

/** Brings the first unread message into view. False while its row is missing. */
function kvdQxTryCachedUnreadAnchorV810(conversation: number, firstUnread = 0): boolean {
  if (firstUnread > 0) kvdQxPendingFirstUnreadAnchorV810 = { conversation, id: firstUnread }
  const wanted = kvdQxPendingFirstUnreadAnchorV810
  if (wanted?.conversation !== conversation || conversation !== chat.current) return false
  const row = kvdQxRowByMid(wanted.id) ?? kvdQxFindMediaGroupContainingId(wanted.id)
  if (row || memberHoldsLog()) kvdQxPendingFirstUnreadAnchorV810 = undefined
  return !memberHoldsLog() && kvdQxScrollUnreadAnchorV752(row, conversation)
}
