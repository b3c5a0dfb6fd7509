/**
 * The server says of its state only what has changed since the last answer; here that becomes a whole state again, the
 * record that all rooms work on. Rows of conversations that have not changed stay the same objects.
 */
import { chat } from '../core/chat.ts'
import type { Conversation, State } from '../core/records.ts'
import { num } from '../core/text.ts'
import { stateLoad } from '../core/wire/state-refresh.ts'

export type StateAnswer = Partial<State> & {
  /** Whatever the answer lacks is as it was. */
  partial?: unknown
  /** Of conversations it has only these, as far as they are still listed. */
  changed?: number[]
  /** Who writes where, by conversation. */
  typing?: Record<string, string[]>
}

/** Undefined when the state to which the changes belong is no longer there. */
export function wholeState(answer: StateAnswer & Pick<State, 'conversations'>): State | undefined {
  const { partial, changed, typing, ...news } = answer
  if (!partial) return answer as State
  const before = chat.state
  if (!before || before._offline_cached || !stateLoad.qxStateFingerprintV661) return undefined
  const state = { ...before, ...news }
  if (!changed) return state
  state.conversations = inOrder([...without(before.conversations, changed), ...news.conversations])
  state.realtime_channels = { ...before.realtime_channels, ...news.realtime_channels }
  for (const conversation of state.conversations) conversation.typing = typing?.[conversation.id] ?? []
  return state
}

function without(conversations: readonly Conversation[], ids: readonly number[]): Conversation[] {
  const gone = new Set(ids)
  return conversations.filter(({ id }) => !gone.has(id))
}

/** As the server orders them: what is pinned first, then what is newest. */
const inOrder = (conversations: Conversation[]): Conversation[] =>
  conversations.sort(
    (one, other) =>
      num(other.my_is_pinned) - num(one.my_is_pinned) ||
      num(other.active_at) - num(one.active_at) ||
      num(other.last?.id) - num(one.last?.id),
  )
