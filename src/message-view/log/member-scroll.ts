/**
 * The member's own scrolling of the log. While it lasts, loads and repaints wait, so that the rows don't move under the
 * hand; when the log has come to rest they are made up for, and near its beginning older history is asked for. What
 * the rooms above do at these moments they say here.
 */
import { hydration, kvdQxHydrateNewMessagesOnly, putOffHydrationWhile } from '../../appearance/row-colours.ts'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { subjectFollowers } from '../../core/followers.ts'
import { guardAsync } from '../../core/guard.ts'
import { page } from '../../core/page.ts'
import { refreshSeenStatusFast, seesOldStatuses } from '../status/newest-statuses.ts'
import { forceLogBottom, showLogEnd } from './log-end.ts'
import { forgetPlace, isAtLastRow, isLogTurning, noteScroll, place } from './log-place.ts'
import { afterScroll, isChatView, kvdQxNativeScrollingV733, logScroll } from './log-scroll.ts'
import { hearOfScroll, keepPlace, keepPlaceWhenResized } from './steady-log.ts'

const awayPx = 120
const olderHistoryPx = 2600
const topPx = 96

/** Browsers that don't tell when a scroll ends: it has, when no event came for so long. */
const quietMs = 170
const endCheckMs = 190
const tapMs = 55

const textFields = 'input, textarea, select, [contenteditable="true"]'
const scrollKeys = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ']

export interface ScrollFollower {
  /** The member takes hold of the log: menus that hang over it close. */
  begins?(): void
  /** The log has come to rest near the beginning of what is loaded. */
  nearTop?(conversation: number): void
  /** The log stands at its beginning without having been scrolled there by hand, or can't be scrolled at all. */
  atTop?(conversation: number, delayMs: number): void
  /** Messages are being loaded: what waited for the end of the scroll waits for them too. */
  isLoading?(): boolean
  /** The log rests and the load that it had held up is done: time for everything else that was put off. */
  rests?(conversation: number): void
}

const scroll = subjectFollowers<ScrollFollower>()
export const followLogScroll = scroll.add

/** When the hand came down on the log, and when it last moved it; 0 for not yet. */
let pressedAt = 0
let movedAt = 0
/** A finger or a pressed mouse is on the log. It may rest there and read: until it lets go, no scroll has ended. */
let isPressed = false
let endTimer = 0
let flushTimer = 0

export function installLogScroll(): void {
  putOffHydrationWhile(kvdQxNativeScrollingV733)
  keepPlaceWhenResized()
  const { log } = page
  const passive = { passive: true }
  log.addEventListener('pointerdown', press, passive)
  log.addEventListener('pointercancel', pan, passive)
  log.addEventListener('wheel', wheel, passive)
  log.addEventListener('scroll', scrolled, passive)
  log.addEventListener('scrollend', scrollEnded, passive)
  document.addEventListener('keydown', pressKey, passive)
  // The mouse may be released anywhere, also over a dialog that has opened meanwhile.
  document.addEventListener('pointerup', release, { capture: true, passive: true })
  // Or in another window, and this one never hears of it.
  window.addEventListener('blur', release)
}

/** Forgets the scroll of the conversation that was open before. */
export function kvdQxResetNativeScrollForConversationOpenV739(): void {
  letGo()
  forgetPlace()
  logScroll.isHeld = false
  isPressed = false
  clearTimeout(flushTimer)
  flushTimer = 0
  Object.assign(afterScroll, { messages: false, full: false, scroll: false, seen: false })
}

/** For a menu over a row that opens or closes. What has waited is made up for afterwards. */
export function holdLogUnderMenu(isOpen: boolean): void {
  logScroll.isUnderMenu = isOpen
  if (isOpen) return
  makeUpForWaiting()
  flushSoon()
}

/** For a finger that comes to rest on a row, and for its end. */
export function holdLogUnderFinger(isDown: boolean): void {
  logScroll.isUnderFinger = isDown
  if (!isDown) makeUpForWaiting()
}

function press(event: PointerEvent): void {
  const target = event.target as Element
  if (event.button === 2) return
  isPressed = true
  // A finger that scrolls gives no pointerup. What it came down on hears of its end, also once an edit has taken it away.
  for (const type of ['touchend', 'touchcancel']) target.addEventListener(type, release, { passive: true })
  if (target.closest(`button, a, ${textFields}`)) return
  begin()
  logScroll.isDrawn = target === page.log && event.offsetX >= page.log.clientWidth
  checkEndSoon()
}

/** The browser takes the finger for a scroll, also one that came down on a photo. A mouse drags something away. */
function pan({ pointerType }: PointerEvent): void {
  if (pointerType !== 'touch') isPressed = false
  begin()
  checkEndSoon()
}

