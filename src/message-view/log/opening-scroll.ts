/**
 * Where an opened conversation stands first: at the first message that the member has not read, else at its end. On
 * iPhones it is always the end, and the log goes on following it while pictures load, until the member touches it.
 */
import { chat } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import { page } from '../../core/page.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import {
  forceLogBottom,
  isChatView,
  kvdQxClearManualBottomHold,
  kvdQxNativeScrollingV733,
  scrollToEnd,
  stoodAtEnd,
  type ScrollMode,
} from './log-scroll.ts'
import { kvdQxFindMediaGroupContainingId, kvdQxRowByMid, messageRows } from '../rows/row-lookup.ts'
import { kvdQxScrollUnreadAnchorV752 } from './unread-anchor.ts'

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

/** Pictures get their height when they load, and faces appear below what was read. */
const growth = new ResizeObserver(() => {
  if (!isChatView()) return
  bringDown()
  if (stoodAtEnd() && !kvdQxNativeScrollingV733()) scrollToEnd()
})

/** A short conversation stands at the composer. Browsers of before 2024 can't align the content of a block. */
function bringDown(): void {
  const { log } = page
  const last = log.lastElementChild
  if (!last || log.scrollHeight > log.clientHeight || log.classList.contains('is-column')) return
  const below = log.getBoundingClientRect().bottom - last.getBoundingClientRect().bottom
  if (below > parseFloat(getComputedStyle(log).paddingBottom) + 1) log.classList.add('is-column')
}

/** The newest message stays in view while rows grow, for as long as the log stands at its end. */
export function stayAtEnd(): void {
  growth.disconnect()
  for (const row of messageRows()) growth.observe(row)
}

/** The conversation whose end the log follows, until the member touches it. */
let followed = 0
let stopListening: (() => void) | undefined

/** Brings the log to its end and keeps it there. False when the member has taken it over already. */
export function kvdQxOpenConversationBottom(conversation = chat.current): boolean {
  if (!isChatView() || conversation !== chat.current) return false
  if (followed === conversation) {
    settle()
    return stopListening !== undefined
  }
  endOpenConversationBottom()
  followed = conversation
  follow(page.log)
  placing.tell()
  kvdQxClearManualBottomHold()
  scrollToEnd()
  settle()
  return true
}

/** For the next opening, which may be of the same conversation. */
export function endOpenConversationBottom(): void {
  leaveEnd()
  followed = 0
}

/** The member has taken the log over. */
export function leaveEnd(): void {
  stopListening?.()
  stopListening = undefined
}

function settle(): void {
  if (!stopListening || followed !== chat.current || !isChatView()) return
  kvdQxClearManualBottomHold()
  forceLogBottom(false, true)
}

function follow(log: HTMLElement): void {
  const listening = new AbortController()
  const { signal } = listening
  for (const touch of ['wheel', 'touchstart', 'pointerdown']) {
    log.addEventListener(touch, leaveEnd, { signal, passive: true })
  }
  for (const loaded of ['load', 'loadedmetadata', 'error']) {
    log.addEventListener(loaded, settle, { signal, capture: true })
  }
  stopListening = () => listening.abort()
}
