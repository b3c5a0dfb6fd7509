/** Conversations as one member sees them in the list: a fixed number of queries for all of them that have messages. */
import type { Database } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import type { Answer } from '../ground/subject.ts'
import { memberNames } from '../members/members.ts'
import { channelToken } from './channels.ts'
import {
  canWrite,
  contentChangeKey,
  lastMessageId,
  messageChangeKey,
  placesOf,
  type Place,
} from './conversation-access.ts'
import { themeOf } from './conversation-theme.ts'
import { messageRecords, type MessageRecord } from './message-records.ts'
import { unreadCounts } from './read-marks.ts'

/** Faces that stand for a group. */
const mostFaces = 6
/** The client subscribes to no more than 512. */
const mostChannels = 500

/** What the member's state has of conversations, of all or of those that have changed. */
export function conversationsFor(site: Site, memberId: number, ids?: number[]): Answer & { conversations: Answer[] } {
  const places = placesOf(site.db, memberId, ids)
  const conversations = conversationRecords(site, memberId, places)
  // Conversations without a message are not listed, yet somebody may be writing there.
  const listed = new Set([...conversations, ...places].map(({ id }) => Number(id)))
  return {
    conversations,
    realtime_channels: Object.fromEntries(
      [...listed].slice(0, mostChannels).map((id) => [id, channelToken(site, memberId, id)]),
    ),
  }
}

/** In display order: pinned ones first, then those with the newest activity. */
export function conversationRecords(site: Site, memberId: number, places: Place[]): Answer[] {
  const names = memberNames(site.db)
  const ids = JSON.stringify(places.map(({ id }) => id))
  const members = participantsOf(site.db, ids, names)
  const last = lastMessages(site, memberId, ids)
  const unread = unreadCounts(site.db, memberId, ids)
  // A private conversation that was never begun is not listed; one where everything was taken back is. Nor are the site's
  // notices for their readers before the first one.
  const needsMessage = ({ type, is_self, reads_only, cleared_last_id }: Place) =>
    type === 'private' ? !is_self : type === 'common' && reads_only && !cleared_last_id
  const isListed = (place: Place) => !needsMessage(place) || last.has(place.id) || lastMessageId(site.db, place) > 0
  const activity = (place: Place) => Number(last.get(place.id)?.created_at ?? place.created_at)
  // Within one second the ids tell which message was the last.
  const lastId = (place: Place) => Number(last.get(place.id)?.id ?? 0)
  return places
    .filter(isListed)
    .sort((a, b) => b.pinned - a.pinned || activity(b) - activity(a) || lastId(b) - lastId(a))
    .map((place) =>
      record(place, {
        account: names.get(memberId) ?? '',
        members: members.get(place.id) ?? [],
        last: last.get(place.id),
        activeAt: activity(place),
        unread: Math.max(unread.get(place.id) ?? 0, place.marked_unread),
        creator: place.type === 'common' ? 'system:web_notifications' : (names.get(place.created_by ?? 0) ?? ''),
      }),
    )
}

interface Content {
  /** Of the member who sees it. */
  account: string
  members: string[]
  last: MessageRecord | undefined
  activeAt: number
  unread: number
  creator: string
}

function record(place: Place, { account, members, last, activeAt, unread, creator }: Content): Answer {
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
    active_at: activeAt,
    unread,
    can_delete_private: place.type === 'private' ? 1 : 0,
    can_delete_group: isCreator ? 1 : 0,
    can_leave_group: isGroup ? 1 : 0,
    can_manage_group_members: isCreator ? 1 : 0,
    cleared_last_id: place.cleared_last_id,
    content_change_key: contentChangeKey(place),
    message_change_key: messageChangeKey(place),
    ...ownSide(place),
    ...themeOf(place, account),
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

/** Account names by conversation. */
function participantsOf(db: Database, ids: string, names: Map<number, string>): Map<number, string[]> {
  const row = db.get(
    `SELECT json_group_array(json_array(id, json(members))) AS list FROM (
       SELECT conversation_id AS id, json_group_array(member_id) AS members FROM participants
       WHERE conversation_id IN (SELECT value FROM json_each(?)) GROUP BY conversation_id)`,
    ids,
  )
  const lists: [number, number[]][] = JSON.parse(row?.list ?? '[]')
  return new Map(lists.map(([id, members]) => [id, members.map((member) => names.get(member) ?? '')]))
}

/** The newest message of each conversation that the member still has and that was not deleted. */
function lastMessages(site: Site, memberId: number, ids: string): Map<number, MessageRecord> {
  const rows = site.db.all(
    `SELECT messages.* FROM json_each(?) wanted
     CROSS JOIN participants me ON me.conversation_id = wanted.value AND me.member_id = ?
     CROSS JOIN messages ON messages.id = (
       SELECT id FROM messages candidate
       WHERE candidate.conversation_id = me.conversation_id AND candidate.id > me.cleared_last_id
         AND candidate.deleted_at = 0 AND NOT EXISTS (
           SELECT 1 FROM hidden_messages WHERE member_id = me.member_id AND message_id = candidate.id)
       ORDER BY id DESC LIMIT 1)`,
    ids,
    memberId,
  )
  return new Map(messageRecords(site, rows, { reader: memberId }).map((message) => [message.conversation_id, message]))
}
