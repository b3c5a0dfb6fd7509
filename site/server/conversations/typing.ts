/** Who is writing where. Nothing of it is stored; a member who falls silent without saying so stops after eight seconds. */
import type { Database } from '../ground/database.ts'
import type { Hub } from '../ground/hub.ts'
import { guarded } from '../ground/report.ts'
import type { Typing } from '../ground/site.ts'
import { memberIdsOf } from './conversation-access.ts'

const silenceMs = 8000

export function createTyping(db: Database, hub: Hub): Typing {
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

  function set(conversationId: number, memberId: number, on: boolean): void {
    const wasWriting = stop(conversationId, memberId)
    if (on) {
      const fallSilent = guarded('typing', () => set(conversationId, memberId, false))
      const here = writers.get(conversationId) ?? new Map<number, NodeJS.Timeout>()
      writers.set(conversationId, here)
      here.set(memberId, setTimeout(fallSilent, silenceMs).unref())
    }
    if (on !== wasWriting) announce(on ? 'typing_on' : 'typing_off', conversationId, memberId)
  }

  return {
    set,
    now: () => [...writers].flatMap(([id, here]) => [...here.keys()].map((member): [number, number] => [id, member])),
  }
}
