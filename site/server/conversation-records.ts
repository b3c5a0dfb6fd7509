/** Conversations as one member sees them in the list: a fixed number of queries, however many there are. */
import { canWrite, contentChangeKey, messageChangeKey, type Place } from './conversation-access.ts'
import type { Database } from './database.ts'
import { memberNames } from './members.ts'
import { messageRecords, type MessageRecord } from './message-records.ts'
import type { Answer, Site } from './subject.ts'

/** Themes have no library yet; clients ignore a conversation's theme that comes without a revision above 0. */
const themeLibraryRevision = 1

/** Faces that stand for a group. */
const mostFaces = 6

/** In display order: pinned ones first, then those with the newest activity. */
export function conversationRecords(site: Site, memberId: number, places: Place[]): Answer[] {
  const names = memberNames(site.db)
  const members = participantsOf(site.db, memberId, names)
  const last = lastMessages(site, memberId)
  const unread = unreadCounts(site.db, memberId)
  return places
    .filter((place) => place.type !== 'private' || place.is_self || last.has(place.id))
    .map((place) => ({ place, activity: last.get(place.id)?.created_at ?? place.created_at }))
    .sort((a, b) => b.place.pinned - a.place.pinned || Number(b.activity) - Number(a.activity))
    .map(({ place }) =>
      record(place, {
        members: members.get(place.id) ?? [],
        last: last.get(place.id),
        unread: Math.max(unread.get(place.id) ?? 0, place.marked_unread),
        creator: names.get(place.created_by ?? 0) ?? '',
      }),
    )
}

interface Content {
  members: string[]
  last: MessageRecord | undefined
  unread: number
  creator: string
}

function record(place: Place, { members, last, unread, creator }: Content): Answer {
  const isGroup = place.type === 'group'
  const isCreator = isGroup && place.created_by === place.member_id
  return {
    id: place.id,
    type: place.type,
    name: place.name,
    members,
    avatar_members: isGroup && members.length > 1 ? members.slice(0, mostFaces) : undefined,
    is_self: place.is_self,
    created_by: creator,
    last,
    seen: last?.seen ?? [],
    unread,
    can_delete_private: place.type === 'private' ? 1 : 0,
    can_delete_group: isCreator ? 1 : 0,
    can_leave_group: isGroup ? 1 : 0,
    can_manage_group_members: isCreator ? 1 : 0,
    cleared_last_id: place.cleared_last_id,
    content_change_key: contentChangeKey(place),
    message_change_key: messageChangeKey(place),
    ...ownSide(place),
    ...themeOf(place),
  }
}

/** What a member has set for a conversation, and what follows from the other side. */
export const ownSide = (place: Place): Answer => ({
  my_is_pinned: place.pinned,
  my_archived: place.archived,
  my_restricted: 0,
  my_blocked: place.blocked,
  my_blocked_by_other: place.peer_blocked ?? 0,
  conversation_unavailable: place.type === 'private' && !place.is_self && !place.peer_id ? 1 : 0,
  my_can_write: canWrite(place) ? 1 : 0,
  my_read_receipts: place.read_receipts,
  my_incoming_calls_from_peer_enabled: place.calls_allowed,
  peer_incoming_calls_enabled: place.peer_calls_allowed ?? 0,
  conversation_push_mute_until: place.mute_until,
  member_visibility_hidden_by_me: place.hidden_by_me,
  member_visibility_hidden_from_me: place.hidden_from_me,
  member_visibility_can_write: 1 - place.unwelcome,
})

export const themeOf = (place: Place): Answer => ({
  conversation_theme: place.theme,
  conversation_theme_updated_at: place.theme_updated_at,
  conversation_theme_known: 1,
  conversation_theme_denied: 0,
  theme_library_revision: themeLibraryRevision,
})

/** Account names by conversation. */
function participantsOf(db: Database, memberId: number, names: Map<number, string>): Map<number, string[]> {
  const row = db.get(
    `SELECT json_group_array(json_array(id, json(members))) AS list FROM (
       SELECT others.conversation_id AS id, json_group_array(others.member_id) AS members
       FROM participants me JOIN participants others ON others.conversation_id = me.conversation_id
       WHERE me.member_id = ? GROUP BY others.conversation_id)`,
    memberId,
  )
  const lists: [number, number[]][] = JSON.parse(row?.list ?? '[]')
  return new Map(lists.map(([id, members]) => [id, members.map((member) => names.get(member) ?? '')]))
}

/** The newest message of each conversation that the member still has and that was not deleted. */
function lastMessages(site: Site, memberId: number): Map<number, MessageRecord> {
  const rows = site.db.all(
    `SELECT messages.* FROM participants me JOIN messages ON messages.id = (
       SELECT id FROM messages candidate
       WHERE candidate.conversation_id = me.conversation_id AND candidate.id > me.cleared_last_id
         AND candidate.deleted_at = 0 AND NOT EXISTS (
           SELECT 1 FROM hidden_messages WHERE member_id = me.member_id AND message_id = candidate.id)
       ORDER BY id DESC LIMIT 1)
     WHERE me.member_id = ?`,
    memberId,
  )
  return new Map(messageRecords(site, rows).map((message) => [message.conversation_id, message]))
}

const unreadCounts = (db: Database, memberId: number): Map<number, number> =>
  new Map(
    db
      .all(
        'SELECT conversation_id, count(*) AS count FROM unread WHERE member_id = ? GROUP BY conversation_id',
        memberId,
      )
      .map((row) => [row.conversation_id, row.count]),
  )
