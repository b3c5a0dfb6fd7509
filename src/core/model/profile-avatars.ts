/**
 * Addresses of members' pictures: one form for each, so that caches know a picture again, and the pictures at hand
 * before a row needs them, on the device and decoded in memory.
 */
import { guard } from '../guard.ts'
import { pageGlobal } from '../page.ts'
import type { NameMap, Profile } from '../records.ts'
import { tellServiceWorker } from '../wire/service-worker.ts'
import { isRecord, trimmed } from '../text.ts'

const fields = ['avatar', 'avatar_url', 'photo'] as const
const folderName = 'pelorix_avatars'
const folder = `${folderName}/`
/** Part of the address under which the service worker keeps a picture. */
const cacheVersion = 'v721-offline-r1'
const decodedAtMost = 128

/** Every state brings the same hundreds of addresses again: each is worked out once. */
const addresses = new Map<string, string>()

/** The newest used address stands last. */
const decoded = new Map<string, HTMLImageElement>()
const sentToWorker = new Set<string>()
let primeTimer = 0

/** Gives all pictures of the profiles their one address, in place, and has them fetched ahead. */
export function kvdQxNormalizeProfileAvatarsV720<T>(profiles: T): T {
  if (!isRecord(profiles)) return profiles
  const records = Object.values(profiles as NameMap<Profile>).filter(isRecord) as Profile[]
  for (const profile of records) {
    for (const field of fields) {
      const given = profile[field]
      if (typeof given === 'string' && given) profile[field] = oneAddress(given)
    }
  }
  clearTimeout(primeTimer)
  primeTimer = window.setTimeout(() => prime(records))
  return profiles
}

function oneAddress(given: string): string {
  const known = addresses.get(given) ?? avatarAddress(given, avatarScope())
  addresses.set(given, known)
  return known
}

/** The folder under which the site serves its chat, with its slashes. */
const avatarScope = (): string =>
  `/${trimmed(pageGlobal('__kvdPelorixPwaScope')) || '/chat/'}/`.replace(/^\/+/, '/').replace(/\/+$/, '/')

function avatarAddress(text: string, scope: string): string {
  if (!text.includes(folderName)) return text
  const address = text.trim()
  const url = guard(() => new URL(address, location.origin))
  if (!url) return address
  if (url.origin !== location.origin) return text
  let path = url.pathname
  if (path.startsWith(`/${folder}`)) path = scope + path.slice(1)
  if (!path.startsWith(scope + folder)) return text
  url.searchParams.set('kvdav', cacheVersion)
  return path.replace(/\/{2,}/g, '/') + url.search + url.hash
}

function prime(profiles: Profile[]): void {
  const inUse = new Set(profiles.map((profile) => fields.map((field) => profile[field]).find(Boolean) ?? ''))
  inUse.delete('')
  decodeAhead([...inUse].slice(-decodedAtMost))
  const fresh = [...inUse].filter((address) => !sentToWorker.has(address))
  if (!fresh.length) return
  for (const address of fresh) sentToWorker.add(address)
  tellServiceWorker({ type: 'KVD_QXCHAT_CACHE_AVATARS_V721', urls: fresh })
}

function decodeAhead(addresses: string[]): void {
  for (const address of addresses) {
    const image = decoded.get(address) ?? picture(address)
    decoded.delete(address)
    decoded.set(address, image)
  }
  for (const address of decoded.keys()) {
    if (decoded.size <= decodedAtMost) break
    decoded.delete(address)
  }
}

function picture(address: string): HTMLImageElement {
  const image = new Image()
  image.decoding = 'async'
  image.loading = 'eager'
  image.src = address
  return image
}
