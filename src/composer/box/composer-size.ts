/**
 * The height of the message box: it grows with its text up to a quarter of the screen, then scrolls. The browser does
 * the growing; this file sets the limits and tells the style sheet when the box is higher than one line. The log, which
 * loses what the box wins, looks after its own end.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { inHomeMode, page } from '../../core/page.ts'
import { kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { updateMobileSendIcon } from './send-button.ts'

let frame = 0
/** What the box was told last: asking it would cost more, at every letter. */
let given = ''
let watched: HTMLElement | undefined

export function resizeComposer(): void {
  const box = page.inp
  if (!box) return
  const { least, greatest } = limits()
  const empty = !box.textContent
  const shape = `${least} ${greatest} ${empty}`
  if (watched !== box || shape !== given) {
    given = shape
    write(box, 'box-sizing', 'border-box')
    write(box, 'line-height', '1.45')
    write(box, 'padding-top', '8px')
    write(box, 'padding-bottom', '8px')
    write(box, 'min-height', `${least}px`)
    write(box, 'max-height', `${greatest}px`)
    // A box without text may still hold line breaks. Its placeholder needs a line, which phones may enlarge.
    write(box, 'height', empty ? `max(${least}px, 1lh + 16px)` : 'auto')
    write(box, 'overflow-y', empty ? 'hidden' : 'auto')
  }
  watchWidth(box)
  page.panel.classList.toggle('kvdComposerMultiline', box.offsetHeight > least + 4)
}

/** One resize for all edits of a frame. */
export function kvdQxScheduleComposerResizeV320(): void {
  frame ||= requestAnimationFrame(() => {
    frame = 0
    resizeComposer()
  })
}

/** After the client itself has changed the text in the box. */
export function refreshComposer(): void {
  kvdQxScheduleComposerResizeV320()
  updateMobileSendIcon()
}

/** Lays the composer out anew after a conversation has opened. */
export function kvdQxEntryComposerReflow(): void {
  if (!page.inp || !chat.current || inHomeMode()) return
  if (!kvdQxIsDesktopWebComposer()) {
    kvdQxComposerLayoutSyncV780('entry-reflow')
    return updateMobileSendIcon()
  }
  refreshComposer()
}

/** The app's screens are small and its fingers big. */
function limits(): { least: number; greatest: number } {
  const { classList } = document.documentElement
  const inApp = classList.contains('kvd-client-android') || classList.contains('kvd-client-ios')
  const quarter = Math.floor((innerHeight || document.documentElement.clientHeight || 800) / 4)
  return { least: inApp ? 44 : 40, greatest: Math.max(80, Math.min(inApp ? 150 : 192, quarter)) }
}

const write = (box: HTMLElement, property: string, value: string): void =>
  box.style.setProperty(property, value, 'important')

/** A narrower box needs more lines. */
function watchWidth(box: HTMLElement): void {
  if (watched === box) return
  watched = box
  let width = 0
  const observer = new ResizeObserver(([entry]) => {
    const next = entry?.contentRect.width ?? 0
    if (Math.abs(next - width) <= 1) return
    width = next
    kvdQxScheduleComposerResizeV320()
  })
  observer.observe(box)
}
