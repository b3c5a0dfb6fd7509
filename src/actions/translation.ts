/** A message in Hungarian: the site translates it, and the answer stands under it until its row is drawn anew. */
import { kvdAlert } from '../core/layers/dialogs.ts'
import { build, fill, html, trimmed } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxScheduleBottomAfterRow, scrollRowIntoChat } from '../message-view/log/log-end.ts'
import { bearable } from '../message-view/rows/bearable-text.ts'
import type { MessageRow } from '../message-view/rows/row-lookup.ts'
import { closeOverlay, messageOverlay } from './message-overlay.ts'

export async function translatePressed(): Promise<void> {
  const { overlayMsg: message, overlayRow: row } = messageOverlay
  closeOverlay()
  if (!message || !row) return
  if (!trimmed(message.body)) return void kvdAlert('Nincs fordítható szöveg.')
  showTranslationUnder(row, 'Fordítás...')
  const answer = await api<{ text: string }>('translate_message', { message_id: message.id, target: 'hu' })
  showTranslationUnder(row, answer.ok ? answer.text : `Fordítás nem sikerült: ${reasonOf(answer)}`)
}

function showTranslationUnder(row: MessageRow, text: string | undefined): void {
  if (!text) return
  let box = row.querySelector('.kvdPelorixTranslationBox')
  if (!box) {
    box = build(html`<div class="kvdPelorixTranslationBox" role="status"></div>`)
    row.querySelector('.kvdPelorixMsgBody')!.append(box)
  }
  fill(
    box,
    html`<div class="kvdPelorixTranslationHead">Fordítás · HU</div>
      <div class="kvdPelorixTranslationText">${bearable([text])}</div>`,
  )
  kvdQxScheduleBottomAfterRow(row, false)
  scrollRowIntoChat(row, 'nearest')
}
