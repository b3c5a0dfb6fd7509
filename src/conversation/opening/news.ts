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

interface News {
  /** Of the last state. */
  revision: number
  /** Oldest first. Nothing else has changed from the first of them on. */
  messages: Message[]
}

/** By conversation. */
const told = new Map<number, News>()

/** For every state. */
export function noteNews(conversations: readonly Conversation[]): void {
  for (const conversation of conversations) {
    const { id, last } = conversation
    const revision = kvdQxThreadHistoryKeyV1(kvdQxThreadHistoryVersionV1(conversation))?.revision ?? 0
    const { revision: before, messages } = told.get(id) ?? { revision: 0, messages: [] }
    const newest = messages.at(-1)
    if (!last || (revision === before && last.id === newest?.id)) continue
    // Every change raises the revision. After more than one, a message told before may be another now, or gone.
    const isNext = revision <= before + 1 && num(last.id) > num(newest?.id)
    const known = last.is_cut ? [] : [...(isNext ? messages : []), last]
    told.set(id, { revision, messages: known.slice(-mostMessages) })
  }
}

/**
 * All that has come since what the device holds; undefined when some of it is unknown, or something was changed or taken
 * back.
 */
export function knownNews(conversation: Conversation, { key, lastId }: HistoryPosition): Message[] | undefined {
  const held = kvdQxThreadHistoryKeyV1(key)
  const named = kvdQxThreadHistoryKeyV1(kvdQxThreadHistoryVersionV1(conversation))
  if (!held || !named || held.cutoff !== named.cutoff || held.visibility !== named.visibility) return undefined
  const messages = told.get(conversation.id)?.messages.filter(({ id }) => num(id) > lastId) ?? []
  return held.revision + messages.length === named.revision ? messages : undefined
}
