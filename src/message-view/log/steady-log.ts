/**
 * Keeps the log where the member stands while rows come, go and grow, or the log gets another size. Since it returns to a
 * place, and doesn't make up for each change, it doesn't matter what has changed, nor how often it is asked.
 */
import { chat } from '../../core/chat.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { page } from '../../core/page.ts'
import {
  endPx,
  isGliding,
  isLogTurning,
  isThere,
  isWhereNoted,
  moveLogBy,
  noteGlide,
  noteScroll,
  place,
  scrollLogTo,
  scrollToEnd,
} from './log-place.ts'
import { isChatView, logScroll, memberHoldsLog } from './log-scroll.ts'

/** Whoever is that near to the end sees it also when the keyboard opens. */
const resizePx = 100

/** For whoever can't wait until the next frame, since they go on measuring: call the answer when the rows have changed. */
export function holdLog(): () => void {
  if (!isChatView()) return () => {}
  // The browser may still have to tell of the last scroll.
  if (!isWhereNoted()) noteScroll()
  return returnToPlace
}

/** Puts the log back to where the member stands: at its end, or at what is read. Where that is so, it does nothing. */
function returnToPlace(nearPx = endPx): void {
  if (!isChatView() || place.conversation !== chat.current) return
  const { gap, glides, read } = place
  if (!glides && gap <= nearPx && !memberHoldsLog()) return scrollToEnd()
  const moved = read?.movedBy(logScroll.isUnderMenu || logScroll.isUnderFinger)
  if (moved === undefined) noteScroll()
  else if (Math.abs(moved) > 0.5 || isLogTurning()) moveLogBy(moved)
  if (glides) scrollToEnd(true)
}

/** The same at any time. */
export function keepPlace(nearPx = endPx): void {
  if (wouldStopFling()) return
  // Else the browser still has to tell of a scroll.
  if (isWhereNoted() || isLogTurning()) returnToPlace(nearPx)
}

const wouldStopFling = (): boolean => logScroll.isByMember && kvdPelorixIsIOS()

/**
 * For every scroll: the member stands where it has led to. Answers whether the client made it. The browser tells of it with
 * the next frame: rows that have joined until then have not led away from the end.
 */
export function hearOfScroll(): boolean {
  const isOwn = place.glides || isThere()
  if (isGliding()) noteGlide(place.top)
  else if (place.glides || place.conversation !== chat.current) noteScroll()
  else if (!isOwn) followMember()
  return isOwn
}

/** What is read has moved as far as the member has scrolled, and no further: rows above may have grown in the same moment. */
function followMember(): void {
  const { scrollTop } = page.log
  const scrolled = isWhereNoted() ? 0 : scrollTop - place.top
  const moved = wouldStopFling() ? undefined : place.read?.movedBy(false)
  scrollLogTo(moved === undefined ? scrollTop : scrollTop + moved + scrolled)
}

export function keepPlaceWhenResized(): void {
  // It tells of the first frame's size, too: to measure now would have the browser lay out a page that is still empty.
  new ResizeObserver(() => keepPlace(resizePx)).observe(page.log, { box: 'border-box' })
}

/** The browser tells of growth before it draws it. */
const growth = new ResizeObserver(() => {
  if (!isChatView()) return
  bringDown()
  keepPlace()
})

/** Rows grow: photos load, link cards are completed, faces appear. It also tells of rows that come and go. */
export function holdLogWhileGrowing(rows: Iterable<Element>): void {
  for (const row of rows) growth.observe(row)
}

/** A short conversation stands at the composer. Browsers of before 2024 can't align the content of a block. */
function bringDown(): void {
  const { log } = page
  const last = log.lastElementChild
  if (!last || log.scrollHeight > log.clientHeight || log.classList.contains('is-column')) return
  const below = log.getBoundingClientRect().bottom - last.getBoundingClientRect().bottom
  if (below > parseFloat(getComputedStyle(log).paddingBottom) + 1) log.classList.add('is-column')
}
