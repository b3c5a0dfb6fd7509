/**
 * The member's hand on the log, as all rooms ask for it: while it is there nothing moves the rows, and what would have done so
 * waits. How a scroll is recognised stands in member-scroll.ts, where it has led to in log-place.ts.
 */
import { chat } from '../../core/chat.ts'
import { inHomeMode, page } from '../../core/page.ts'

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

/** A conversation is on screen. */
export const isChatView = (): boolean => Boolean(page.log && page.panel && chat.current) && !inHomeMode()

/** The member scrolls, presses a row, or looks at its menu: whatever changes the rows waits. */
export const kvdQxNativeScrollingV733 = (): boolean =>
  logScroll.isByMember || logScroll.isUnderMenu || logScroll.isUnderFinger

/** The same, or the member has scrolled up and reads there: nothing takes them elsewhere. */
export const memberHoldsLog = (): boolean => kvdQxNativeScrollingV733() || logScroll.isHeld

/** What waits for the end of a member's scroll. */
export const afterScroll = { messages: false, full: false, scroll: false, seen: false, bottomOf: 0 }

/** A load of messages that would have disturbed the scroll. */
export function kvdQxQueueMessagesAfterScrollV737(full: boolean, scroll: boolean): void {
  afterScroll.messages = true
  afterScroll.full ||= full
  afterScroll.scroll ||= scroll
}

export const kvdQxQueueSeenAfterScrollV737 = (): void => void (afterScroll.seen = true)
