/**
 * The files that the chat page names: client, page modules, style sheet and logo. Each release has a cache of its own,
 * so that a page always finds the files that belong to it. The names of these caches are shared with the client, which
 * clears signed-in pages out of them, and with the app, which puts packaged files into them.
 */
import { guardAsync } from '../../src/core/guard.ts'
import { isFileItself } from '../../src/core/wire/own-file.ts'
import { worker, type RequestEvent } from './scope.ts'

const prefix = 'kvd-pelorix-cache-'

/** The cache in which a client file belongs; '' for every other address. */
export function releaseCacheOf({ origin, pathname, searchParams }: URL): string {
  const release = searchParams.get('v') ?? ''
  if (origin !== worker.location.origin || !/^\/(chat\/)?assets\//.test(pathname)) return ''
  if (!/^chat-web-[0-9a-f]{12}$/.test(release)) return ''
  return prefix + release + (searchParams.get('client') === 'android' ? '-android' : '')
}

/** A client file never changes under its address: the copy answers at once. One that can't be read comes from the site. */
export async function answerClientFile(event: RequestEvent, cacheName: string): Promise<Response> {
  const { request } = event
  const kept = await guardAsync(() => caches.match(request, { cacheName, ignoreVary: true }))
  if (kept) return kept
  const answer = await fetch(request)
  if (isFileItself(answer)) {
    const copy = answer.clone()
    event.waitUntil(guardAsync(async () => (await caches.open(cacheName)).put(request, copy)))
  }
  return answer
}

/** Stores what is still missing; fails when a file can't be had. */
export async function keepFiles(addresses: readonly URL[], cacheName: string): Promise<void> {
  const cache = await caches.open(cacheName)
  await Promise.all(
    addresses.map(async ({ href }) => {
      if (await cache.match(href, { ignoreVary: true })) return
      const answer = await fetch(href)
      if (!isFileItself(answer)) throw new Error(`${href} answered ${answer.status}`)
      await cache.put(href, answer)
    }),
  )
}

/**
 * Keeps the release in use and the one before it. Newer ones stay too: the app prepares the next release before any
 * page has asked for it.
 */
export async function dropOldReleases(current: string): Promise<void> {
  const ofAndroid = current.endsWith('-android')
  const names = (await caches.keys()).filter(
    (name) => name.startsWith(prefix) && name.endsWith('-android') === ofAndroid,
  )
  const older = names.slice(0, Math.max(0, names.indexOf(current)))
  await Promise.all(older.slice(0, -1).map((name) => caches.delete(name)))
}
