/**
 * Where the log stands and when the client may move it: the newest message stays in view while the member is at the
 * end, writes or sends, and the log is left alone while they scroll or read further up. How a member's scroll is
 * recognised stands in member-scroll.ts, the first place of an opened conversation in opening-scroll.ts.
 */
import { chat } from '../../core/chat.ts'
import { inHomeMode, page, pageGlobal } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { raf2 } from './after-paint.ts'

/** Distances from the end of the log, in px: within them the log still counts as being there. */
const endPx = 4
const nearEndPx = 90
const resizePx = 100
const followPx = 180
const newRowPx = 220
const newMediaPx = 240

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

/** Where the log stood when it was scrolled last: growth since then has moved the end, not the member. */
let stood = { conversation: 0, top: 0, gap: 0 }
/** Where the client has put the log, or has it glide to: found anywhere else, it was moved by the member. */
let own = { top: 0, glides: false }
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

/** Never stricter than 90 px. */
export const kvdQxIsNearBottom = (px = 140): boolean => kvdQxLogBottomGap() <= Math.max(nearEndPx, px || 140)

/** The newest message is in view as a whole. Who reads a little further up is not taken there. */
export const isAtEnd = (): boolean => kvdQxLogBottomGap() <= endPx

/** The log can't be scrolled further. There the browser also puts one that has become shorter. */
export const isAtLastRow = (): boolean => pxBelow() <= endPx

export const kvdQxClearManualBottomHold = (): void => void (logScroll.isHeld = false)

/** For a conversation that opens: where the log stood before means nothing there. */
export function forgetScroll(): void {
  logScroll.isByMember = false
  logScroll.isHeld = false
  stood = { conversation: 0, top: 0, gap: 0 }
  own = { top: 0, glides: false }
}

/** The member scrolls, presses a row, or looks at its menu: whatever changes the rows waits. */
export const kvdQxNativeScrollingV733 = (): boolean =>
  logScroll.isByMember || logScroll.isUnderMenu || logScroll.isUnderFinger

const isInOwnPlace = (): boolean => Math.abs(page.log.scrollTop - own.top) <= 1

export const isOwnScroll = (): boolean => own.glides || isInOwnPlace()

/** The client has sent the log somewhere, and it has not arrived. */
export const isGliding = (): boolean => own.glides && !logScroll.isByMember && !isInOwnPlace() && pxBelow() > 1

/** Takes note of where the log stands now. */
export function noteScroll(): void {
  stood = { conversation: chat.current, top: page.log.scrollTop, gap: kvdQxLogBottomGap() }
  own.glides = isGliding()
  // Whatever has led back there: a keyboard that opens next must not hide the newest messages.
  if (isAtEnd()) kvdQxClearManualBottomHold()
}

/**
 * For every scroll, whoever made it. The browser tells of it with the next frame: rows that have joined until then have
 * not led away from the end.
 */
export function hearOfScroll(): void {
  const before = stood
  noteScroll()
  const hasMoved = before.conversation !== stood.conversation || Math.abs(before.top - stood.top) > 1
  if (!hasMoved) stood.gap = Math.min(before.gap, stood.gap)
}

/** Rows that have grown since, or have come, are not counted. One that glides to its end will be there. */
export const stoodAtEnd = (): boolean => !own.glides && stoodNearBottom(endPx)

function stoodNearBottom(px: number): boolean {
  const { conversation, top, gap } = stood
  // The browser tells of a scroll only with the next frame. One that ends at the end has not led away from it.
  const hasMoved = !own.glides && !isAtLastRow() && Math.abs(page.log.scrollTop - top) > 1
  return conversation === chat.current && gap <= px && !hasMoved
}

/** How far the browser has scrolled back a log that has grown past its end. */
export const scrolledBackBy = (): number => (isAtLastRow() ? Math.max(0, stood.top - page.log.scrollTop) : 0)

/** The log is that near to its end, or was before the newest rows came. */
const wasNearBottom = (px: number): boolean => stoodNearBottom(px) || kvdQxIsNearBottom(px)

/**
 * With the next row all others move: the member is at the end or is taken there, or has seen none of them yet. Asked while
 * rows change, so it measures nothing.
 */
export const followsNews = (): boolean =>
  !kvdQxNativeScrollingV733() &&
  !logScroll.isHeld &&
  (stood.conversation !== chat.current || stood.gap <= newRowPx || pending?.force === true)

