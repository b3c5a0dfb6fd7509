/**
 * Login codes that the owner gives to members who can't get in any more. One is good for a day, and only for setting an
 * own password. Whoever guesses has ten tries from their network, and spoils nothing for the member, who comes from
 * another. All networks together have 200 against some 90,000 codes; then the owner has to give a new one.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Site } from '../ground/site.ts'

type Store = Pick<Site, 'db' | 'keyedHash'>

const lifeSeconds = 86_400
const mostWrongOfNetwork = 10
const mostWrong = 200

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

/** Counts a wrong one. `network`: the largest from which somebody alone could ask. */
export function isAccessCode(site: Store, memberId: number, code: string, network: string): boolean {
  const { db } = site
  if (!isAccessCodeForm(code)) return false
  const known = db.get(
    `SELECT code_hash, (SELECT wrong_tries FROM access_code_networks n WHERE n.member_id = c.member_id AND network = ?)
       AS wrong_tries FROM access_codes c WHERE member_id = ? AND valid_until > ?`,
    network,
    memberId,
    nowSeconds(),
  )
  if (!known || known.wrong_tries >= mostWrongOfNetwork) return false
  if (known.code_hash === hashOf(site, memberId, code)) return true
  db.write(() => {
    db.run(
      `INSERT INTO access_code_networks (member_id, network, wrong_tries) VALUES (?, ?, 1)
       ON CONFLICT DO UPDATE SET wrong_tries = wrong_tries + 1`,
      memberId,
      network,
    )
    db.run('UPDATE access_codes SET wrong_tries = wrong_tries + 1 WHERE member_id = ?', memberId)
    db.run('DELETE FROM access_codes WHERE wrong_tries >= ?', mostWrong)
  })
  return false
}

/** False when it is no longer the member's. */
export const spendAccessCode = (site: Store, memberId: number, code: string): boolean =>
  site.db.run('DELETE FROM access_codes WHERE member_id = ? AND code_hash = ?', memberId, hashOf(site, memberId, code))
    .changes > 0
