/** The web server: what holds for every request, and where each of them goes. */
import cookie from '@fastify/cookie'
import multipart from '@fastify/multipart'
import staticFiles from '@fastify/static'
import websocket from '@fastify/websocket'
import fastify, { type FastifyError, type FastifyInstance, type FastifyRequest } from 'fastify'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { Refusal } from './ground/refusal.ts'
import { reportFailure } from './ground/report.ts'
import type { Site } from './ground/site.ts'
import type { Subject } from './ground/subject.ts'
import { callerOf, signedIn } from './members/sessions.ts'
import { installCalendarReturn } from './outside/linked-calendars.ts'
import { connectPhone } from './push/app-push.ts'
import { installStoryEffects } from './stories/story-effects.ts'
import { answerEachLineInOrder } from './web/answers-on-one-line.ts'
import { asksForAction, createApi, sendFailure, sendStoredFile } from './web/api.ts'
import { installAppPackage } from './web/app-package.ts'
import { formLimits, afterOwnBodies, isPartAFile, longestOfStrangers, readText } from './web/form.ts'
import { openPackedFiles } from './web/packed-files.ts'
import { installPages, sendDeadEnd } from './web/pages.ts'
import { installRealtime, installSocket, socketOptions } from './web/realtime.ts'
import { stateSubject } from './web/state.ts'
import { installStaticFiles } from './web/static-files.ts'

/** An upload over a slow line may take this long, the client's own patience and a little. */
const requestTimeoutMs = 450_000
/** Phones that lose their line say nothing, and each upload that broke off with it keeps one of the member's places. */
const silenceMs = 60_000
/** Browsers wait for each answer. Whoever sends thousands of requests in one go has all of them read at once. */
const requestsOfConnection = 100

const headersOfAll = {
  // Addresses hold device ids: they must not travel to other sites.
  'Referrer-Policy': 'same-origin',
  'X-Content-Type-Options': 'nosniff',
  'X-Frame-Options': 'SAMEORIGIN',
}

export async function createApp(site: Site, subjects: Subject[]): Promise<FastifyInstance> {
  const app = fastify({
    // Fastify's own log would hold addresses, and with them tokens.
    logger: false,
    requestTimeout: requestTimeoutMs,
    connectionTimeout: silenceMs,
    maxRequestsPerSocket: requestsOfConnection,
    // A proxy on this machine may say who really asked, and that it was over https.
    trustProxy: 'loopback',
  })
  answerEachLineInOrder(app)
  app.removeAllContentTypeParsers()
  app.addContentTypeParser('*', async (request: FastifyRequest, body: IncomingMessage) => {
    const isShort = Number(request.headers['content-length']) <= longestOfStrangers
    const member = isShort ? null : signedIn(site, request)
    return member ? afterOwnBodies(member.id, body, () => readText(body)) : readText(body, longestOfStrangers)
  })
  await app.register(cookie)
  await app.register(multipart, { throwFileSizeLimit: false, limits: formLimits, isPartAFile })
  await app.register(websocket, { options: socketOptions })
  await app.register(staticFiles, { serve: false })

  app.addHook('onRequest', async ({ protocol, headers }, reply) => {
    reply.headers(headersOfAll)
    if (protocol === 'https') reply.header('Strict-Transport-Security', `max-age=${365 * 86_400}`)
    // Browsers say how long a body is. Whoever doesn't may send it byte by byte, and each costs the site as much as a page.
    if (headers['transfer-encoding'] !== undefined) {
      reply.header('Connection', 'close')
      throw new Refusal('bad_request')
    }
  })
  app.setErrorHandler((problem: FastifyError | Refusal, request, reply) => {
    // Its line broke before the file's first bytes were there.
    if ('code' in problem && problem.code === 'ERR_STREAM_PREMATURE_CLOSE') return undefined
    // What the web server itself refuses is the asker's fault, not ours.
    const isBadRequest = 'statusCode' in problem && (problem.statusCode ?? 500) < 500
    const failure = isBadRequest ? new Refusal('bad_request') : problem
    if (asksForAction(request)) return sendFailure(reply, 'request', failure)
    if (failure instanceof Refusal) {
      // Its own codes say more: a player that asks for more than there is learns that it has all.
      const status = problem instanceof Refusal ? 403 : problem.statusCode!
      return sendDeadEnd(reply.code(status), site.settings.release, 'Ez nem érhető el')
    }
    reportFailure('request', failure)
    return sendDeadEnd(reply.code(500), site.settings.release, 'Hiba történt', 'Próbáld újra egy kicsit később.')
  })
  app.setNotFoundHandler((request, reply) =>
    asksForAction(request)
      ? sendFailure(reply, 'request', new Refusal('not_found'))
      : sendDeadEnd(reply.code(404), site.settings.release, 'Nincs ilyen oldal'),
  )

  const all = [stateSubject(subjects), ...subjects]
  installPages(app, site, createApi(site, all))
  const packed = openPackedFiles(join(site.settings.buildFolder, 'assets'))
  installStaticFiles(app, site.settings, packed)
  installStoryEffects(app)
  installAppPackage(app, site.settings, packed)
  installMemberFiles(app, site, all)
  installCalendarReturn(app, site)
  installRealtime(app, site)
  if (site.settings.simulatedPhone) installSocket(app, site, '/phone/pushes', connectPhone)
  return app
}

/** Files behind addresses of their own: only for members, and only those that the subject lets this member see. */
function installMemberFiles(app: FastifyInstance, site: Site, subjects: Subject[]): void {
  for (const [address, find] of subjects.flatMap((subject) => Object.entries(subject.files ?? {}))) {
    app.get(address.endsWith('/') ? `${address}*` : address, async (request, reply) => {
      const caller = callerOf(site, request)
      const { '*': name = '' } = request.params as { '*'?: string }
      const fields = request.query as Record<string, unknown>
      const header = (wanted: string) => String(request.headers[wanted.toLowerCase()] ?? '')
      return sendStoredFile(
        reply,
        await find(site, { caller, fields, files: [], fromClient: false, visible: false, openedAt: 0, header }, name),
      )
    })
  }
}
