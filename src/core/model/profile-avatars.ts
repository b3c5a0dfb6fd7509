/**
 * Addresses of members' pictures: one form for each, so that caches know a picture again, and the pictures at hand
 * before a row needs them, on the device and decoded in memory.
 */
import { guard } from '../guard.ts'
import { prof } from '../names.ts'
import { pageGlobal } from '../page.ts'
import type { Conversation, NameMap, Profile } from '../records.ts'
import { isRecord, trimmed } from '../text.ts'
import { tellServiceWorker } from '../wire/service-worker.ts'

const fields = ['avatar', 'avatar_url', 'photo'] as const
const folderName = 'pelorix_avatars'
const folder = `${folderName}/`
/** Part of the address under which the service worker keeps a picture. */
const cacheVersion = 'v721-offline-r1'
const mostFaces = 100
const decodedAtMost = 128

/** Every state brings the same hundreds of addresses again: each is worked out once. */
const addresses = new Map<string, string>()

/** The newest used address stands last. */
const decoded = new Map<string, HTMLImageElement>()
const sentToWorker = new Set<string>()
let primeTimer = 0

/** Gives all pictures of the profiles their one address, in place. */
export function kvdQxNormalizeProfileAvatarsV720<T>(profiles: T): T {
  if (!isRecord(profiles)) return profiles
  const records = Object.values(profiles as NameMap<Profile>).filter(isRecord) as Profile[]
  for (const profile of records) {
    for (const field of fields) {
      const given = profile[field]
      if (typeof given === 'string' && given) profile[field] = oneAddress(given)
    }
  }
  return profiles
}

/**
 * Has the faces of the newest conversations at hand, in memory and without a network. All others, on a large site
 * thousands, come when they are seen.
 */
export function fetchFacesOf(conversations: readonly Conversation[]): void {
  clearTimeout(primeTimer)
  primeTimer = window.setTimeout(() => prime(facesOf(conversations)))
}

function facesOf(conversations: readonly Conversation[]): string[] {
  const faces = new Set<string>()
  for (const { avatar_members, members = [] } of conversations) {
    for (const name of avatar_members ?? members.slice(0, 2)) {
      const profile = prof(name)
      const address = fields.map((field) => trimmed(profile?.[field])).find(Boolean)
      if (address) faces.add(address)
    }
    if (faces.size >= mostFaces) break
  }
  return [...faces]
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

function prime(faces: readonly string[]): void {
  decodeAhead(faces)
  const fresh = faces.filter((address) => !sentToWorker.has(address))
  if (!fresh.length) return
  for (const address of fresh) sentToWorker.add(address)
  tellServiceWorker({ type: 'KVD_QXCHAT_CACHE_AVATARS_V721', urls: fresh })
}

function decodeAhead(addresses: readonly string[]): void {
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
