/**
 * Where the member stands in the log: at its end, on the way there, or at a row that is read. Only a scroll changes that,
 * whoever makes it: rows that come, go or grow move the log and its end, and not the member. The client scrolls the log
 * through this file alone, and so knows its own scrolls from the member's. What leads back to the place stands in
 * steady-log.ts.
 */
import { chat } from '../../core/chat.ts'
import { page } from '../../core/page.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { firstInView, landmark, rowNow, type Landmark } from './landmark.ts'
import { logScroll } from './log-scroll.ts'

/** Distances from the end of the log, in px: within them the log still counts as being there. */
export const endPx = 4
export const nearEndPx = 90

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

export let place = nowhere

/** For a conversation that opens: where the log stood before means nothing there. */
export const forgetPlace = (): void => void (place = nowhere)

/** Takes note of where the log stands now. A row that is named stays in its place. */
export function noteScroll(row = firstInView(place.read?.row)): void {
  const { scrollTop: top } = page.log
  place = { conversation: chat.current, top, gap: kvdQxLogBottomGap(), glides: false, read: row && landmark(row) }
  // Whatever has led back there: a keyboard that opens next must not hide the newest messages.
  if (place.gap <= endPx) logScroll.isHeld = false
}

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

/** The log stands where the client has put it, or the member's last scroll. */
export const isThere = (): boolean => Math.abs(page.log.scrollTop - place.top) <= 1

/** Nobody has scrolled since, except for the browser. */
export const isWhereNoted = (): boolean =>
  place.conversation === chat.current &&
  (place.glides || isThere() || (page.log.scrollTop < place.top && isAtLastRow()))

/** The client has sent the log to its end, and it has not arrived. */
export const isGliding = (): boolean => place.glides && !isThere() && pxBelow() > 1

/** The log has another width, and its rows are not yet back in their place. */
export const isLogTurning = (): boolean =>
  place.conversation === chat.current &&
  place.read !== undefined &&
  place.read.width !== page.log.getBoundingClientRect().width

export const pxFromEnd = (): number => (isWhereNoted() ? place.gap : kvdQxLogBottomGap())

/** The newest message is in view as a whole. Who reads a little further up is not taken there. */
export const isAtEnd = (): boolean => pxFromEnd() <= endPx

/** Never stricter than 90 px. */
export const kvdQxIsNearBottom = (px = 140): boolean => pxFromEnd() <= Math.max(nearEndPx, px || 140)

/** Scrolls without being taken for the member. A row that is named stays there, whatever grows above it. */
export function scrollLogTo(top: number, row?: MessageRow): void {
  if (Math.abs(page.log.scrollTop - top) > 1) page.log.scrollTo({ top, behavior: 'instant' })
  noteScroll(row)
}

export function scrollToEnd(smooth = false): void {
  const { log } = page
  const top = log.scrollHeight - log.clientHeight
  if (!smooth || Math.abs(log.scrollTop - top) <= 1) return scrollLogTo(top)
  if (place.glides && place.top === top) return
  log.scrollTo({ top, behavior: 'smooth' })
  noteGlide(top)
}

export function noteGlide(top: number): void {
  noteScroll()
  Object.assign(place, { top, gap: 0, glides: true })
}

/** Brings a part of a row into view. */
export function scrollLogToShow(part: Element, block: ScrollLogicalPosition): void {
  part.scrollIntoView({ block, inline: 'nearest', behavior: 'instant' })
  noteScroll()
}

/** For what has moved away under the member's eyes: news that have come below have not led them away from the end. */
export function moveLogBy(px: number): void {
  const { gap, read } = place
  page.log.scrollTop += px
  noteScroll(read && rowNow(read.row))
  place.gap = Math.min(place.gap, gap)
}
