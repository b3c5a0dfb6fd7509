/**
 * Sessions: the browser holds a random token in a cookie, the database only its hash. An ended session stays known for
 * a while, so that its device can be told why it has to log in again.
 */
import { createHash, randomBytes } from 'node:crypto'
import { Refusal } from './refusal.ts'
import type { Caller, Site } from './subject.ts'

export const sessionCookie = 'pelorix_session'

export const sessionDays = 90
const daySeconds = 86_400
/** The last use is written down this often. */
const useSeconds = 3600

/** Codes by which the client ends its own side of the session. */
type Ending = 'session_revoked' | 'session_expired' | 'admin_removed'

const nowSeconds = () => Math.floor(Date.now() / 1000)
const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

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

/** The member behind a session cookie; refused with the code that tells the client what became of it. */
export function callerOf({ db }: Pick<Site, 'db'>, token: string | undefined): Caller {
  if (!token) throw new Refusal('login_required')
  const session = db.get(
    `SELECT s.id, s.member_id, s.device_id, s.used_at, s.ended, m.name
     FROM sessions s JOIN members m ON m.id = s.member_id WHERE s.token_hash = ?`,
    hashOf(token),
  )
  const now = nowSeconds()
  if (!session || session.used_at < now - sessionDays * daySeconds) throw new Refusal('session_expired')
  if (session.ended) throw new Refusal(session.ended)
  if (session.used_at < now - useSeconds) db.run('UPDATE sessions SET used_at = ? WHERE id = ?', now, session.id)
  return { id: session.member_id, name: session.name, sessionId: session.id, deviceId: session.device_id ?? 0 }
}

/** Ends sessions and closes their sockets. */
export function endSessions({ db, hub }: Pick<Site, 'db' | 'hub'>, sessionIds: number[], ending: Ending): void {
  db.write(() => {
    for (const id of sessionIds) db.run(`UPDATE sessions SET ended = ? WHERE id = ? AND ended = ''`, ending, id)
    db.afterWrite(() => hub.endSessions(sessionIds))
  })
}

export function forgetOldSessions({ db }: Pick<Site, 'db'>): void {
  db.run('DELETE FROM sessions WHERE used_at < ?', nowSeconds() - sessionDays * daySeconds)
}
