/** Rows of the table `messages` as the records that clients get. What each member may see is decided before. */
import type { Database, Row } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import type { Answer } from '../ground/subject.ts'
import { memberNames } from '../members/members.ts'
import { siteIds } from '../members/site-accounts.ts'

/** Clients show its first lines, under each of the answers. */
const longestQuote = 1000

export interface MessageRecord extends Answer {
  id: number
  conversation_id: number
  seen?: { name: string; at: number }[]
  delivered?: { name: string }[]
  reactions?: Record<string, string>
}

export const uploadAddress = '/chat/pelorix_db/uploads/'
/** A film's still has the film's whole name and ".jpg". */
export const stillAddress = '/chat/pelorix_db/video_thumbs/'

export const fileAddress = (storedName: string): string => (storedName ? uploadAddress + storedName : '')

/**
 * `lean` leaves out who saw, got and liked each message: an absent list means "as before" to a client, an empty one
 * means "nobody". `reader`: who gets the records. Only their own messages and the website's say who saw and got them:
 * nobody is shown that of others, and in a large group it would be most of the answer. `mostRead`: how many of them, the
 * newest.
 */
export function messageRecords(
  { db }: Pick<Site, 'db'>,
  rows: Row[],
  { lean = false, reader = 0, mostRead = Infinity } = {},
): MessageRecord[] {
  if (!rows.length) return []
  const names = memberNames(db)
  const quotedIds = rows.map((row) => row.reply_to).filter(Boolean)
  const quotedRows = new Map(db.all(quotations, JSON.stringify(quotedIds)).map((row) => [row.id, row]))
  const ids = lean ? [] : idsOf(rows)
  const isReadByOthers = (row: Row) => !reader || row.sender_id === reader || row.sender_id === siteIds.Weboldal
  const withReaders = lean ? [] : idsOf(rows.filter(isReadByOthers).slice(-mostRead))
  const tellsReaders = new Set(withReaders)
  const seen = seenOf(db, withReaders, names)
  const delivered = deliveredOf(db, withReaders, seen, names)
  const reactions = reactionsOf(db, ids, names)
  const own = names.get(reader) ?? ''
  const kinds = new Map([...reactionsOf(db, quotedIds, names)].map(([id, all]) => [id, oneOfEachKind(all, own)]))

  // Null where something was answered that is gone: clients drop the copy that they have.
  const quoted = (id: number) => {
    const row = quotedRows.get(id)
    if (!row) return null
    return { deleted_at: row.deleted_at, reactions: kinds.get(id) ?? {}, ...contentOf(row, names) }
  }

  // What is spread stands last in these records: at the beginning it makes them a hundred times slower to build.
  return rows.map((row) => ({
    conversation_id: row.conversation_id,
    created_at: row.created_at,
    edited_at: row.edited_at,
    deleted_at: row.deleted_at,
    file_size: row.file_size,
    file_ratio: row.file_ratio || undefined,
    audio_duration: row.audio_duration,
    reply_to: row.reply_to,
    reply: row.reply_to ? quoted(row.reply_to) : undefined,
    link_url: row.link_url,
    link_title: row.link_title,
    link_description: row.link_description,
    link_image: row.link_image,
    link_site: row.link_site,
    source_device: row.source_device,
    client_nonce: row.client_nonce ?? '',
    seen: tellsReaders.has(row.id) ? (seen.get(row.id) ?? []) : undefined,
    delivered: tellsReaders.has(row.id) ? (delivered.get(row.id) ?? []) : undefined,
    reactions: lean ? undefined : (reactions.get(row.id) ?? {}),
    ...contentOf(row, names),
  }))
}

const idsOf = (rows: Row[]): number[] => rows.map(({ id }) => id)

/** What a message and its quotation have in common. */
const contentOf = (row: Row, names: Map<number, string>) => ({
  id: row.id as number,
  sender: names.get(row.sender_id) ?? '',
  body: row.body,
  file_url: fileAddress(row.file),
  file_name: row.file_name,
  file_mime: row.file_mime,
})

