/** A held or right-clicked row of the list opens the menu of its conversation. */
import { doors } from '../../core/later.ts'
import { page } from '../../core/page.ts'
import { kvdChatHomeBindThreadHold } from './row-hold.ts'

export function installThreadHold(): void {
  kvdChatHomeBindThreadHold(
    ({ target }) => threadButtonFromEvent(target),
    (row) => doors.openThreadMenu?.(row, true),
  )
  page.log.addEventListener('contextmenu', rightClick)
}

/** Rows of people, who have no conversation yet, are pressed only. */
const threadButtonFromEvent = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('.kvdPelorixThreadBtn[data-cid]') : null

function rightClick(event: MouseEvent): void {
  const row = threadButtonFromEvent(event.target)
  if (!row && !(event.target as Element).closest('.kvdQxHomeStories, .kvdQxContactBtn')) return
  event.preventDefault()
  // What a finger holds has opened already, or was given up.
  const byTouch = event instanceof PointerEvent && ['touch', 'pen'].includes(event.pointerType)
  if (row && !byTouch) doors.openThreadMenu?.(row)
}
