/**
 * The member's newest wish: opening a conversation or going back to the list makes everything older that is still
 * under way (a slow opening, a picture being picked) give up. An opening from a notification never does.
 */

let generation = 0
let silence: () => void = () => {}

/** Names what ends the sound cues: each new wish stops them first. */
export function onNewIntent(stopSounds: () => void): void {
  silence = stopSounds
}

/** Begins an intent; "push" joins the one that runs. Answers the generation that it owns. */
export function kvdQxConversationIntentBeginV753(source?: string): number {
  silence()
  return source === 'push' ? generation : ++generation
}

export const kvdQxConversationIntentGeneration = (): number => generation

export const kvdQxConversationIntentOwnedV791 = (owned: number): boolean => owned === generation