const among = 'IN (SELECT value FROM json_each(?))'

const quotations = `SELECT id, sender_id, deleted_at, substr(body, 1, ${longestQuote}) AS body, file, file_name, file_mime
  FROM messages WHERE id ${among}`

/**
 * So many readers of a message are named, those who have been on the site longest. Hardly a group has more; the
 * website's notices may have thousands, and every opening of their room would bring them all for each.
 */
const mostReaders = 300

/** By message, who has read it, as far as the readers let others see that; without the sender. */
export const seenOf = (db: Database, messageIds: number[], names = memberNames(db)) =>
  gathered(
    db,
    `SELECT * FROM (
       SELECT member_id, at AS value FROM reads WHERE message_id = m.id AND shown = 1 AND member_id <> m.sender_id
       ORDER BY member_id LIMIT ${mostReaders}) ORDER BY value, member_id`,
    messageIds,
    (memberId, at) => ({ name: names.get(memberId) ?? '', at: Math.floor(Number(at)) }),
  )

type Readers = Map<number, { name: string }[]>

/** By message, whose devices have got it: those of all who are seen to have read it, and some more. */
export function deliveredOf(db: Database, messageIds: number[], seen: Readers, names = memberNames(db)): Readers {
  const unread = unreadDeliveries(db, messageIds, names)
  return new Map(
    messageIds.map((id) => {
      const all = [...(seen.get(id) ?? []), ...(unread.get(id) ?? [])].map(({ name }) => name)
      return [id, [...new Set(all)].filter(Boolean).map((name) => ({ name }))]
    }),
  )
}

const unreadDeliveries = (db: Database, messageIds: number[], names: Map<number, string>): Readers =>
  gathered(
    db,
    `SELECT member_id, 0 AS value FROM deliveries WHERE message_id = m.id ORDER BY member_id LIMIT ${mostReaders}`,
    messageIds,
    (memberId) => ({ name: names.get(memberId) ?? '' }),
  )

/** By message, the reaction of each member who has one. */
export function reactionsOf(db: Database, messageIds: number[], names = memberNames(db)) {
  const entries = gathered(
    db,
    'SELECT member_id, reaction AS value FROM reactions WHERE message_id = m.id ORDER BY member_id',
    messageIds,
    (memberId, reaction) => [names.get(memberId) ?? '', String(reaction)] as const,
  )
  return new Map([...entries].map(([id, pairs]): [number, Record<string, string>] => [id, Object.fromEntries(pairs)]))
}

/**
 * Quotes show kinds, not numbers, and a press on one tells the member's own. What everybody has liked is answered by many,
 * and all those names would come with each answer.
 */
function oneOfEachKind(reactions: Record<string, string>, own: string): Record<string, string> {
  const kinds = new Map(Object.entries(reactions).map(([name, kind]) => [kind, name]))
  if (reactions[own]) kinds.set(reactions[own], own)
  return Object.fromEntries([...kinds].map(([kind, name]) => [name, kind]))
}

/**
 * What `query` finds for each message `m`: a `value` for each `member_id`. Messages without any are left out. One JSON text
 * is what the driver hands over fastest, and one list for each message takes a fifth of the time that one for all does.
 */
function gathered<T>(
  db: Database,
  query: string,
  messageIds: number[],
  read: (memberId: number, value: unknown) => T,
): Map<number, T[]> {
  if (!messageIds.length) return new Map()
  const entries = `SELECT json_group_array(json_array(member_id, value)) FROM (${query})`
  const { list } = db.get(
    `SELECT json_group_array(json_array(id, json((${entries})))) AS list FROM messages m WHERE id ${among}`,
    JSON.stringify(messageIds),
  )!
  const found: [id: number, entries: [number, unknown][]][] = JSON.parse(list)
  return new Map(
    found
      .filter(([, all]) => all.length)
      .map(([id, all]) => [id, all.map(([memberId, value]) => read(memberId, value))]),
  )
}
