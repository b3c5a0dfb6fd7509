/**
 * The key pair by which push services know this site. Browsers tie their subscriptions to it, so it is made once and
 * stays in the data folder.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { join } from 'node:path'
import { nowSeconds } from '../ground/clock.ts'
import { madeOnce } from '../ground/data-folder.ts'

export interface PushKeys {
  /** Uncompressed point of 65 bytes, base64url: what a page subscribes with. */
  publicKey: string
  /** The header that lets a push in at this service. */
  authorizationFor(endpoint: URL): string
}

/** Services refuse more than 24 hours. */
const tokenSeconds = 12 * 3600

/** `domain`: whom a push service asks when something is wrong with our pushes. */
export function openPushKeys(dataFolder: string, domain: string): PushKeys {
  const key = createPrivateKey(madeOnce(join(dataFolder, 'push.key'), newKey))
  const { x = '', y = '' } = createPublicKey(key).export({ format: 'jwk' })
  const point = [Buffer.of(4), Buffer.from(x, 'base64url'), Buffer.from(y, 'base64url')]
  const publicKey = Buffer.concat(point).toString('base64url')
  return {
    publicKey,
    authorizationFor({ origin }) {
      const claims = { aud: origin, exp: nowSeconds() + tokenSeconds, sub: `https://${domain}` }
      const text = [{ typ: 'JWT', alg: 'ES256' }, claims].map(encoded).join('.')
      const signature = sign('sha256', Buffer.from(text), { key, dsaEncoding: 'ieee-p1363' })
      return `vapid t=${text}.${signature.toString('base64url')}, k=${publicKey}`
    },
  }
}

const newKey = () =>
  generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ type: 'pkcs8', format: 'pem' })

const encoded = (part: object): string => Buffer.from(JSON.stringify(part)).toString('base64url')
