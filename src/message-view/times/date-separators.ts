/**
 * The small captions between the rows: one before the first message, at each new day and after each longer pause. A
 * pass keeps them in step with the rows. It touches captions only, never a row's place, and keeps what the member
 * reads where it is on the screen.
 */
import { dateOf } from '../../core/clock.ts'
import { kvdChatHomeEnabled } from '../../core/model/friend-gate.ts'
import { page, setText } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import { kvdQxNativeScrollingV733 } from '../log/log-scroll.ts'
import { holdLog } from '../log/steady-log.ts'
import { isMessageRow, messageRows, type MessageRow } from '../rows/row-lookup.ts'
import { kvdQxCommitResidentRowsV737 } from '../rows/row-order.ts'
import { kvdChatGroupIncomingMessages } from '../rows/runs.ts'
import { kvdQxDateDayV1, kvdQxDateSeparatorLabelV1 } from './date-words.ts'

const pauseSeconds = 15 * 60
const retryWhileScrollingMs = 200

let observer: MutationObserver | undefined
let scheduled = false
let retry = 0

/** Follows the rows of the log for the life of the page. */
export function kvdQxInstallDateSeparatorsV1(): void {
  if (observer || !page.log) return
  observer = new MutationObserver((changes) => {
    if (changes.some(concernsRows)) kvdQxScheduleDateSeparatorsV1()
  })
  observer.observe(page.log, {
    childList: true,
    subtree: true,
    attributeFilter: ['data-created-at', 'data-mid', 'hidden', 'data-msg-deleted'],
    attributeOldValue: true,
  })
  kvdQxScheduleDateSeparatorsV1()
}

function concernsRows({ type, target, attributeName, oldValue, addedNodes, removedNodes }: MutationRecord): boolean {
  if (type === 'attributes') {
    const row = target as Element
    return row.parentElement === page.log && isMessageRow(row) && row.getAttribute(attributeName!) !== oldValue
  }
  return target === page.log && [...addedNodes, ...removedNodes].some((node) => isMessageRow(node as Element))
}

/** Asks for a pass before the next frame; any number of questions until then make one. */
function kvdQxScheduleDateSeparatorsV1(): void {
  if (scheduled) return
  scheduled = true
  queueMicrotask(() => {
    scheduled = false
    kvdQxSyncDateSeparatorsV1(page.log)
  })
}

/**
 * One pass. With `keepPlace`, what the member reads stays where it is when captions come or go, or lines under messages
 * of other runs. False when the root is not the log, or when the pass waits for the end of a scroll.
 */
export function kvdQxSyncDateSeparatorsV1(root: Element | null, keepPlace = true): boolean {
  const { log } = page
  if (!log || root !== log) return false
  if (kvdQxNativeScrollingV733()) {
    retry ||= window.setTimeout(() => {
      retry = 0
      kvdQxScheduleDateSeparatorsV1()
    }, retryWhileScrollingMs)
    return false
  }
  clearTimeout(retry)
  retry = 0

  const rows = countedRows()
  const restorePlace = keepPlace ? holdLog() : undefined
  placeSeparators(log, rows)
  joinRuns(rows)
  restorePlace?.()
  // What has changed until now would bring the same pass once more.
  observer?.takeRecords()
  return true
}

/** For rows that join the end of the log while the member scrolls: before the pass they would stand apart. */
export function joinRuns(rows = countedRows()): void {
  if (kvdChatHomeEnabled()) kvdChatGroupIncomingMessages(rows)
}

/** Rows that are there for the eye: not hidden, and not on their way out. */
const countedRows = (): MessageRow[] =>
  messageRows().filter(
    (row) => row.getAttribute('data-mid') && !row.hasAttribute('hidden') && row.style.display !== 'none',
  )

const isSeparator = (element: Element | null): element is HTMLElement =>
  element?.classList.contains('kvdQxDateSeparatorV1') === true

function placeSeparators(log: HTMLElement, rows: MessageRow[]): void {
  const unused = new Set([...log.children].filter(isSeparator))
  for (const [row, seconds] of rowsThatBegin(rows)) {
    const separator = separatorFor(row, unused)
    unused.delete(separator)
    write(separator, row, seconds)
    if (row.previousElementSibling !== separator) log.insertBefore(separator, row)
  }
  for (const separator of unused) separator.remove()
}

/** The rows with which a day begins, or that come after a pause, with their times. */
function rowsThatBegin(rows: MessageRow[]): [MessageRow, number][] {
  const begin: [MessageRow, number][] = []
  let lastDay = NaN
  let lastSeconds = 0
  for (const row of rows) {
    const seconds = num(row.getAttribute('data-created-at') || row.__kvdMsg?.created_at)
    const date = seconds > 0 ? dateOf(seconds) : null
    if (!date) continue
    const day = kvdQxDateDayV1(date)
    if (day !== lastDay || seconds - lastSeconds >= pauseSeconds) begin.push([row, seconds])
    lastDay = day
    lastSeconds = seconds
  }
  return begin
}

function separatorFor(row: MessageRow, unused: Set<HTMLElement>): HTMLElement {
  const before = row.previousElementSibling
  if (isSeparator(before) && unused.has(before)) return before
  for (const separator of unused) if (separator.dataset.dateFor === row.dataset.mid) return separator
  const separator = document.createElement('div')
  separator.className = 'kvdQxDateSeparatorV1'
  separator.setAttribute('role', 'separator')
  separator.append(document.createElement('time'))
  return separator
}

function write(separator: HTMLElement, row: MessageRow, seconds: number): void {
  const label = kvdQxDateSeparatorLabelV1(seconds)
  const time = separator.firstElementChild!
  set(separator, 'data-date-for', row.dataset.mid!)
  set(separator, 'aria-label', label)
  set(time, 'datetime', new Date(seconds * 1000).toISOString())
  setText(time, label)
}

function set(element: Element, attribute: string, value: string): void {
  if (element.getAttribute(attribute) !== value) element.setAttribute(attribute, value)
}

/** Puts older rows at the top, where messages that were refused may stand already. Whoever does it holds the log. */
export function kvdQxPrependDateRowsV1(rows: readonly MessageRow[]): void {
  kvdQxCommitResidentRowsV737(rows)
  kvdQxSyncDateSeparatorsV1(page.log, false)
}
