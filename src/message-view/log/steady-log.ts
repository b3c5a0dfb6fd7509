/** Keeps what the member reads where it is on the screen while rows change or grow, or the device is turned. */
import { chat } from '../../core/chat.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { page } from '../../core/page.ts'
import { kvdQxRowByMid, messageRows } from '../rows/row-lookup.ts'
import {
  isAtEnd,
  isChatView,
  isOwnScroll,
  keepEnd,
  kvdQxLogBottomGap,
  kvdQxNativeScrollingV733,
  logScroll,
  moveLogBy,
  scrolledBackBy,
  scrollLogTo,
  scrollToEnd,
  stoodAtEnd,
} from './log-scroll.ts'

/** The member scrolls, presses a row, or has scrolled up and reads there: nothing takes them elsewhere. */
export const memberHoldsLog = (): boolean => kvdQxNativeScrollingV733() || logScroll.isHeld

/**
 * For whoever changes rows: call the answer afterwards. A log at its end is then there again; else a message's row, or
 * the first one on screen when that is not to be seen, keeps its place.
 */
export function holdLog(id = 0): () => void {
  if (!isChatView()) return () => {}
  if (isAtEnd()) return () => scrollToEnd()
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
    if (Math.abs(moved) > 0.5) moveLogBy(moved)
  }
}

const restMs = 150

/** The row at the top of the log, and the part of it that is above. Unknown while the member scrolls. */
let place: { mid: string | undefined; above: number } | undefined
let restTimer = 0
let size = { conversation: 0, width: 0, height: 0, top: 0 }

/** The log has another width, and its rows are not yet back in their place. */
export const isLogTurning = (): boolean => size.width > 0 && page.log.offsetWidth !== size.width

/** For every scroll. */
export function notePlaceSoon(): void {
  if (!isOwnScroll()) place = undefined
  clearTimeout(restTimer)
  restTimer = window.setTimeout(notePlace, restMs)
}

function notePlace(): void {
  const { top } = page.log.getBoundingClientRect()
  const row = messageRows().find((each) => each.getBoundingClientRect().bottom > top)
  const box = row?.getBoundingClientRect()
  place = box && { mid: row!.dataset.mid, above: (top - box.top) / box.height }
  // One that was opened from another finds the log with the size that it has.
  size.conversation = chat.current
}

/**
 * Keyboard, composer and window take room from the log: what stood at its lower edge was being read, and stays there. On
 * a turned device all lines break anew, too, and what was read would be far away.
 */
export function keepPlaceWhenResized(): void {
  const keepPlace = () => {
    const isTurned = isLogTurning()
    const before = size
    measure()
    if (!isChatView()) return
    const isSame = before.conversation === chat.current && !isTurned
    if (logScroll.isUnderMenu || logScroll.isUnderFinger) {
      // The menu brings its row along, but not when the header above has another number of lines.
      if (isSame && size.top !== before.top) moveAlong(size.top - before.top + scrolledBackBy())
      return
    }
    if (keepEnd(isTurned)) return
    if (isTurned) returnToPlace()
    else if (isSame) moveAlong(before.height - size.height + scrolledBackBy())
  }
  // It tells of the first frame's size, too: to measure now would have the browser lay out a page that is still empty.
  new ResizeObserver(keepPlace).observe(page.log, { box: 'border-box' })
}

function returnToPlace(): void {
  const box = kvdQxRowByMid(place?.mid)?.getBoundingClientRect()
  if (!box) return
  const { top } = page.log.getBoundingClientRect()
  scrollLogTo(page.log.scrollTop + box.top + place!.above * box.height - top)
}

function measure(): void {
  const { offsetWidth: width, offsetHeight: height, offsetTop: top } = page.log
  size = { conversation: chat.current, width, height, top }
}

/** How high photos were when they were looked at last. */
const heights = new WeakMap<Element, number>()

/** A photo has its own height only once it has loaded. The browser tells of that before it draws it. */
const photoGrowth = new ResizeObserver((entries) => {
  const viewTop = page.log.getBoundingClientRect().top
  const photos = entries
    .filter(({ target }) => target.isConnected)
    .map(({ target, contentRect: { height } }) => {
      const grownBy = height - (heights.get(target) ?? height)
      heights.set(target, height)
      return { grownBy, top: target.getBoundingClientRect().top }
    })
    .sort((one, other) => one.top - other.top)
  const gap = kvdQxLogBottomGap()
  const grown = photos.reduce((sum, { grownBy }) => sum + grownBy, 0)
  let moved = 0
  for (const { grownBy, top } of photos) if (top - moved < viewTop) moved += grownBy
  // Whoever stands at the end sees the newest message whole, also when a photo on the screen grows.
  if (gap <= Math.max(0, grown) + 1) moved = gap
  if (moved && isChatView()) moveAlong(moved)
})

/** On iPhones a glide would end with it. */
function moveAlong(moved: number): void {
  if (!logScroll.isByMember) moveLogBy(moved)
  else if (!kvdPelorixIsIOS()) page.log.scrollTop += moved
}

/** Faces appear below what was read, and link cards are completed. */
const rowGrowth = new ResizeObserver(() => {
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

/** New rows may grow: photos push nothing down that is read below them, and whoever stands at the end stays there. */
export function holdLogWhileGrowing(rows: Iterable<Element>): void {
  for (const row of rows) {
    rowGrowth.observe(row)
    for (const photo of row.querySelectorAll('.kvdPelorixFileImage')) photoGrowth.observe(photo)
  }
}
