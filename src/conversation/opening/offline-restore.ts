/** An open conversation without the server: its messages from the device, or a notice where there are none. */
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import { fill, html, type Markup } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { kvdQxArchiveGetMetaV741 } from '../../store/archive.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../history/older-rows.ts'
import { kvdQxRestoreConversationFromArchiveV800, qxRenderCachedMessages } from './local-paint.ts'

const tryAgainMs = 2000

const nothingKept = 'Nincs internetkapcsolat. Írni tudsz, elküldöm ha visszajött a net.'

export const kvdQxOfflineImageHtml = (text = 'Nincs internetkapcsolat.'): Markup =>
  html`<div class="kvdQxThreadNotice kvdQxInlineOfflineNotice" role="status" aria-label="${text}">${text}</div>`

/** The small cache answers at once, but only the archive is sure to have the newest. Answers whether there is any. */
export async function kvdQxRestoreOfflineConversationLocalFirstV800(
  conversation: number,
  text = nothingKept,
  tries = 5,
): Promise<boolean> {
  if (!conversation || conversation !== chat.current) return false
  if (!kvdQxLogHasRealChatRows()) qxRenderCachedMessages(conversation)
  await kvdQxRestoreConversationFromArchiveV800(conversation)
  if (kvdQxLogHasRealChatRows()) await kvdQxArchiveHydrateCurrentThreadV741(conversation, true)
  if (conversation !== chat.current) return false
  if (!kvdQxLogHasRealChatRows()) {
    fill(page.log, kvdQxOfflineImageHtml(text))
    kvdQxRenderOfflineQueueForConversation(conversation, { noScroll: true })
    void tryAgain(conversation, text, tries)
  }
  ask.kvdQxEnsureBlockedNotice()
  return kvdQxLogHasRealChatRows()
}

/** A device that is busy with its start may have messages, and not say so yet. */
async function tryAgain(conversation: number, text: string, tries: number): Promise<void> {
  if (!tries || (await kvdQxArchiveGetMetaV741(conversation))) return
  await wait(tryAgainMs)
  if (!kvdQxIsDefinitelyOfflineV537()) return
  await kvdQxRestoreOfflineConversationLocalFirstV800(conversation, text, tries - 1)
}
