/**
 * The one request that brings a message to the server, in its forms for texts and files. What its answer means for the
 * message stands in send-answer.ts.
 */
import { kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import { fileUnread } from '../../core/wire/api-failures.ts'
import { api, apiForm } from '../../core/wire/transport.ts'
import { stillOf } from '../media/film-still.ts'
import { kvdQxMaybeCompressImageFile } from '../media/image-runtime.ts'
import { isOnlyHere, kvdQxOfflineMediaGet } from './media-files.ts'
import type { SendAnswer } from './send-answer.ts'
import { changeQueueItem, nonceOf, type OfflineQueueItem } from './send-queue.ts'

/** A recorded voice carries its length in seconds. */
export type VoiceFile = File & { _kvdVoiceDuration?: number }

export function sendTextItem(item: OfflineQueueItem): Promise<SendAnswer> {
  return api('send', {
    conversation_id: item.conversation_id,
    body: item.body,
    reply_to: item.reply_to,
    client_nonce: nonceOf(item),
    source_device: item.source_device,
    quick_gift: item.quick_gift === 1 ? 1 : 0,
  })
}

/** Fails when the device can't say whether it has the file. */
export async function sendFileItem(item: OfflineQueueItem): Promise<SendAnswer> {
  const file = await kvdQxOfflineMediaGet(item.file_key ?? '')
  const answer = file && (await sendFile(item, await kvdQxMaybeCompressImageFile(file)))
  if (!answer || (answer.err === fileUnread && isOnlyHere(item.file_key)))
    return { ok: false, err: 'offline_file_missing' }
  // What the device has stored it may read the next time.
  return answer.err === fileUnread ? { ...answer, retry: 1 } : answer
}

async function sendFile(item: OfflineQueueItem, file: VoiceFile): Promise<SendAnswer> {
  const seconds = kvdQxFinitePositiveNumber(item.audio_duration || file._kvdVoiceDuration)
  const form = new FormData()
  form.set('conversation_id', String(item.conversation_id))
  form.set('body', item.body)
  form.set('reply_to', String(item.reply_to))
  form.set('source_device', item.source_device)
  form.set('client_nonce', nonceOf(item))
  if (seconds) form.set('audio_duration', String(Math.max(1, Math.round(seconds))))
  form.set('file', file, file.name || item.file_name || 'fájl')
  const still = !seconds && (await stillFor(item, file))
  if (still) form.set('still', still, 'still.jpg')
  return apiForm('send', form)
}

/** A film can end the page that draws it. The next one sends it without a still, or would end in the same way. */
async function stillFor(item: OfflineQueueItem, file: File): Promise<Blob | null> {
  if (item.draws_still) return null
  changeQueueItem(nonceOf(item), { draws_still: 1 })
  const still = await stillOf(file)
  changeQueueItem(nonceOf(item), { draws_still: 0 })
  return still
}
