/**
 * What was said last in a conversation, as far as this device knows it: the list shows it at once, and not only when the
 * server's next state says the same.
 */
import { followSends } from '../composer/sending/confirmed-sends.ts'
import { endsEarly } from '../conversation/history/log-window.ts'
import { chat, conversationById } from '../core/chat.ts'
import type { Conversation, Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { noteChange } from '../core/wire/own-changes.ts'
import { keepStateAsItIs } from '../store/state-cache.ts'
import { kvdQxPatchHomePresenceV722 } from './chat-list.ts'

export function installLastWords(): void {
  followSends({
    stored(message) {
      const conversation = conversationById(num(message.conversation_id))
      if (!conversation || num(message.id) <= num(conversation.last?.id)) return
      setLast(conversation, message)
      kvdQxPatchHomePresenceV722()
    },
  })
}

/** The open conversation is left: its row says how its log ends. */
export function noteLastWords(): void {
  const conversation = conversationById(chat.current)
  // A log that was scrolled far up may have let its end go.
  if (!conversation || endsEarly() || chat.lastId < num(conversation.last?.id)) return
  const messages = [...chat.msgStore.values()].filter(({ id, deleted_at }) => num(id) > 0 && !num(deleted_at))
  const newest = messages.reduce((one, other) => (num(other.id) > num(one?.id) ? other : one), messages[0])
  if (!newest) return
  setLast(conversation, newest)
}

function setLast(conversation: Conversation, message: Message): void {
  conversation.last = message
  conversation.seen = message.seen ?? []
  keepStateAsItIs()
  noteChange()
}
