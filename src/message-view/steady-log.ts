/** Keeps what the member reads where it is on the screen while rows above it change. */
import { chat } from '../core/chat.ts'
import { page } from '../core/page.ts'
import { isChatView, logScroll, scrollLogTo } from './log-scroll.ts'
import { kvdQxRowByMid, messageRows } from './row-lookup.ts'

/** The member has scrolled by hand and reads further up: nothing takes them elsewhere. */
export const memberHoldsLog = (): boolean => logScroll.isByMember || logScroll.isHeld

/**
 * Takes note of a message's row, or of the first one on screen when that is not to be seen. Call the answer once the
 * rows have changed.
 */
export function holdLog(id = 0): () => void {
  if (!isChatView()) return () => {}
  const { current } = chat
  const { top, bottom } = page.log.getBoundingClientRect()
  const isSeen = (row: HTMLElement): boolean => {
    const place = row.getBoundingClientRect()
    return place.bottom > top && place.top < bottom
  }
  const wanted = id ? kvdQxRowByMid(id) : null
  const held = wanted && isSeen(wanted) ? wanted : messageRows().find(isSeen)
  const mid = held?.dataset.mid
  const before = held?.getBoundingClientRect().top ?? 0
  return () => {
    // A row may have been drawn into a new element.
    const row = held?.isConnected ? held : kvdQxRowByMid(mid)
    const moved = row && isChatView() && current === chat.current ? row.getBoundingClientRect().top - before : 0
    if (Math.abs(moved) > 0.5) scrollLogTo(Math.max(0, page.log.scrollTop + moved))
  }
}
