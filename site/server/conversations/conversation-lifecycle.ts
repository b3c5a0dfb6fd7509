/** Conversations begin and end here; who may do it is decided by the actions. */
import { discardUploads } from '../files/member-files.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { oneLine } from './message-text.ts'
import { isRoomName } from './notice-room.ts'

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

/** Whoever is in the conversation already stays as they are. */
export function addMembers(db: Database, conversationId: number, memberIds: number[]): void {
  for (const id of memberIds) {
    db.run('INSERT OR IGNORE INTO participants (conversation_id, member_id) VALUES (?, ?)', conversationId, id)
  }
}

export function takeOut(db: Database, conversationId: number, memberId: number): void {
  for (const table of ['participants', 'unread']) {
    db.run(`DELETE FROM ${table} WHERE conversation_id = ? AND member_id = ?`, conversationId, memberId)
  }
}

/** Gone for everyone, with all files. */
export function eraseConversation(site: Pick<Site, 'db' | 'settings'>, conversationId: number): void {
  const { db } = site
  db.write(() => {
    const files = db.all(`SELECT file FROM messages WHERE conversation_id = ? AND file <> ''`, conversationId)
    db.run('DELETE FROM conversations WHERE id = ?', conversationId)
    discardUploads(
      site,
      files.map(({ file }) => file),
    )
  })
}
