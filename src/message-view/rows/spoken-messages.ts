/** Tells those who listen to the page what others have just written in the open conversation. */
import { displayName } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { kvdQxMessageUiLabel } from './message-label.ts'
import type { MessageRow } from './row-lookup.ts'

/** Who returns to a long talk hears its end. */
const mostAtOnce = 5

let region: HTMLElement | undefined

export function speakNewMessages(rows: readonly MessageRow[]): void {
  const incoming = rows.filter((row) => row.dataset.mine !== '1' && row.__kvdMsg).slice(-mostAtOnce)
  if (!incoming.length) return
  // The log itself can't be the region: every opening would be read out.
  if (!region?.isConnected) page.panel.append((region = build(html`<div class="kvdSpoken" aria-live="polite"></div>`)))
  region.textContent = incoming
    .map(({ __kvdMsg: message }) => `${displayName(message?.sender)}: ${kvdQxMessageUiLabel(message)}`)
    .join('\n')
}
