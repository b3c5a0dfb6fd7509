/**
 * The socket of the chat client. It carries no content: the server says that something changed, the client asks. What
 * a client says itself is only a hint, passed on when the server has not said the same already.
 */
import type { WebsocketHandler } from '@fastify/websocket'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { WebSocket } from 'ws'
import { conversationOfToken } from '../conversations/channels.ts'
import { memberIdsOf } from '../conversations/conversation-access.ts'
import type { Connection, EventKind } from '../ground/hub.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { callerOf } from '../members/sessions.ts'
import { isFromOurPages } from './api.ts'

export const realtimePath = '/chat/realtime'

const mostChannels = 512
const longestFrameBytes = 64 * 1024
/** The client speaks every 25 s; a socket that has said nothing for so long leads nowhere. */
const silenceMs = 90_000
const mostHints = 30
const hintsPerMs = 10_000

/**
 * Hints come from members' clients, so nothing that rings, touches everybody or takes a message from the screen is among
 * them.
 */
const hintedKinds = new Set<unknown>([
  'message',
  'message_edit',
  'reaction',
  'seen',
  'typing_on',
  'typing_off',
  'state',
] satisfies EventKind[])

/** By connection, the conversations whose hints it gets. */
type Subscriptions = Map<Connection, Set<number>>

export function installRealtime(app: FastifyInstance, site: Site): void {
  const subscriptions: Subscriptions = new Map()

  installSocket(app, site, realtimePath, (socket, request) => open(site, subscriptions, socket, request))
}

/** Only our own pages get in, and only for a signed-in member. */
export function installSocket(app: FastifyInstance, site: Site, url: string, wsHandler: WebsocketHandler): void {
  app.route({
    method: 'GET',
    url,
    preValidation(request, _, done) {
      if (!isFromOurPages(request)) throw new Refusal('forbidden')
      callerOf(site, request)
      done()
    },
    handler: (_, reply) => reply.callNotFound(),
    wsHandler,
  })
}

function open(site: Site, subscriptions: Subscriptions, socket: WebSocket, request: FastifyRequest): void {
  const caller = callerOf(site, request)
  const connection: Connection = {
    memberId: caller.id,
    sessionId: caller.sessionId,
    send: ({ kind, cid = 0, mid = 0 }) => sendFrame(socket, { type: 'event', kind, cid, mid, ts: Date.now() }),
    close: () => socket.close(4001, 'session ended'),
  }
  const silence = setTimeout(() => socket.terminate(), silenceMs).unref()
  const mayHint = limit(mostHints, hintsPerMs)

  site.hub.connect(connection)
  subscriptions.set(connection, new Set())

  socket.on('message', (data) => {
    silence.refresh()
    const frame = frameIn(String(data))
    if (frame.type === 'ping') sendFrame(socket, { type: 'pong' })
    if (frame.type === 'subscribe') subscriptions.set(connection, channelsIn(site, caller.id, frame.channels))
    if (frame.type === 'event' && mayHint()) passOn(site, subscriptions, connection, frame)
  })
  socket.on('close', () => {
    clearTimeout(silence)
    site.hub.disconnect(connection)
    subscriptions.delete(connection)
  })
  // An error is followed by the close above.
  socket.on('error', () => {})
}

function sendFrame(socket: WebSocket, frame: Record<string, unknown>): void {
  if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame))
}

function frameIn(text: string): Record<string, unknown> {
  try {
    const frame: unknown = JSON.parse(text)
    return typeof frame === 'object' && frame !== null ? (frame as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}

function channelsIn(site: Site, memberId: number, tokens: unknown): Set<number> {
  const list = Array.isArray(tokens) ? tokens.slice(0, mostChannels) : []
  const conversations = new Set(list.map((token) => conversationOfToken(site, memberId, token)))
  conversations.delete(0)
  return conversations
}

/** A hint reaches those who are in the conversation now and have subscribed to it. */
function passOn(site: Site, subscriptions: Subscriptions, from: Connection, frame: Record<string, unknown>): void {
  const cid = conversationOfToken(site, from.memberId, frame.channel)
  if (!cid || !hintedKinds.has(frame.kind)) return
  const kind = frame.kind as EventKind
  if (site.hub.announcedLately(kind, cid)) return
  const members = new Set(memberIdsOf(site.db, cid))
  if (!members.has(from.memberId)) return
  const mid = Number.isSafeInteger(frame.mid) ? Number(frame.mid) : 0
  for (const [connection, conversations] of subscriptions) {
    if (connection === from || !conversations.has(cid) || !members.has(connection.memberId)) continue
    connection.send({ kind, cid, mid })
  }
}

/** Answers false once it was asked too often within the time. */
function limit(most: number, withinMs: number): () => boolean {
  let startedAt = 0
  let count = 0
  return () => {
    const now = Date.now()
    if (now - startedAt > withinMs) {
      startedAt = now
      count = 0
    }
    return ++count <= most
  }
}

export const socketOptions = { maxPayload: longestFrameBytes }
