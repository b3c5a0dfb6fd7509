/**
 * Who types in the open conversation: in its header, where otherwise stands who is there, and above the composer. The
 * line stays for a moment after the last word of it, since most members only pause.
 */
import { chat } from '../core/chat.ts'
import { typingLabel } from '../core/model/conversations.ts'
import { convOnlineMembers, privateOtherAvailabilityText } from '../core/model/presence.ts'
import { page, setText } from '../core/page.ts'
import { fill, html, noMarkup, raw, type Markup } from '../core/text.ts'

const lingerMs = 3000

/** The conversation whose typing line shows, 0 for none. */
let shownIn = 0
let hideTimer = 0

/** Brings the line, or the presence in its place, in line with the open conversation. */
export function updateTypingIndicator(): void {
  const text = typingLabel(chat.currentConv)
  // The home view empties the header: then nothing is left that could stay.
  const isShown = shownIn > 0 && shownIn === chat.current && page.roomStatus?.hasChildNodes()
  if (!text && isShown) {
    hideTimer ||= window.setTimeout(endLinger, lingerMs)
    return
  }
  clearTimeout(hideTimer)
  hideTimer = 0
  shownIn = text ? chat.current : 0
  kvdQxApplyTypingIndicatorV329(text)
}

function endLinger(): void {
  shownIn = 0
  updateTypingIndicator()
}

function kvdQxApplyTypingIndicatorV329(text: string): void {
  if (page.roomStatus) paintHeader(page.roomStatus, text)
  if (page.typingBox) paintRow(page.typingBox, text)
}

/** What was last written into the header. */
let painted = ''

function paintHeader(line: HTMLElement, text: string): void {
  const isOnline = convOnlineMembers(chat.currentConv).length > 0
  const content = (text ? typingHtml(text) : presenceHtml(isOnline)).toString()
  line.classList.toggle('is-online-now', !text && isOnline)
  if (content === painted && line.hasChildNodes() === (content !== '')) return
  painted = content
  fill(line, raw(content))
}

const typingHtml = (text: string): Markup =>
  html`<span class="kvdPelorixThreadTyping"
    ><span class="kvdPelorixThreadTypingLabel">${text}</span
    ><span class="kvdPelorixThreadTypingDots" aria-hidden="true"><i></i><i></i><i></i></span
  ></span>`

function presenceHtml(isOnline: boolean): Markup {
  const dot = isOnline && html`<span class="kvdPelorixHeaderDot" title="Online"></span>`
  const availability = privateOtherAvailabilityText(chat.currentConv)
  if (!availability) return isOnline ? html`${dot}<span class="kvdPelorixHeaderOnlineText">online</span>` : noMarkup
  // A name may hold the sign, too.
  const cut = availability.lastIndexOf(' · ')
  const [name, label] = cut < 0 ? [availability] : [availability.slice(0, cut), availability.slice(cut + 3)]
  return html`${dot}<span class="kvdPelorixHeaderLastSeen${isOnline && ' is-online-now'}" title="${availability}"
      ><span>${name}${label && ' · '}</span>${label}</span
    >`
}

function paintRow(row: HTMLElement, text: string): void {
  setText(row.querySelector('.kvdPelorixTypingText'), text)
  if (row.classList.contains('is-idle') === !text) return
  row.classList.toggle('is-idle', !text)
  row.setAttribute('aria-hidden', String(!text))
  // The home view hides the row by an important style.
  row.style.cssText = text
    ? 'display: flex !important; height: 20px; pointer-events: none; z-index: 86'
    : 'display: none !important'
}
