/** What members' devices say they have got and read, and what they ask about the state of messages. */
import { placeOf, statusChanged } from '../conversations/conversation-access.ts'
import { idsStillThere, stillThere } from '../conversations/message-access.ts'
import { deliveredOf, reactionsOf, seenOf } from '../conversations/message-records.ts'
import { firstUnreadId, markRead, unreadCount } from '../conversations/read-marks.ts'
import type { Database } from '../ground/database.ts'
import { flag, has, int, ints, list, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { nameKey } from '../members/members.ts'

const mostMarked = 160
const mostAsked = 80
const mostReceipts = 100

export const reading: Subject = {
  actions: {
    mark_read_fast(site, { caller, fields, openedAt }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      const first_unread_id = firstUnreadId(site.db, place, openedAt)
      const ids = ints(fields, 'message_ids', mostMarked)
      if (ids.length) markRead(site, caller, place, ids)
      else if (flag(fields, 'consume_all')) markRead(site, caller, place)
      return {
        conversation_id: place.id,
        unread: unreadCount(site.db, placeOf(site, caller, place.id)),
        first_unread_id,
        read_mark_allowed: place.read_receipts,
      }
    },
    delivery_ack: noteDeliveries,
    read_clear_notify(site, { caller, fields }) {
      const { id } = placeOf(site, caller, int(fields, 'conversation_id'))
      site.push.read(caller, id)
      return { conversation_id: id }
    },
  },

  reads: {
    /**
     * Every message that was asked for and that the member has is in all three maps: an empty entry says "nobody", or
     * stands at somebody else's message, of which nobody is shown who has read it.
     */
    seen_status(site, { caller, fields }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      const asked = text(fields, 'ids').split(',').map(Number).filter(Number.isSafeInteger).slice(0, mostAsked)
      const ids = idsStillThere(site.db, place, asked)
      const withReaders = place.type === 'common' ? ids : ownAmong(site.db, caller.id, ids)
      const seen = seenOf(site.db, withReaders)
      const delivered = deliveredOf(site.db, withReaders, seen)
      const reactions = reactionsOf(site.db, ids)
      return {
        conversation_id: place.id,
        seen: Object.fromEntries(ids.map((id) => [id, seen.get(id) ?? []])),
        delivered: Object.fromEntries(ids.map((id) => [id, delivered.get(id) ?? []])),
        reactions: Object.fromEntries(ids.map((id) => [id, reactions.get(id) ?? {}])),
      }
    },
  },
}

const ownAmong = (db: Database, memberId: number, ids: number[]): number[] =>
  db
    .all(
      'SELECT id FROM messages WHERE id IN (SELECT value FROM json_each(?)) AND sender_id = ?',
      JSON.stringify(ids),
      memberId,
    )
    .map(({ id }) => id)

/**
 * Devices acknowledge whatever they load, old history too. It is news only of messages that their member has not been
 * seen to read, and none at all to whoever joined later. Only the senders show deliveries: they alone are told.
 */
function noteDeliveries({ db, hub }: Site, { caller, fields }: Request): Answer {
  if (has(fields, 'recipient') && nameKey(text(fields, 'recipient')) !== nameKey(caller.name)) {
    throw new Refusal('account_changed')
  }
  const ids = list(fields, 'receipts')
    .slice(0, mostReceipts)
    .map((receipt) => int(Object(receipt), 'message_id'))
  db.write(() => {
    const added = db.all(
      `INSERT OR IGNORE INTO deliveries (message_id, member_id)
       SELECT m.id, me.member_id FROM json_each(?) acknowledged
       CROSS JOIN messages m ON m.id = acknowledged.value
       CROSS JOIN participants me ON me.conversation_id = m.conversation_id AND me.member_id = ?
       WHERE m.sender_id <> me.member_id AND m.id > me.cleared_last_id AND ${stillThere}
         AND (EXISTS (SELECT 1 FROM unread WHERE member_id = me.member_id AND conversation_id = m.conversation_id
             AND message_id = m.id)
           OR EXISTS (SELECT 1 FROM reads WHERE message_id = m.id AND member_id = me.member_id AND NOT shown))
       RETURNING message_id`,
      JSON.stringify(ids),
      caller.id,
      caller.id,
    )
    if (!added.length) return
    const senders = db.all(
      `SELECT conversation_id AS id, json_group_array(DISTINCT sender_id) AS senders FROM messages
       WHERE id IN (SELECT value FROM json_each(?)) GROUP BY conversation_id`,
      JSON.stringify(added.map(({ message_id }) => message_id)),
    )
    for (const conversation of senders) {
      statusChanged({ db }, conversation.id)
      hub.announce({ kind: 'seen', cid: conversation.id }, JSON.parse(conversation.senders))
    }
  })
  return {}
}
