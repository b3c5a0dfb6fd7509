/** How members become friends, part again, and block one another. The table stands with the accounts. */
import { flag, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Action, Subject } from '../ground/subject.ts'
import { noteChangeForOthers } from '../members/changes-for-others.ts'
import { memberIdByName, unseenBy } from '../members/members.ts'

type Relation = 'none' | 'outgoing' | 'incoming' | 'accepted' | 'blocked'

/**
 * What a step makes of the relation as the asking member sees it. Steps that have nothing to do there change nothing:
 * who withdraws a request that has just been accepted has a friend, and the answer says so.
 */
const steps = {
  // Who asks somebody whom they have blocked takes the block back.
  request: { none: 'outgoing', blocked: 'outgoing', incoming: 'accepted' },
  cancel: { outgoing: 'none' },
  accept: { incoming: 'accepted' },
  decline: { incoming: 'none' },
  remove: { accepted: 'none' },
  block: { none: 'blocked', outgoing: 'blocked', incoming: 'blocked', accepted: 'blocked' },
} satisfies Record<string, Partial<Record<Relation, Relation>>>

/** The same relation from the other side. */
const mirrored: Record<Relation, Relation> = {
  none: 'none',
  outgoing: 'incoming',
  incoming: 'outgoing',
  accepted: 'accepted',
  blocked: 'none',
}

export const friends: Subject = {
  actions: {
    friend_request: take(() => 'request'),
    friend_cancel: take(() => 'cancel'),
    friend_respond: take((fields) => (flag(fields, 'accept') ? 'accept' : 'decline')),
    friend_remove: take(() => 'remove'),
    friend_block: take(() => 'block'),
  },
}

function take(stepOf: (fields: Record<string, unknown>) => keyof typeof steps): Action {
  return (site, { caller, fields, header }) => {
    if (header('X-Chat-Friends-CSRF') !== site.keyedHash('friends', caller.sessionId)) throw new Refusal('forbidden')
    const peerId = memberIdByName(site.db, text(fields, 'peer', 200))
    if (!peerId || peerId === caller.id) throw new Refusal('not_found')
    const step = stepOf(fields)
    return { status: change(site, caller.id, peerId, steps[step]) }
  }
}

function change(
  { db, hub }: Site,
  memberId: number,
  peerId: number,
  changes: Partial<Record<Relation, Relation>>,
): Relation {
  return db.write(() => {
    const before = relationOf(db, memberId, peerId)
    const after = changes[before]
    if (!after) return before
    const isBlocked = relationOf(db, peerId, memberId) === 'blocked'
    // Nobody asks a member who hides from them or has blocked them. They may still block on their part.
    const isUnknown = isBlocked || (before === 'none' && unseenBy(db, memberId).has(peerId))
    if (isUnknown && after !== 'blocked') throw new Refusal('not_found')
    noteChangeForOthers(memberId, { peerId })
    setRelation(db, memberId, peerId, after)
    if (!isBlocked) setRelation(db, peerId, memberId, mirrored[after])
    hub.announce({ kind: 'state' }, [memberId, peerId])
    return after
  })
}

/** The two are strangers again, who may ask one another. A block on the other side stays. */
export function liftBlock({ db, hub }: Pick<Site, 'db' | 'hub'>, memberId: number, peerId: number): void {
  db.write(() => {
    if (relationOf(db, memberId, peerId) !== 'blocked') return
    setRelation(db, memberId, peerId, 'none')
    hub.announce({ kind: 'state' }, [memberId, peerId])
  })
}

const relationOf = (db: Site['db'], memberId: number, peerId: number): Relation =>
  db.get('SELECT status FROM friendships WHERE member_id = ? AND peer_id = ?', memberId, peerId)?.status ?? 'none'

function setRelation(db: Site['db'], memberId: number, peerId: number, relation: Relation): void {
  if (relation === 'none') db.run('DELETE FROM friendships WHERE member_id = ? AND peer_id = ?', memberId, peerId)
  else
    db.run(
      'INSERT OR REPLACE INTO friendships (member_id, peer_id, status) VALUES (?, ?, ?)',
      memberId,
      peerId,
      relation,
    )
}