/**
 * For a log that has another size: its end stays in view when it was there. Answers whether it was. On a turned device
 * the browser has scrolled the log meanwhile, since its rows are shorter before it is lower itself.
 */
export function keepEnd(isTurned: boolean): boolean {
  const wasThere = isTurned ? stood.conversation === chat.current && stood.gap <= resizePx : stoodNearBottom(resizePx)
  if (wasThere && kvdQxAllowAutoBottom(true)) scrollToEnd()
  return wasThere
}

/** Even a forced scroll yields to the member's. */
function kvdQxAllowAutoBottom(force: boolean): boolean {
  if (kvdQxNativeScrollingV733()) return false
  const gap = kvdQxLogBottomGap()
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

/** Something else has been brought into view since. */
export const forgetLogBottom = (): void => void (pending = undefined)

function scrollToBottom(): void {
  if (!pending) return
  const { smooth, force, conversation } = pending
  pending = undefined
  if (!isChatView() || conversation !== chat.current || !kvdQxAllowAutoBottom(force)) return
  // A glide shows the way from further up. At the end it would only hide the new row for some frames.
  scrollToEnd(smooth && !stoodAtEnd())
}

export function scrollToEnd(smooth = false): void {
  scrollLogTo(page.log.scrollHeight - page.log.clientHeight, smooth)
  stood = { conversation: chat.current, top: own.top, gap: 0 }
}

/** Scrolls without being taken for the member. */
export function scrollLogTo(top: number, smooth = false): void {
  const { log } = page
  const moves = Math.abs(log.scrollTop - top) > 1
  if (moves) log.scrollTo({ top, behavior: smooth ? 'smooth' : 'instant' })
  own = { top: smooth ? top : log.scrollTop, glides: smooth && moves }
}

/** For rows that have grown, come or gone above: what is read keeps its place, and a glide to the end goes on from there. */
export function moveLogBy(px: number): void {
  const glides = isGliding()
  scrollLogTo(page.log.scrollTop + px)
  if (glides) scrollToEnd(true)
}

const watchedMedia = new WeakSet<Element>()

/**
 * Lets the log follow a row that was added or has grown. `mine` is for the member's own new rows only: they bring the
 * log down from anywhere. Rows that a load has brought are "fresh-message".
 */
export function kvdQxScheduleBottomAfterRow(row: MessageRow, mine: boolean, reason?: 'fresh-message'): void {
  if (!row || !isChatView()) return
  if (logScroll.isByMember) {
    if (reason) kvdQxQueueBottomAfterScrollV755(chat.current)
    return
  }
  const isEdited = Date.now() < num(pageGlobal('__kvdQxSuppressEditAutoBottomUntil'))
  if (isEdited || row.__kvdMsg?._suppress_auto_bottom || row.dataset.offlinePending === '1') return
  const forced = mine || (reason !== undefined && wasNearBottom(newRowPx))
  if (!forced && !wasNearBottom(newRowPx)) return
  if (mine) kvdQxClearManualBottomHold()
  // Whoever follows what comes is not taken back to where the conversation opened.
  if (forced) logScroll.qxWantedScrollMode = 'bottom'
  forceLogBottom(false, forced)
  followMedia(row, forced)
}

/** Pictures and films get their height when they load. */
function followMedia(row: MessageRow, forced: boolean): void {
  const follow = () => {
    if (!isChatView() || logScroll.isByMember || !row.isConnected) return
    if (forced || wasNearBottom(newMediaPx)) forceLogBottom(false, forced)
  }
  for (const media of row.querySelectorAll('img, video, iframe')) {
    if (watchedMedia.has(media)) continue
    watchedMedia.add(media)
    for (const event of ['load', 'loadedmetadata', 'error']) media.addEventListener(event, follow, { once: true })
  }
}

/** A load of messages that would have disturbed the scroll. */
export function kvdQxQueueMessagesAfterScrollV737(full: boolean, scroll: boolean): void {
  afterScroll.messages = true
  afterScroll.full ||= full
  afterScroll.scroll ||= scroll
}

export const kvdQxQueueSeenAfterScrollV737 = (): void => void (afterScroll.seen = true)

function kvdQxQueueBottomAfterScrollV755(conversation: number): void {
  if (conversation > 0) afterScroll.bottomOf = conversation
}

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
  own = { top: page.log.scrollTop, glides: false }
}
