/**
 * Row hydration: what a row gets after it was drawn. In the next frame new rows take their senders' colours and
 * their link cards are filled; when a colour changed, all rows do. It waits while the member scrolls.
 */
import { followers } from '../core/followers.ts'
import { page } from '../core/page.ts'
import { kvdQxBubbleStyleForName, kvdQxReplyBubbleStyleForName } from './member-colours.ts'

/** A hydration of the log is owed: whoever ends a scroll clears this and runs it. */
export const hydration = { kvdQxDeferredHydrateV737: false }

let isPutOff = (): boolean => false
let owedWithForce = false
const hydrated = followers<[scope: HTMLElement, force: boolean]>()
/** Runs on rows before they are marked as hydrated. */
export const onHydration = hydrated.add
const waiting = new Map<HTMLElement, boolean>()

/** Names the moments at which rows must not change: a scroll by the member. */
export function putOffHydrationWhile(test: () => boolean): void {
  isPutOff = test
}

/** Hydrates in the next frame, any number of questions at once. Force takes the rows that are hydrated already too. */
export function kvdQxScheduleHydrate(container: HTMLElement | null = page.log, force = false): void {
  if (!container) return
  if (!waiting.size) requestAnimationFrame(hydrateWaiting)
  waiting.set(container, force || waiting.get(container) === true)
}

function hydrateWaiting(): void {
  const tasks = [...waiting]
  waiting.clear()
  for (const [container, force] of tasks) kvdQxHydrateNewMessagesOnly(container, force)
}

export function kvdQxHydrateNewMessagesOnly(container: HTMLElement | null = page.log, force = false): void {
  if (!container) return
  const isLog = container === page.log
  if (isPutOff()) {
    hydration.kvdQxDeferredHydrateV737 = true
    owedWithForce ||= isLog && force
    return
  }
  const all = force || (isLog && owedWithForce)
  if (isLog) owedWithForce = false
  const isNew = (row: HTMLElement) => row.dataset.hydrated !== 'true'
  const rows = container.classList.contains('kvdPelorixMsg')
    ? [container]
    : [...container.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]
  for (const row of rows) if (all || isNew(row)) paintRow(row)
  hydrated.tell(container, all)
  for (const row of rows) if (isNew(row)) row.dataset.hydrated = 'true'
}

function paintRow(row: HTMLElement): void {
  paint(row, kvdQxBubbleStyleForName(row.dataset.sender))
  for (const quote of row.querySelectorAll<HTMLElement>('.kvdPelorixReplyQuote[data-reply-sender]')) {
    paint(quote, kvdQxReplyBubbleStyleForName(quote.dataset.replySender))
  }
}

function paint(element: HTMLElement, style: string): void {
  if (element.getAttribute('style') !== style) element.setAttribute('style', style)
}
