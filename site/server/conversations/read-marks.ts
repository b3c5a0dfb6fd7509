/**
 * What a member has read. One opening of a conversation asks several times within seconds, and each answer has to tell
 * what was unread when the member came: so messages count as "unread lately" for a moment after they were read, as long
 * as the member stays. `openedAt` is when they came, in Unix seconds. Both times have fractions, since a member may
 * come again within the second.
 *
 * Whoever comes after years has read a hundred thousand messages with one tap. The newest are noted at once; for the
 * others one number says that they are read, and `readings` holds what is to be noted of them bit by bit.
 */
import type { Database } from '../ground/database.ts'
import type { Caller, Site } from '../ground/site.ts'
import { memberIdsOf, statusChanged, type Place } from './conversation-access.ts'
import { lowestOfNewest } from './message-pages.ts'

const latelySeconds = 15
/** More messages than anybody sees at once, and the site does them without a pause. */
const notedAtOnce = 400
const notedAtATime = 50

const nowSeconds = () => Date.now() / 1000

const latelySince = (openedAt: number): number => Math.max(openedAt, nowSeconds() - latelySeconds)

/**
 * Whoever never opens a large group has hundreds of thousands of unread messages there, and each new one has them counted
 * again: no device asks whether there are more than this.
 */
const mostCounted = 1000
/** Of one conversation, and somebody may have hundreds: clients open it anew when more than 300 have been missed. */
const mostOfConversation = 301

const countUnread = (condition: string, most = mostOfConversation): string =>
  `(SELECT count(*) FROM (SELECT 1 FROM still_unread WHERE ${condition} LIMIT ${most}))`

/** As the conversation list shows it: a conversation that was marked unread by hand counts as one message. */
export function unreadCount(db: Database, place: Place): number {
  const row = db.get(
    `SELECT max(marked_unread, ${countUnread('member_id = ?1 AND conversation_id = ?2')}) AS count
     FROM participants WHERE member_id = ?1 AND conversation_id = ?2`,
    place.member_id,
    place.id,
  )
  return row?.count ?? 0
}

/** By conversation, without the marks by hand. `conversationIds`: JSON text. */
export const unreadCounts = (db: Database, memberId: number, conversationIds: string): Map<number, number> =>
  new Map(
    db
      .all(
        `SELECT value AS id, ${countUnread('member_id = ? AND conversation_id = value')} AS count FROM json_each(?)`,
        memberId,
        conversationIds,
      )
      .map(({ id, count }) => [id, count]),
  )

/** In all conversations, for the badge of the app. */
export const unreadMessages = (db: Database, memberId: number): number =>
  db.get(`SELECT ${countUnread('member_id = ?', mostCounted)} AS count`, memberId)?.count ?? 0

/** Nobody reads on through more messages, and their page would not bear them: whoever has missed more begins later. */
const longestBacklog = 2000
/** They fit on the page with which a conversation opens. */
const newestOfBacklog = 300

/** The first message that was unread lately, as long as it is worth beginning there; 0 for none. */
export function firstUnreadId(db: Database, place: Place, openedAt: number): number {
  const first = oldestUnreadId(db, place, openedAt)
  const isFarBack =
    first > 0 &&
    db.get(
      `SELECT 1 FROM messages WHERE conversation_id = ? AND id > ? ORDER BY id LIMIT 1 OFFSET ${longestBacklog}`,
      place.id,
      first,
    )
  return isFarBack ? lowestOfNewest(db, place, { limit: newestOfBacklog }) : first
}

function oldestUnreadId(db: Database, place: Place, openedAt: number): number {
  const since = latelySince(openedAt)
  const unread = db.get(
    `SELECT min(message_id) AS id FROM unread WHERE member_id = ? AND conversation_id = ? AND message_id > ?`,
    place.member_id,
    place.id,
    readBefore(db, place, since),
  )
  // CROSS JOIN keeps the few reads of the last seconds in front of all messages of the conversation.
  const justRead = db.get(
    `SELECT min(m.id) AS id FROM reads r CROSS JOIN messages m ON m.id = r.message_id
     WHERE r.member_id = ? AND r.at >= ? AND m.conversation_id = ? AND m.id > ?
       AND NOT EXISTS (SELECT 1 FROM hidden_messages WHERE message_id = m.id AND member_id = r.member_id)`,
    place.member_id,
    since,
    place.id,
    place.cleared_last_id,
  )
  const ids = [unread?.id, justRead?.id].filter(Boolean)
  return ids.length ? Math.min(...ids) : 0
}

/** Those of the messages that were unread lately. */
export function unreadAmong(db: Database, place: Place, messageIds: number[], openedAt: number): Set<number> {
  const since = latelySince(openedAt)
  const rows = db.all(
    `SELECT value AS id FROM json_each(?) WHERE
       value > ? AND EXISTS (SELECT 1 FROM unread WHERE member_id = ? AND conversation_id = ? AND message_id = value)
       OR EXISTS (SELECT 1 FROM reads WHERE message_id = value AND member_id = ? AND at >= ?)`,
    JSON.stringify(messageIds),
    readBefore(db, place, since),
    place.member_id,
    place.id,
    place.member_id,
    since,
  )
  return new Set(rows.map(({ id }) => id))
}

/** What is still to be noted of a reading counts as unread lately, too: up to which message the member had read before. */
function readBefore(db: Database, place: Place, since: number): number {
  const lately = db.get(
    'SELECT min(above) AS above FROM readings WHERE member_id = ? AND conversation_id = ? AND at >= ?',
    place.member_id,
    place.id,
    since,
  )
  return lately?.above ?? place.read_up_to
}

