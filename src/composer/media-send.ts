/**
 * Sends files that were picked, pasted or recorded: one at a time, beside the texts, each in a row that shows it at
 * once. Photos go to the page's outbox when it has one; what the network doesn't take goes to the send queue.
 */
import { ask } from '../core/ask.ts'
import { chat } from '../core/chat.ts'
import { wait } from '../core/clock.ts'
import { kvdAlert } from '../core/dialogs.ts'
import { guard, guardAsync } from '../core/guard.ts'
import { kvdQxNetMark } from '../core/network.ts'
import { page } from '../core/page.ts'
import type { Message } from '../core/records.ts'
import { kvdQxHomeStateChangedV770 } from '../core/state-refresh.ts'
import { forceLogBottom, kvdQxClearManualBottomHold } from '../message-view/log-scroll.ts'
import { addMsg } from '../message-view/message-row.ts'
import type { MessageRow } from '../message-view/row-lookup.ts'
import { mediaBatchNonce } from './client-nonce.ts'
import { kvdQxMarkNonGiftSendV1 } from './composer-guards.ts'
import { takeOverSend } from './confirmed-sends.ts'
import { kvdQxMaybeCompressImageFile } from './image-runtime.ts'
import { canPreview, kvdQxValidMediaFiles, uploadWords } from './media-kinds.ts'
import { kvdPhotoQueuePicked } from './photo-outbox.ts'
import { kvdQxOfflineMarkRetry, kvdQxScheduleOfflineFlush } from './queue-flush.ts'
import { kvdQxOfflineQueueMediaFile } from './queued-media.ts'
import { kvdQxOfflineMsgFromQueue } from './queued-messages.ts'
import { paintWithQueue } from './queued-rows.ts'
import { clearReply } from './reply-bar.ts'
import { completeItem, type OfflineQueueItem } from './send-queue.ts'
import { tellOfRefusal } from './send-refusals.ts'
import { sendFile, verdictOf, type SendAnswer, type VoiceFile } from './send-request.ts'
import { kvdQxChatSoundsV1 } from './sound-cues.ts'
import type { SoundIntent } from './sounds.ts'

export const mediaSend = {
  /** Files are on their way up. */
  qxSending: false,
}

const longestWaitMs = 8000
const retryMs = 3500

let running: Promise<void> = Promise.resolve()

/** Settles when no files are being sent, or after a while. Answers whether some may be sent now. */
export async function kvdQxWaitForFreeSendSlot(): Promise<boolean> {
  await Promise.race([running, wait(longestWaitMs)])
  return !mediaSend.qxSending
}

/**
 * Sends files to a conversation, and opens it for that. `source` is the button that they came from; `replyTo` what the
 * member answered when they picked them, by default what they answer now. Only photos can be sent while other files are.
 */
export async function kvdQxSendPickedMediaNow(
  files: Iterable<File>,
  source: HTMLElement | null = page.fileBtn,
  conversation = chat.current,
  replyTo?: number,
): Promise<void> {
  const accepted = kvdQxValidMediaFiles(files)
  if (!accepted.length || !conversation) return
  if (kvdPhotoQueuePicked(accepted, conversation, replyTo) || mediaSend.qxSending) return
  mediaSend.qxSending = true
  markBusy(source)
  running = guardAsync(() => sendBatch(accepted, conversation, replyTo)).then(() => {
    mediaSend.qxSending = false
    markBusy(null)
  })
  await running
}

/** Of the attach buttons the one that is at work says so. */
function markBusy(button: HTMLElement | null): void {
  for (const tool of [page.fileBtn, page.cameraBtn, page.micBtn, page.voiceRecBtn]) {
    tool?.classList.toggle('has-file', tool === button)
  }
}

interface Batch {
  conversation: number
  replyTo: number
  cue: SoundIntent
  /** The network is gone: what is left goes to the queue at once. */
  isOffline: boolean
}

async function sendBatch(files: readonly VoiceFile[], conversation: number, replyTo?: number): Promise<void> {
  const cue = kvdQxChatSoundsV1.intent()
  if (conversation !== chat.current) await guardAsync(() => ask.selectConv(conversation))
  const isOpen = conversation === chat.current
  const batch = { conversation, replyTo: replyTo ?? (isOpen ? chat.replyTo : 0), cue, isOffline: false }
  if (isOpen) clearReply()
  kvdQxMarkNonGiftSendV1(conversation)
  const nonce = mediaBatchNonce()
  for (const [at, file] of files.entries()) if (!(await sendOrKeep(batch, file, `${nonce}_${at}`))) break
  kvdQxHomeStateChangedV770(30)
}

/** Answers whether the next file may follow. */
async function sendOrKeep(batch: Batch, picked: VoiceFile, nonce: string): Promise<boolean> {
  const item = completeItem({
    kind: 'media',
    conversation_id: batch.conversation,
    reply_to: batch.replyTo,
    client_nonce: nonce,
    file_name: picked.name,
    file_mime: picked.type,
    file_size: picked.size,
    audio_duration: picked._kvdVoiceDuration,
  })
  if (!batch.isOffline) showUpload(item, picked)
  try {
    const file = await kvdQxMaybeCompressImageFile(picked)
    const answer = batch.isOffline ? { ok: false, err: 'offline' } : await sendFile(item, file)
    return await settle(batch, item, file, answer)
  } finally {
    endUpload()
  }
}

async function settle(batch: Batch, item: OfflineQueueItem, file: File, answer: SendAnswer): Promise<boolean> {
  const verdict = verdictOf(answer)
  if (verdict === 'refused') {
    tellOfRefusal(answer, item)
    return false
  }
  if (verdict === 'sent') {
    kvdQxChatSoundsV1.sent(batch.cue)
    takeOverSend(answer, batch.conversation, item.client_nonce)
    return true
  }
  try {
    await kvdQxOfflineQueueMediaFile(file, batch.conversation, batch.replyTo, '', item.client_nonce)
  } catch (failure) {
    void kvdAlert(`Fájl mentési hiba: ${failure instanceof Error ? failure.message : String(failure)}`)
    return false
  }
  kvdQxChatSoundsV1.sent(batch.cue)
  if (verdict === 'uncertain') {
    kvdQxScheduleOfflineFlush(kvdQxOfflineMarkRetry(item.client_nonce, answer.err, retryMs))
  } else if (!batch.isOffline) {
    batch.isOffline = true
    kvdQxNetMark(false)
  }
  return true
}

/** The file that is going up, and the row that shows it while its conversation is open. */
let upload: { message: Message; row?: MessageRow } | undefined

/** A conversation that opens again shows what is still on its way there. */
export function installMediaSending(): void {
  paintWithQueue((conversation) => {
    if (upload?.message.conversation_id === conversation) upload.row = addMsg(upload.message)
  })
}

function showUpload(item: OfflineQueueItem, file: File): void {
  const preview = canPreview(file) ? URL.createObjectURL(file) : ''
  const message = kvdQxOfflineMsgFromQueue({ ...item, body: uploadWords(file, preview !== ''), local_url: preview })
  upload = { message: { ...message, _offline_pending: 0 } }
  if (item.conversation_id !== chat.current) return
  upload.row = guard(() => addMsg(upload!.message))
  kvdQxClearManualBottomHold()
  forceLogBottom(false, true)
}

/** The row goes, unless it has become the message's own or that of the queue. */
function endUpload(): void {
  const { message, row } = upload ?? {}
  upload = undefined
  if (message?.file_url) URL.revokeObjectURL(message.file_url)
  if (row?.dataset.sendPending === '1' && row.dataset.offlinePending !== '1') row.remove()
}
