/**
 * Sessions: the browser holds a random token in a cookie, the database only its hash. An ended session stays known for
 * a while, so that its device can be told why it has to log in again.
 */
import type { FastifyRequest } from 'fastify'
import { createHash, randomBytes } from 'node:crypto'
import { nowSeconds } from '../ground/clock.ts'
import { unlessFull } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'

export const sessionCookie = 'pelorix_session'

export const sessionDays = 90
const daySeconds = 86_400
/** Of one member. Whatever ends all of them goes through each. */
const mostSessions = 200
/** The last use is written down this often. */
const useSeconds = 3600

/** The owner has put the device out. */
export const putOut = 'new_device_session_untrusted'

/** Codes by which the client ends its own side of the session. */
export type Ending = 'session_revoked' | 'session_expired' | typeof putOut

/** The asker was signed in before, and is no longer. */
export const isSessionOver = (failure: unknown): boolean =>
  failure instanceof Refusal && ['session_revoked', 'session_expired', putOut, 'admin_removed'].includes(failure.code)

/** What members read whose account is gone. */
const expelled = 'A fiókodat az oldal tulajdonosa törölte.'

/** What they read on a device that the owner has put out. */
export const needsCode = 'Ez az eszköz ki lett jelentkeztetve. Az oldal tulajdonosa adhat hozzá belépési kódot.'

export const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

/** Answers the token for the cookie. */
export function openSession({ db }: Pick<Site, 'db'>, memberId: number): string {
  const token = randomBytes(32).toString('base64url')
  db.run(
    'INSERT INTO sessions (token_hash, member_id, created_at, used_at) VALUES (?, ?, ?, ?)',
    hashOf(token),
    memberId,
    nowSeconds(),
    nowSeconds(),
  )
  return token
}

/** The member behind a request's cookie; refused with the code that tells the client what became of the session. */
export function callerOf({ db }: Pick<Site, 'db'>, { cookies }: Pick<FastifyRequest, 'cookies'>): Caller {
  const token = cookies[sessionCookie]
  if (!token) throw new Refusal('login_required')
  const session = db.get(
    `SELECT s.id, s.member_id, s.device_id, s.used_at, s.ended, m.name
     FROM sessions s JOIN members m ON m.id = s.member_id WHERE s.token_hash = ?`,
    hashOf(token),
  )
  const now = nowSeconds()
  if (!session && db.get('SELECT 1 FROM expelled_sessions WHERE token_hash = ?', hashOf(token))) {
    throw new Refusal('admin_removed', { message: expelled })
  }
  if (!session || session.used_at < now - sessionDays * daySeconds) throw new Refusal('session_expired')
  if (session.ended) throw new Refusal(session.ended, session.ended === putOut ? { message: needsCode } : {})
  if (session.used_at < now - useSeconds) {
    unlessFull(() => void db.run('UPDATE sessions SET used_at = ? WHERE id = ?', now, session.id), undefined)
  }
  return { id: session.member_id, name: session.name, sessionId: session.id, deviceId: session.device_id ?? 0 }
}

export function signedIn(site: Pick<Site, 'db'>, request: Pick<FastifyRequest, 'cookies'>): Caller | null {
  try {
    return callerOf(site, request)
  } catch (failure) {
    if (failure instanceof Refusal) return null
    throw failure
  }
}

/** Names the account that a page was made for, and whose messages wait on its device. */
export const photoOutboxScope = ({ keyedHash }: Pick<Site, 'keyedHash'>, memberId: number): string =>
  keyedHash('photo outbox', memberId)

/** Ends sessions of a member and closes their sockets; nobody is there any more. */
export function endSessions(site: Site, memberId: number, sessionIds: number[], ending: Ending): void {
  const { db, hub, presence, push } = site
  db.write(() => {
    // Whoever leaves by themselves has the device in their hands, and its page clears up.
    if (ending !== 'session_expired') push.signedOut(memberId, sessionIds)
    for (const id of sessionIds) db.run(`UPDATE sessions SET ended = ? WHERE id = ? AND ended = ''`, ending, id)
    db.afterWrite(() => {
      hub.endSessions(sessionIds)
      for (const id of sessionIds) presence.left(memberId, String(id), 0)
    })
  })
}

/** The living sessions of a member. */
export const sessionsOf = ({ db }: Pick<Site, 'db'>, memberId: number): number[] =>
  db.all(`SELECT id FROM sessions WHERE member_id = ? AND ended = ''`, memberId).map(({ id }) => id)

/** Call it with every new session. Those that have ended give way first, then those that were used longest ago. */
export function endSurplusSessions(site: Site, memberId: number): void {
  const { db } = site
  const surplus = db
    .all(
      `SELECT id FROM sessions WHERE member_id = ?
       ORDER BY ended = '' DESC, used_at DESC, id DESC LIMIT -1 OFFSET ${mostSessions}`,
      memberId,
    )
    .map(({ id }) => id)
  if (!surplus.length) return
  endSessions(site, memberId, surplus, 'session_revoked')
  for (const id of surplus) db.run('DELETE FROM sessions WHERE id = ?', id)
}

/** Sessions go with their member; their devices still have to hear why. */
export function rememberExpelled({ db }: Pick<Site, 'db'>, memberId: number): void {
  db.run('INSERT INTO expelled_sessions SELECT token_hash, ? FROM sessions WHERE member_id = ?', nowSeconds(), memberId)
}

/** The browser's push address stays with its member, and goes when somebody else signs in there. */
export function inheritPushes({ db }: Pick<Site, 'db'>, before: string | undefined, after: string): void {
  if (!before) return
  const [old, own] = [before, after].map((token) =>
    db.get('SELECT id, member_id FROM sessions WHERE token_hash = ?', hashOf(token)),
  )
  if (!old || !own) return
  db.write(() => {
    db.run(
      'UPDATE push_subscriptions SET session_id = ? WHERE session_id = ? AND member_id = ?',
      own.id,
      old.id,
      own.member_id,
    )
    db.run('DELETE FROM push_subscriptions WHERE session_id = ?', old.id)
  })
}

export function forgetOldSessions({ db }: Pick<Site, 'db'>): void {
  const oldest = nowSeconds() - sessionDays * daySeconds
  db.run('DELETE FROM sessions WHERE used_at < ?', oldest)
  db.run('DELETE FROM expelled_sessions WHERE removed_at < ?', oldest)
}
