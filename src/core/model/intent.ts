/**
 * The member's newest wish: opening a conversation or going back to the list makes everything older that is still
 * under way (a slow opening, a picture being picked) give up. An opening from a notification never does.
 */
import { followers } from '../followers.ts'

let generation = 0
const begun = followers()

/** Runs first at every opening and every return: sounds of the view before end, and what hangs over it closes. */
export const onNewIntent = begun.add

/** Begins an intent; "push" joins the one that runs. Answers the generation that it owns. */
export function kvdQxConversationIntentBeginV753(source?: string): number {
  begun.tell()
  return source === 'push' ? generation : ++generation
}

export const kvdQxConversationIntentGeneration = (): number => generation

export const kvdQxConversationIntentOwnedV791 = (owned: number): boolean => owned === generation
