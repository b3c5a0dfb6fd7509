/** Tokens that can be made again but not guessed: hashes with a secret that the data folder keeps. */
import { createHmac, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { madeOnce } from './data-folder.ts'

/** 43 characters of A-Z, a-z, 0-9, "-" and "_". The first part says what the token is for. */
export type KeyedHash = (purpose: string, ...parts: (string | number)[]) => string

export function openKeyedHash(dataFolder: string): KeyedHash {
  const secret = madeOnce(join(dataFolder, 'secret.key'), () => randomBytes(32))
  return (...parts) => createHmac('sha256', secret).update(JSON.stringify(parts)).digest('base64url')
}
