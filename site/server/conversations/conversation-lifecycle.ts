/** Conversations begin and end here; who may do it is decided by the actions. */
import { discardUploads } from '../files/member-files.ts'
import { atMost } from '../ground/at-most.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { placeIn } from './conversation-access.ts'
import { oneLine } from './message-text.ts'
import { isRoomName } from './notice-room.ts'
import { leaveForLater } from './read-marks.ts'

export const longestName = 60

/** One line, cut where it is too long. The title of the site's own notices belongs to no other conversation. */
export function nameFrom(typed: string, longest = longestName): string {
  const name = oneLine(typed, longest)
  if (isRoomName(name)) throw new Refusal('bad_name', { detail: 'Ez a név foglalt. Válassz másikat.' })
  return name
}

/** There is one private conversation for each pair, and one of own notes for each member: `peerId` is then their own. */
export function openPrivate(db: Database, memberId: number, peerId: number): { id: number; isNew: boolean } {
  const members = [memberId, peerId].toSorted((a, b) => a - b)
  return db.write(() => {
    const known = db.get('SELECT id FROM conversations WHERE pair = ?', members.join(':'))
    if (known) return { id: known.id, isNew: false }
    const { id } = db.run(
      `INSERT INTO conversations (type, pair, created_by, created_at) VALUES ('private', ?, ?, ?)`,
      members.join(':'),
      memberId,
      nowSeconds(),
    )
    addMembers(db, id, members)
    return { id, isNew: true }
  })
}

/** Everybody in a group has the names of all in their list. */
export const mostGroupMembers = 1000

/** In a week: a group stands in the lists of others, whom nobody has asked, with the names of all. These are ten of a thousand. */
const mayInvite = atMost(10_000, 7 * 86_400_000)
/** However few are in it, a new group counts for so many. */
export const leastOfGroup = 200

/** For new groups and for those that there are. */
export function noteInvitations(memberId: number, count: number): void {
  if (mayInvite(memberId, count)) return
  throw new Refusal('forbidden', { detail: 'Ezen a héten már nem hívhatsz több tagot csoportokba.' })
}

export function openGroup(db: Database, creatorId: number, name: string, memberIds: number[]): number {
  return db.write(() => {
    const { id } = db.run(
      `INSERT INTO conversations (type, name, created_by, created_at) VALUES ('group', ?, ?, ?)`,
      name,
      creatorId,
      nowSeconds(),
    )
    addMembers(db, id, [creatorId, ...memberIds])
    return id
  })
}

/** Whoever is in the conversation already stays as they are; for all others nothing in it is unread. */
export function addMembers(db: Database, conversationId: number, memberIds: number[]): void {
  for (const id of memberIds) {
    db.run(
      `INSERT OR IGNORE INTO participants (conversation_id, member_id, read_up_to)
       VALUES (?1, ?2, (SELECT ifnull(max(id), 0) FROM messages WHERE conversation_id = ?1))`,
      conversationId,
      id,
    )
  }
}

export function takeOut(site: Pick<Site, 'db' | 'chores'>, conversationId: number, memberId: number): void {
  const place = placeIn(site.db, memberId, conversationId)
  if (!place) return
  leaveForLater(site, place, null)
  site.db.run('DELETE FROM participants WHERE conversation_id = ? AND member_id = ?', conversationId, memberId)
}

/** The rights of a group's creator, who leaves it, go to the member who has been on the site longest. */
export const passOn = (db: Database, groupId: number, creatorId: number) =>
  db.run(
    `UPDATE conversations SET created_by = (
       SELECT min(member_id) FROM participants WHERE conversation_id = ?1 AND member_id <> ?2) WHERE id = ?1`,
    groupId,
    creatorId,
  )

type Erasing = Pick<Site, 'db' | 'settings' | 'chores'>

/** Gone for everyone at once; messages and files follow. */
export function eraseConversation(site: Erasing, conversationId: number): void {
  const { db } = site
  db.write(() => {
    db.run('DELETE FROM participants WHERE conversation_id = ?', conversationId)
    db.run('UPDATE conversations SET pair = NULL WHERE id = ?', conversationId)
    eraseMessages(site, conversationId, Number.MAX_SAFE_INTEGER)
  })
}

/** Erases what nobody has any more: all messages up to this one. */
export function eraseMessages(site: Erasing, conversationId: number, upTo: number): void {
  site.db.run('INSERT OR REPLACE INTO erasures (conversation_id, up_to) VALUES (?, ?)', conversationId, upTo)
  goOnErasing(site)
}

/** Also at the start, for what an earlier run has left. */
export function goOnErasing(site: Erasing): void {
  site.db.afterWrite(() => site.chores.begin('erasures', () => eraseSome(site)))
}

/** In a large group each has hundreds of marks. */
const erasedAtATime = 5

function eraseSome(site: Erasing): number | undefined {
  const { db } = site
  const { conversation_id: id, up_to } = db.get('SELECT * FROM erasures LIMIT 1') ?? {}
  if (!id) return undefined
  const messages = db.all(
    `SELECT id, file FROM messages WHERE conversation_id = ? AND id <= ? ORDER BY id LIMIT ${erasedAtATime}`,
    id,
    up_to,
  )
  for (const message of messages) db.run('DELETE FROM messages WHERE id = ?', message.id)
  discardUploads(
    site,
    messages.map(({ file }) => file),
  )
  if (messages.length) return 0
  db.run('DELETE FROM erasures WHERE conversation_id = ?', id)
  db.run(
    'DELETE FROM conversations WHERE id = ?1 AND NOT EXISTS (SELECT 1 FROM participants WHERE conversation_id = ?1)',
    id,
  )
  return 0
}
