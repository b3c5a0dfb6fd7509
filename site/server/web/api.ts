/**
 * Answers `?api=<action>`: finds the member behind the request, reads what was sent, runs the action, and turns
 * everything that can go wrong into a record with a code. Nothing here ever answers with a page.
 */
import type { FastifyReply, FastifyRequest } from 'fastify'
import { noteDevice } from '../accounts/devices.ts'
import { mayAdd, takeRoom } from '../files/disk-room.ts'
import { isBusy, unlessFull } from '../ground/database.ts'
import { has, int } from '../ground/fields.ts'
import { keepNewest } from '../ground/keep-newest.ts'
import { Refusal } from '../ground/refusal.ts'
import { reportFailure } from '../ground/report.ts'
import type { Caller, Site } from '../ground/site.ts'
import { type Action, type Answer, StoredFile, type Subject } from '../ground/subject.ts'
import { callerOf, isSessionOver, photoOutboxScope } from '../members/sessions.ts'
import { afterOwnAnswers } from './answers-of-member.ts'
import { afterOwnBodies, readForm, removeFiles, type Form } from './form.ts'
import { sendText } from './send-text.ts'

export interface Api {
  /** Answers when the address names an action, however it was asked. */
  answer(request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply>
}

/** What says little is always heard, such as a call for help. */
const usualBytes = 4096

/** More than there are living sessions: nothing tells here of those that have ended. */
const mostViews = 20_000

export function createApi(site: Site, subjects: Subject[]): Api {
  const actions = new Map(subjects.flatMap((subject) => Object.entries(subject.actions ?? {})))
  const reads = new Map(subjects.flatMap((subject) => Object.entries(subject.reads ?? {})))

  /** The conversation that each session shows, "0" for the list. */
  const views = new Map<number, { conversation: string; openedAt: number }>()

  function openedAt(sessionId: number, conversation: string): number {
    const before = views.get(sessionId)
    const isKnown = before?.conversation === conversation
    if (isKnown || !/^\d{1,15}$/.test(conversation)) return before?.openedAt ?? 0
    const view = { conversation, openedAt: before ? Date.now() / 1000 : 0 }
    views.set(sessionId, view)
    keepNewest(views, mostViews)
    return view.openedAt
  }

  async function run(name: string, request: FastifyRequest, reply: FastifyReply): Promise<Answer | StoredFile> {
    // Anybody may ask whether the site is there; it counts as no activity.
    if (name === 'ping') return {}
    const isWrite = request.method === 'POST'
    if (isWrite && !isFromOurPages(request)) throw new Refusal('forbidden')
    const action = (isWrite ? actions : reads).get(name)
    if (!action) throw new Refusal(actions.has(name) || reads.has(name) ? 'bad_request' : 'unknown_action')
    // Strangers send us no files.
    const caller = callerOf(site, request)
    const sent = await readFiles(site, caller, request)
    try {
      await afterOwnAnswers(caller.id, reply.raw)
      // In its turn: some records take as long to read as the longest answers to write.
      const form = { ...sent, fields: { ...query(request), ...sent.fields, ...recordIn(request.body) } }
      if (!forWhoeverAsks.includes(name)) requireSameAccount(site, caller, form)
      // What broke off on its way has taken none.
      const sentBytes = form.files.reduce((sum, { size }) => sum + size, String(request.body).length)
      if (form.files.length || sentBytes > usualBytes) takeRoom(caller.id, sentBytes)
      // A film comes in for minutes, and meanwhile its member may have been signed out.
      return await counted(`${caller.id} ${name}`, () => runFor(action, callerOf(site, request), form, request))
    } finally {
      await removeFiles(sent.files)
    }
  }

  /** What is stored before the first wait is the asker's: nothing else runs meanwhile. */
  function counted<T>(who: string, work: () => T): T {
    if (!mayAdd(who, 0)) throw new Refusal('disk_full')
    const before = site.db.size()
    try {
      return work()
    } finally {
      mayAdd(who, site.db.size() - before)
    }
  }

  async function runFor(
    action: Action,
    caller: ReturnType<typeof callerOf>,
    { fields, files }: Form,
    request: FastifyRequest,
  ): Promise<Answer | StoredFile> {
    const header = (name: string) => String(request.headers[name.toLowerCase()] ?? '')
    const fromClient = header('x-kvd-client-visible') !== ''
    const visible = header('x-kvd-client-visible') === '1'
    // A mere link may describe a device too, with the push token of whoever wrote it.
    const deviceId = fromClient
      ? unlessFull(
          () => noteDevice(site, caller, { fields, userAgent: header('user-agent'), address: request.ip }),
          caller.deviceId,
        )
      : caller.deviceId
    if (visible) site.presence.seen(caller.id, String(caller.sessionId), int(fields, '_'))
    return action(site, {
      caller: { ...caller, deviceId },
      fields,
      files,
      fromClient,
      visible,
      openedAt: openedAt(caller.sessionId, header('x-kvd-active-conversation')),
      header,
    })
  }

  return {
    async answer(request, reply) {
      const name = actionName(request)
      try {
        const answer = await run(name, request, reply)
        if (name === 'logout') forgetFiles(reply)
        if (answer instanceof StoredFile) return sendStoredFile(reply, answer)
        return await sendRecord(reply, 200, { ok: true, ...answer })
      } catch (failure) {
        if (isSessionOver(failure)) forgetFiles(reply)
        await readToTheEnd(request)
        return sendFailure(reply, `?api=${name}`, failure)
      }
    },
  }
}

/** The state tells a page that another member has signed in since, and whoever logs out there wants nobody signed in. */
const forWhoeverAsks = ['state', 'logout']

/** Nobody's page does anything in the name of whoever has signed in beside it. Links and pictures name no account. */
function requireSameAccount(site: Site, caller: Caller, { fields }: Form): void {
  const named = has(fields, 'photo_outbox_scope')
  if (named && fields.photo_outbox_scope !== photoOutboxScope(site, caller.id)) {
    throw new Refusal('photo_account_changed')
  }
}

/** Browsers keep pictures and films for weeks: whoever sits there next could open them by their addresses. */
const forgetFiles = (reply: FastifyReply) => reply.header('Clear-Site-Data', '"cache"')

export const asksForAction = (request: FastifyRequest): boolean => Object.hasOwn(query(request), 'api')

const query = (request: FastifyRequest) => request.query as Record<string, unknown>

/** '' for what cannot be the name of an action. */
function actionName(request: FastifyRequest): string {
  const name = String(query(request).api) || 'state'
  return /^[\w-]{1,80}$/.test(name) ? name : ''
}

/** Browsers name the page that posts or opens a socket; a page of another site cannot pass for ours. */
export function isFromOurPages(request: FastifyRequest): boolean {
  const own = `${request.protocol}://${request.host}`
  const origin = request.headers.origin ?? ''
  return URL.canParse(origin) && URL.canParse(own) && new URL(origin).origin === new URL(own).origin
}

async function readFiles(site: Site, { id }: Caller, request: FastifyRequest): Promise<Form> {
  if (!request.isMultipart()) return { fields: {}, files: [] }
  return afterOwnBodies(id, request.raw, () => readForm(request, site.settings.temporaryFolder))
}

/** The JSON record of a body; none at all for a request without one. */
function recordIn(body: unknown): Record<string, unknown> {
  if (typeof body !== 'string' || body === '') return {}
  let record
  try {
    record = JSON.parse(body)
  } catch {
    throw new Refusal('bad_request')
  }
  if (typeof record !== 'object' || record === null || Array.isArray(record)) throw new Refusal('bad_request')
  return record
}

/** A refused upload is still taken to its end, or its sender would see a broken connection in place of the answer. */
async function readToTheEnd({ raw }: FastifyRequest): Promise<void> {
  if (raw.readableEnded || raw.destroyed) return
  await new Promise((resolve) => raw.once('end', resolve).once('close', resolve).resume())
}

function sendRecord(reply: FastifyReply, status: number, record: Answer): Promise<FastifyReply> {
  reply.code(status).header('Cache-Control', 'no-store').type('application/json; charset=utf-8')
  return sendText(reply, JSON.stringify(record))
}

/** A refusal speaks for itself; anything else passes, so the client may try again. */
export function sendFailure(reply: FastifyReply, place: string, failure: unknown): Promise<FastifyReply> {
  if (failure instanceof Refusal) {
    return sendRecord(reply, 200, { ok: false, err: failure.code, ...failure.fields })
  }
  reportFailure(place, failure)
  const err = isBusy(failure) ? 'db_busy' : 'server_error'
  return sendRecord(reply, 500, { ok: false, err, retry: 1 })
}

export function sendStoredFile(reply: FastifyReply, { folder, name, headers }: StoredFile): FastifyReply {
  return reply
    .headers({ 'Cache-Control': 'private, max-age=3600', 'X-Content-Type-Options': 'nosniff', ...headers })
    .sendFile(name, folder, { contentType: !headers['Content-Type'], cacheControl: false })
}
