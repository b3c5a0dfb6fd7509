/** Members' pictures, kept so that the chat shows them without a network. A new picture has a new address. */
import { guardAsync } from '../../src/core/guard.ts'
import { isFileItself } from '../../src/core/wire/own-file.ts'
import { home, isInFolder, type RequestEvent } from './scope.ts'

const cacheName = 'kvd-pelorix-avatars'
const mostAvatars = 500
/** Pictures fetched ahead of time leave the network to what the member waits for. */
const fetchedAtOnce = 4

export const isAvatar = (address: URL): boolean => isInFolder(address, 'pelorix_avatars/')

export async function answerAvatar(event: RequestEvent): Promise<Response> {
  const kept = await guardAsync(() => find(event.request))
  if (kept) return kept
  const answer = await fetch(event.request)
  if (isFileItself(answer)) event.waitUntil(guardAsync(() => keep(event.request.url, answer.clone())))
  return answer
}

/** Fetches the pictures that are not here yet; whatever else the list names is left alone. */
export async function keepAvatars(addresses: unknown): Promise<void> {
  if (!Array.isArray(addresses)) return
  const wanted = addresses.map((address) => new URL(String(address), home())).filter(isAvatar)
  const next = async (): Promise<void> => {
    for (let address = wanted.shift(); address; address = wanted.shift()) await fetchAvatar(address.href)
  }
  await Promise.all(Array.from({ length: fetchedAtOnce }, next))
}

async function fetchAvatar(address: string): Promise<void> {
  if (await find(address)) return
  await guardAsync(async () => {
    const answer = await fetch(address)
    if (isFileItself(answer)) await keep(address, answer)
    else await answer.body?.cancel()
  })
}

/** Earlier releases have kept pages, too, that a guest network had sent in place of a picture. */
async function find(request: Request | string): Promise<Response | undefined> {
  const kept = await caches.match(request, { cacheName, ignoreVary: true })
  return kept && isFileItself(kept) ? kept : undefined
}

async function keep(address: string, picture: Response): Promise<void> {
  const cache = await caches.open(cacheName)
  await cache.put(address, picture)
  // The oldest stand first.
  const surplus = (await cache.keys()).slice(0, -mostAvatars)
  await Promise.all(surplus.map((request) => cache.delete(request)))
}
