/**
 * Stands in for the push services of the browsers' makers, and for a browser that subscribes with one. The site's server
 * finds it behind a public https address: what redirects it there runs in its process before it.
 */
import { createDecipheriv, createECDH, createPublicKey, hkdfSync, randomBytes, verify } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { until, type Answer } from './server.ts'

const openAddress = '93.184.216.34'
const host = 'push.pelda.hu'

const redirectNetwork = (port: number) => `
  import dns from 'node:dns/promises'
  import net from 'node:net'
  import tls from 'node:tls'
  const hosts = { '${host}': '${openAddress}', 'belso.hu': '10.0.0.1' }
  dns.Resolver = class {
    async resolve4(name) {
      if (!hosts[name]) throw new Error('ENOTFOUND')
      return [hosts[name]]
    }
  }
  tls.connect = ({ host }) => {
    if (host !== '${openAddress}') throw new Error('Not public')
    return net.connect({ host: '127.0.0.1', port: ${port} })
  }`

export interface Browser {
  /** As the Push API writes it. */
  sub: { endpoint: string; expirationTime: null; keys: { p256dh: string; auth: string } }
  /** The HTTP status with which the service answers from now on. */
  status: number
  /** How often the site has come with a push, taken or not. */
  asked: number
  /** All pushes so far, decrypted. */
  pushes: Answer[]
  /** The same with their headers. */
  headers: Answer[]
  /** Waits for so many. */
  got(count: number): Promise<Answer[]>
}

export interface PushService {
  /** For the site's process. */
  env: Record<string, string>
  subscribe(): Browser
  close(): void
}

export async function startPushService(): Promise<PushService> {
  const browsers = new Map<string, { browser: Browser; receive(body: Buffer, headers: Answer): void }>()
  const server = createServer(async (request, answer) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const found = browsers.get(request.url ?? '')
    if (found) found.browser.asked++
    if (found?.browser.status === 201) found.receive(Buffer.concat(chunks), request.headers)
    answer.writeHead(found?.browser.status ?? 404).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const module = redirectNetwork((server.address() as AddressInfo).port)
  return {
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(module)}` },
    subscribe() {
      const own = createECDH('prime256v1')
      const keys = { p256dh: own.generateKeys('base64url'), auth: randomBytes(16).toString('base64url') }
      const path = `/${randomBytes(12).toString('hex')}`
      const browser: Browser = {
        sub: { endpoint: `https://${host}${path}`, expirationTime: null, keys },
        status: 201,
        asked: 0,
        pushes: [],
        headers: [],
        async got(count) {
          await until(() => browser.pushes.length >= count)
          return browser.pushes
        },
      }
      const receive = (body: Buffer, headers: Answer) => {
        browser.headers.push(headers)
        browser.pushes.push(JSON.parse(decrypt(body, own.getPrivateKey(), keys.auth)))
      }
      browsers.set(path, { browser, receive })
      return browser
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}

/** As a browser does it, by RFC 8291. */
export function decrypt(body: Buffer, privateKey: Buffer, auth: string): string {
  const salt = body.subarray(0, 16)
  const senderKey = body.subarray(21, 21 + body[20]!)
  const own = createECDH('prime256v1')
  own.setPrivateKey(privateKey)
  const derive = (secret: Uint8Array, from: Uint8Array, info: Uint8Array, length: number) =>
    new Uint8Array(hkdfSync('sha256', secret, from, info, length))
  const info = Buffer.concat([Buffer.from('WebPush: info\0'), own.getPublicKey(), senderKey])
  const secret = derive(own.computeSecret(senderKey), Buffer.from(auth, 'base64url'), info, 32)
  const key = derive(secret, salt, Buffer.from('Content-Encoding: aes128gcm\0'), 16)
  const nonce = derive(secret, salt, Buffer.from('Content-Encoding: nonce\0'), 12)
  const decipher = createDecipheriv('aes-128-gcm', key, nonce)
  decipher.setAuthTag(body.subarray(-16))
  const text = Buffer.concat([decipher.update(body.subarray(21 + senderKey.length, -16)), decipher.final()])
  return text.subarray(0, text.lastIndexOf(2)).toString()
}

/** What the site says of itself to a service, once its signature has been found good; null when it is not. */
export function claimsIn(authorization: string, publicKey: string): Answer | null {
  const [, head, claims, signature, key] =
    /^vapid t=([\w-]+)\.([\w-]+)\.([\w-]+), k=([\w-]+)$/.exec(authorization) ?? []
  const point = Buffer.from(publicKey, 'base64url')
  const jwk = {
    kty: 'EC',
    crv: 'P-256',
    x: point.subarray(1, 33).toString('base64url'),
    y: point.subarray(33).toString('base64url'),
  }
  const verifier = { key: createPublicKey({ key: jwk, format: 'jwk' }), dsaEncoding: 'ieee-p1363' } as const
  const isGood =
    key === publicKey &&
    verify('sha256', Buffer.from(`${head}.${claims}`), verifier, Buffer.from(signature ?? '', 'base64url'))
  return isGood ? JSON.parse(Buffer.from(claims!, 'base64url').toString()) : null
}
