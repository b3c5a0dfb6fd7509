/**
 * A long press on a row of the home view. The list may be drawn anew under the resting finger, so what counts is
 * which row lies under it when the time is up, not which element was touched.
 */
import { chat, me } from '../core/chat.ts'
import { homeFolder } from '../core/home-folder.ts'
import { inHomeMode, page } from '../core/page.ts'

const holdMs = 980
const driftPx = 14

type RowFinder = (event: { target: EventTarget | null }) => HTMLElement | null

interface Press {
  identity: string
  view: string
  x: number
  y: number
  target: EventTarget
  timer: number
}

const passive = { capture: true, passive: true } as const

/** Installs the long press for one kind of row. `open` gets the row and whether a finger held it. */
export function kvdChatHomeBindThreadHold(
  findRow: RowFinder,
  open: (row: HTMLElement, held: true) => void,
  identify: (row: HTMLElement) => string | undefined = (row) => row.dataset.cid,
): void {
  let press: Press | undefined

  const rowAt = (target: EventTarget | null): HTMLElement | null => {
    const row = findRow({ target })
    return row && page.log.contains(row) ? row : null
  }

  // A touch keeps its first target. When the list is drawn anew, that element's events no longer reach the document.
  function listen(target: EventTarget, add: boolean): void {
    const change = add ? target.addEventListener : target.removeEventListener
    change.call(target, 'touchmove', move as EventListener, passive)
    change.call(target, 'touchend', cancel, passive)
    change.call(target, 'touchcancel', cancel, passive)
  }

  function cancel(): void {
    if (!press) return
    clearTimeout(press.timer)
    listen(press.target, false)
    press = undefined
  }

  function start(event: TouchEvent): void {
    cancel()
    const [touch] = event.touches
    const row = onHomeView() && event.touches.length === 1 ? rowAt(event.target) : null
    if (!row || !touch || !event.target) return
    press = {
      identity: identify(row) ?? '',
      view: homeViewKey(),
      x: touch.clientX,
      y: touch.clientY,
      target: event.target,
      timer: window.setTimeout(finish, holdMs),
    }
    listen(event.target, true)
  }

  function move({ touches: [touch] }: TouchEvent): void {
    if (!press) return
    const drift = touch ? Math.max(Math.abs(touch.clientX - press.x), Math.abs(touch.clientY - press.y)) : Infinity
    if (drift > driftPx) cancel()
  }

  function finish(): void {
    const held = press
    cancel()
    if (!held || !onHomeView() || homeViewKey() !== held.view) return
    const row = rowAt(document.elementFromPoint(held.x, held.y))
    if (row && identify(row) === held.identity) open(row, true)
  }

  /** The platform's own long press comes earlier on some phones: it opens our menu, not theirs. */
  function contextMenu(event: Event): void {
    const row = press && event.isTrusted ? rowAt(event.target) : null
    if (!row || identify(row) !== press?.identity) return
    event.preventDefault()
    event.stopImmediatePropagation()
    finish()
  }

  document.addEventListener('touchstart', start, passive)
  page.log.addEventListener('scroll', cancel, passive)
  window.addEventListener('contextmenu', contextMenu, true)
}

const onHomeView = (): boolean => !chat.current && inHomeMode()

const homeViewKey = (): string => JSON.stringify([me(), page.panel.dataset.chatHomePage, homeFolder.open])

/**
 * Lifting the finger after a long press may click what has just opened under it. The first such click is swallowed;
 * the next press of the member ends the guard.
 */
export function kvdChatHomeGuardHoldRelease(owns: (target: Element) => boolean): void {
  const ended = new AbortController()
  const swallow = (event: MouseEvent): void => {
    const byKeyboard = event.detail === 0
    if (byKeyboard || !(event.target instanceof Element) || !owns(event.target)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    ended.abort()
  }
  window.addEventListener('click', swallow, { capture: true, signal: ended.signal })
  window.addEventListener('pointerdown', () => ended.abort(), { capture: true, signal: ended.signal })
}

/** The same for the menu of a conversation, which its row opened. */
export const kvdChatHomeGuardThreadMenuRelease = (menu: Element, conversationId: number | string): void =>
  kvdChatHomeGuardHoldRelease(
    (target) =>
      menu.contains(target) ||
      target.closest<HTMLElement>('.kvdPelorixThreadBtn')?.dataset.cid === String(conversationId),
  )
