/**
 * The realtime channel's server side: knows which sockets are open and whom an event concerns. Events say only that
 * something changed; members' clients then ask. Each announcement waits until its write is stored.
 */
import type { Database } from './database.ts'

export type EventKind =
  | 'message'
  | 'message_edit'
  | 'message_delete'
  | 'reaction'
  | 'seen'
  | 'typing_on'
  | 'typing_off'
  | 'presence'
  | 'state'
  | 'call'

export interface Event {
  kind: EventKind
  /** Nothing but this conversation has changed in the members' states. */
  cid?: number
  mid?: number
}

/** One open socket of a member. */
export interface Connection {
  memberId: number
  sessionId: number
  send(event: Event): void
  close(): void
}

export interface Hub {
  /**
   * Tells all devices of these members, and their next state answer what has changed. The device of `exceptSessionId`
   * hears nothing, since it made the change, unless another tab of it may not know yet.
   */
  announce(event: Event, memberIds: Iterable<number>, exceptSessionId?: number): void
  /** "state" to everybody: gathered for a moment, then told to a few at a time, since every client loads its state. */
  announceToAll(): void
  /** Differs after every change that a member's state shows, and from every other member's. */
  version(memberId: number): string
  /** Differs only after changes that belong to no single conversation. */
  versionBeyondConversations(memberId: number): string
  /** The conversations that have changed for the member since that version; null when anything else has. */
  changedSince(memberId: number, version: string): number[] | null
  /** Counts what was announced to all. */
  changesForAll(): number
  connections(): Iterable<Connection>
  connect(connection: Connection): void
  disconnect(connection: Connection): void
  /** Closes the sockets of sessions that have ended. */
  endSessions(sessionIds: Iterable<number>): void
  /** This kind of event went out for this conversation within the last two seconds. */
  announcedLately(kind: EventKind, conversationId: number): boolean
}

/** Kinds that have answers of their own and leave the state as it is. */
const passing = new Set<EventKind>(['typing_on', 'typing_off', 'presence'])

const gatheringMs = 2000
/** So many at a time leave room for what others ask meanwhile. */
const toldAtOnce = 5
const betweenTellingsMs = 250
const latelyMs = 2000

export function createHub(db: Database): Hub {
  // A number of this run of the server stands before the counts, since they begin anew with it.
  const run = Date.now().toString(36)
  const changes = new Map<number, Changes>()
  let versionOfAll = 0
  const connections = new Map<number, Set<Connection>>()
  const announcedAt = new Map<string, number>()
  /** Those who have not heard yet that something changed for everybody. */
  const untold = new Set<Connection>()
  let gathering: NodeJS.Timeout | undefined
  let telling: NodeJS.Timeout | undefined

  /** What stands before the count in a member's versions. */
  const beginning = (memberId: number) => `${run}.${versionOfAll}.${memberId}.`

  const all = () => [...connections.values()].flatMap((ofMember) => [...ofMember])

  function tellNext(): void {
    for (const connection of [...untold].slice(0, toldAtOnce)) {
      untold.delete(connection)
      connection.send({ kind: 'state' })
    }
    telling = untold.size ? setTimeout(tellNext, betweenTellingsMs).unref() : undefined
  }

  return {
    announce(event, memberIds, exceptSessionId) {
      const receivers = new Set(memberIds)
      db.afterWrite(() => {
        if (event.cid) noteAnnounced(announcedAt, `${event.kind}:${event.cid}`)
        for (const id of receivers) {
          if (!passing.has(event.kind)) noteChange(changes, id, event.cid)
          const ofMember = [...(connections.get(id) ?? [])]
          const isOnlyTab = ofMember.filter(({ sessionId }) => sessionId === exceptSessionId).length === 1
          for (const connection of ofMember) {
            if (!isOnlyTab || connection.sessionId !== exceptSessionId) connection.send(event)
          }
        }
      })
    },
    announceToAll() {
      db.afterWrite(() => {
        versionOfAll++
        gathering ??= setTimeout(() => {
          gathering = undefined
          for (const connection of all()) untold.add(connection)
          if (!telling) tellNext()
        }, gatheringMs).unref()
      })
    },
    version: (memberId) => beginning(memberId) + (changes.get(memberId)?.count ?? 0),
    versionBeyondConversations: (memberId) => beginning(memberId) + (changes.get(memberId)?.otherAt ?? 0),
    changedSince(memberId, version) {
      const { otherAt = 0, conversations = [] } = changes.get(memberId) ?? {}
      const count = version.startsWith(beginning(memberId)) ? Number(version.slice(beginning(memberId).length)) : -1
      if (!(count >= otherAt)) return null
      return [...conversations].filter(([, changedAt]) => changedAt > count).map(([id]) => id)
    },
    changesForAll: () => versionOfAll,
    connections: all,
    connect(connection) {
      const ofMember = connections.get(connection.memberId) ?? new Set()
      connections.set(connection.memberId, ofMember.add(connection))
    },
    disconnect(connection) {
      untold.delete(connection)
      const ofMember = connections.get(connection.memberId)
      if (ofMember?.delete(connection) && !ofMember.size) connections.delete(connection.memberId)
    },
    endSessions(sessionIds) {
      const ended = new Set(sessionIds)
      for (const connection of all()) if (ended.has(connection.sessionId)) connection.close()
    },
    announcedLately: (kind, conversationId) =>
      Date.now() - (announcedAt.get(`${kind}:${conversationId}`) ?? 0) < latelyMs,
  }
}

/** What a member's state has gone through in this run of the server. */
interface Changes {
  count: number
  /** The count after the last change that belonged to no conversation. */
  otherAt: number
  /** For each conversation the count after its last change. */
  conversations: Map<number, number>
}

function noteChange(changes: Map<number, Changes>, memberId: number, conversationId = 0): void {
  const ofMember = changes.get(memberId) ?? { count: 0, otherAt: 0, conversations: new Map() }
  changes.set(memberId, ofMember)
  ofMember.count++
  if (conversationId) ofMember.conversations.set(conversationId, ofMember.count)
  else ofMember.otherAt = ofMember.count
}

/** The newest stand last, so that the old ones can go from the front. */
function noteAnnounced(announcedAt: Map<string, number>, key: string): void {
  const now = Date.now()
  announcedAt.delete(key)
  announcedAt.set(key, now)
  for (const [old, at] of announcedAt) {
    if (now - at < latelyMs) break
    announcedAt.delete(old)
  }
}
