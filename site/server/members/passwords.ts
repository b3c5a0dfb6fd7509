/** Passwords are stored as scrypt hashes that say themselves how they were made. */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { WrongSetting } from '../ground/settings.ts'

const cost = 2 ** 15
const blockSize = 8
const hashBytes = 32

/** Letters of a longer one would take too long to bring into one form: it fits no account. */
export const longestPassword = 1000

export async function hashPassword(password: string): Promise<string> {
  if (password.length > longestPassword) throw new WrongSetting(`Egy jelszó legfeljebb ${longestPassword} karakter`)
  const salt = randomBytes(16)
  const hash = await derive(password, salt, cost, hashBytes)
  return ['scrypt', cost, salt.toString('base64'), hash.toString('base64')].join('$')
}

export async function isPassword(password: string, stored: string): Promise<boolean> {
  const [, storedCost = '', salt = '', hash = ''] = stored.split('$')
  const expected = Buffer.from(hash, 'base64')
  if (!expected.length || password.length > longestPassword) return false
  return timingSafeEqual(
    await derive(password, Buffer.from(salt, 'base64'), Number(storedCost), expected.length),
    expected,
  )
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
