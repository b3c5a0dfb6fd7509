/** Which opening of a conversation is the newest: what was begun for an older one is dropped. */
import { chat } from '../../core/chat.ts'
import { kvdQxConversationIntentBeginV753 } from '../../core/model/intent.ts'
import { newestOnly } from '../../core/newest-only.ts'

export const openings = newestOnly()

/** Begins an opening. The answer tells, at any later moment, whether it still has the screen: ask after every wait. */
export function beginOpening(conversation: number, source?: string): () => boolean {
  kvdQxConversationIntentBeginV753(source)
  const isNewest = openings.begin()
  return () => isNewest() && conversation === chat.current
}
