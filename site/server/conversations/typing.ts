/** Who is writing where. Nothing of it is stored; a member who falls silent without saying so stops after eight seconds. */
import type { Database } from '../ground/database.ts'
import type { Hub } from '../ground/hub.ts'
import { guarded } from '../ground/report.ts'
import type { Site, Typing } from '../ground/site.ts'
import { memberIdsOf } from './conversation-access.ts'

const silenceMs = 8000

export function createTyping(db: Database, hub: Hub): Typing {
  // By conversation id, then by member id: the timer that will end the writing. A conversation is
  // in here only while somebody writes in it.
  const writers = new Map<number, Map<number, NodeJS.Timeout>>()

  function announce(kind: 'typing_on' | 'typing_off', conversationId: number, memberId: number): void {
    const others = memberIdsOf(db, conversationId).filter((id) => id !== memberId)
    hub.announce({ kind, cid: conversationId }, others)
  }

  /** Answers whether the member was writing there. */
  function stop(conversationId: number, memberId: number): boolean {
    const here = writers.get(conversationId)
    clearTimeout(here?.get(memberId))
    const wasWriting = here?.delete(memberId) ?? false
    if (here?.size === 0) writers.delete(conversationId)
    return wasWriting
  }

  // Each "on" starts the eight seconds anew, because `stop` clears the old timer before another is
  // set. The timer ends by calling this with false, so the others hear of the silence either way.
  function set(conversationId: number, memberId: number, on: boolean): void {
    const wasWriting = stop(conversationId, memberId)
    if (on) {
      const fallSilent = guarded('typing', () => set(conversationId, memberId, false))
      // Looked up only after `stop`, which may just have thrown the emptied map away.
      const here = writers.get(conversationId) ?? new Map<number, NodeJS.Timeout>()
      writers.set(conversationId, here)
      here.set(memberId, setTimeout(fallSilent, silenceMs).unref())
    }
    // Only a change is told: a second "on" finds `wasWriting` true and stays quiet, as does an
    // "off" from somebody who was not writing.
    if (on !== wasWriting) announce(on ? 'typing_on' : 'typing_off', conversationId, memberId)
  }

  return {
    set,
    now: () => [...writers].flatMap(([id, here]) => [...here.keys()].map((member): [number, number] => [id, member])),
  }
}

/** Names of others by conversation id, only where somebody writes. */
export function typingFor({ db, typing }: Pick<Site, 'db' | 'typing'>, memberId: number): Record<string, string[]> {
  const names: Record<string, string[]> = {}
  const writing = typing.now()
  if (!writing.length) return names
  // With [[7, 3], [7, 5]] writing, member 3 gets one row: id 7 with the name of member 5.
  // Conversations they are not in drop out.
  const rows = db.all(
    `SELECT me.conversation_id AS id, writer.name FROM json_each(?) pair
     JOIN participants me ON me.member_id = ? AND me.conversation_id = json_extract(pair.value, '$[0]')
     JOIN members writer ON writer.id = json_extract(pair.value, '$[1]') AND writer.id <> me.member_id`,
    JSON.stringify(writing),
    memberId,
  )
  for (const { id, name } of rows) (names[id] ??= []).push(name)
  return names
}
