/**
 * The devices that a member signs in from. The client describes its device in every request; one record for each
 * account and device id keeps that up to date and belongs to the session.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Row, Value } from '../ground/database.ts'
import { text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer } from '../ground/subject.ts'
import { endSessions, hashOf, putOut, sessionCookie, type Ending } from '../members/sessions.ts'
import { homeCountry } from './towns.ts'

interface Asker {
  fields: Record<string, unknown>
  userAgent: string
  address: string
}

/** So long a new device is still expected to say where it is. */
const locatingSeconds = 120

/** An unchanged record gets a new time of activity this often. */
const refreshSeconds = 300

/** Of one member: each push looks through them. */
const mostDevices = 200

/** Of one member: each push goes to all of them. An older one gives way, and comes back when its app is opened. */
const mostPhones = 10

/** Answers the id of the device's record; a request that describes none comes from the session's device. */
export function noteDevice({ db }: Pick<Site, 'db'>, caller: Caller, asker: Asker): number {
  const key = text(asker.fields, 'device_id', 200)
  if (!key) return caller.deviceId
  const now = nowSeconds()
  const described = describe(asker)
  const known = db.get('SELECT * FROM devices WHERE member_id = ? AND device_key = ?', caller.id, key)
  const changed = Object.entries(described).filter(([column, value]) => value && value !== known?.[column])
  let id: number = known?.id
  if (!known) {
    const columns = Object.keys(described)
    id = db.run(
      `INSERT INTO devices (member_id, device_key, first_seen, last_seen, ${columns.join(', ')})
       VALUES (?, ?, ?, ?${', ?'.repeat(columns.length)})`,
      caller.id,
      key,
      now,
      now,
      ...Object.values(described),
    ).id
    // The owner's word on a device outlives it.
    db.run(
      `DELETE FROM devices WHERE member_id = ?1 AND NOT put_out AND id NOT IN (
         SELECT id FROM devices WHERE member_id = ?1 ORDER BY last_seen DESC, id DESC LIMIT ?2)`,
      caller.id,
      mostDevices,
    )
  } else if (changed.length || known.last_seen < now - refreshSeconds) {
    const columns = changed.map(([column]) => `${column} = ?, `).join('')
    db.run(`UPDATE devices SET ${columns}last_seen = ? WHERE id = ?`, ...changed.map(([, value]) => value), now, id)
  }
  const { push_token: token } = described
  // An app has one, whoever is signed in there: the newest to send it gets the pushes.
  if (token && token !== known?.push_token) {
    db.run(`UPDATE devices SET push_token = '' WHERE push_token = ? AND id <> ?`, token, id)
    db.run(
      `UPDATE devices SET push_token = '' WHERE id IN (
         SELECT id FROM devices WHERE member_id = ? AND push_token <> '' ORDER BY last_seen DESC, id DESC LIMIT -1 OFFSET ?)`,
      caller.id,
      mostPhones,
    )
  }
  if (caller.deviceId !== id) db.run('UPDATE sessions SET device_id = ? WHERE id = ?', id, caller.sessionId)
  return id
}

/** By column of the table. What is empty leaves the stored value as it is. */
function describe({ fields, userAgent, address }: Asker): Record<string, Value> {
  const pushToken = text(fields, 'native_fcm_token', 4096)
  return {
    label: text(fields, 'device_label', 200),
    android_version: text(fields, 'android_version', 40),
    brand: text(fields, 'device_brand', 80),
    model: text(fields, 'device_model', 120),
    push_token: pushToken.length >= 40 ? pushToken : '',
    may_notify: text(fields, 'native_fcm_permission', 1),
    kind: /ipad|tablet/i.test(userAgent) ? 'Tablet' : /mobi|android|iphone/i.test(userAgent) ? 'Mobil' : 'Számítógép',
    browser: browserOf(userAgent),
    ip: address,
  }
}

