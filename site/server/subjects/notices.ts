/** The website's own notices. Everybody reads them; their owner may keep members out of the room, or let them write. */
import { memberIdsOf, placeOf } from '../conversations/conversation-access.ts'
import { takeOut } from '../conversations/conversation-lifecycle.ts'
import { admitToNotices, openNoticeRoom } from '../conversations/notice-room.ts'
import { int, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { allMembers, byShownName, isOwner, memberIdByName, ownerId } from '../members/members.ts'

const mostMembers = 100_000

const admittedAtATime = 20

export const notices: Subject = {
  migrations: [
    `CREATE TABLE kept_from_notices (member_id INTEGER PRIMARY KEY REFERENCES members ON DELETE CASCADE)`,
    // The owner used to be there alone. One who has let others in has left out the rest.
    `WITH room AS (SELECT member_id FROM participants JOIN conversations ON id = conversation_id AND type = 'common')
      INSERT INTO kept_from_notices
      SELECT id FROM members WHERE id > 0 AND NOT gone AND id NOT IN room AND (SELECT count(*) FROM room) > 1`,
  ],

  actions: {
    conversation_visibility_get: access,
    conversation_visibility_set: setAccess,
  },

  start(site) {
    const { db, chores } = site
    const owner = ownerId(db)
    if (!owner) return
    const room = openNoticeRoom(db)
    admitToNotices(db, room, owner, true)
    // New members, too: they come with a start.
    chores.begin('notices', () => admitSome(site, room))
  },
}

function admitSome({ db, hub }: Site, room: number): number | undefined {
  const missing = db
    .all(
      `SELECT id FROM members WHERE id > 0 AND NOT gone AND id NOT IN (SELECT member_id FROM kept_from_notices)
         AND id NOT IN (SELECT member_id FROM participants WHERE conversation_id = ?) LIMIT ${admittedAtATime}`,
      room,
    )
    .map(({ id }) => id)
  for (const id of missing) admitToNotices(db, room, id, false)
  hub.announce({ kind: 'state', cid: room }, missing)
  return missing.length ? 0 : undefined
}

function roomForOwner(site: Site, { caller, fields }: Request): number {
  const { id, type } = placeOf(site, caller, int(fields, 'conversation_id'))
  if (type !== 'common' || !isOwner(caller.name))
    throw new Refusal('forbidden', { detail: 'Ezt csak Halvo állíthatja be.' })
  return id
}

function access(site: Site, request: Request): Answer {
  const roomId = roomForOwner(site, request)
  const members = allMembers(site.db).sort(byShownName)
  const names = new Map(members.map(({ id, name }) => [id, name]))
  const places = site.db.all('SELECT member_id, reads_only FROM participants WHERE conversation_id = ?', roomId)
  return {
    members: [...names.values()],
    access: places.map(({ member_id, reads_only }) => ({
      name: names.get(member_id),
      can_view: 1,
      can_write: 1 - reads_only,
    })),
  }
}

function setAccess(site: Site, request: Request): Answer {
  const { db, hub } = site
  const roomId = roomForOwner(site, request)
  const [view, write] = ['view', 'write'].map(
    (list) => new Set(texts(request.fields, list, mostMembers).map((name) => memberIdByName(db, name))),
  ) as [Set<number>, Set<number>]
  // Lists without the owner come from an editor that has not loaded: everybody would lose the room.
  if (!view.has(request.caller.id)) throw new Refusal('bad_request')
  view.delete(0)
  db.write(() => {
    const before = memberIdsOf(db, roomId)
    for (const id of before.filter((member) => !view.has(member))) takeOut(site, roomId, id)
    db.run('DELETE FROM kept_from_notices')
    db.run(
      `INSERT INTO kept_from_notices SELECT id FROM members WHERE id > 0 AND NOT gone
         AND id NOT IN (SELECT value FROM json_each(?))`,
      JSON.stringify([...view]),
    )
    for (const id of view) admitToNotices(db, roomId, id, id === request.caller.id || write.has(id))
    hub.announce({ kind: 'state', cid: roomId }, [...before, ...view])
  })
  return {}
}
