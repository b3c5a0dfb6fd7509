/**
 * Where the member stands in the log, and when the client may take them elsewhere: the newest message stays in view while
 * they are at the end, write or send, and they are left alone while they scroll or read further up. How a member's scroll is
 * recognised stands in member-scroll.ts, how the log is kept in its place in steady-log.ts.
 */
import { chat } from '../../core/chat.ts'
import { inHomeMode, page, pageGlobal } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { raf2 } from './after-paint.ts'
import { landmark, type Landmark } from './landmark.ts'

/** Distances from the end of the log, in px: within them the log still counts as being there. */
export const endPx = 4
const nearEndPx = 90
const followPx = 180
const newRowPx = 220

export type ScrollMode = 'bottom' | 'first_unread'

export const logScroll = {
  /** Where the open conversation is placed when its rows arrive. */
  qxWantedScrollMode: 'bottom' as ScrollMode,
  /** The member's hand is on the log. */
  isByMember: false,
  /** It draws the scroll bar. */
  isDrawn: false,
  /** The member has scrolled away from the end and reads there. */
  isHeld: false,
  /** A menu hangs over one of the rows, which must not move away under it. */
  isUnderMenu: false,
  /** A finger rests on one of them, and may be about to open that menu. */
  isUnderFinger: false,
}

/** What waits for the end of a member's scroll. */
export const afterScroll = { messages: false, full: false, scroll: false, seen: false, bottomOf: 0 }

interface Place {
  conversation: number
  top: number
  /** How far above the end. */
  gap: number
  /** On the way to the end, where `top` is. */
  glides: boolean
  read: Landmark | undefined
}

const nowhere: Place = { conversation: 0, top: 0, gap: 0, glides: false, read: undefined }

/**
 * Where the member stands. Only a scroll changes that, whoever makes it: rows that come, go or grow move the log and its
 * end, and not the member.
 */
export let place = nowhere
let pending: { smooth: boolean; force: boolean; conversation: number } | undefined

/** A conversation is on screen. */
export const isChatView = (): boolean => Boolean(page.log && page.panel && chat.current) && !inHomeMode()

let lacksNewest = (): boolean => false
/** Names the times at which messages follow that the log doesn't have. */
export function endsEarlyWhile(test: () => boolean): void {
  lacksNewest = test
}

/** How much lies below the view. Whoever has come to the last row of a log that ends early is not at the end. */
export const kvdQxLogBottomGap = (): number => (lacksNewest() ? Infinity : pxBelow())

function pxBelow(): number {
  const { scrollHeight, clientHeight, scrollTop } = page.log
  return Math.max(0, scrollHeight - clientHeight - scrollTop)
}

/** The log can't be scrolled further. There the browser also puts one that has become shorter. */
export const isAtLastRow = (): boolean => pxBelow() <= endPx

/** Nobody has scrolled since, except for the browser. */
export const isWhereNoted = (): boolean =>
  place.conversation === chat.current &&
  (place.glides || isThere() || (page.log.scrollTop < place.top && isAtLastRow()))

const isThere = (): boolean => Math.abs(page.log.scrollTop - place.top) <= 1

const pxFromEnd = (): number => (isWhereNoted() ? place.gap : kvdQxLogBottomGap())

/** The newest message is in view as a whole. Who reads a little further up is not taken there. */
export const isAtEnd = (): boolean => pxFromEnd() <= endPx

/** Never stricter than 90 px. */
export const kvdQxIsNearBottom = (px = 140): boolean => pxFromEnd() <= Math.max(nearEndPx, px || 140)

const kvdQxClearManualBottomHold = (): void => void (logScroll.isHeld = false)

/** For a conversation that opens: where the log stood before means nothing there. */
export function forgetScroll(): void {
  logScroll.isByMember = false
  logScroll.isHeld = false
  place = nowhere
}

/** The member scrolls, presses a row, or looks at its menu: whatever changes the rows waits. */
export const kvdQxNativeScrollingV733 = (): boolean =>
  logScroll.isByMember || logScroll.isUnderMenu || logScroll.isUnderFinger

/** The client has sent the log to its end, and it has not arrived. */
export const isGliding = (): boolean => place.glides && !logScroll.isByMember && !isThere() && pxBelow() > 1

