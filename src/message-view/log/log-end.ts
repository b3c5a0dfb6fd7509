/**
 * Who is taken to the newest message, and when: whoever is at the end or near it follows what comes, and whoever writes sees
 * it from anywhere. Nobody is taken there against their hand, nor from where they have scrolled to.
 */
import { chat } from '../../core/chat.ts'
import { page, pageGlobal } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { raf2 } from './after-paint.ts'
import { isAtEnd, kvdQxIsNearBottom, nearEndPx, place, pxFromEnd, scrollLogToShow, scrollToEnd } from './log-place.ts'
import { afterScroll, isChatView, kvdQxNativeScrollingV733, logScroll, memberHoldsLog } from './log-scroll.ts'

/** So near to the end, in px, somebody follows a wish of the client's, and a new row. */
const followPx = 180
const newRowPx = 220

let pending: { smooth: boolean; force: boolean; conversation: number } | undefined

/** Brings the log to its end in the next frame, any number of wishes at once. */
export function forceLogBottom(smooth = false, force = false): void {
  if (!isChatView()) return
  if (!pending) requestAnimationFrame(scrollToBottom)
  pending = {
    smooth: smooth && (pending?.smooth ?? true),
    force: force || pending?.force === true,
    conversation: chat.current,
  }
}

/** For whoever has written, or asks for the newest message: also from where they read. */
export function showLogEnd(smooth = false): void {
  logScroll.isHeld = false
  forceLogBottom(smooth, true)
}

/** Something else has been brought into view since. */
export const forgetLogBottom = (): void => void (pending = undefined)

function scrollToBottom(): void {
  if (!pending) return
  const { smooth, force, conversation } = pending
  pending = undefined
  if (!isChatView() || conversation !== chat.current || !kvdQxAllowAutoBottom(force)) return
  // A glide shows the way from further up. At the end it would only hide the new row for some frames.
  scrollToEnd(smooth && (place.glides || !isAtEnd()))
}

/** Even a forced scroll yields to the member's. */
function kvdQxAllowAutoBottom(force: boolean): boolean {
  if (kvdQxNativeScrollingV733()) return false
  const gap = pxFromEnd()
  if (gap <= nearEndPx) logScroll.isHeld = false
  return !logScroll.isHeld && (force || gap <= followPx || kvdQxKeyboardWantsBottom())
}

/** Who writes wants to see what is answered. */
function kvdQxKeyboardWantsBottom(): boolean {
  const reading = pageGlobal<unknown>('__kvdQxKeyboardReadingActiveV381')
  const isReading = typeof reading === 'function' ? reading() : reading
  return !isReading && Boolean(page.inp?.contains(document.activeElement))
}

/**
 * With the next row all others move: the member is at the end or is taken there, or has seen none of them yet. Asked while
 * rows change, so it measures nothing.
 */
export const followsNews = (): boolean =>
  !memberHoldsLog() && (place.conversation !== chat.current || place.gap <= newRowPx || pending?.force === true)

/**
 * Lets the log follow a row that was added or has grown. `mine` is for the member's own new rows only: they bring the
 * log down from anywhere. Rows that a load has brought are "fresh-message".
 */
export function kvdQxScheduleBottomAfterRow(row: MessageRow, mine: boolean, reason?: 'fresh-message'): void {
  if (!row || !isChatView()) return
  if (logScroll.isByMember) {
    if (reason) afterScroll.bottomOf = chat.current
    return
  }
  const isEdited = Date.now() < num(pageGlobal('__kvdQxSuppressEditAutoBottomUntil'))
  if (isEdited || row.__kvdMsg?._suppress_auto_bottom || row.dataset.offlinePending === '1') return
  if (!mine && !kvdQxIsNearBottom(newRowPx)) return
  if (mine) logScroll.isHeld = false
  const forced = mine || reason !== undefined
  // Whoever follows what comes is not taken back to where the conversation opened.
  if (forced) logScroll.qxWantedScrollMode = 'bottom'
  forceLogBottom(false, forced)
}

/** Shows a row as a whole, or the log's end without one. */
export function scrollRowIntoChat(row: HTMLElement | null | undefined, block: ScrollLogicalPosition = 'end'): void {
  if (!row) return forceLogBottom()
  if (!isChatView()) return
  raf2(() => {
    if (isChatView()) scrollLogToShow(row, block)
  })
}
