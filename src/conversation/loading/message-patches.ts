/**
 * Changes of single messages in the open conversation: an edit, or a link preview that the server has finished. Only
 * the message's own row is drawn again, and the log stands still meanwhile.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxApplyDeleteTombstonesToMessages } from '../../core/model/delete-tombstones.ts'
import type { ApiResult, Message } from '../../core/records.ts'
import { isRecord, num, trimmed } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import { updateQuotes } from '../../message-view/rows/quotes.ts'
import { kvdQxRowByMid } from '../../message-view/rows/row-lookup.ts'
import { kvdQxCommitResidentRowsV737 } from '../../message-view/rows/row-order.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { isInArchive, kvdQxThreadHistoryPositionV1 } from '../history/confirmed-position.ts'

export const previewFields = ['link_url', 'link_title', 'link_description', 'link_image', 'link_site'] as const

/** When a loaded message was changed by itself, in ms. */
const patchedAt = new Map<number, number>()

/** A load that was asked for before an edit became known may still bring the old text. */
export function withLaterEdit(message: Message, askedAt: number): Message {
  const id = num(message.id)
  const known = chat.msgStore.get(String(id))
  if (!known || !((patchedAt.get(id) ?? 0) >= askedAt)) return message
  if (num(message.deleted_at) || num(known.edited_at) <= num(message.edited_at)) return message
  const { body, edited_at } = known
  return { ...message, ...Object.fromEntries(previewFields.map((field) => [field, known[field]])), body, edited_at }
}

/** False for a message that is not loaded, or not of the open conversation. */
export function kvdQxApplyMessagePatchV796(conversation: number, id: number, patch: Partial<Message>): boolean {
  if (!(id > 0) || !conversation || conversation !== chat.current) return false
  const known = chat.msgStore.get(String(id)) ?? kvdQxRowByMid(id)?.__kvdMsg
  if (!known) return false
  const message = { ...known, ...patch, id, conversation_id: conversation }
  chat.msgStore.set(String(id), message)
  for (const other of patchedAt.keys()) if (!chat.msgStore.has(String(other))) patchedAt.delete(other)
  patchedAt.set(id, Date.now())
  // A picture that has got words, or was taken back, leaves its album.
  const rows = addMessages([message], null, { canonicalBatch: true })
  kvdQxCommitResidentRowsV737(rows)
  for (const row of rows) kvdQxScheduleHydrate(row, true)
  return true
}

/** Takes the preview out of an answer of the link-preview worker. */
export function kvdQxApplyLinkPreviewPatchV796(answer: ApiResult): boolean {
  const { preview } = answer
  if (!isRecord(preview)) return false
  const given = previewFields.filter((field) => field in preview)
  const patch = Object.fromEntries(given.map((field) => [field, String(preview[field] ?? '')]))
  return kvdQxApplyMessagePatchV796(num(answer.conversation_id), num(answer.message_id), patch)
}

/** Asks for one message anew. */
export async function kvdQxRefreshMessageByIdV796(conversation: number, id: number): Promise<boolean> {
  if (!(id > 0) || !conversation || conversation !== chat.current) return false
  const query = `conversation_id=${conversation}&before=${id + 1}&limit=20&lean=1`
  const answer = await api<{ messages: Message[] }>(`messages&${query}`, {}, 'GET')
  if (!answer.ok || conversation !== chat.current) return false
  const message = kvdQxApplyDeleteTombstonesToMessages(answer.messages ?? []).find((other) => num(other.id) === id)
  if (!message) return false
  // Answers to it may be on screen without the message itself.
  updateQuotes(message)
  const isLoaded = kvdQxApplyMessagePatchV796(conversation, id, message)
  // A long log has let go of it, and will take it from the archive again.
  if (!isLoaded && isInArchive(id, kvdQxThreadHistoryPositionV1(conversation))) {
    void kvdQxArchivePutManyV741(conversation, [message])
  }
  return isLoaded
}

/** A preview may arrive before the answer to the send, which lacks it: a copy of the answer's message that keeps it. */
export function kvdQxMergeSendAckPreservePreviewV852(message: Message): Message {
  const known = num(message.id) > 0 ? chat.msgStore.get(String(message.id)) : undefined
  const kept = previewFields.filter((field) => trimmed(known?.[field]) && !trimmed(message[field]))
  return { ...message, ...Object.fromEntries(kept.map((field) => [field, known?.[field]])) }
}
