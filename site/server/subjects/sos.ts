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
import { pushDirectly } from '../push/direct-push.ts'

const longestNote = 200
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
  ],

  actions: { sos_start: start, sos_ping: report, sos_stop: stop },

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

/** The newest alarm of a device takes the place of the one before it. */
function start(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const owner = ownerId(db)
  // The member must not wait for help that nobody sends.
  if (!owner) throw new Refusal('nincs, aki megkapja')
  const { lat, lon, accuracy } = flag(fields, 'no_gps') ? { lat: 0, lon: 0, accuracy: 0 } : positionIn(fields)
  const now = nowSeconds()
  return db.write(() => {
    db.run(
      'UPDATE sos_alarms SET stopped_at = ? WHERE member_id = ? AND device_id = ? AND stopped_at = 0',
      now,
      caller.id,
      caller.deviceId,
    )
    const { id } = db.run(
      `INSERT INTO sos_alarms (member_id, device_id, created_at, updated_at, told_at, lat, lon, accuracy, note)
       VALUES (?, ?, ?3, ?3, ?3, ?, ?, ?, ?)`,
      caller.id,
      caller.deviceId,
      now,
      lat,
      lon,
      accuracy,
      text(fields, 'note', longestNote),
    )
    hub.announce({ kind: 'state' }, [owner])
    db.afterWrite(() => pushDirectly(site, owner, { kind: 'sos', id }, () => inWords(site, id)))
    return { id }
  })
}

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
  return {}
}

function stop({ db, hub }: Site, { caller, fields }: Request): Answer {
  requireOwner(caller)
  db.write(() => {
    db.run('UPDATE sos_alarms SET stopped_at = ? WHERE id = ? AND stopped_at = 0', nowSeconds(), int(fields, 'id'))
    hub.announce({ kind: 'state' }, [caller.id])
  })
  return {}
}