/** Marks these messages read, or all of the conversation. Answers how many were unread. */
export function markRead(
  site: Pick<Site, 'db' | 'hub' | 'chores'>,
  caller: Caller,
  place: Place,
  messageIds?: number[],
): number {
  const { db, hub } = site
  return db.write(() => {
    const newest = newestUnread(db, place, messageIds)
    noteRead(db, { ...place, at: nowSeconds(), shown: place.read_receipts }, newest)
    const isAll = messageIds || newest.length < notedAtOnce
    const changes = newest.length + (isAll ? 0 : leaveForLater(site, place, nowSeconds()))
    if (place.marked_unread) {
      db.run(
        'UPDATE participants SET marked_unread = 0 WHERE conversation_id = ? AND member_id = ?',
        place.id,
        caller.id,
      )
    }
    if (changes && place.read_receipts) {
      statusChanged({ db }, place.id)
      hub.announce({ kind: 'seen', cid: place.id }, whoSeesReaders(db, place, newest), caller.sessionId)
    }
    if (changes || place.marked_unread) hub.announce({ kind: 'state', cid: place.id }, [caller.id], caller.sessionId)
    return changes
  })
}

/** Among the given ones, or of all. */
const newestUnread = (db: Database, { id, member_id }: Place, among?: number[]): number[] =>
  db
    .all(
      `SELECT message_id AS id FROM still_unread WHERE member_id = ? AND conversation_id = ?
       ${among ? 'AND message_id IN (SELECT value FROM json_each(?))' : ''} ORDER BY message_id DESC LIMIT ${notedAtOnce}`,
      member_id,
      id,
      ...(among ? [JSON.stringify(among)] : []),
    )
    .map((row) => row.id)

/** A device that shows its reader needs no mark that it has got the message. */
function noteRead(
  db: Database,
  { id, member_id, at, shown }: { id: number; member_id: number; at: number; shown: number },
  messageIds: number[],
): void {
  const ids = JSON.stringify(messageIds)
  db.run(
    'INSERT OR IGNORE INTO reads (message_id, member_id, at, shown) SELECT value, ?, ?, ? FROM json_each(?)',
    member_id,
    at,
    shown,
    ids,
  )
  const these = 'message_id IN (SELECT value FROM json_each(?))'
  if (shown) db.run(`DELETE FROM deliveries WHERE ${these} AND member_id = ?`, ids, member_id)
  db.run(`DELETE FROM unread WHERE member_id = ? AND conversation_id = ? AND ${these}`, member_id, id, ids)
}

/**
 * All that is unread in the conversation is so no more. `at`: when the member has read it, null when they never will.
 * Answers how many messages that were.
 */
export function leaveForLater({ db, chores }: Pick<Site, 'db' | 'chores'>, place: Place, at: number | null): number {
  const these = 'member_id = ?1 AND conversation_id = ?2'
  const { count, newest } = db.get(
    `SELECT ${countUnread(these, mostCounted)} AS count,
       (SELECT message_id FROM still_unread WHERE ${these} ORDER BY message_id DESC LIMIT 1) AS newest`,
    place.member_id,
    place.id,
  )!
  if (!count) return 0
  db.run(
    'INSERT INTO readings (member_id, conversation_id, above, up_to, at, shown) VALUES (?, ?, ?, ?, ?, ?)',
    place.member_id,
    place.id,
    place.read_up_to,
    newest,
    at,
    place.read_receipts,
  )
  db.run(
    'UPDATE participants SET read_up_to = ? WHERE member_id = ? AND conversation_id = ?',
    newest,
    place.member_id,
    place.id,
  )
  noteReadings({ db, chores })
  return count
}

/** Also at the start, for what an earlier run has left. */
export function noteReadings({ db, chores }: Pick<Site, 'db' | 'chores'>): void {
  db.afterWrite(() => chores.begin('readings', () => noteSome(db)))
}

/** While the messages are "unread lately" they stay as they are. */
function noteSome(db: Database): number | undefined {
  const reading = db.get('SELECT * FROM readings ORDER BY at LIMIT 1')
  if (!reading) return undefined
  const { id, member_id, conversation_id, above, up_to, at, shown } = reading
  const waitSeconds = at ? at + latelySeconds - nowSeconds() : 0
  if (waitSeconds > 0) return waitSeconds * 1000
  const ids = db
    .all(
      `SELECT message_id AS id FROM unread
       WHERE member_id = ? AND conversation_id = ? AND message_id > ? AND message_id <= ?
       ORDER BY message_id DESC LIMIT ${notedAtATime}`,
      member_id,
      conversation_id,
      above,
      up_to,
    )
    .map((row) => row.id)
  if (!ids.length) db.run('DELETE FROM readings WHERE id = ?', id)
  else if (at) noteRead(db, { id: conversation_id, member_id, at, shown }, ids)
  else {
    db.run(
      `DELETE FROM unread WHERE member_id = ? AND conversation_id = ? AND message_id IN (SELECT value FROM json_each(?))`,
      member_id,
      conversation_id,
      JSON.stringify(ids),
    )
  }
  return 0
}

const smallRoom = 30

/**
 * Senders see who has read their messages, and everybody who has read the website's. If all heard of every reader, a
 * large room would never rest: there, whoever looks at it asks each minute.
 */
function whoSeesReaders(db: Database, { id, type }: Place, messageIds: number[]): number[] {
  const members = type === 'common' ? memberIdsOf(db, id) : []
  if (members.length && members.length <= smallRoom) return members
  return db
    .all(
      'SELECT DISTINCT sender_id AS id FROM messages WHERE id IN (SELECT value FROM json_each(?))',
      JSON.stringify(messageIds),
    )
    .map((row) => row.id)
}
