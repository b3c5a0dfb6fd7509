/**
 * Sends files that were picked, pasted or recorded. Like texts they go to the device first: from the moment in which
 * their rows stand in the log, a page that ends loses none. Then they go up one at a time, beside the texts that follow.
 * Photos go to the page's outbox when it has one.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { page } from '../../core/page.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { kvdQxMarkNonGiftSendV1 } from '../box/composer-guards.ts'
import { clearReply } from '../box/reply-bar.ts'
import { mediaBatchNonces } from '../sending/client-nonce.ts'
import { sendFilesNow } from '../sending/queue-flush.ts'
import { kvdQxOfflineQueueMediaFile } from '../sending/queued-media.ts'
import { goingUp, repaintQueued } from '../sending/queued-rows.ts'
import { kvdQxChatSoundsV1 } from '../sound/sound-cues.ts'
import { kvdQxValidMediaFiles } from './media-kinds.ts'
import { kvdPhotoQueuePicked } from './photo-outbox.ts'

export const mediaSend = {
  /** Files are on their way up. */
  qxSending: false,
}

const longestWaitMs = 8000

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
  if (kvdPhotoQueuePicked(accepted, conversation, replyTo)) return
  if (mediaSend.qxSending) return tellBusy()
  mediaSend.qxSending = true
  markBusy(source)
  running = guardAsync(() => sendBatch(accepted, conversation, replyTo)).then(() => {
    mediaSend.qxSending = false
    markBusy(null)
  })
  await running
}

export const tellBusy = (): void => void kvdAlert('Még úton van egy fájl. Ezt utána küldheted el.')

/** Of the attach buttons the one that is at work says so. */
function markBusy(button: HTMLElement | null): void {
  for (const tool of [page.fileBtn, page.cameraBtn, page.micBtn, page.voiceRecBtn]) {
    tool?.classList.toggle('has-file', tool === button)
  }
}

async function sendBatch(files: readonly File[], conversation: number, replyTo?: number): Promise<void> {
  const cue = kvdQxChatSoundsV1.intent()
  const isOpen = conversation === chat.current
  const reply = replyTo ?? (isOpen ? chat.replyTo : 0)
  if (isOpen) clearReply()
  kvdQxMarkNonGiftSendV1(conversation)
  const nonces = mediaBatchNonces(files.length)
  for (const nonce of nonces) goingUp.add(nonce)
  try {
    for (const [at, file] of files.entries()) {
      await kvdQxOfflineQueueMediaFile(file, conversation, reply, '', nonces[at]!)
    }
    kvdQxChatSoundsV1.sent(cue)
    if (!isOpen) await guardAsync(() => ask.selectConv(conversation))
    await sendFilesNow(nonces)
  } finally {
    // Whatever happened: from now on the queue sends them.
    for (const nonce of nonces) goingUp.delete(nonce)
  }
  repaintQueued(conversation, nonces)
  kvdQxHomeStateChangedV770(30)
}
