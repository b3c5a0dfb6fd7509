/**
 * A long press on a row of the home view. The list may be drawn anew under the resting finger, so what counts is
 * which row lies under it when the time is up, not which element was touched.
 */
import { chat, me } from '../../core/chat.ts'
import { kvdChatHomeGuardHoldRelease } from '../../core/layers/held-release.ts'
import { homeFolder } from '../../core/model/home-folder.ts'
import { inHomeMode, page } from '../../core/page.ts'

const holdMs = 980
const driftPx = 14

type RowFinder = (event: { target: EventTarget | null }) => HTMLElement | null

type Point = Pick<Touch, 'clientX' | 'clientY'>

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

  function start(target: EventTarget | null, { clientX, clientY }: Point): void {
    cancel()
    const row = onHomeView() ? rowAt(target) : null
    if (!row || !target) return
    press = {
      identity: identify(row) ?? '',
      view: homeViewKey(),
      x: clientX,
      y: clientY,
      target,
      timer: window.setTimeout(finish, holdMs),
    }
    listen(target, true)
  }

  function drift({ clientX, clientY }: Point): void {
    if (press && Math.max(Math.abs(clientX - press.x), Math.abs(clientY - press.y)) > driftPx) cancel()
  }

  const touchStart = ({ target, touches }: TouchEvent): void =>
    touches.length === 1 ? start(target, touches[0]!) : cancel()
  const move = ({ touches: [touch] }: TouchEvent): void => (touch ? drift(touch) : cancel())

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

  document.addEventListener('touchstart', touchStart, passive)
  // Not every pen makes touches.
  const penEvents: Record<string, (event: PointerEvent) => void> = {
    pointerdown: (event) => start(event.target, event),
    pointermove: drift,
    pointerup: cancel,
    pointercancel: cancel,
  }
  for (const [name, follow] of Object.entries(penEvents)) {
    const byPen = (event: Event) => event instanceof PointerEvent && event.pointerType === 'pen' && follow(event)
    document.addEventListener(name, byPen, passive)
  }
  page.log.addEventListener('scroll', cancel, passive)
  window.addEventListener('contextmenu', contextMenu, true)
}

const onHomeView = (): boolean => !chat.current && inHomeMode()

const homeViewKey = (): string => JSON.stringify([me(), page.panel.dataset.chatHomePage, homeFolder.open])

/** For the menu of a conversation, which its row opened: the release may click the menu, or the row again. */
export const kvdChatHomeGuardThreadMenuRelease = (menu: Element, conversationId: number | string): void =>
  kvdChatHomeGuardHoldRelease(
    (target) =>
      menu.contains(target) ||
      target.closest<HTMLElement>('.kvdPelorixThreadBtn')?.dataset.cid === String(conversationId),
  )
