/**
 * Asks the site who has seen the newest messages, who reacted to them and whose devices have them. It has no rhythm of
 * its own: others call it when something may have changed. One request at a time, and none while the member scrolls.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { followers } from '../../core/followers.ts'
import { isWebNotifyConversation } from '../../core/model/conversations.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import { page, qxPageVisible } from '../../core/page.ts'
import type { NameMap, SeenMark } from '../../core/records.ts'
import { isRecord, num } from '../../core/text.ts'
import { kvdQxAndroidTypingHotV826 } from '../../core/wire/poll-permission.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxNativeScrollingV733, kvdQxQueueSeenAfterScrollV737 } from '../log/log-scroll.ts'
import {
  groupItemIds,
  kvdQxRecentMessageRowsV737,
  kvdQxRowStatusMessageIdV752,
  rowsOnScreen,
  type MessageRow,
} from '../rows/row-lookup.ts'
import { updateReactions } from './reaction-pills.ts'
import { updateSeen } from './seen-avatars.ts'

const mostIds = 80
const shortestPauseMs = 2500
const typingPauseMs = 980

interface Statuses {
  seen: Record<string, SeenMark[]>
  reactions: Record<string, NameMap<string>>
}

/** Conversations whose last question has not been answered on the screen. */
const unanswered = new Set<number>()
export const lacksStatuses = (conversation: number): boolean => unanswered.has(conversation)

/** What was asked about last. */
let asked = new Set<number>()
let isAsking = false
/** Something has changed since the running request was sent. */
let askAgain = false
let askedAt = 0
let typingTimer = 0

const shown = followers()
/** Called when the messages of the open conversation have their newest seen marks and reactions. */
export const onStatusesShown = shown.add

/** Forced calls don't wait for the pause after the last request. */
export async function refreshSeenStatusFast(force = false): Promise<void> {
  const conversation = chat.current
  if (!conversation || !page.log || kvdQxPrivateConnectionPending(chat.currentConv)) return
  if (kvdQxAndroidTypingHotV826()) {
    clearTimeout(typingTimer)
    typingTimer = window.setTimeout(() => refreshSeenStatusFast(force), typingPauseMs)
    return
  }
  if (kvdQxNativeScrollingV733()) return kvdQxQueueSeenAfterScrollV737()
  if (isAsking) {
    askAgain ||= force
    return
  }
  if (!force && sinceMs(askedAt) < shortestPauseMs) return
  const ids = statusIds()
  if (!ids.length) return
  asked = new Set(ids)
  isAsking = true
  unanswered.add(conversation)
  askAgain = false
  askedAt = Date.now()
  const query = `conversation_id=${conversation}&ids=${encodeURIComponent(ids.join(','))}`
  const answer = await api<Statuses>(`seen_status&${query}`, {}, 'GET')
  isAsking = false
  // What changed counts as known already: nobody else would ask again when a dead connection swallowed the question.
  const isLost = answer.err === 'server_timeout' && qxPageVisible()
  if (askAgain || isLost) void refreshSeenStatusFast(true)
  if (!answer.ok || !(answer.seen || answer.reactions)) return
  if (kvdQxNativeScrollingV733()) return kvdQxQueueSeenAfterScrollV737()
  requestAnimationFrame(() => {
    if (conversation === chat.current) show(answer, conversation)
  })
}

/**
 * Whoever has scrolled up may see messages as the device has kept them, with the reactions of that time. Of the website's
 * notices only those on screen are ever asked about.
 */
export const seesOldStatuses = (): boolean =>
  isWebNotifyConversation(chat.currentConv) ||
  rowsOnScreen().some((row) => {
    const id = kvdQxRowStatusMessageIdV752(row, 'reaction')
    return id > 0 && !asked.has(id)
  })

/**
 * The newest messages of the log, what is on screen, and what the newest quote; when these are too many, the last ones
 * stay. Of an own album all pictures count: it has arrived when each of them has. The website's notices have hundreds of
 * readers each: there only what is on screen counts.
 */
function statusIds(): number[] {
  const everybodys = isWebNotifyConversation(chat.currentConv)
  const idsOfRows = (rows: MessageRow[]) =>
    rows.flatMap((row) => idsOf(row, everybodys || row.classList.contains('mine')))
  const onScreen = rowsOnScreen()
  const rows = everybodys ? onScreen : kvdQxRecentMessageRowsV737(mostIds)
  const quoted = rows.map((row) => num(row.querySelector<HTMLElement>('.kvdPelorixReplyQuote')?.dataset.replyMid))
  const lastFirst = new Set([...idsOfRows(rows), ...idsOfRows(onScreen), ...quoted].filter((id) => id > 0).reverse())
  return [...lastFirst].slice(0, mostIds).reverse()
}

function idsOf(row: MessageRow, showsSeen: boolean): number[] {
  const reaction = kvdQxRowStatusMessageIdV752(row, 'reaction')
  if (!showsSeen) return [reaction]
  return row.classList.contains('mine') && row.dataset.mediaGroup === '1'
    ? groupItemIds(row)
    : [kvdQxRowStatusMessageIdV752(row, 'seen'), reaction]
}

function show({ seen, reactions }: Partial<Statuses>, conversation: number): void {
  if (isRecord(seen)) updateSeen(seen)
  if (isRecord(reactions)) updateReactions(reactions, conversation)
  unanswered.delete(conversation)
  shown.tell()
}
