/** Tokens that can be made again but not guessed: hashes with a secret that the data folder keeps. */
import { createHmac, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** 43 characters of A-Z, a-z, 0-9, "-" and "_". The first part says what the token is for. */
export type KeyedHash = (purpose: string, ...parts: (string | number)[]) => string

export function openKeyedHash(dataFolder: string): KeyedHash {
  const file = join(dataFolder, 'secret.key')
  if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600, flush: true })
  const secret = readFileSync(file)
  return (...parts) => createHmac('sha256', secret).update(JSON.stringify(parts)).digest('base64url')
}