/** Most browsers name others too: the first of these that is named is the one. */
const browsers: [name: string, sign: RegExp][] = [
  ['Pelorix', /PelorixNative\//],
  ['Edge', /\bEdg\w*\//],
  ['Opera', /\bOPR\//],
  ['Samsung Internet', /SamsungBrowser\//],
  ['Firefox', /Firefox\/|FxiOS\//],
  ['Chrome', /Chrome\/|CriOS\//],
  ['Safari', /Safari\//],
]

const browserOf = (userAgent: string): string => browsers.find(([, sign]) => sign.test(userAgent))?.[0] ?? ''

/** The member's devices with a living session, the asking one first. */
export const devicesOf = ({ db }: Pick<Site, 'db'>, caller: Pick<Caller, 'id' | 'deviceId'>): Answer[] =>
  db
    .all(
      `SELECT d.*, count(s.id) AS session_count FROM devices d
       JOIN sessions s ON s.device_id = d.id AND s.ended = ''
       WHERE d.member_id = ? GROUP BY d.id ORDER BY d.id = ? DESC, d.last_seen DESC`,
      caller.id,
      caller.deviceId,
    )
    .map((device) => ({
      id: String(device.id),
      current: device.id === caller.deviceId ? 1 : 0,
      type: device.kind,
      browser: device.browser,
      label: device.label,
      details: detailsOf(device),
      device_model: device.model,
      ip: device.ip,
      city: device.place,
      // The first report comes with the first moments, or never.
      geo_label: device.place || device.first_seen > nowSeconds() - locatingSeconds ? '' : 'ismeretlen',
      country: device.country,
      foreign: device.country && device.country !== homeCountry ? 1 : 0,
      // A device tells where it is, or nobody knows: nothing is guessed from its address.
      geo_exact: 1,
      session_count: device.session_count,
      active: 1,
      first_seen: device.first_seen,
      last_seen: device.last_seen,
    }))

/** Ends all sessions of a member's device, and what it is told by push. */
export function endDevice(site: Site, memberId: number, deviceId: number, ending: Ending = 'session_revoked'): void {
  const { db } = site
  const device = db.get('SELECT id FROM devices WHERE id = ? AND member_id = ?', deviceId, memberId)
  if (!device) throw new Refusal('not_found')
  const sessions = db.all(`SELECT id FROM sessions WHERE device_id = ? AND ended = ''`, deviceId).map(({ id }) => id)
  db.write(() => {
    // First, while its address is still known: it is told to clear up.
    endSessions(site, memberId, sessions, ending)
    db.run(`UPDATE devices SET push_token = '' WHERE id = ?`, deviceId)
    db.run('DELETE FROM push_subscriptions WHERE session_id IN (SELECT id FROM sessions WHERE device_id = ?)', deviceId)
    if (ending === putOut) db.run('UPDATE devices SET put_out = 1 WHERE id = ?', deviceId)
  })
}

type Cookies = Record<string, string | undefined>

/** A browser names its device in a cookie of its own, and the phone app's last session tells of it too. */
const askingDevice = `member_id = ? AND put_out = 1
  AND (device_key = ? OR id = (SELECT device_id FROM sessions WHERE token_hash = ?))`

const signsOf = (cookies: Cookies) =>
  [cookies.kvd_qxchat_login_device_id_v456 ?? '', hashOf(cookies[sessionCookie] ?? '')] as const

/** The owner has put out the device that asks to be let in. */
export const isPutOut = ({ db }: Pick<Site, 'db'>, memberId: number, cookies: Cookies): boolean =>
  db.get(`SELECT 1 FROM devices WHERE ${askingDevice}`, memberId, ...signsOf(cookies)) !== undefined

export function letBackIn({ db }: Pick<Site, 'db'>, memberId: number, cookies: Cookies): void {
  db.run(`UPDATE devices SET put_out = 0 WHERE ${askingDevice}`, memberId, ...signsOf(cookies))
}

/** "Samsung SM-A546B · Android 14"; some models have their maker's name in them. */
function detailsOf({ brand, model, android_version: version }: Row): string {
  const isNamed = brand.split(' ').some((word: string) => word && model.includes(word))
  const name = isNamed ? model : `${brand} ${model}`.trim()
  return [name, version && `Android ${version}`].filter(Boolean).join(' · ')
}
