/**
 * What the owner does for the members: sees from where they are signed in, lets those in again who have lost their
 * password, and sends away whom the others can't bear.
 */
import { isAccessCodeForm, keepAccessCode } from '../accounts/access-codes.ts'
import { devicesOf, endDevice } from '../accounts/devices.ts'
import { isCoreMember, removeMember } from '../accounts/member-removal.ts'
import { nowSeconds } from '../ground/clock.ts'
import { flag, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Subscription } from '../ground/site.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Action, Answer, Request, Subject } from '../ground/subject.ts'
import { allMembers, byShownName, memberIdByName, requireOwner } from '../members/members.ts'
import { endSessions, putOut, sessionsOf } from '../members/sessions.ts'
import { sendMail } from '../outside/mail.ts'
import { isTaken } from '../push/push-delivery.ts'
import { isAddress } from './profile.ts'
import { localPush } from './push.ts'

const forOwner =
  (action: Action): Action =>
  (site, request) => {
    requireOwner(request.caller)
    return action(site, request)
  }

export const owner: Subject = {
  migrations: [
    `CREATE TABLE access_codes (
      member_id INTEGER PRIMARY KEY REFERENCES members ON DELETE CASCADE,
      code_hash TEXT NOT NULL,
      valid_until INTEGER NOT NULL,
      wrong_tries INTEGER NOT NULL DEFAULT 0
    )`,
    // Of members whom the owner has removed.
    `CREATE TABLE expelled_sessions (token_hash TEXT PRIMARY KEY, removed_at INTEGER NOT NULL)`,
    `CREATE INDEX sessions_of_member ON sessions (member_id)`,
    // Two letters, as the device's position tells.
    `ALTER TABLE devices ADD COLUMN country TEXT NOT NULL DEFAULT ''`,
    // The owner has signed it out: it comes back only with a code.
    'ALTER TABLE devices ADD COLUMN put_out INTEGER NOT NULL DEFAULT 0',
    // From where wrong codes came, as long as the right one is valid.
    `CREATE TABLE access_code_networks (
      member_id INTEGER NOT NULL REFERENCES access_codes ON DELETE CASCADE,
      network TEXT NOT NULL,
      wrong_tries INTEGER NOT NULL,
      PRIMARY KEY (member_id, network)
    ) WITHOUT ROWID`,
  ],

  actions: {
    halvo_member_login_devices: forOwner((site, { caller }) => ({ members: audit(site, caller) })),
    halvo_logout_member_device: forOwner(logoutDevice),
    halvo_member_access_overview: forOwner((site, { caller }) => ({ members: accessOf(site, caller) })),
    halvo_member_access_issue: forOwner(issueCode),
    halvo_ban_members_list: forOwner((site) => ({ members: removable(site) })),
    halvo_ban_member: forOwner(expel),
  },
}

/** Who is signed in somewhere comes first. */
const audit = (site: Site, { deviceId }: Caller): Answer[] =>
  allMembers(site.db)
    .sort(byShownName)
    .map(({ id, name }) => {
      const devices = devicesOf(site, { id, deviceId })
      return { name, devices, active_count: devices.length }
    })
    .sort((a, b) => Number(b.active_count > 0) - Number(a.active_count > 0))

function logoutDevice(site: Site, { caller, fields }: Request): Answer {
  const memberId = memberIdByName(site.db, text(fields, 'target_member'))
  const deviceId = int(fields, 'target_device_id')
  // Nobody could give the owner a code.
  endDevice(site, memberId, deviceId, memberId === caller.id ? 'session_revoked' : putOut)
  return { current_revoked: deviceId === caller.deviceId ? 1 : 0, members: audit(site, caller) }
}

/**
 * Where a code is seen: also on devices that an earlier one has signed out, but on none that shows nothing, or that
 * somebody else may use by now.
 */
const reachable = `push_addresses WHERE may_show AND ended IN ('', 'session_revoked') AND member_id`

/** All but the owner, who would only lock themselves out. */
const accessOf = ({ db }: Site, caller: Caller): Answer[] =>
  db
    .all<Answer & { display_name: string; web_push_count: number; fcm_count: number }>(
      `SELECT name, display_name, email,
         (SELECT count(*) FROM ${reachable} = m.id AND p256dh <> '') AS web_push_count,
         (SELECT count(*) FROM ${reachable} = m.id AND p256dh = '') AS fcm_count,
         (SELECT count(*) FROM sessions WHERE member_id = m.id AND ended = '') AS session_count,
         EXISTS (SELECT 1 FROM access_codes WHERE member_id = m.id AND valid_until > ?) AS temporary_active
       FROM members m WHERE id > 0 AND NOT gone AND id <> ?`,
      nowSeconds(),
      caller.id,
    )
    .sort(byShownName)
    .map((member) => ({ ...member, push_count: member.web_push_count + member.fcm_count }))

async function issueCode(site: Site, { caller, fields }: Request): Promise<Answer> {
  const { db } = site
  const code = text(fields, 'temporary_code')
  const email = text(fields, 'email').trim()
  const memberId = memberIdByName(db, text(fields, 'target_member'))
  if (!isAccessCodeForm(code)) throw new Refusal('bad_code')
  if (!isAddress(email)) throw new Refusal('bad_email')
  if (memberId <= 0) throw new Refusal('not_found')
  if (memberId === caller.id) throw new Refusal('self')
  const sessions = sessionsOf(site, memberId)
  db.write(() => {
    keepAccessCode(site, memberId, code)
    if (email) db.run('UPDATE members SET email = ? WHERE id = ?', email, memberId)
    endSessions(site, memberId, sessions, 'session_revoked')
  })

  const [sent_push, sent_email] = await Promise.all([
    flag(fields, 'send_push') ? pushCode(site, memberId, code) : 0,
    flag(fields, 'send_email') && email ? mailCode(site, email, code) : 0,
  ])
  const isSent = sent_push + sent_email > 0
  return { sent_push, sent_email, revoked_sessions: sessions.length, ...(!isSent && { manual_code: code }) }
}

const inWords = (code: string) =>
  `Ideiglenes belépési kódod: ${code}. 24 óráig érvényes, és belépéskor saját jelszót választasz.`

/** Answers how many devices have got it. */
async function pushCode({ db, push }: Site, memberId: number, code: string): Promise<number> {
  const news = { ...localPush(inWords(code)), tag: 'access-code' }
  const devices = db.all<Subscription>(`SELECT endpoint, p256dh, auth FROM ${reachable} = ?`, memberId)
  const statuses = await Promise.all(devices.map((device) => push.delivery.sendNow(device, news)))
  return statuses.filter(isTaken).length
}

const mailCode = async (site: Site, to: string, code: string): Promise<number> =>
  (await sendMail(site, { to, subject: 'Belépési kód', text: inWords(code) })) ? 1 : 0

const removable = ({ db }: Site): Answer[] =>
  db
    .all<{ name: string; display_name: string; email: string }>(
      'SELECT name, display_name, email FROM members WHERE id > 0 AND NOT gone',
    )
    .filter(({ name }) => !isCoreMember(name))
    .sort(byShownName)

function expel(site: Site, { caller, fields }: Request): Answer {
  const name = text(fields, 'name')
  const memberId = memberIdByName(site.db, name)
  if (memberId <= 0) throw new Refusal('not_found')
  if (memberId === caller.id) throw new Refusal('self')
  if (isCoreMember(name)) throw new Refusal('core_locked')
  removeMember(site, memberId, true)
  return {}
}
