/**
 * The site's service worker: it opens the chat without a network, keeps members' pictures, has photos leave lines to
 * words, and shows notifications. What it does not know it leaves to the browser: every call of the chat's own interface,
 * uploads, media that is played in parts, and the pictures of gifts and themes.
 */
import { guardAsync } from '../../src/core/guard.ts'
import { answerAvatar, isAvatar } from './avatars.ts'
import { noteSwept, openNotification, receivePush } from './notifications.ts'
import { receiveFromPage } from './page-messages.ts'
import { answerChatPage, asksForChatPage, keepFirstShell } from './page-shell.ts'
import { answerPhoto, isPhoto } from './photos.ts'
import { answerClientFile, releaseCacheOf } from './releases.ts'
import { worker, type RequestEvent, type Route } from './scope.ts'

/** For these a worker that sleeps would be woken only to leave them to the browser. */
const notForUs: Route[] = [
  { condition: { requestMethod: 'POST' }, source: 'network' },
  { condition: { urlPattern: { search: '*api=*' } }, source: 'network' },
]

worker.addEventListener('install', (event) => {
  void worker.skipWaiting()
  event.waitUntil(guardAsync(async () => event.addRoutes?.(notForUs)))
  event.waitUntil(guardAsync(keepFirstShell))
})

worker.addEventListener('activate', (event) => event.waitUntil(worker.clients.claim()))

worker.addEventListener('fetch', (event) => {
  const answer = answerFor(event)
  if (answer) event.respondWith(answer)
})

worker.addEventListener('message', (event) => event.waitUntil(guardAsync(() => receiveFromPage(event))))

worker.addEventListener('push', (event) => event.waitUntil(guardAsync(() => receivePush(event.data?.json()))))

worker.addEventListener('notificationclick', (event) =>
  event.waitUntil(guardAsync(() => openNotification(event.notification))),
)

worker.addEventListener('notificationclose', (event) =>
  event.waitUntil(guardAsync(() => noteSwept(event.notification))),
)

function answerFor(event: RequestEvent): Promise<Response> | undefined {
  const { request } = event
  const address = new URL(request.url)
  if (request.method !== 'GET' || request.headers.has('range') || address.searchParams.has('api')) return undefined
  if (request.mode === 'navigate') {
    return asksForChatPage(address) ? answerChatPage(event) : undefined
  }
  if (isAvatar(address)) return answerAvatar(event)
  if (isPhoto(address, request)) return answerPhoto(event)
  const release = releaseCacheOf(address)
  return release ? answerClientFile(event, release) : undefined
}
