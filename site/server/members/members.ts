/** Accounts: making them, befriending them, and the list of everybody by which ids become names. */
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import { WrongSetting } from '../ground/settings.ts'
import type { Site } from '../ground/site.ts'
import { mixesAlphabets, passesFor } from './name-look.ts'
import { hashPasswords } from './passwords.ts'

/** Where members' pictures are. */
export const avatarAddress = '/chat/pelorix_avatars/'

export interface Member {
  id: number
  /** The login id, in the one spelling that everybody gets. */
  name: string
  display_name: string
  /** File in the avatar folder, '' for none. */
  avatar: string
  bubble_color: string
}

/** Everybody but the site's own accounts. One JSON text, since the driver hands it over fastest. */
export function allMembers(db: Database): Member[] {
  const row = db.get(
    `SELECT json_group_array(json_object('id', id, 'name', name, 'display_name', display_name, 'avatar', avatar,
       'bubble_color', bubble_color)) AS list FROM members WHERE id > 0 AND NOT gone`,
  )
  return JSON.parse(row?.list ?? '[]')
}

const hungarian = new Intl.Collator('hu')

/** The order of lists that members read. */
export const byShownName = (a: { display_name: string }, b: { display_name: string }): number =>
  hungarian.compare(a.display_name, b.display_name)

const knownNames = new WeakMap<Database, { members: string; names: Map<number, string> }>()

/** Account names by id. Almost every answer needs them, and they change only when members come or go. */
export function memberNames(db: Database): Map<number, string> {
  const { members } = db.get(`SELECT count(*) || ':' || max(id) AS members FROM members`)!
  const known = knownNames.get(db)
  if (known && known.members === members) return known.names
  const { list } = db.get('SELECT json_group_array(json_array(id, name)) AS list FROM members')!
  const names = new Map<number, string>(JSON.parse(list))
  knownNames.set(db, { members, names })
  return names
}

/** Ids of those whom this member does not meet: they hide from the member, or one of the two has blocked the other. */
export const unseenBy = (db: Database, memberId: number): Set<number> =>
  withBlocks(db, memberId, 'SELECT member_id FROM member_limits WHERE peer_id = ?1 AND NOT can_view')

/** Ids of those who do not meet this member. */
export const blindTo = (db: Database, memberId: number): Set<number> =>
  withBlocks(db, memberId, 'SELECT peer_id FROM member_limits WHERE member_id = ?1 AND NOT can_view')

/** Ids of those with whom this member shares nothing: one of the two hides from the other or has blocked them. */
export const strangersTo = (db: Database, memberId: number): Set<number> =>
  withBlocks(
    db,
    memberId,
    `SELECT member_id FROM member_limits WHERE peer_id = ?1 AND NOT can_view
     UNION SELECT peer_id FROM member_limits WHERE member_id = ?1 AND NOT can_view`,
  )

const withBlocks = (db: Database, memberId: number, hidden: string): Set<number> =>
  new Set(
    db
      .all(
        `SELECT peer_id AS id FROM friendships WHERE member_id = ?1 AND status = 'blocked'
         UNION SELECT member_id FROM friendships WHERE peer_id = ?1 AND status = 'blocked' UNION ${hidden}`,
        memberId,
      )
      .map(({ id }) => id),
  )

/** Those whom this member has blocked, and from whom they hide, in the order in which they did. */
export const hiddenBy = (db: Database, memberId: number): { id: number; name: string; updated_at: number }[] =>
  db.all(
    `SELECT m.id, m.name, max(hidden.updated_at) AS updated_at
     FROM (
       SELECT peer_id, updated_at FROM member_limits WHERE member_id = ?1 AND NOT can_view
       UNION ALL SELECT peer_id, 0 FROM friendships WHERE member_id = ?1 AND status = 'blocked'
     ) hidden JOIN members m ON m.id = hidden.peer_id AND NOT m.gone
     GROUP BY m.id ORDER BY updated_at, m.id`,
    memberId,
  )

/** What is longer is nobody's name: to bring a million accents into their order takes minutes. */
const longestName = 200

/** Names differ by more than letter case; the database itself folds only A to Z. '' for what can be no name. */
export const nameKey = (name: string): string =>
  name.length > longestName ? '' : name.trim().normalize('NFC').toLowerCase()

/** 0 when there is nobody of that name. */
export const memberIdByName = (db: Database, name: string): number =>
  db.get('SELECT id FROM members WHERE name_key = ?', nameKey(name))?.id ?? 0

type OwnSetting =
  | 'font_size'
  | 'availability_hidden'
  | 'incoming_calls'
  | 'push_mute_until'
  | 'web_notify_mute_until'
  | 'quick_gift'
  | 'show_self'

/** Changes one of the member's own settings and lets their devices know. */
export function setOwn(
  { db, hub }: Pick<Site, 'db' | 'hub'>,
  memberId: number,
  column: OwnSetting,
  value: number,
): void {
  db.write(() => {
    db.run(`UPDATE members SET ${column} = ? WHERE id = ?`, value, memberId)
    hub.announce({ kind: 'state' }, [memberId])
  })
}

interface NewMember {
  name: string
  /** Made by `hashPassword`. */
  passwordHash: string
  avatar?: string
}

/** Names under which the site itself speaks. */
const siteNames = ['Pelorix', 'Weboldal', 'Weboldal értesítések']
/** What all texts call whoever runs the site. */
const ownersName = 'Halvo'

let ownerKey = ''

/** Told once, when the site opens. */
export function nameOwner(name: string): void {
  ownerKey = nameKey(name)
}

/** Who runs the site: the one that may ban members and decide who sends which gifts. */
export const isOwner = (name: string): boolean => nameKey(name) === ownerKey

export function requireOwner({ name }: { name: string }): void {
  if (!isOwner(name)) throw new Refusal('forbidden')
}

/** 0 while there is no such account. */
export const ownerId = (db: Database): number => memberIdByName(db, ownerKey)

/** The account may not show itself under this name. */
export function isReservedFor(account: string, name: string): boolean {
  return /^system:/i.test(name) || passesFor(name, isOwner(account) ? siteNames : [...siteNames, ownersName])
}

/** Answers the new member's id. */
export function createMember(db: Database, { name, passwordHash, avatar = '' }: NewMember): number {
  if (!nameKey(name) || mixesAlphabets(name) || isReservedFor(name, name))
    throw new WrongSetting(`"${name}" nem lehet tag neve`)
  if (memberIdByName(db, name)) throw new WrongSetting(`"${name}" kétszer szerepel a tagok között`)
  return db.run(
    'INSERT INTO members (name, name_key, password, display_name, avatar, created_at) VALUES (?, ?, ?, ?, ?, ?)',
    name,
    nameKey(name),
    passwordHash,
    name,
    avatar,
    nowSeconds(),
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

/** Makes the accounts that the settings name and that are missing. There is no other way to come: all are friends. */
export async function ensureMembers(db: Database, members: { name: string; password: string }[]): Promise<void> {
  const missing = members.filter(({ name }) => !memberIdByName(db, name))
  const hashes = await hashPasswords(missing.map(({ password }) => password))
  db.write(() => {
    missing.forEach(({ name }, index) => {
      const others = allMembers(db).map(({ id }) => id)
      befriend(db, createMember(db, { name, passwordHash: hashes[index]! }), others)
    })
  })
}
