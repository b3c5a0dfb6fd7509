/** Copying a message's text, and a word about it that goes by itself. */
import { kvdQxGiftLabel, kvdQxParseGift } from '../appearance/gift-messages.ts'
import { $ } from '../core/page.ts'
import { build, html, trimmed } from '../core/text.ts'
import { kvdQxRowByMid } from '../message-view/rows/row-lookup.ts'
import { closeOverlay, isOwn, messageOverlay } from './message-overlay.ts'

const toastId = 'kvdQxCopyToastV530'
const toastMs = 1400

let hideTimer = 0

export async function copyPressed(): Promise<void> {
  const { overlayMsg: message, overlayRow } = messageOverlay
  // What a row quotes stands in a row of its own, if it is loaded.
  const row = message?._reply_quote_el ? kvdQxRowByMid(message.id) : overlayRow
  const shown = row?.querySelector('.kvdPelorixText, .kvdPelorixTranslationText')
  const gift = kvdQxParseGift(message?.body)
  const text = gift ? kvdQxGiftLabel(gift, isOwn(message!)) : trimmed(message?.body) || trimmed(shown?.textContent)
  closeOverlay()
  const isCopied = text !== '' && (await copyText(text))
  showToast(isCopied ? 'Szöveg másolva' : 'A másolás nem sikerült', !isCopied)
}

export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // Some web views have no such clipboard, or refuse it.
    return copyFromField(text)
  }
}

function copyFromField(text: string): boolean {
  const focused = document.activeElement as HTMLElement | null
  const selected = getSelection()?.rangeCount ? getSelection()!.getRangeAt(0).cloneRange() : null
  const field = build<HTMLTextAreaElement>(
    html`<textarea readonly aria-hidden="true" style="position:fixed;left:-9999px;opacity:0"></textarea>`,
  )
  field.value = text
  document.body.append(field)
  field.focus({ preventScroll: true })
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  focused?.focus({ preventScroll: true })
  if (selected) {
    getSelection()?.removeAllRanges()
    getSelection()?.addRange(selected)
  }
  return isCopied
}

function showToast(text: string, isError: boolean): void {
  const toast = $(toastId) ?? build(html`<div id="${toastId}" class="${toastId}" role="status"></div>`)
  if (!toast.isConnected) document.body.append(toast)
  toast.textContent = text
  toast.classList.toggle('is-error', isError)
  toast.classList.add('show')
  clearTimeout(hideTimer)
  hideTimer = window.setTimeout(() => toast.classList.remove('show'), toastMs)
}
