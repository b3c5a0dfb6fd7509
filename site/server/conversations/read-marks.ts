/**
 * What a member has read. One opening of a conversation asks several times within seconds, and each answer has to tell
 * what was unread when the member came: so messages count as "unread lately" for a moment after they were read, as long
 * as the member stays. `openedAt` is when they came, in Unix seconds. Both times have fractions, since a member may
 * come again within the second.
 */
import type { Database } from '../ground/database.ts'
import type { Caller, Site } from '../ground/site.ts'
import { memberIdsOf, statusChanged, type Place } from './conversation-access.ts'

const latelySeconds = 15

const nowSeconds = () => Date.now() / 1000

const latelySince = (openedAt: number): number => Math.max(openedAt, nowSeconds() - latelySeconds)

/** As the conversation list shows it: a conversation that was marked unread by hand counts as one message. */
export function unreadCount(db: Database, place: Place): number {
  const row = db.get(
    `SELECT max(marked_unread, (SELECT count(*) FROM unread WHERE member_id = ? AND conversation_id = ?)) AS count
     FROM participants WHERE conversation_id = ? AND member_id = ?`,
    place.member_id,
    place.id,
    place.id,
    place.member_id,
  )
  return row?.count ?? 0
}

/** The first message that was unread lately; 0 for none. */
export function firstUnreadId(db: Database, place: Place, openedAt: number): number {
  const unread = db.get(
    'SELECT message_id AS id FROM unread WHERE member_id = ? AND conversation_id = ? ORDER BY message_id LIMIT 1',
    place.member_id,
    place.id,
  )
  // CROSS JOIN keeps the few reads of the last seconds in front of all messages of the conversation.
  const justRead = db.get(
    `SELECT min(m.id) AS id FROM reads r CROSS JOIN messages m ON m.id = r.message_id
     WHERE r.member_id = ? AND r.at >= ? AND m.conversation_id = ? AND m.id > ?
       AND NOT EXISTS (SELECT 1 FROM hidden_messages WHERE message_id = m.id AND member_id = r.member_id)`,
    place.member_id,
    latelySince(openedAt),
    place.id,
    place.cleared_last_id,
  )
  const ids = [unread?.id, justRead?.id].filter(Boolean)
  return ids.length ? Math.min(...ids) : 0
}

/** Those of the messages that were unread lately. */
export function unreadAmong(db: Database, place: Place, messageIds: number[], openedAt: number): Set<number> {
  const rows = db.all(
    `SELECT value AS id FROM json_each(?) WHERE
       EXISTS (SELECT 1 FROM unread WHERE member_id = ? AND conversation_id = ? AND message_id = value)
       OR EXISTS (SELECT 1 FROM reads WHERE message_id = value AND member_id = ? AND at >= ?)`,
    JSON.stringify(messageIds),
    place.member_id,
    place.id,
    place.member_id,
    latelySince(openedAt),
  )
  return new Set(rows.map(({ id }) => id))
}

/** Marks these messages read, or all of the conversation. Answers how many were unread. */
export function markRead(
  { db, hub }: Pick<Site, 'db' | 'hub'>,
  caller: Caller,
  place: Place,
  messageIds?: number[],
): number {
  const chosen = `member_id = ? AND conversation_id = ?${messageIds ? ' AND message_id IN (SELECT value FROM json_each(?))' : ''}`
  const values = [caller.id, place.id, ...(messageIds ? [JSON.stringify(messageIds)] : [])]
  return db.write(() => {
    const senders = db
      .all(
        `SELECT DISTINCT sender_id AS id FROM messages WHERE id IN (SELECT message_id FROM unread WHERE ${chosen})`,
        ...values,
      )
      .map(({ id }) => id)
    db.run(
      `INSERT OR IGNORE INTO reads (message_id, member_id, at, shown)
       SELECT message_id, member_id, ?, ? FROM unread WHERE ${chosen}`,
      nowSeconds(),
      place.read_receipts,
      ...values,
    )
    const { changes } = db.run(`DELETE FROM unread WHERE ${chosen}`, ...values)
    if (place.marked_unread) {
      db.run(
        'UPDATE participants SET marked_unread = 0 WHERE conversation_id = ? AND member_id = ?',
        place.id,
        caller.id,
      )
    }
    if (changes && place.read_receipts) {
      statusChanged({ db }, place.id)
      hub.announce({ kind: 'seen', cid: place.id }, whoSeesReaders(db, place, senders), caller.sessionId)
    }
    if (changes || place.marked_unread) hub.announce({ kind: 'state', cid: place.id }, [caller.id], caller.sessionId)
    return changes
  })
}

const smallRoom = 30

/**
 * Senders see who has read their messages, and everybody who has read the website's. If all heard of every reader, a
 * large room would never rest: there, whoever looks at it asks each minute.
 */
function whoSeesReaders(db: Database, { id, type }: Place, senders: number[]): number[] {
  if (type !== 'common') return senders
  const members = memberIdsOf(db, id)
  return members.length <= smallRoom ? members : senders
}