/** The log has another width, and its rows are not yet back in their place. */
export const isLogTurning = (): boolean => place.conversation === chat.current && place.read?.hasTurned() === true

/** Takes note of where the log stands now. A row that is named stays in its place. */
export function noteScroll(row?: MessageRow): void {
  const { scrollTop: top } = page.log
  place = { conversation: chat.current, top, gap: kvdQxLogBottomGap(), glides: false, read: landmark(row) }
  // Whatever has led back there: a keyboard that opens next must not hide the newest messages.
  if (place.gap <= endPx) kvdQxClearManualBottomHold()
}

/**
 * For every scroll: answers whether the client made it. The browser tells of it with the next frame: rows that have joined
 * until then have not led away from the end.
 */
export function hearOfScroll(): boolean {
  const isOwn = isThere() || (place.glides && !logScroll.isByMember)
  if (isGliding()) place.read = landmark()
  else if (!isThere() || place.glides || place.conversation !== chat.current) noteScroll()
  return isOwn
}

/**
 * With the next row all others move: the member is at the end or is taken there, or has seen none of them yet. Asked while
 * rows change, so it measures nothing.
 */
export const followsNews = (): boolean =>
  !kvdQxNativeScrollingV733() &&
  !logScroll.isHeld &&
  (place.conversation !== chat.current || place.gap <= newRowPx || pending?.force === true)

/** Even a forced scroll yields to the member's. */
function kvdQxAllowAutoBottom(force: boolean): boolean {
  if (kvdQxNativeScrollingV733()) return false
  const gap = pxFromEnd()
  if (gap <= nearEndPx) kvdQxClearManualBottomHold()
  return !logScroll.isHeld && (force || gap <= followPx || kvdQxKeyboardWantsBottom())
}

/** Who writes wants to see what is answered. */
function kvdQxKeyboardWantsBottom(): boolean {
  const reading = pageGlobal<unknown>('__kvdQxKeyboardReadingActiveV381')
  const isReading = typeof reading === 'function' ? reading() : reading
  return !isReading && Boolean(page.inp?.contains(document.activeElement))
}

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
  kvdQxClearManualBottomHold()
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

export function scrollToEnd(smooth = false): void {
  const { log } = page
  const top = log.scrollHeight - log.clientHeight
  if (!smooth || Math.abs(log.scrollTop - top) <= 1) return scrollLogTo(top)
  if (place.glides && place.top === top) return
  log.scrollTo({ top, behavior: 'smooth' })
  noteScroll()
  Object.assign(place, { top, gap: 0, glides: true })
}

/** Scrolls without being taken for the member. A row that is named stays there, whatever grows above it. */
export function scrollLogTo(top: number, row?: MessageRow): void {
  if (Math.abs(page.log.scrollTop - top) > 1) page.log.scrollTo({ top, behavior: 'instant' })
  noteScroll(row)
}

/** For what has moved away under the member's eyes. They are as far from the end as before. */
export function moveLogBy(px: number): void {
  page.log.scrollTop += px
  place = { ...place, top: page.log.scrollTop, read: place.read?.again() }
}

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
  if (mine) kvdQxClearManualBottomHold()
  const forced = mine || reason !== undefined
  // Whoever follows what comes is not taken back to where the conversation opened.
  if (forced) logScroll.qxWantedScrollMode = 'bottom'
  forceLogBottom(false, forced)
}

/** A load of messages that would have disturbed the scroll. */
export function kvdQxQueueMessagesAfterScrollV737(full: boolean, scroll: boolean): void {
  afterScroll.messages = true
  afterScroll.full ||= full
  afterScroll.scroll ||= scroll
}

export const kvdQxQueueSeenAfterScrollV737 = (): void => void (afterScroll.seen = true)

/** Shows a row as a whole, or the log's end without one. */
export function scrollRowIntoChat(row: HTMLElement | null | undefined, block: ScrollLogicalPosition = 'end'): void {
  if (!row) return forceLogBottom()
  if (!isChatView()) return
  raf2(() => {
    if (isChatView()) scrollLogToShow(row, block)
  })
}

/** The same at once, for any part of a row. */
export function scrollLogToShow(part: Element, block: ScrollLogicalPosition): void {
  part.scrollIntoView({ block, inline: 'nearest', behavior: 'instant' })
  noteScroll()
}
