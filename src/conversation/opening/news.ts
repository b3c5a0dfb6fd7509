/**
 * Messages that the list has brought along: each state has the newest one of every conversation. Are as many known as are
 * unread, an opening shows them in its first frame. Anything else waits for the site, since others would come between.
 */
import { me } from '../../core/chat.ts'
import { same } from '../../core/names.ts'
import type { Conversation, Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'

/** Whoever has more to read is shown where it begins, and that the site knows. */
const mostMessages = 20

const told = new Map<number, Message[]>()

/** For every state. */
export function noteNews(conversations: readonly Conversation[]): void {
  for (const { id, unread, last } of conversations) {
    if (!num(unread)) told.delete(id)
    else if (last && !same(last.sender, me())) {
      const others = told.get(id)?.filter((message) => message.id !== last.id) ?? []
      told.set(id, [...others, { ...last, conversation_id: id }].slice(-mostMessages))
    }
  }
}

/** One of them was taken back: nobody shall read it any more. */
export const forgetNews = (conversation: number): boolean => told.delete(conversation)

/** All that is unread there, oldest first, when it has come after this message; nothing when some of it is unknown. */
export function knownNews({ id, unread }: Conversation, after: number): Message[] {
  const messages = told.get(id)?.filter((message) => num(message.id) > after) ?? []
  return messages.length === num(unread) ? messages : []
}
