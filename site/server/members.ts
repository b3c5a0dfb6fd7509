/** Accounts: making them, befriending them, and the list of everybody by which ids become names. */
import type { Database } from './database.ts'
import { hashPassword } from './passwords.ts'
import { WrongSetting } from './settings.ts'

export interface Member {
  id: number
  /** The login id, in the one spelling that everybody gets. */
  name: string
  display_name: string
  /** File in the avatar folder, '' for none. */
  avatar: string
  bubble_color: string
  availability_hidden: 0 | 1
  /** As it was last written down: the presence may know a later time. */
  last_seen: number
}

/** Everybody but the site's own account. One JSON text, since the driver hands it over fastest. */
export function allMembers(db: Database): Member[] {
  const row = db.get(
    `SELECT json_group_array(json_object('id', id, 'name', name, 'display_name', display_name, 'avatar', avatar,
       'bubble_color', bubble_color, 'availability_hidden', availability_hidden, 'last_seen', last_seen)) AS list FROM members WHERE id > 0`,
  )
  return JSON.parse(row?.list ?? '[]')
}

/** Account names by id. */
export function memberNames(db: Database): Map<number, string> {
  return new Map(JSON.parse(db.get('SELECT json_group_array(json_array(id, name)) AS list FROM members')?.list ?? '[]'))
}

/** Ids of those whom this member does not meet: they hide from the member, or one of the two has blocked the other. */
export const unseenBy = (db: Database, memberId: number): Set<number> =>
  new Set(
    db
      .all(
        `SELECT peer_id AS id FROM friendships WHERE member_id = ? AND status = 'blocked'
         UNION SELECT member_id FROM friendships WHERE peer_id = ? AND status = 'blocked'
         UNION SELECT member_id FROM member_limits WHERE peer_id = ? AND NOT can_view`,
        memberId,
        memberId,
        memberId,
      )
      .map((row) => row.id),
  )

/** Those from whom this member hides, in the order in which they did. */
export const hiddenBy = (db: Database, memberId: number): { id: number; name: string; updated_at: number }[] =>
  db.all(
    `SELECT m.id, m.name, l.updated_at FROM member_limits l JOIN members m ON m.id = l.peer_id
     WHERE l.member_id = ? AND NOT l.can_view ORDER BY l.updated_at, m.id`,
    memberId,
  )

/** Names differ by more than letter case; the database itself folds only A to Z. */
export const nameKey = (name: string): string => name.trim().normalize('NFC').toLowerCase()

/** 0 when there is nobody of that name. */
export const memberIdByName = (db: Database, name: string): number =>
  db.get('SELECT id FROM members WHERE name_key = ?', nameKey(name))?.id ?? 0

export interface NewMember {
  name: string
  /** Made by `hashPassword`. */
  passwordHash: string
  avatar?: string
}

/** Names under which the site itself speaks. */
const reserved = /^(pelorix|weboldal|weboldal értesítések|system:.*)$/i

/** Answers the new member's id. */
export function createMember(db: Database, { name, passwordHash, avatar = '' }: NewMember): number {
  if (reserved.test(name)) throw new WrongSetting(`"${name}" nem lehet tag neve`)
  return db.run(
    'INSERT INTO members (name, name_key, password, display_name, avatar, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    name,
    nameKey(name),
    passwordHash,
    name,
    avatar,
    Math.floor(Date.now() / 1000),
  ).id
}

export function befriend(db: Database, memberId: number, others: Iterable<number>): void {
  db.write(() => {
    for (const other of others) {
      if (other === memberId) continue
      for (const pair of [
        [memberId, other],
        [other, memberId],
      ] as const) {
        db.run(`INSERT OR IGNORE INTO friendships (member_id, peer_id, status) VALUES (?, ?, 'accepted')`, ...pair)
      }
    }
  })
}

/** Makes the accounts that the settings name and that are missing: friends of one another, and of `friends`. */
export async function ensureMembers(
  db: Database,
  members: { name: string; password: string }[],
  friends: number[] = [],
): Promise<void> {
  const missing = members.filter(({ name }) => !memberIdByName(db, name))
  const hashes = await Promise.all(missing.map(({ password }) => hashPassword(password)))
  db.write(() => {
    const known = new Set([...friends, ...members.map(({ name }) => memberIdByName(db, name))])
    known.delete(0)
    missing.forEach(({ name }, index) => {
      const id = createMember(db, { name, passwordHash: hashes[index]! })
      befriend(db, id, known)
      known.add(id)
    })
  })
}
