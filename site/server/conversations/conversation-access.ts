/**
 * A member's place in a conversation: what they may do there, and the keys by which their devices see that something
 * changed. Every action that names a conversation or a message begins here.
 */
import type { Database } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'

type Flag = 0 | 1

/** One member's view of a conversation, with what belongs to the other side of a private one. */
export interface Place {
  id: number
  type: 'private' | 'group' | 'common'
  name: string
  /** The member's own notes: a private conversation with nobody else. */
  is_self: Flag
  created_by: number | null
  created_at: number
  rev: number
  plain_rev: number
  status_rev: number
  theme: string
  theme_updated_at: number
  member_id: number
  /** Messages up to this id are gone for this member. */
  cleared_last_id: number
  /** Nothing up to this id is unread any more, whatever the table `unread` still says. */
  read_up_to: number
  pinned: Flag
  archived: Flag
  blocked: Flag
  mute_until: number
  read_receipts: Flag
  calls_allowed: Flag
  marked_unread: Flag
  /** Others write here. */
  reads_only: Flag
  /** The other member of a private conversation; null in groups, in own notes and when their account is gone. */
  peer_id: number | null
  peer_blocked: Flag | null
  peer_calls_allowed: Flag | null
  /** How the member stands to the peer: "accepted", "outgoing", "incoming", "blocked", or null for not at all. */
  friendship: string | null
  /** One side of a private conversation hides from the other. */
  hidden_by_me: Flag
  hidden_from_me: Flag
  /** The peer has taken the right to write to them away. */
  unwelcome: Flag
}

const columns: Record<keyof Place, string> = {
  id: 'c.id',
  type: 'c.type',
  name: 'c.name',
  is_self: `ifnull(c.pair = me.member_id || ':' || me.member_id, 0)`,
  created_by: 'c.created_by',
  created_at: 'c.created_at',
  rev: 'c.rev',
  plain_rev: 'c.plain_rev',
  status_rev: 'c.status_rev',
  theme: 'c.theme',
  theme_updated_at: 'c.theme_updated_at',
  member_id: 'me.member_id',
  cleared_last_id: 'me.cleared_last_id',
  read_up_to: 'me.read_up_to',
  pinned: 'me.pinned',
  archived: 'me.archived',
  blocked: 'me.blocked',
  mute_until: 'me.mute_until',
  read_receipts: 'me.read_receipts',
  calls_allowed: 'me.calls_allowed',
  marked_unread: 'me.marked_unread',
  reads_only: 'me.reads_only',
  peer_id: 'peer.member_id',
  peer_blocked: 'peer.blocked',
  peer_calls_allowed: 'peer.calls_allowed AND account.incoming_calls',
  friendship: 'friendships.status',
  hidden_by_me: 'ifnull(NOT mine.can_view, 0)',
  hidden_from_me: 'ifnull(NOT theirs.can_view, 0)',
  unwelcome: 'ifnull(NOT theirs.can_write, 0)',
}

// One JSON text for all rows: the driver takes four times as long to hand them over value by value.
const placeQuery = `
  SELECT json_group_array(json_object(${Object.entries(columns).map(([name, value]) => `'${name}', ${value}`)})) AS list
  FROM participants me
  JOIN conversations c ON c.id = me.conversation_id
  LEFT JOIN participants peer
    ON c.type = 'private' AND peer.conversation_id = c.id AND peer.member_id <> me.member_id
  LEFT JOIN members account ON account.id = peer.member_id
  LEFT JOIN friendships ON friendships.member_id = me.member_id AND friendships.peer_id = peer.member_id
  LEFT JOIN member_limits mine ON mine.member_id = ?1 AND mine.peer_id = peer.member_id
  LEFT JOIN member_limits theirs ON theirs.peer_id = ?1 AND theirs.member_id = peer.member_id
  WHERE me.member_id = ?1`

const placesIn = (row: { list: string } | undefined): Place[] => JSON.parse(row?.list ?? '[]')

/** In all conversations of the member, or in those of the ids that are theirs. */
export const placesOf = (db: Database, memberId: number, ids?: number[]): Place[] =>
  placesIn(
    ids
      ? db.get(`${placeQuery} AND c.id IN (SELECT value FROM json_each(?))`, memberId, JSON.stringify(ids))
      : db.get(placeQuery, memberId),
  )

/** Undefined for those who are not in the conversation, and for ids that there are not. */
export const placeIn = (db: Database, memberId: number, conversationId: number): Place | undefined =>
  placesIn(db.get(`${placeQuery} AND c.id = ?`, memberId, conversationId))[0]

/** The caller's place in a conversation, for whatever only its members may do. */
export function placeOf({ db }: Pick<Site, 'db'>, caller: Pick<Caller, 'id'>, conversationId: number): Place {
  const place = placeIn(db, caller.id, conversationId)
  if (!place) throw new Refusal('forbidden', { detail: 'Ezt a beszélgetést nem éred el.' })
  return place
}

/** The end of a mute that ends only when the member says so. */
export const forEver = 4_102_444_800

export const isBlocked = (place: Place): boolean =>
  Boolean(place.blocked || place.peer_blocked) || place.friendship === 'blocked'

/** Private conversations live between friends only; one's own notes need nobody. */
export const canWrite = (place: Place): boolean =>
  !isBlocked(place) &&
  !place.unwelcome &&
  !place.reads_only &&
  (place.type !== 'private' || place.is_self === 1 || place.friendship === 'accepted')

export function requireWriting(place: Place): void {
  if (isBlocked(place)) throw new Refusal('blocked')
  if (!canWrite(place)) throw new Refusal('readonly')
}

export const memberIdsOf = (db: Database, conversationId: number): number[] =>
  db.all('SELECT member_id FROM participants WHERE conversation_id = ?', conversationId).map((row) => row.member_id)

/** Id of the newest message that the member still has, markers of deleted ones included; 0 for none. */
export function lastMessageId(db: Database, place: Place): number {
  const row = db.get(
    `SELECT id FROM messages m WHERE conversation_id = ? AND id > ?
       AND NOT EXISTS (SELECT 1 FROM hidden_messages WHERE member_id = ? AND message_id = m.id)
     ORDER BY id DESC LIMIT 1`,
    place.id,
    place.cleared_last_id,
    place.member_id,
  )
  return row?.id ?? 0
}

/** Stands for the messages that a member has: new with every message, edit, deletion and finished preview. */
export const contentChangeKey = (place: Place): string => `m:${place.rev}:c:${place.cleared_last_id}`

/** Stands for what is said about messages: reads, deliveries, reactions. */
export const messageChangeKey = (place: Place): string => `s:${place.status_rev}`

/**
 * Call it with every change of messages. `appended`: the change is a new message and nothing else. The first change after
 * a start is never taken for one: what devices have from before may come from a time that the site no longer knows.
 */
export function contentChanged({ db }: Pick<Site, 'db'>, conversationId: number, { appended = false } = {}): void {
  db.run(
    `UPDATE conversations SET rev = max(rev + 1, ?1), plain_rev = iif(?2 AND rev >= ?1, plain_rev, max(rev + 1, ?1))
     WHERE id = ?3`,
    db.openedAt,
    appended ? 1 : 0,
    conversationId,
  )
}

/** Call it when reads, deliveries or reactions changed. */
export function statusChanged({ db }: Pick<Site, 'db'>, conversationId: number): void {
  db.run('UPDATE conversations SET status_rev = max(status_rev + 1, ?) WHERE id = ?', db.openedAt, conversationId)
}
