/**
 * The reactions that members can give, found by key or by search, and the member's own choice among them: six quick
 * ones and those used last. Giving a reaction is done elsewhere.
 */
import { recall, remember } from '../core/device-store.ts'
import type { NameMap } from '../core/records.ts'
import { isRecord, parseJson, withoutAccents } from '../core/text.ts'
import { categories, runs } from './reaction-kinds.ts'

export interface ReactionItem {
  key: string
  emoji: string
  label: string
  cat: string
  /** Further words by which the search finds it. */
  aliases: string
}

export const reactionStores = { quick: 'kvdQxQuickReactionsV322', recent: 'kvdQxRecentReactionsV322' } as const

export const kvdQxDefaultQuickReactions: readonly string[] = ['heart', 'haha', 'wow', 'sad', 'angry', 'like']
const defaultRecent = ['pink_heart', 'like']
const quickCount = 6
const recentCount = 18

export const kvdQxReactionCats: readonly { id: string; title: string }[] = categories

/** In the order in which pills and lists show them. */
export const kvdQxReactionItems: readonly ReactionItem[] = runs.flatMap(([cat, kinds]) =>
  kinds.map(([key, emoji, label, aliases]) => ({ key, emoji, label, cat, aliases })),
)

const places = new Map(kvdQxReactionItems.map(({ key }, place) => [key, place]))

const itemOf = (key: string): ReactionItem | undefined => kvdQxReactionItems[places.get(key) ?? -1]

/** A key from outside, "" when there is no such reaction. */
export function kvdQxSafeReactionKey(key: unknown): string {
  const safe = String(key ?? '').replace(/[^\w-]/g, '')
  return places.has(safe) ? safe : ''
}

export const kvdQxReactionLabel = (key: string): string => itemOf(key)?.label ?? (key || 'Reakció')

/** The emoji as text; a reaction that this client does not know yet shows its key. */
export const reactionIcon = (key: string): string => itemOf(key)?.emoji ?? key

/** How many members gave each kind. */
export function kvdQxReactionCounts(reactions: NameMap<string> | null | undefined): Map<string, number> {
  const counts = new Map<string, number>()
  if (!isRecord(reactions)) return counts
  for (const value of Object.values(reactions)) {
    const key = String(value ?? '')
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts
}

/** The kinds as they are shown: unknown ones last. */
export const kvdQxReactionVisualKeys = (counts: ReadonlyMap<string, number>): string[] =>
  [...counts.keys()].sort((one, other) => placeOf(one) - placeOf(other) || one.localeCompare(other))

const placeOf = (key: string): number => places.get(key) ?? places.size

/** Equal for reactions that look the same, "" for none. */
export function kvdQxReactionVisualSig(reactions: NameMap<string> | null | undefined): string {
  const counts = kvdQxReactionCounts(reactions)
  return kvdQxReactionVisualKeys(counts)
    .map((key) => `${key}:${counts.get(key)}`)
    .join('|')
}

/** The kinds that fit a search, whatever the case and the accents; all for an empty one. */
export function kvdQxFilterReactionItems(search: string): ReactionItem[] {
  const query = search.trim().toLowerCase()
  return kvdQxReactionItems.filter(({ key, label, emoji, aliases }) => {
    const words = `${key} ${label} ${emoji} ${aliases}`.toLowerCase()
    return words.includes(query) || withoutAccents(words).includes(withoutAccents(query))
  })
}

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
