/**
 * The pages of the site: the chat for those who are signed in, the login for everybody else, and the few files that the
 * browser asks for in order to install the chat as an app.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { entryPath } from '../../../src/app-pages/packaged-files.ts'
import { cameraImportMap } from '../../../src/story-camera/import-map.ts'
import { deadEndPage } from '../../page/dead-end.ts'
import { loginPage } from '../../page/login.ts'
import { chatPage } from '../../page/shell.ts'
import { themeAlbumsPage } from '../../page/theme-albums.ts'
import { phonePage } from '../../phone/page.ts'
import { createLogin } from '../accounts/login.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import { isOwner } from '../members/members.ts'
import {
  callerOf,
  endSessions,
  inheritPushes,
  photoOutboxScope,
  sessionCookie,
  sessionDays,
  signedIn,
} from '../members/sessions.ts'
import { asksForAction, isFromOurPages, type Api } from './api.ts'
import { realtimePath } from './realtime.ts'
import { sendText } from './send-text.ts'

/** Set while a script plays the Android app in an ordinary browser: the server then takes it for the app. */
const phoneCookie = 'pelorix_phone'
/** Who forgets to switch it off has a browser again, and its notifications, the next day. */
const phoneSeconds = 8 * 3600

/** Whoever comes by one of these gets the login page, signed in or not: the client sends there when it gave up. */
const loginMarks = ['force_login', 'logout', 'profile_deleted']

const sessionOver = 'A munkamenet lejárt. Jelentkezz be újra.'

/** What the address held only for the way to the login. */
const passingMarks = [...loginMarks, 'session_expired', 'auth_transition', '_']

export function installPages(app: FastifyInstance, site: Site, api: Api): void {
  const login = createLogin(site)

  app.get('/', (request, reply) => {
    if (asksForAction(request)) return api.answer(request, reply)
    if (parameters(request).get('pwa') === 'release') return sendRelease(site, reply)
    return reply.redirect(`/chat/${search(parameters(request))}`)
  })
  for (const path of ['/chat', entryPath]) {
    app.get(path, (request, reply) => reply.redirect(`/chat/${search(parameters(request))}`))
  }

  app.get('/chat/', (request, reply) => {
    if (asksForAction(request)) return api.answer(request, reply)
    const asked = parameters(request)
    const part = appParts.get(asked.get('pwa') ?? '')
    if (part) return part(site, reply)
    const caller = loginMarks.some((mark) => asked.has(mark)) ? null : signedIn(site, request)
    if (caller && asked.has('theme_admin') && isOwner(caller.name)) {
      return sendPage(reply, themeAlbumsPage(site.settings.release))
    }
    if (caller) return sendChat(site, request, reply, caller)
    return sendLogin(site, reply, { message: asked.has('session_expired') ? whyOver(site, request) : '' })
  })

  app.post('/', (request, reply) => api.answer(request, reply))
  app.post('/chat/', async (request, reply) => {
    if (asksForAction(request)) return api.answer(request, reply)
    if (!isFromOurPages(request)) throw new Refusal('forbidden')
    const form = new URLSearchParams(typeof request.body === 'string' ? request.body : '')
    const name = form.get('name') ?? ''
    const result = await login.try({
      name,
      password: form.get('password') ?? '',
      ownPassword: form.get('new_password') ?? '',
      address: request.ip,
      cookies: request.cookies,
    })
    if ('message' in result) {
      const status = result.code ? 200 : result.pauseSeconds ? 429 : 401
      return sendLogin(site, reply.code(status), { name, ...result })
    }

    const previous = signedIn(site, request)
    if (previous) endSessions(site, previous.id, [previous.sessionId], 'session_expired')
    inheritPushes(site, request.cookies[sessionCookie], result.token)
    reply.setCookie(sessionCookie, result.token, cookieRules(request))
    const asked = parameters(request)
    for (const mark of passingMarks) asked.delete(mark)
    return reply.redirect(`/chat/${search(asked)}`, 303)
  })

  if (site.settings.simulatedPhone) {
    app.get('/phone/', (_, reply) => sendPage(reply, phonePage()))
    app.post('/phone/', switchPhone)
  }
}

/** The chat has just said so too, but left within the same second. */
function whyOver(site: Site, request: FastifyRequest): string {
  try {
    callerOf(site, request)
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure
    if (failure.fields.message) return String(failure.fields.message)
  }
  return sessionOver
}

function sendChat(site: Site, request: FastifyRequest, reply: FastifyReply, caller: Caller): Promise<FastifyReply> {
  const realtimeUrl = `${request.protocol === 'https' ? 'wss' : 'ws'}://${request.host}${realtimePath}`
  const simulatedPhone = site.settings.simulatedPhone && request.cookies[phoneCookie] === '1'
  const page = chatPage({
    account: caller.name,
    release: site.settings.release,
    realtimeUrl,
    android: simulatedPhone || String(request.headers['user-agent']).includes('PelorixNative/'),
    simulatedPhone,
    photoOutboxScope: photoOutboxScope(site, caller.id),
    vapidPublicKey: site.push.publicKey,
    site: { domain: site.settings.domain },
  })
  // The cookie lives on with every visit. The worker keeps only pages with this mark for a start without a network.
  reply.setCookie(sessionCookie, request.cookies[sessionCookie] ?? '', cookieRules(request))
  // The browser keeps none beside it: after a logout the way back would show the chats again.
  reply.headers({ 'Cache-Control': 'private, no-store', 'X-KVD-Signed-In': '1' })
  return sendPage(reply, page, realtimeUrl)
}

