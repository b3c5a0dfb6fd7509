/**
 * Messages that the list has brought along: each state has the newest one of every conversation. An opening shows them in
 * its first frame when nothing else has changed there, and waits for the site otherwise.
 */
import type { Conversation, Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import {
  kvdQxThreadHistoryKeyV1,
  kvdQxThreadHistoryVersionV1,
  type HistoryPosition,
} from '../../store/history-record.ts'

const mostMessages = 10

/** By conversation, oldest first. */
const told = new Map<number, Message[]>()

/** For every state. */
export function noteNews(conversations: readonly Conversation[]): void {
  for (const { id, last } of conversations) {
    const before = told.get(id) ?? []
    if (!last || last.id === before.at(-1)?.id) continue
    const older = before.filter((message) => num(message.id) < num(last.id))
    told.set(id, [...older, last].slice(-mostMessages))
  }
}

/**
 * All that has come since what the device holds; undefined when some of it is unknown, or something was changed or taken
 * back. Each of these raises the revision, by one at least.
 */
export function knownNews(conversation: Conversation, { key, lastId }: HistoryPosition): Message[] | undefined {
  const held = kvdQxThreadHistoryKeyV1(key)
  const named = kvdQxThreadHistoryKeyV1(kvdQxThreadHistoryVersionV1(conversation))
  if (!held || !named || held.cutoff !== named.cutoff || held.visibility !== named.visibility) return undefined
  const messages = told.get(conversation.id)?.filter(({ id }) => num(id) > lastId) ?? []
  return held.revision + messages.length === named.revision ? messages : undefined
}
