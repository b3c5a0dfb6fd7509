/**
 * Pictures of one send as the server confirms them, file by file: on screen they are an album that grows with each.
 */
import { ask } from '../core/ask.ts'
import { chat } from '../core/chat.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { qxChatGroupMediaMessages } from './media-grouping.ts'
import { addMessages } from './message-row.ts'
import { tellSendConfirmed } from './unsent-messages.ts'

const pruneAfterMs = 170

const followers: ((conversation: number, after: number) => void)[] = []

/** Follows what is shown of a send, with the newest message before it: others may have written meanwhile. */
export function onMediaShown(follower: (conversation: number, after: number) => void): void {
  followers.push(follower)
}

/** Takes all messages of the send that are confirmed so far. Answers how many rows they are. */
export function kvdQxRenderConfirmedMediaBatchV770(messages: readonly Message[]): number {
  const confirmed = messages.filter((message) => num(message.id) > 0)
  confirmed.forEach(tellSendConfirmed)
  const conversation = num(confirmed[0]?.conversation_id)
  if (!conversation || conversation !== chat.current) return 0
  const after = Math.max(0, chat.lastId)
  for (const message of confirmed) chat.msgStore.set(String(message.id), message)
  const display = qxChatGroupMediaMessages(confirmed)
  addMessages(display)
  for (const follower of followers) follower(conversation, after)
  ask.kvdQxScheduleAndroidLivePruneV832(pruneAfterMs)
  return display.length
}
