/**
 * Which member has linked which Google account. The token that opens a calendar is stored encrypted, with a key that
 * lies outside the database, and goes when the member unlinks the account.
 */
import type { FastifyInstance } from 'fastify'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { atMost } from '../ground/at-most.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import { callerOf } from '../members/sessions.ts'
import { accessWith, loginAddress, redeem, revoke } from './google-calendar.ts'

/** Google sends browsers back here. The service worker doesn't answer for it. */
const returnPath = '/google-calendar'

/** Google counts the questions of all members as the site's. */
const mayAsk = atMost(60, 60_000)

export const canLink = ({ settings }: Site): boolean => Boolean(settings.google.id && settings.google.secret)

export const linkedAccount = ({ db }: Site, memberId: number): { email: string; token: string } | undefined =>
  db.get('SELECT email, token FROM google_calendars WHERE member_id = ?', memberId)

/** `origin`: the site as the member's browser knows it. */
export function linkAddress(site: Site, caller: Caller, origin: string): string {
  requireLinking(site)
  return loginAddress(site.settings.google, origin + returnPath, passFor(site, caller))
}

/** Only a way that began in this session ends in its account. */
const passFor = (site: Site, { sessionId }: Caller): string => site.keyedHash('google calendar', sessionId)

export function installCalendarReturn(app: FastifyInstance, site: Site): void {
  app.get(returnPath, async (request, reply) => {
    const caller = callerOf(site, request)
    const { code, state } = request.query as Record<string, unknown>
    const isOurs = canLink(site) && state === passFor(site, caller) && mayAsk(caller.id)
    const returnTo = `${request.protocol}://${request.host}${returnPath}`
    const account = isOurs && typeof code === 'string' && (await redeem(site.settings.google, code, returnTo))
    if (account) {
      const token = encrypt(keyOf(site), account.token)
      site.db.run('INSERT OR REPLACE INTO google_calendars VALUES (?, ?, ?)', caller.id, account.email, token)
    }
    return reply.header('Cache-Control', 'no-store').redirect('/chat/')
  })
}

/** A token for the member's calendar; refused with the code that tells why there is none. */
export async function calendarAccess(site: Site, memberId: number): Promise<string> {
  requireLinking(site)
  const account = linkedAccount(site, memberId)
  if (!account) throw new Refusal('not_connected')
  if (!mayAsk(memberId)) throw new Refusal('db_busy')
  const access = await accessWith(site.settings.google, decrypt(keyOf(site), account.token))
  if (!access) throw new Refusal('refresh_failed')
  return access
}

export async function unlink(site: Site, memberId: number): Promise<void> {
  const account = linkedAccount(site, memberId)
  site.db.run('DELETE FROM google_calendars WHERE member_id = ?', memberId)
  if (account) await revoke(decrypt(keyOf(site), account.token))
}

function requireLinking(site: Site): void {
  if (!canLink(site)) throw new Refusal('gcal_not_configured')
}

const cipher = 'aes-256-gcm'
const keyOf = (site: Site): Buffer => Buffer.from(site.keyedHash('google calendar tokens'), 'base64url')

function encrypt(key: Buffer, text: string): string {
  const start = randomBytes(12)
  const work = createCipheriv(cipher, key, start)
  const hidden = Buffer.concat([work.update(text, 'utf8'), work.final()])
  return Buffer.concat([start, work.getAuthTag(), hidden]).toString('base64url')
}

function decrypt(key: Buffer, hidden: string): string {
  const bytes = Buffer.from(hidden, 'base64url')
  const work = createDecipheriv(cipher, key, bytes.subarray(0, 12))
  work.setAuthTag(bytes.subarray(12, 28))
  return Buffer.concat([work.update(bytes.subarray(28)), work.final()]).toString('utf8')
}
