/**
 * Which background each conversation has, as far as this device knows: it is kept, so that a conversation opens with it
 * even without the network. What the member has just chosen stands against older answers of the server for a while.
 */
import { sinceMs } from '../core/clock.ts'
import { recall, remember } from '../core/device/device-store.ts'
import { kvdQxThemeNormV238 } from './theme-library.ts'

const kvdQxThemeCacheStorageKeyV239 = (conversation: number): string => `kvd_qxchat_conv_theme_v239_${conversation}`

const known = new Map<number, string>()

export function kvdQxThemeCacheGetV239(conversation: number): string {
  let key = known.get(conversation)
  if (key === undefined) known.set(conversation, (key = recall(kvdQxThemeCacheStorageKeyV239(conversation))))
  // Whose turn it is at this device decides about the private ones.
  return kvdQxThemeNormV238(key)
}

export function kvdQxThemeCacheSetV239(conversation: number, key: string): void {
  if (kvdQxThemeCacheGetV239(conversation) === key) return
  known.set(conversation, key)
  remember(kvdQxThemeCacheStorageKeyV239(conversation), key)
}

interface Choice {
  key: string
  at: number
  lastsMs: number
  /** When it was changed by the server's clock, in s; 0 while it is being saved. */
  savedAt: number
}

/** By conversation. */
const choices = new Map<number, Choice>()
/** When the member chose last; it outlives the choice's protection. */
const chosenAt = new Map<number, number>()

/** The member's own choice holds for so long, unless the server has it earlier, or a newer one of somebody else. */
export function kvdQxThemeMarkLocalChoiceV287(conversation: number, key: string, ms: number, savedAt = 0): void {
  const at = Date.now()
  choices.set(conversation, { key, at, lastsMs: ms, savedAt })
  chosenAt.set(conversation, at)
  kvdQxThemeCacheSetV239(conversation, key)
}

/** Then what was asked for at that moment is no news. */
export const wasChosenSince = (conversation: number, time: number): boolean => (chosenAt.get(conversation) ?? 0) >= time

export function kvdQxThemeClearLocalChoiceGuardV287(conversation: number): void {
  choices.delete(conversation)
}

/** Whether what the server says gives way to the member's choice. `changedAt` is by its own clock, in s. */
export function kvdQxThemeShouldIgnoreFetchedV287(conversation: number, key: string, changedAt: number): boolean {
  const choice = choices.get(conversation)
  if (!choice) return false
  const isNewer = choice.savedAt > 0 && changedAt > choice.savedAt
  const holds = choice.key !== key && !isNewer && sinceMs(choice.at) < choice.lastsMs
  if (!holds) choices.delete(conversation)
  return holds
}
