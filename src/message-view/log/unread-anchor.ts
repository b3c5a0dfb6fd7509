/**
 * Holds the first unread message of an opened conversation in the middle of the screen while pictures load, until the
 * member touches anything, and for some seconds at most.
 */
import { chat } from '../../core/chat.ts'
import { page } from '../../core/page.ts'
import { turns } from '../../core/turns.ts'
import { forgetLogBottom, isChatView, logScroll, noteScroll, scrollLogTo } from './log-scroll.ts'

const longestMs = 8000

const anchors = turns()
let release: (() => void) | undefined

/** Answers whether the row can be the anchor. It has its place before the next paint. */
export function kvdQxScrollUnreadAnchorV752(row: HTMLElement | null | undefined, conversation: number): boolean {
  if (!row || !isChatView() || conversation !== chat.current) return false
  kvdQxCancelUnreadMediaAnchorV752()
  forgetLogBottom()
  // An opening that knew of nothing unread follows the log's end.
  logScroll.qxWantedScrollMode = 'first_unread'
  const isMine = anchors.begin()
  const isWanted = () =>
    isMine() &&
    conversation === chat.current &&
    isChatView() &&
    row.isConnected &&
    logScroll.qxWantedScrollMode === 'first_unread'
  hold(row, isWanted)
  return true
}

export function kvdQxCancelUnreadMediaAnchorV752(): void {
  anchors.end()
  release?.()
  release = undefined
}

function hold(row: HTMLElement, isWanted: () => boolean): void {
  const { log } = page
  // A log that changes its size keeps what it shows at its lower edge: so far from there the middle was.
  const below = log.clientHeight / 2
  const toMiddle = () => {
    const above = Math.max(0, log.clientHeight - below - row.offsetHeight / 2)
    scrollLogTo(log.scrollTop + row.getBoundingClientRect().top - log.getBoundingClientRect().top - above)
  }
  toMiddle()
  // A log that stays at its beginning tells of no scroll, and would still pass for one at its end.
  noteScroll()
  // The browser tells of growth before it draws it.
  const growth = new ResizeObserver(() => {
    if (isWanted() && !logScroll.isByMember) toMiddle()
  })
  for (let other: Element | null = row; other; other = other.previousElementSibling) growth.observe(other)
  const limit = setTimeout(kvdQxCancelUnreadMediaAnchorV752, longestMs)
  const anywhere = { capture: true, passive: true }
  for (const touch of ['pointerdown', 'keydown']) {
    document.addEventListener(touch, kvdQxCancelUnreadMediaAnchorV752, anywhere)
  }
  release = () => {
    growth.disconnect()
    clearTimeout(limit)
    for (const touch of ['pointerdown', 'keydown']) {
      document.removeEventListener(touch, kvdQxCancelUnreadMediaAnchorV752, anywhere)
    }
  }
}
