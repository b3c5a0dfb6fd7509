/**
 * Passwords are stored as scrypt hashes that say themselves how they were made. Each takes one of Node's few workers for
 * a moment, which pages and pictures need too: so only two are at work, and strangers who try passwords wait in a queue
 * in which every network has its share.
 */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { fewAtOnce } from '../ground/few-at-once.ts'
import { WrongSetting } from '../ground/settings.ts'

const cost = 2 ** 15
const blockSize = 8
const hashBytes = 32

/** Letters of a longer one would take too long to bring into one form: it fits no account. */
export const longestPassword = 1000

const atOnce = 2
const fewHashes = fewAtOnce({ atOnce, ofOne: 1, waitingOfOne: 5, waiting: 12 })

/** `who` wants it: a network. Refused when too many wait, as is the following. */
export async function hashPassword(password: string, who = 'site'): Promise<string> {
  if (password.length > longestPassword) throw new WrongSetting(`Egy jelszó legfeljebb ${longestPassword} karakter`)
  const salt = randomBytes(16)
  const hash = await fewHashes(who, () => derive(password, salt, cost, hashBytes))
  return ['scrypt', cost, salt.toString('base64'), hash.toString('base64')].join('$')
}

/** For many new accounts. */
export async function hashPasswords(passwords: string[]): Promise<string[]> {
  const hashes: string[] = []
  while (hashes.length < passwords.length) {
    const next = passwords.slice(hashes.length, hashes.length + atOnce)
    hashes.push(...(await Promise.all(next.map((password, place) => hashPassword(password, `site ${place}`)))))
  }
  return hashes
}

export async function isPassword(password: string, stored: string, who: string): Promise<boolean> {
  const [, storedCost = '', salt = '', hash = ''] = stored.split('$')
  const expected = Buffer.from(hash, 'base64')
  if (!expected.length || password.length > longestPassword) return false
  const made = await fewHashes(who, () =>
    derive(password, Buffer.from(salt, 'base64'), Number(storedCost), expected.length),
  )
  return timingSafeEqual(made, expected)
}

/** The same letters may arrive composed or not, depending on the keyboard. */
function derive(password: string, salt: Buffer, cost: number, length: number): Promise<Buffer> {
  const options = { N: cost, r: blockSize, maxmem: 256 * cost * blockSize }
  return new Promise((resolve, reject) => {
    scrypt(password.normalize('NFC'), salt, length, options, (failure, hash) =>
      failure ? reject(failure) : resolve(hash),
    )
  })
}
