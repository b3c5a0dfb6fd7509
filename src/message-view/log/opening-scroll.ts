/**
 * Where an opened conversation stands first: at the first message that the member has not read, else, and on iPhones
 * always, at its end. There it stays while pictures load, until the member scrolls away.
 */
import { chat } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { page } from '../../core/page.ts'
import { kvdQxFindMediaGroupContainingId, kvdQxRowByMid, type MessageRow } from '../rows/row-lookup.ts'
import { forceLogBottom, forgetLogBottom } from './log-end.ts'
import { scrollLogTo, scrollToEnd } from './log-place.ts'
import { isChatView, logScroll, memberHoldsLog, type ScrollMode } from './log-scroll.ts'

const placing = followers()
/** Runs before the log is placed: what shares the screen with it takes its size first. */
export const onOpeningScroll = placing.add

/** Answers whether it scrolled: an unread message that is not there yet scrolls nothing. */
export function scrollToLastSeenOrBottom(mode: ScrollMode, firstUnreadId = 0): boolean {
  if (!page.log) return false
  kvdQxComposerLayoutSyncV780()
  if (mode !== 'first_unread') {
    forceLogBottom(false, true)
    return true
  }
  if (!(firstUnreadId > 0)) return false
  const row = kvdQxRowByMid(firstUnreadId) ?? kvdQxFindMediaGroupContainingId(firstUnreadId)
  return kvdQxScrollUnreadAnchorV752(row, chat.current)
}

/** Shows the first unread message in the middle. Answers whether it can be shown. */
export function kvdQxScrollUnreadAnchorV752(row: MessageRow | null | undefined, conversation: number): boolean {
  if (!row || !isChatView() || conversation !== chat.current) return false
  forgetLogBottom()
  // An opening that knew of nothing unread follows the log's end.
  logScroll.qxWantedScrollMode = 'first_unread'
  const { log } = page
  const above = Math.max(0, (log.clientHeight - row.offsetHeight) / 2)
  scrollLogTo(log.scrollTop + row.getBoundingClientRect().top - log.getBoundingClientRect().top - above, row)
  return true
}

/** Brings an opened conversation to its end, where it then stays. False when the member has taken hold of it already. */
export function kvdQxOpenConversationBottom(conversation = chat.current): boolean {
  if (!isChatView() || conversation !== chat.current || memberHoldsLog()) return false
  placing.tell()
  scrollToEnd()
  return true
}
