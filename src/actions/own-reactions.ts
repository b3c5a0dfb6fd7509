/** The member's own choice among the reactions, kept on the device: six quick ones and those used last. */
import { recall, remember } from '../core/device/device-store.ts'
import { parseJson } from '../core/text.ts'
import { kvdQxSafeReactionKey } from '../message-view/status/reaction-catalogue.ts'

export const reactionStores = { quick: 'kvdQxQuickReactionsV322', recent: 'kvdQxRecentReactionsV322' } as const

const kvdQxDefaultQuickReactions: readonly string[] = ['heart', 'haha', 'wow', 'sad', 'angry', 'like']
const defaultRecent = ['pink_heart', 'like']
const quickCount = 6
const recentCount = 18

/** The six of the message menu. */
export const kvdQxGetQuickReactions = (): string[] => filledUp(storedList(reactionStores.quick))

const filledUp = (quick: readonly string[]): string[] =>
  [...new Set([...quick, ...kvdQxDefaultQuickReactions])].slice(0, quickCount)

/** Takes a reaction out of the six, or puts it in their last place, for which the first one leaves. */
export function kvdQxToggleQuickReaction(key: string): void {
  const quick = kvdQxGetQuickReactions()
  const changed = quick.includes(key) ? quick.filter((other) => other !== key) : [...quick.slice(1), key]
  remember(reactionStores.quick, JSON.stringify(filledUp(changed)))
}

/** Those that the member gave last, newest first. */
export function kvdQxGetRecentReactions(): string[] {
  const stored = storedList(reactionStores.recent)
  return stored.length ? stored.slice(0, recentCount) : [...defaultRecent]
}

export function kvdQxSaveRecentReaction(key: string): void {
  const recent = [...new Set([key, ...kvdQxGetRecentReactions()])].slice(0, recentCount)
  remember(reactionStores.recent, JSON.stringify(recent))
}

/** The reactions kept under a key, once each; those that there are no more are left out. */
function storedList(store: string): string[] {
  const list = parseJson(recall(store))
  return Array.isArray(list) ? [...new Set(list.map(kvdQxSafeReactionKey).filter(Boolean))] : []
}