/** A log that was pressed is scrolled by keys, though it has no focus. */
function pressKey({ key, target }: KeyboardEvent): void {
  const isForLog = target === document.body || page.log.contains(target as Node)
  if (!isForLog || !scrollKeys.includes(key) || (target as Element).closest(textFields)) return
  // The end of the rows may not be that of the messages.
  if (key === 'End') return showLogEnd()
  begin()
  checkEndSoon()
}

/** For a key that was pressed elsewhere: -1 is up. */
export function scrollByPage(direction: number): void {
  begin()
  page.log.scrollBy(0, direction * 0.9 * page.log.clientHeight)
  checkEndSoon()
}

/** At its beginning a log doesn't move, however long the wheel turns: older rows may come, and are what it turns for. */
function wheel({ deltaY }: WheelEvent): void {
  if (deltaY < 0 && page.log.scrollTop <= 0) return tellAtTop(0)
  begin()
  move()
}

function begin(): void {
  if (!isChatView()) return
  pressedAt = Date.now()
  if (logScroll.isByMember) return
  logScroll.isByMember = true
  movedAt = 0
  // It no longer goes where the client has sent it.
  if (place.glides) noteScroll()
  scroll.tell((follower) => follower.begins?.())
}

function scrolled(): void {
  // A log that has become shorter scrolls by itself.
  if (!isChatView() || isLogTurning()) return
  const isOwn = hearOfScroll()
  if (!logScroll.isByMember && isOwn) return
  // Keys, the browser's search and screen readers move the log without touching it. One that got shorter is at its end.
  if (!isAtLastRow()) begin()
  if (logScroll.isByMember) move()
  else tellAtTop(endCheckMs)
}

function move(): void {
  if (!logScroll.isByMember) return
  movedAt = Date.now()
  checkEndSoon()
}

function release({ type }: Event): void {
  isPressed = false
  if (type === 'pointerup' && logScroll.isByMember && !movedAt) end()
}

/** Firefox tells of an end after each step of a bar. */
function scrollEnded(): void {
  if (movedAt && !isPressed) end()
}

function checkEndSoon(delay = endCheckMs): void {
  if (logScroll.isByMember) endTimer ||= window.setTimeout(checkEnd, delay)
}

function checkEnd(): void {
  endTimer = 0
  const age = sinceMs(Math.max(movedAt, pressedAt))
  if (isPressed) checkEndSoon()
  else if (age < quietMs) checkEndSoon(Math.max(60, endCheckMs - age))
  else end()
}

function end(): void {
  const wasTap = !movedAt
  letGo()
  if (wasTap) return tellAtTop(0)
  if (!isChatView()) return
  logScroll.isHeld = place.gap > awayPx
  if (page.log.scrollTop <= olderHistoryPx) setTimeout(tellNearTop)
  clearTimeout(flushTimer)
  flushTimer = window.setTimeout(kvdQxFlushDeferredAfterScrollV737, 55)
}

function letGo(): void {
  clearTimeout(endTimer)
  endTimer = 0
  movedAt = 0
  logScroll.isByMember = false
  logScroll.isDrawn = false
  makeUpForWaiting()
}

function makeUpForWaiting(): void {
  // Rows have grown under the hand, too. But a tap still has to find its own.
  setTimeout(keepPlace, tapMs)
  if (afterScroll.bottomOf || afterScroll.messages || afterScroll.seen) flushSoon()
}

function tellNearTop(): void {
  if (!isChatView() || logScroll.isByMember) return
  scroll.tell((follower) => follower.nearTop?.(chat.current))
}

function tellAtTop(delayMs: number): void {
  if (!isChatView() || page.log.scrollTop > topPx) return
  scroll.tell((follower) => follower.atTop?.(chat.current, delayMs))
}

function flushSoon(): void {
  flushTimer ||= window.setTimeout(kvdQxFlushDeferredAfterScrollV737, 90)
}

/** Makes up for what waited, the messages first. */
async function kvdQxFlushDeferredAfterScrollV737(): Promise<void> {
  flushTimer = 0
  if (kvdQxNativeScrollingV733() || scroll.tell((follower) => follower.isLoading?.()).some(Boolean)) return flushSoon()
  const conversation = chat.current
  if (!conversation) return
  const owed = { ...afterScroll }
  Object.assign(afterScroll, { messages: false, full: false, scroll: false, seen: false, bottomOf: 0 })
  if (owed.messages) await guardAsync(() => ask.loadMessages(owed.scroll, owed.full))
  if (conversation !== chat.current) return
  if (owed.bottomOf === conversation) forceLogBottom(false, true)
  scroll.tell((follower) => follower.rests?.(conversation))
  if (owed.seen || seesOldStatuses()) void refreshSeenStatusFast(true)
  if (!hydration.kvdQxDeferredHydrateV737) return
  hydration.kvdQxDeferredHydrateV737 = false
  kvdQxHydrateNewMessagesOnly()
}
