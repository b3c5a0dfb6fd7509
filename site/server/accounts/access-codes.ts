/**
 * Login codes that the owner gives to members who can't get in any more. One is good for a day, and only for setting an
 * own password. There are few such codes, so a handful of wrong ones ends the right one too.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Site } from '../ground/site.ts'

type Store = Pick<Site, 'db' | 'keyedHash'>

const lifeSeconds = 86_400
const mostWrongTries = 10

/** With the installation's secret: anybody could try all codes on a plain hash. */
const hashOf = ({ keyedHash }: Store, memberId: number, code: string) => keyedHash('access code', memberId, code)

export const isAccessCodeForm = (text: string): boolean => /^[0-9]{5}$/.test(text)

/** Takes the place of the member's earlier code. */
export function keepAccessCode(site: Store, memberId: number, code: string): void {
  site.db.run(
    'INSERT OR REPLACE INTO access_codes (member_id, code_hash, valid_until) VALUES (?, ?, ?)',
    memberId,
    hashOf(site, memberId, code),
    nowSeconds() + lifeSeconds,
  )
}

/** Counts a wrong one. */
export function isAccessCode(site: Store, memberId: number, code: string): boolean {
  const { db } = site
  if (!isAccessCodeForm(code)) return false
  const known = db.get(
    'SELECT code_hash FROM access_codes WHERE member_id = ? AND valid_until > ?',
    memberId,
    nowSeconds(),
  )
  if (!known) return false
  if (known.code_hash === hashOf(site, memberId, code)) return true
  db.run('UPDATE access_codes SET wrong_tries = wrong_tries + 1 WHERE member_id = ?', memberId)
  db.run('DELETE FROM access_codes WHERE wrong_tries >= ?', mostWrongTries)
  return false
}

/** False when it is no longer the member's. */
export const spendAccessCode = (site: Store, memberId: number, code: string): boolean =>
  site.db.run('DELETE FROM access_codes WHERE member_id = ? AND code_hash = ?', memberId, hashOf(site, memberId, code))
    .changes > 0
