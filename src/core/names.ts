/**
 * Members' names: how account names are compared, followed through a renaming, and shown. Every comparison of
 * accounts goes through here; none is sensitive to letter case.
 */
import { chat } from './chat.ts'
import { guard } from './guard.ts'
import { pageGlobal } from './page.ts'
import type { Message, NameMap, Profile, State } from './records.ts'
import { trimmed, withoutAccents } from './text.ts'

/** An account's name as the key of a map or a set. */
export const nameKey = (name: unknown): string =>
  String(name || '')
    .trim()
    .toLowerCase()

export const same = (one: unknown, other: unknown): boolean => nameKey(one) === nameKey(other)

/** Lower-cased keys of a name map, made once a map: the list asks for hundreds of names at every paint. */
const indexes = new WeakMap<object, Map<string, string>>()

function keyOf(map: NameMap<unknown>, name: string): string | undefined {
  let index = indexes.get(map)
  if (!index) {
    index = new Map()
    for (const key of Object.keys(map)) if (!index.has(nameKey(key))) index.set(nameKey(key), key)
    indexes.set(map, index)
  }
  return index.get(nameKey(name))
}

/**
 * The entry of a name map, whatever the letter case. A map's keys are taken as they are at the first question:
 * to add or remove names, put a new map in its place.
 */
export function entryOf<T>(map: NameMap<T> | null | undefined, name: string): T | undefined {
  if (!map || !name) return undefined
  const key = keyOf(map, name)
  return key === undefined ? undefined : map[key]
}

export const hasEntry = (map: NameMap<unknown> | null | undefined, name: string): boolean =>
  Boolean(map && name) && keyOf(map!, name) !== undefined

/** The name under which an account is known now; one step, never two. */
export function aliasName(name: unknown): string {
  const own = trimmed(name)
  return (own && trimmed(entryOf(chat.state?.name_aliases, own))) || own
}

interface IdentityDisplay {
  displayName(state: State | null, account: string): string
}

/** What members read for an account; the page decides. Empty only for an empty name. */
export function displayName(name: unknown): string {
  const own = trimmed(name)
  if (!own) return ''
  const identity = pageGlobal<IdentityDisplay>('KVDIdentityDisplay')
  return identity ? guard(() => identity.displayName(chat.state, own), own) : own
}

export const prof = (name: unknown): Profile | null => entryOf(chat.state?.profiles, aliasName(name)) ?? null

/** The first letter of a name, whole even when it is an emoji. */
export function initial(name: unknown): string {
  const [first] = trimmed(name || '?')
  return first?.toUpperCase() || '?'
}

/** Whether what the member has typed leaves somebody in a list, by either name. In a hurry nobody types accents. */
export const isFoundBy = (search: string, name: string): boolean =>
  searched(`${name} ${displayName(name)}`).includes(searched(search.trim()))

const searched = (text: string): string => withoutAccents(text.toLocaleLowerCase('hu'))

/** The names once each, in order, without empty ones; the first spelling stays. */
export function uniqNames(names: readonly unknown[]): string[] {
  const taken = new Map<string, string>()
  for (const name of names.map(trimmed)) if (name && !taken.has(nameKey(name))) taken.set(nameKey(name), name)
  return [...taken.values()]
}

/** Brings the names in a message up to date, in place: sender, who saw it, who reacted. */
export function kvdAliasMsg<T>(message: T): T {
  if (typeof message !== 'object' || !message) return message
  guard(() => aliasNamesIn(message as unknown as Message))
  return message
}

function aliasNamesIn(message: Message): void {
  // Most sites have renamed nobody, and every message comes by here.
  if (!Object.keys(chat.state?.name_aliases ?? {}).length) return
  message.sender = aliasName(message.sender) || message.sender
  if (Array.isArray(message.seen)) {
    message.seen = message.seen.map((mark) => (mark?.name ? { ...mark, name: aliasName(mark.name) } : mark))
  }
  if (message.reactions && typeof message.reactions === 'object') {
    message.reactions = Object.fromEntries(
      Object.entries(message.reactions).map(([name, reaction]) => [aliasName(name), reaction]),
    )
  }
}
