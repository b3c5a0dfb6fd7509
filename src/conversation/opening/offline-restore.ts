/** An open conversation without the server: its messages from the device, or a notice where there are none. */
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { page } from '../../core/page.ts'
import { fill, html, type Markup } from '../../core/text.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../history/older-rows.ts'
import { kvdQxRestoreConversationFromArchiveV800, qxRenderCachedMessages } from './local-paint.ts'

const nothingKept = 'Nincs internetkapcsolat. Írni tudsz, elküldöm ha visszajött a net.'

export const kvdQxOfflineImageHtml = (text = 'Nincs internetkapcsolat.'): Markup =>
  html`<div class="kvdQxThreadNotice kvdQxInlineOfflineNotice" role="status" aria-label="${text}">${text}</div>`

/** The small cache answers at once, but only the archive is sure to have the newest. Answers whether there is any. */
export async function kvdQxRestoreOfflineConversationLocalFirstV800(
  conversation: number,
  text = nothingKept,
): Promise<boolean> {
  if (!conversation || conversation !== chat.current) return false
  if (!kvdQxLogHasRealChatRows()) qxRenderCachedMessages(conversation)
  await kvdQxRestoreConversationFromArchiveV800(conversation)
  if (kvdQxLogHasRealChatRows()) await kvdQxArchiveHydrateCurrentThreadV741(conversation, true)
  if (conversation !== chat.current) return false
  if (!kvdQxLogHasRealChatRows()) {
    fill(page.log, kvdQxOfflineImageHtml(text))
    kvdQxRenderOfflineQueueForConversation(conversation, { noScroll: true })
  }
  ask.kvdQxEnsureBlockedNotice()
  return kvdQxLogHasRealChatRows()
}
