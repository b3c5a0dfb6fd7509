/**
 * The one room in which the website reports what happens outside the chat. Its owner decides who sees it: whoever does
 * takes part in it, and only some may write there.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import { passesFor } from '../members/name-look.ts'

/** Clients know the room by its name, which no other conversation may have, nor one that looks like it. */
const roomName = 'Weboldal értesítések'

export const isRoomName = (name: string): boolean => passesFor(name, [roomName])

export function openNoticeRoom(db: Database): number {
  const known = db.get(`SELECT id FROM conversations WHERE type = 'common'`)
  if (known) return known.id
  const now = nowSeconds()
  return db.run(`INSERT INTO conversations (type, name, created_at) VALUES ('common', ?, ?)`, roomName, now).id
}

/** Lets a member see the room, or changes whether they may write there. `room`: its id. */
export function admitToNotices(db: Database, room: number, memberId: number, mayWrite: boolean): void {
  db.run(
    `INSERT INTO participants (conversation_id, member_id, reads_only, read_up_to)
     VALUES (?1, ?2, ?3, (SELECT ifnull(max(id), 0) FROM messages WHERE conversation_id = ?1))
     ON CONFLICT DO UPDATE SET reads_only = excluded.reads_only`,
    room,
    memberId,
    mayWrite ? 0 : 1,
  )
}
