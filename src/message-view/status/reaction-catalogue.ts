/** The reactions that members can give, found by key. Giving one is done elsewhere. */
import type { NameMap } from '../../core/records.ts'
import { isRecord } from '../../core/text.ts'
import { categories, runs } from './reaction-kinds.ts'

export interface ReactionItem {
  key: string
  emoji: string
  label: string
  cat: string
}

export const kvdQxReactionCats: readonly { id: string; title: string }[] = categories

/** In the order in which pills and lists show them. */
export const kvdQxReactionItems: readonly ReactionItem[] = runs.flatMap(([cat, kinds]) =>
  kinds.map(([key, emoji, label]) => ({ key, emoji, label, cat })),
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
