/** Conversations begin and end here; who may do it is decided by the actions. */
import type { Database } from './database.ts'
import { discardUploads } from './member-files.ts'
import type { Site } from './subject.ts'

const nowSeconds = () => Math.floor(Date.now() / 1000)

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

function addMembers(db: Database, conversationId: number, memberIds: number[]): void {
  for (const id of new Set(memberIds)) {
    db.run('INSERT INTO participants (conversation_id, member_id) VALUES (?, ?)', conversationId, id)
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