function sendLogin(site: Site, reply: FastifyReply, options: Parameters<typeof loginPage>[0]): Promise<FastifyReply> {
  reply.header('Cache-Control', 'no-store')
  return sendPage(reply, loginPage({ title: site.settings.domain, release: site.settings.release, ...options }))
}

/** A whole page for whoever looks at it; what asks for a picture or a script gets the words alone. */
export function sendDeadEnd(reply: FastifyReply, release: string, title: string, hint = ''): Promise<FastifyReply> {
  reply.header('Cache-Control', 'no-store')
  const isLookedAt = String(reply.request.headers.accept).includes('text/html')
  if (isLookedAt) return sendPage(reply, deadEndPage(title, hint, release))
  return sendText(reply.type('text/plain; charset=utf-8'), `${title}. ${hint}`.trim())
}

export function sendPage(reply: FastifyReply, page: string, realtimeUrl = ''): Promise<FastifyReply> {
  reply.type('text/html; charset=utf-8').headers({
    'Content-Security-Policy': contentRules(page, realtimeUrl),
    // Pages of others that opened this one, or were opened by it, can't reach into it.
    'Cross-Origin-Opener-Policy': 'same-origin',
    'Permissions-Policy': 'camera=(self), microphone=(self), geolocation=(self)',
  })
  return sendText(reply, page)
}

/**
 * Only the scripts that this page was made with may run, and what the app adds to it. Pictures come from here alone:
 * a foreign site would learn who reads, and when.
 */
function contentRules(page: string, realtimeUrl: string): string {
  const texts = [...page.matchAll(/<script>([^]*?)<\/script>/g)].map(([, text = '']) => text)
  const scripts = [...texts, cameraImportMap].map(
    (text) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`,
  )
  return [
    `default-src 'self'`,
    // The camera's effects find faces and people with WebAssembly.
    `script-src 'self' 'wasm-unsafe-eval' ${scripts.join(' ')}`,
    `style-src 'self' 'unsafe-inline'`,
    `img-src 'self' data: blob:`,
    `font-src 'self' data:`,
    `media-src 'self' data: blob:`,
    `connect-src 'self' data: blob: ${realtimeUrl}`,
    `worker-src 'self' blob:`,
    `object-src 'none'`,
    `base-uri 'none'`,
    `form-action 'self'`,
    `frame-ancestors 'self'`,
  ].join('; ')
}

/**
 * `app=android` makes this browser the simulated phone for some hours, any other value ends that. Only the phone's
 * own page may ask for it: a phone's browser gets no notifications, which a mere link must not bring about.
 */
function switchPhone(request: FastifyRequest, reply: FastifyReply): FastifyReply {
  if (!isFromOurPages(request)) throw new Refusal('forbidden')
  const form = new URLSearchParams(typeof request.body === 'string' ? request.body : '')
  if (form.get('app') === 'android')
    reply.setCookie(phoneCookie, '1', { path: '/', sameSite: 'lax', maxAge: phoneSeconds })
  else reply.clearCookie(phoneCookie, { path: '/' })
  return reply.redirect('/chat/', 303)
}

/** What `?pwa=` names. Any other value, such as the start of the installed app, means the page. */
const appParts = new Map<string, (site: Site, reply: FastifyReply) => FastifyReply>([
  ['release', sendRelease],
  [
    'manifest',
    (_, reply) =>
      reply.type('application/manifest+json').header('Cache-Control', 'no-cache').send(JSON.stringify(manifest)),
  ],
  [
    'sw',
    ({ settings }, reply) =>
      reply
        .headers({ 'Cache-Control': 'no-cache', 'Service-Worker-Allowed': '/chat/' })
        .sendFile('worker.js', settings.buildFolder, { cacheControl: false }),
  ],
  ['icon180', icon('icon-180.png')],
  ['icon192', icon('icon-192.png')],
  ['icon512', icon('icon-512.png')],
])

function sendRelease({ settings }: Site, reply: FastifyReply): FastifyReply {
  return reply.type('text/plain; charset=utf-8').header('Cache-Control', 'no-store').send(settings.release)
}

function icon(name: string) {
  return ({ settings }: Site, reply: FastifyReply) =>
    reply.sendFile(name, join(settings.buildFolder, 'assets/sign'), { maxAge: '7d' })
}

const manifest = {
  name: 'Pelorix',
  short_name: 'Pelorix',
  lang: 'hu',
  scope: '/chat/',
  start_url: '/chat/?pwa=1&open_pelorix=1',
  display: 'standalone',
  background_color: '#0b1220',
  theme_color: '#0b1220',
  icons: [
    { src: '/chat/?pwa=icon192', sizes: '192x192', type: 'image/png' },
    { src: '/chat/?pwa=icon512', sizes: '512x512', type: 'image/png' },
    { src: '/assets/sign/icon-512-safe.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
  ],
}

const parameters = (request: FastifyRequest) => new URL(request.url, 'http://site').searchParams

const search = (parameters: URLSearchParams) => (parameters.size ? `?${parameters}` : '')

const cookieRules = (request: FastifyRequest) => ({
  path: '/',
  httpOnly: true,
  sameSite: 'lax' as const,
  secure: request.protocol === 'https',
  maxAge: sessionDays * 86_400,
})
