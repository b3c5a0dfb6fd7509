/** Encrypts a push for one browser: the service that carries it learns nothing but its length (RFC 8291). */
import { createCipheriv, createECDH, ECDH, hkdfSync, randomBytes } from 'node:crypto'
import type { Subscription } from '../ground/site.ts'

/** The browser's public key and a shared secret, both base64url. */
type BrowserKeys = Pick<Subscription, 'p256dh' | 'auth'>

const curve = 'prime256v1'
/** Push services take 4096 bytes in all. */
const recordBytes = 4096

export function isBrowserKeys({ p256dh, auth }: BrowserKeys): boolean {
  try {
    // Fails for what is no point of the curve.
    ECDH.convertKey(p256dh, curve, 'base64url')
    return Buffer.from(p256dh, 'base64url').length === 65 && Buffer.from(auth, 'base64url').length === 16
  } catch {
    return false
  }
}

export function encryptPush(text: string, { p256dh, auth }: BrowserKeys): Buffer {
  const browserKey = Buffer.from(p256dh, 'base64url')
  const own = createECDH(curve)
  const ownKey = own.generateKeys()
  const salt = randomBytes(16)
  const info = Buffer.concat([Buffer.from('WebPush: info\0'), browserKey, ownKey])
  const secret = derive(own.computeSecret(browserKey), Buffer.from(auth, 'base64url'), info, 32)
  const key = derive(secret, salt, 'Content-Encoding: aes128gcm\0', 16)
  const nonce = derive(secret, salt, 'Content-Encoding: nonce\0', 12)

  const head = Buffer.alloc(5)
  head.writeUInt32BE(recordBytes)
  head.writeUInt8(ownKey.length, 4)
  const cipher = createCipheriv('aes-128-gcm', key, nonce)
  // The 2 ends the last record.
  const record = [cipher.update(Buffer.concat([Buffer.from(text), Buffer.of(2)])), cipher.final(), cipher.getAuthTag()]
  return Buffer.concat([salt, head, ownKey, ...record])
}

const derive = (secret: Buffer, salt: Buffer, info: string | Buffer, bytes: number): Buffer =>
  Buffer.from(hkdfSync('sha256', secret, salt, info, bytes))
