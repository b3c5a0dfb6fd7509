/**
 * What the rows must know of the messages that wait on this device to be sent. The queue itself lies further up and
 * joins at start.
 */
import { chat } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import type { DisplayItem, Message } from '../../core/records.ts'

interface UnsentMessages {
  /** The waiting message with this nonce. */
  find(nonce: string, conversation: number): { failed?: number } | null | undefined
  /** The server has these messages: whatever still waits of them is dropped. */
  confirm(messages: readonly DisplayItem[]): unknown
  /** Drops one; with `sent` it is never sent again. */
  remove(nonce: string, sent: boolean): void
}

let unsent: UnsentMessages | undefined

export function connectUnsentMessages(queue: UnsentMessages): void {
  unsent = queue
}

const confirmed = followers<[message: Message]>()
/** Follows each message that the server confirmed while its row said that it was being sent. */
export const onSendConfirmed = confirmed.add

export const tellSendConfirmed = confirmed.tell

export function confirmSends(messages: readonly DisplayItem[]): void {
  unsent?.confirm(messages)
}

/** A late copy of something that is sent already must not be sent again. */
export function dropSent(nonce: string): void {
  unsent?.remove(nonce, true)
}

/** The member has taken it back before the server had it. */
export function forgetUnsent(nonce: string): void {
  unsent?.remove(nonce, false)
}

/** The message as its row must show it while the queue still holds it. */
export function withQueueState(message: Message): Message {
  const nonce = message.client_nonce
  const waiting = nonce && unsent?.find(nonce, message.conversation_id || chat.current)
  if (!waiting) return message
  const failed = waiting.failed ? 1 : 0
  const pending = failed ? 0 : 1
  return { ...message, _send_pending: pending, _offline_pending: pending, _offline_failed: failed }
}
