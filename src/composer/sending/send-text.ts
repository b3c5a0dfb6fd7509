/**
 * The composer's one send action. A text goes to the device first: the queue has it before the box is emptied, its
 * row stands in the same frame, and the queue's pass sends it. Only when the device refuses to store it does it go to
 * the server from here.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { guard } from '../../core/guard.ts'
import { oneAfterAnother } from '../../core/one-after-another.ts'
import { loadAndShowNewest } from '../../core/wire/load-occasions.ts'
import { kvdQxNetMark, kvdQxScheduleConnectivityProbeV537 } from '../../core/wire/network.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { showLogEnd } from '../../message-view/log/log-end.ts'
import { addMsg } from '../../message-view/rows/message-row.ts'
import {
  kvdQxComposerHardClear,
  kvdQxCurrentConvBlocked,
  kvdQxMarkNonGiftSendV1,
  sendIntent,
} from '../box/composer-guards.ts'
import { kvdQxIsDesktopWebComposer } from '../box/desktop-mode.ts'
import { saveEdit } from '../box/edit-mode.ts'
import { giftContent, giftOf, playOwnGift } from '../box/gift-sending.ts'
import {
  focusComposer,
  kvdQxComposerFocusActiveV780,
  kvdQxRestoreSendComposerFocusV797,
  kvdQxSendComposerFocusLeaseActiveV797,
} from '../box/keyboard.ts'
import { clearReply } from '../box/reply-bar.ts'
import { kvdQxComposerText } from '../box/rich-input.ts'
import { kvdQxComposerHasSendPayloadV671 } from '../box/send-button.ts'
import { stopTypingNow } from '../box/typing-signal.ts'
import { kvdQxSendPickedMediaNow } from '../media/media-send.ts'
import { pickedMedia } from '../media/picked-media.ts'
import { kvdQxChatSoundsV1 } from '../sound/sound-cues.ts'
import type { SoundIntent } from '../sound/sounds.ts'
import { textNonce } from './client-nonce.ts'
import { takeOverSend } from './confirmed-sends.ts'
import { flushNow, kvdQxScheduleOfflineFlush, queueRests } from './queue-flush.ts'
import { kvdQxOfflineMarkRetry } from './queue-order.ts'
import { kvdQxOfflineMsgFromQueue } from './queued-messages.ts'
import { kvdQxOfflinePaintBubble, kvdQxOfflineQueueAdd, kvdQxOfflineRemoveRenderedRowV772 } from './queued-rows.ts'
import { verdictOf } from './send-answer.ts'
import { completeItem, nonceOf, storeQueueItem, type OfflineQueueItem } from './send-queue.ts'
import { tellOfRefusal } from './send-refusals.ts'
import { sendTextItem } from './send-request.ts'
import { filesAhead } from './words-behind-files.ts'

/**
 * Sends the text in the box, or the photos that wait while it is empty; saves the message that is edited there. With
 * nothing to send, a press on the button sends the quick gift.
 */
export async function sendMsg(press?: Event): Promise<void> {
  if (chat.kvdPelorixEditTarget) return void (await saveEdit())
  const revision = sendIntent.kvdQxComposerInputRevisionV1
  const body = kvdQxComposerText()
  const isEmpty = !kvdQxComposerHasSendPayloadV671()
  const gift = isEmpty ? giftOf(press) : null
  if (!chat.current || (isEmpty && !gift)) return leaveButton(press)
  const keepsKeyboard = kvdQxComposerFocusActiveV780() || kvdQxSendComposerFocusLeaseActiveV797()
  if (keepsKeyboard) kvdQxRestoreSendComposerFocusV797('send-start')
  if (cannotSend()) return
  if (!body && !gift) return kvdQxSendPickedMediaNow(pickedMedia.files)
  if (!gift) kvdQxMarkNonGiftSendV1(chat.current)
  const cue = kvdQxChatSoundsV1.intent()
  const content = gift ? giftContent(gift) : { body }
  const item = completeItem({
    ...content,
    reply_to: chat.replyTo,
    client_nonce: textNonce(),
    after_files: filesAhead(chat.current),
  })
  if (gift) playOwnGift(gift, item)
  const stored = storeQueueItem(item)
  if (stored) {
    // On its way first: to draw the row takes the browser longer than others wait for the message.
    flushNow()
    kvdQxOfflinePaintBubble(stored)
  }
  kvdQxComposerHardClear(item.conversation_id, body, revision)
  clearReply()
  if (keepsKeyboard) kvdQxRestoreSendComposerFocusV797('send-clear')
  else leaveButton(press)
  // To begin a request takes as long as all the rest: the member sees the row first.
  kvdQxAfterPaintOrTimeoutV685(stopTypingNow)
  if (!stored) return sendDirectly(item, cue)
  kvdQxChatSoundsV1.sent(cue)
  kvdQxScheduleConnectivityProbeV537(180)
}

/** After a click the next Enter there would send another gift; also after the second one of a double click. */
function leaveButton(press?: Event): void {
  if (press instanceof MouseEvent && press.detail > 0 && kvdQxIsDesktopWebComposer()) focusComposer()
}

/** Says so when the open conversation takes no messages. */
function cannotSend(): boolean {
  if (!kvdQxCurrentConvBlocked()) return false
  ask.kvdQxEnsureBlockedNotice()
  navigator.vibrate?.(18)
  return true
}

const afterLastOne = oneAfterAnother()

/** The device has no room for the text: only the server can keep it. */
async function sendDirectly(item: OfflineQueueItem, cue: SoundIntent): Promise<void> {
  guard(() => addMsg({ ...kvdQxOfflineMsgFromQueue(item), _offline_pending: 0 }))
  showLogEnd(true)
  const answer = await afterLastOne(() => queueRests().then(() => sendTextItem(item)))
  const verdict = verdictOf(answer)
  if (verdict === 'sent') {
    kvdQxChatSoundsV1.sent(cue)
    const named = takeOverSend(answer, item.conversation_id, nonceOf(item), true)
    if (!named && item.conversation_id === chat.current) await loadAndShowNewest()
    kvdQxHomeStateChangedV770(30)
  } else if (verdict !== 'refused' && kvdQxOfflineQueueAdd(item)) {
    kvdQxChatSoundsV1.sent(cue)
    if (verdict === 'offline') kvdQxNetMark(false)
    else kvdQxScheduleOfflineFlush(kvdQxOfflineMarkRetry(nonceOf(item), answer.err || 'delivery_unknown', 2800))
  } else {
    kvdQxOfflineRemoveRenderedRowV772(nonceOf(item))
    tellOfRefusal(answer, [item])
  }
}
