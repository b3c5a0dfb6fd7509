/**
 * SOS alarms. One reaches the site's owner at once, whatever they have muted, and stands in their menu until they end
 * it; meanwhile the member's device tells where it is.
 */
import { nowSeconds } from '../ground/clock.ts'
import { flag, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { isOwner, ownerId, requireOwner } from '../members/members.ts'
import { isDueAgain, pushDirectly, pushWhenDue } from '../push/direct-push.ts'

const longestNote = 200
/** Of one member: as many run at a time, and as many ring within ten minutes. More would only bury other members' alarms. */
const mostAlarms = 5
const ringingSeconds = 600
/** Ended ones of a member. Each new alarm looks through them. */
const mostKept = 20
/** Push services answer within a second. The member must not wait for one that doesn't. */
const patienceMs = 4000
/** The owner's open list follows the position this often. */
const tellEverySeconds = 10

export const sos: Subject = {
  migrations: [
    // lat and lon are 0 without a position. told_at: when the owner's devices last heard of a change.
    `CREATE TABLE sos_alarms (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      device_id INTEGER NOT NULL,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      told_at INTEGER NOT NULL,
      stopped_at INTEGER NOT NULL DEFAULT 0,
      lat REAL NOT NULL,
      lon REAL NOT NULL,
      accuracy REAL NOT NULL,
      note TEXT NOT NULL
    )`,
    // A push service has taken it for one of the owner's devices that may show it.
    'ALTER TABLE sos_alarms ADD COLUMN is_heard INTEGER NOT NULL DEFAULT 0',
    'CREATE INDEX sos_alarms_of_member ON sos_alarms (member_id, created_at)',
    // When push services were last asked to take it.
    'ALTER TABLE sos_alarms ADD COLUMN pushed_at INTEGER NOT NULL DEFAULT 0',
    // Nobody has noted of the oldest whether they were heard: they would ring now.
    'UPDATE sos_alarms SET is_heard = 1 WHERE created_at < unixepoch() - 86400',
  ],

  actions: { sos_start: start, sos_ping: report, sos_stop: stop },

  start: (site) => pushWhenDue('sos', () => ringAgain(site)),

  state({ db }, member) {
    if (!isOwner(member.name)) return { can_manage_sos: 0 }
    const running = db.all(
      `SELECT a.id, m.name AS sender, a.created_at, a.updated_at, a.accuracy, a.lat, a.lon
       FROM sos_alarms a JOIN members m ON m.id = a.member_id WHERE stopped_at = 0 ORDER BY a.id DESC`,
    )
    return {
      can_manage_sos: 1,
      sos_active: running.map(({ lat, lon, ...alarm }) => ({ ...alarm, map_url: mapAddress(lat, lon) })),
    }
  },
}

/** Phones open it in their map, which knows the way there. */
const mapAddress = (lat: number, lon: number): string =>
  lat || lon ? `https://www.google.com/maps/search/?api=1&query=${lat},${lon}` : ''

function positionIn(fields: Request['fields']) {
  const [lat = 0, lon = 0, accuracy = 0] = ['lat', 'lon', 'accuracy'].map((name) => Number(fields[name] ?? 0))
  if (!(Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && accuracy >= 0 && accuracy < Infinity)) {
    throw new Refusal('bad_request')
  }
  return { lat, lon, accuracy }
}

/** The newest alarm of a device takes the place of the one before it. Answers once it is known whether it is heard. */
async function start(site: Site, { caller, fields }: Request): Promise<Answer> {
  const { db, hub } = site
  const owner = ownerId(db)
  // The member must not wait for help that nobody sends.
  if (!owner) throw new Refusal('nincs, aki megkapja')
  const { lat, lon, accuracy } = flag(fields, 'no_gps') ? { lat: 0, lon: 0, accuracy: 0 } : positionIn(fields)
  const now = nowSeconds()
  const { lately, isHeard } = db.get(
    `SELECT count(*) AS lately, ifnull(max(is_heard), 0) AS isHeard FROM sos_alarms
     WHERE member_id = ? AND created_at > ?`,
    caller.id,
    now - ringingSeconds,
  )!
  const rings = lately < mostAlarms
  const alarm = db.write(() => {
    db.run(
      `UPDATE sos_alarms SET stopped_at = ?1 WHERE member_id = ?2 AND stopped_at = 0 AND (device_id = ?3 OR id NOT IN (
         SELECT id FROM sos_alarms WHERE member_id = ?2 AND stopped_at = 0 ORDER BY id DESC LIMIT ${mostAlarms - 1}))`,
      now,
      caller.id,
      caller.deviceId,
    )
    const { id } = db.run(
      `INSERT INTO sos_alarms
         (member_id, device_id, created_at, updated_at, told_at, pushed_at, lat, lon, accuracy, note, is_heard)
       VALUES (?, ?, ?3, ?3, ?3, ?3, ?, ?, ?, ?, ?)`,
      caller.id,
      caller.deviceId,
      now,
      lat,
      lon,
      accuracy,
      text(fields, 'note', longestNote),
      // The phone shows those before it.
      rings ? 0 : isHeard,
    )
    db.run(
      `DELETE FROM sos_alarms WHERE member_id = ?1 AND stopped_at > 0 AND id NOT IN (
         SELECT id FROM sos_alarms WHERE member_id = ?1 ORDER BY id DESC LIMIT ${mostKept})`,
      caller.id,
    )
    hub.announce({ kind: 'state' }, [owner])
    return { id }
  })
  if (rings) await ring(site, owner, alarm.id)
  return { ...alarm, ...unheard(site, alarm.id) }
}

/** The push services, or the line to them, may have been away for longer than the tries of one push. */
function ringAgain(site: Site): void {
  const { db } = site
  const unheard = db.all(
    `SELECT id FROM sos_alarms WHERE stopped_at = 0 AND is_heard = 0 AND ${isDueAgain('created_at')}`,
  )
  for (const { id } of unheard) {
    db.run('UPDATE sos_alarms SET pushed_at = ? WHERE id = ?', nowSeconds(), id)
    void ring(site, ownerId(db), id)
  }
}

/** Ends when one of the owner's devices has got it, or each has been tried; the tries go on. */
const ring = (site: Site, owner: number, id: number): Promise<void> =>
  new Promise((resolve) => {
    const tried = (isTold: boolean) => {
      if (isTold) site.db.run('UPDATE sos_alarms SET is_heard = 1 WHERE id = ?', id)
      if (isTold || --untried === 0) resolve()
    }
    let untried = pushDirectly(site, owner, { kind: 'sos', id }, () => inWords(site, id), tried)
    if (!untried) resolve()
    setTimeout(resolve, patienceMs).unref()
  })

/** The alarm runs, but the owner's phone has not rung: the member had better call. */
const unheard = ({ db }: Site, id: number): Answer =>
  db.get('SELECT 1 FROM sos_alarms WHERE id = ? AND is_heard', id) ? {} : { unheard: 1 }

/** Null once it has been ended. */
function inWords({ db }: Site, id: number): { title: string; body: string; url: string } | null {
  const alarm = db.get(
    `SELECT a.*, m.display_name FROM sos_alarms a JOIN members m ON m.id = a.member_id
     WHERE a.id = ? AND stopped_at = 0`,
    id,
  )
  if (!alarm) return null
  const map = mapAddress(alarm.lat, alarm.lon)
  return {
    title: `🚨 SOS: ${alarm.display_name}`,
    body: `Azonnali segítséget kér. ${map ? 'Koppints a térképért!' : 'Nem tudjuk, hol van: hívd fel!'}`,
    url: map || '/chat/',
  }
}

/** Several may be on their way at a time; whatever comes last counts. */
function report(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const id = int(fields, 'id')
  const alarm = db.get('SELECT stopped_at, told_at FROM sos_alarms WHERE id = ? AND member_id = ?', id, caller.id)
  if (!alarm) throw new Refusal('not_found')
  if (alarm.stopped_at) throw new Refusal('sos_stopped')
  const { lat, lon, accuracy } = positionIn(fields)
  const now = nowSeconds()
  const isNews = now - alarm.told_at >= tellEverySeconds
  db.write(() => {
    db.run(
      'UPDATE sos_alarms SET lat = ?, lon = ?, accuracy = ?, updated_at = ?, told_at = ? WHERE id = ?',
      lat,
      lon,
      accuracy,
      now,
      isNews ? now : alarm.told_at,
      id,
    )
    if (isNews) hub.announce({ kind: 'state' }, [ownerId(db)])
  })
  return unheard(site, id)
}

function stop({ db, hub }: Site, { caller, fields }: Request): Answer {
  requireOwner(caller)
  db.write(() => {
    db.run('UPDATE sos_alarms SET stopped_at = ? WHERE id = ? AND stopped_at = 0', nowSeconds(), int(fields, 'id'))
    hub.announce({ kind: 'state' }, [caller.id])
  })
  return {}
}
