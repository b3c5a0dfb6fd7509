/**
 * What follows a send that the server has confirmed: its message takes the place of the row that waited for it. What
 * the rooms above do then (keep it through the next load, fetch what came meanwhile, wait for its link preview) they
 * say here.
 */
import { chat } from '../../core/chat.ts'
import { subjectFollowers } from '../../core/followers.ts'
import { guard } from '../../core/guard.ts'
import { isQxChatMediaMsg } from '../../core/model/message-kinds.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { forceLogBottom } from '../../message-view/log/log-end.ts'
import { kvdQxRenderConfirmedMediaBatchV770 } from '../../message-view/media/confirmed-media.ts'
import { addMessages, addMsg } from '../../message-view/rows/message-row.ts'
import { kvdQxOldestVisibleMessageId } from '../../message-view/rows/row-lookup.ts'
import { dropPreviews, kvdQxOfflineRemoveRenderedRowV772, rowOfNonce } from './queued-rows.ts'
import type { SendAnswer } from './send-answer.ts'

interface SendFollower {
  /** The server has the message. May answer a fuller copy, which is then drawn. */
  stored?(message: Message): Message | void
  /** It stands in the open conversation, whose newest message had been `after`. */
  shown?(conversationId: number, after: number): void
  /** A preview of its link follows; without an id the answer did not name the message. */
  previewFollows?(conversationId: number, messageId: number): void
}

const sends = subjectFollowers<SendFollower>()
export const followSends = sends.add

/** Answers whether the server named the message. */
export function takeOverSend(answer: SendAnswer, conversationId: number, nonce: string, smooth = false): boolean {
  const id = num(answer.message?.id)
  if (id > 0) showStored(answer.message!, conversationId, smooth)
  else if (answer.duplicate_deleted) dropWaiting(nonce)
  if (answer.link_preview_pending) sends.tell((follower) => follower.previewFollows?.(conversationId, id))
  return id > 0
}

function showStored(stored: Message, conversationId: number, smooth: boolean): void {
  let message = stored
  sends.tell((follower) => (message = follower.stored?.(message) ?? message))
  if (conversationId !== chat.current) return
  // Its answer had got lost, and much was written since: it comes with what stands around it. Alone, it would hide that
  // something lies between.
  if (num(message.id) < kvdQxOldestVisibleMessageId()) return dropWaiting(message.client_nonce ?? '')
  const after = Math.max(0, chat.lastId)
  chat.msgStore.set(String(message.id), message)
  const waiting = message.client_nonce ? rowOfNonce(message.client_nonce) : null
  guard(() => (isQxChatMediaMsg(message) ? kvdQxRenderConfirmedMediaBatchV770([message]) : addMsg(message)))
  if (waiting) dropPreviews(waiting)
  sends.tell((follower) => follower.shown?.(conversationId, after))
  forceLogBottom(smooth, true)
}

function dropWaiting(nonce: string): void {
  kvdQxOfflineRemoveRenderedRowV772(nonce)
  // It may have stood in an album.
  addMessages([])
}
