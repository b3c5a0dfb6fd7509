/**
 * Whom a member lets see them, and who may write to them. Whoever is hidden from somebody is missing from that one's
 * directory and presence, and their private conversation is listed on neither side; in groups they still meet. Members
 * find everybody whom they have sent away in one list, and bring back from there whom they have blocked, too.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import { flag, has, text, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { noteChangeForOthers } from '../members/changes-for-others.ts'
import { allMembers, byShownName, memberIdByName, memberNames, setOwn, unseenBy } from '../members/members.ts'
import { liftBlock } from './friends.ts'

type Flag = 0 | 1

interface Access {
  can_view: Flag
  can_write: Flag
}

/** What everybody is allowed who stands in no list. */
const everything: Access = { can_view: 1, can_write: 1 }

export const visibility: Subject = {
  migrations: [
    // What the member allows the peer.
    `CREATE TABLE member_access (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      peer_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      can_view INTEGER NOT NULL,
      can_write INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (member_id, peer_id)
    ) WITHOUT ROWID`,
    `CREATE INDEX member_access_of_peer ON member_access (peer_id)`,
    // hide_new: the member's choice, null while they leave it to the site. hidden_after: who has a higher id has joined
    // since, and is allowed nothing unless member_access says so; null when newcomers are welcome.
    `CREATE TABLE newcomer_rules (
      member_id INTEGER PRIMARY KEY REFERENCES members ON DELETE CASCADE,
      hide_new INTEGER,
      hidden_after INTEGER
    )`,
    // Both together.
    `CREATE VIEW member_limits AS
      SELECT member_id, peer_id, can_view, can_write, updated_at FROM member_access
      UNION ALL
      SELECT rule.member_id, newcomer.id, 0, 0, newcomer.created_at
      FROM newcomer_rules rule JOIN members newcomer ON newcomer.id > rule.hidden_after
      WHERE NOT EXISTS (
        SELECT 1 FROM member_access WHERE member_id = rule.member_id AND peer_id = newcomer.id)`,
  ],

  reads: {
    member_visibility_get: settingsOf,
  },

  actions: {
    member_visibility_set: changeSettings,
    member_visibility_restore(site, { caller, fields }) {
      const target = memberIdByName(site.db, text(fields, 'target', 200))
      if (!target) throw new Refusal('not_found')
      allow(site, caller, new Map([[target, everything]]))
      liftBlock(site, caller.id, target)
      return {}
    },
  },
}

function settingsOf({ db }: Site, { caller }: Request): Answer {
  const unseen = unseenBy(db, caller.id)
  const people = allMembers(db)
    .filter(({ id }) => !unseen.has(id))
    .sort(byShownName)
  const limits = limitsBy(db, caller.id)
  const known = new Set(people.map(({ id }) => id))
  const rule = db.get('SELECT hide_new, hidden_after FROM newcomer_rules WHERE member_id = ?', caller.id)
  return {
    owner: caller.name,
    members: people.map(({ name }) => name),
    access: people.map(({ id, name }) => ({ name, ...(limits.get(id) ?? everything) })),
    hide_from_new_members: rule?.hidden_after == null ? 0 : 1,
    hide_from_new_members_explicit: rule?.hide_new == null ? 0 : 1,
    // The client sees only those whom it lists.
    hide_from_new_members_other_hidden: [...limits].some(([id, { can_view }]) => !can_view && !known.has(id)) ? 1 : 0,
    show_self_in_chat_list: showsSelf(db, caller),
  }
}

const showsSelf = (db: Database, { id }: Caller): Flag =>
  db.get('SELECT show_self FROM members WHERE id = ?', id)?.show_self ?? 0

/** What the member allows others, by their ids. */
const limitsBy = (db: Database, memberId: number): Map<number, Access> =>
  new Map(
    db
      .all('SELECT peer_id, can_view, can_write FROM member_limits WHERE member_id = ?', memberId)
      .map(({ peer_id, can_view, can_write }) => [peer_id, { can_view, can_write }]),
  )

function changeSettings(site: Site, { caller, fields }: Request): Answer {
  const { db } = site
  if (has(fields, 'owner') && memberIdByName(db, text(fields, 'owner', 200)) !== caller.id) {
    throw new Refusal('account_changed')
  }
  db.write(() => {
    if (has(fields, 'members') || has(fields, 'hide_from_new_members')) {
      const choice = has(fields, 'hide_from_new_members') ? flag(fields, 'hide_from_new_members') : undefined
      allow(site, caller, accessIn(db, caller, fields), choice)
    }
    if (has(fields, 'show_self_in_chat_list')) {
      setOwn(site, caller.id, 'show_self', flag(fields, 'show_self_in_chat_list'))
    }
  })
  return { owner: caller.name, show_self_in_chat_list: showsSelf(db, caller) }
}

/** Who is named but in neither other list is allowed nothing; nobody writes to whom they can't see. */
function accessIn(db: Database, caller: Caller, fields: Request['fields']): Map<number, Access> {
  // Some may have gone since the lists were made, but not most.
  const mostNames = 2 * memberNames(db).size
  const [members, view, write] = ['members', 'view', 'write'].map(
    (list) => new Set(texts(fields, list, mostNames).map((name) => memberIdByName(db, name))),
  ) as [Set<number>, Set<number>, Set<number>]
  for (const nobody of [0, caller.id]) members.delete(nobody)
  return new Map(
    [...members].map((id) => {
      const can_view = view.has(id) ? 1 : 0
      return [id, { can_view, can_write: can_view && write.has(id) ? 1 : 0 }]
    }),
  )
}

/** Stores what the named members may do now, and `hideNew` when the member has chosen it. */
function allow({ db, hub }: Site, caller: Caller, access: Map<number, Access>, hideNew?: Flag): void {
  db.write(() => {
    settleNewcomers(db, caller.id)
    const before = limitsBy(db, caller.id)
    const changed = [...access].filter(([id, { can_view, can_write }]) => {
      const old = before.get(id) ?? everything
      return old.can_view !== can_view || old.can_write !== can_write
    })
    if (changed.length) noteChangeForOthers(caller.id)
    for (const [id, { can_view, can_write }] of changed) {
      db.run(
        'INSERT OR REPLACE INTO member_access VALUES (?, ?, ?, ?, ?)',
        caller.id,
        id,
        can_view,
        can_write,
        nowSeconds(),
      )
    }
    setNewcomerRule(db, caller.id, hideNew)
    hub.announce({ kind: 'state' }, [caller.id, ...changed.map(([id]) => id)])
  })
}

/** Those who joined under the old rule keep what it gave them. */
function settleNewcomers(db: Database, memberId: number): void {
  db.run('INSERT OR IGNORE INTO member_access SELECT * FROM member_limits WHERE member_id = ?', memberId)
}

/** While the member has chosen nothing, whoever hides from somebody hides from newcomers too. */
function setNewcomerRule(db: Database, memberId: number, hideNew?: Flag): void {
  db.run('INSERT OR IGNORE INTO newcomer_rules (member_id) VALUES (?)', memberId)
  if (hideNew !== undefined) db.run('UPDATE newcomer_rules SET hide_new = ? WHERE member_id = ?', hideNew, memberId)
  db.run(
    `UPDATE newcomer_rules SET hidden_after = iif(
       ifnull(hide_new, EXISTS (SELECT 1 FROM member_access WHERE member_id = ?1 AND NOT can_view)),
       (SELECT max(id) FROM members), NULL)
     WHERE member_id = ?1`,
    memberId,
  )
}
