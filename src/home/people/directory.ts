/** Whom the member may meet: the names that the People page lists, in the server's order. */
import { chat, me } from '../../core/chat.ts'
import { nameKey, same, uniqNames } from '../../core/names.ts'
import type { State } from '../../core/records.ts'
import { kvdQxHiddenMembers } from '../ground/list-filters.ts'

/** Nobody while the state is the copy that the device had kept. */
export function kvdChatHomeDirectory(): string[] {
  const { state } = chat
  if (!state?.me || state._offline_cached) return []
  const { people_directory: directory } = state
  const names = Array.isArray(directory) ? uniqNames(directory) : metByAll(state)
  return names.filter((name) => !same(name, me()))
}

/** Older servers send no directory: everybody but those whom the member doesn't meet. */
function metByAll({ admins = [], conversations }: State): string[] {
  const blocked = conversations
    .filter(({ type, my_blocked: byMe, my_blocked_by_other: byOther }) => type === 'private' && (byMe || byOther))
    .flatMap(({ members }) => members ?? [])
  const hidden = kvdQxHiddenMembers().map(({ name }) => name)
  const left = new Set([...hidden, ...blocked].map(nameKey))
  return uniqNames(admins).filter((name) => !left.has(nameKey(name)))
}
