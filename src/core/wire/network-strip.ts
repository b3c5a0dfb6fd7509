/**
 * The line in the chat's header that says how the network is, and what the rest of the page may show about it.
 * Whether the network is really there, network.ts finds out.
 */
import { followers } from '../followers.ts'
import { $, page, setHidden } from '../page.ts'
import { build, html, trimmed } from '../text.ts'

type NetworkMode = 'online' | 'offline' | ''

let shownOnline = true
let hideTimer = 0

const shown = followers()
/** Called whenever the strip or the shown state changes. */
export const onNetworkShown = shown.add

/** What call buttons go by: it follows the strip, which comes a little later than the knowledge. */
export const networkShownOnline = (): boolean => shownOnline

export const netStripShowsOffline = (): boolean => Boolean($('kvdQxNetStrip')?.classList.contains('is-offline'))

export function showNetworkOnline(): void {
  if (shownOnline) return
  shownOnline = true
  shown.tell()
}

/** Shows a text in the strip, or hides it when there is none; hides it by itself after `autoHideMs`. */
export function kvdQxSetNetBanner(mode: NetworkMode, text = '', autoHideMs = 0): void {
  clearTimeout(hideTimer)
  if (mode) shownOnline = mode === 'online'
  const strip = kvdQxNetStripEl()
  if (strip) {
    strip.textContent = trimmed(text)
    strip.className = mode ? `kvdQxNetStrip is-${mode}` : 'kvdQxNetStrip'
    setHidden(strip, !strip.textContent)
  }
  shown.tell()
  if (autoHideMs > 0 && trimmed(text)) hideTimer = window.setTimeout(() => kvdQxSetNetBanner(''), autoHideMs)
}

/** The strip, as the last child of the header; null on a page without one. */
function kvdQxNetStripEl(): HTMLElement | null {
  const header = page.panel?.querySelector('.kvdPelorixHead')
  if (!header) return null
  const strip =
    $('kvdQxNetStrip') ?? build(html`<div id="kvdQxNetStrip" class="kvdQxNetStrip" aria-live="polite" hidden></div>`)
  if (!header.contains(strip)) header.append(strip)
  return strip
}
