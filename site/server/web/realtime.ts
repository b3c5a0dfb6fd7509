/**
 * The socket of the chat client. It carries no content: the server says that something changed, the client asks. What
 * a client says itself is only a hint, passed on when the server has not said the same already.
 */
import type { WebsocketHandler } from '@fastify/websocket'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { WebSocket } from 'ws'
import { conversationOfToken } from '../conversations/channels.ts'
import { memberIdsOf } from '../conversations/conversation-access.ts'
import { atMost } from '../ground/at-most.ts'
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
/** Whoever takes in so little has gone, or means ill. */
const mostWaitingBytes = 1024 * 1024
/** Of one member. Hidden pages close theirs, but a phone on the move leaves dead ones behind. */
const mostSockets = 20

/** Of one member within this time. To follow conversations means work for the site, and hints mean work for others. */
const limitedMs = 10_000
const [mostFrames, mostSubscriptions, mostHints] = [200, 30, 30]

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

interface ClientConnection extends Connection {
  /** At once, without waiting for the client to agree. */
  drop(): void
}

/** By connection, oldest first, the conversations whose hints it gets. */
type Subscriptions = Map<ClientConnection, Set<number>>

interface Channel extends Site {
  subscriptions: Subscriptions
  maySpeak(memberId: number): boolean
  maySubscribe(memberId: number): boolean
  mayHint(memberId: number): boolean
}

export function installRealtime(app: FastifyInstance, site: Site): void {
  const channel = {
    ...site,
    subscriptions: new Map(),
    maySpeak: atMost(mostFrames, limitedMs),
    maySubscribe: atMost(mostSubscriptions, limitedMs),
    mayHint: atMost(mostHints, limitedMs),
  }
  installSocket(app, site, realtimePath, (socket, request) => open(channel, socket, request))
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

function open(channel: Channel, socket: WebSocket, request: FastifyRequest): void {
  const { hub, subscriptions } = channel
  const { id: memberId, sessionId } = callerOf(channel, request)
  const connection: ClientConnection = {
    memberId,
    sessionId,
    send: ({ kind, cid = 0, mid = 0 }) => sendFrame(socket, { type: 'event', kind, cid, mid, ts: Date.now() }),
    close: () => socket.close(4001, 'session ended'),
    drop: () => socket.terminate(),
  }
  const silence = setTimeout(connection.drop, silenceMs).unref()

  const before = [...subscriptions.keys()].filter((other) => other.memberId === memberId)
  if (before.length >= mostSockets) before[0]!.drop()
  hub.connect(connection)
  subscriptions.set(connection, new Set())

  socket.on('message', (data) => {
    silence.refresh()
    if (!channel.maySpeak(memberId)) return
    const frame = frameIn(String(data))
    if (frame.type === 'ping') sendFrame(socket, { type: 'pong' })
    if (frame.type === 'subscribe' && channel.maySubscribe(memberId)) {
      subscriptions.set(connection, channelsIn(channel, memberId, frame.channels))
    }
    if (frame.type === 'event' && channel.mayHint(memberId)) passOn(channel, connection, frame)
  })
  socket.on('close', () => {
    clearTimeout(silence)
    hub.disconnect(connection)
    subscriptions.delete(connection)
  })
  // An error is followed by the close above.
  socket.on('error', () => {})
}

function sendFrame(socket: WebSocket, frame: Record<string, unknown>): void {
  if (socket.readyState !== socket.OPEN) return
  if (socket.bufferedAmount > mostWaitingBytes) socket.terminate()
  else socket.send(JSON.stringify(frame))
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
function passOn(channel: Channel, from: Connection, frame: Record<string, unknown>): void {
  const { db, hub, subscriptions } = channel
  const cid = conversationOfToken(channel, from.memberId, frame.channel)
  if (!cid || !hintedKinds.has(frame.kind)) return
  const kind = frame.kind as EventKind
  if (hub.announcedLately(kind, cid)) return
  const members = new Set(memberIdsOf(db, cid))
  if (!members.has(from.memberId)) return
  const mid = Number.isSafeInteger(frame.mid) ? Number(frame.mid) : 0
  for (const [connection, conversations] of subscriptions) {
    if (connection === from || !conversations.has(cid) || !members.has(connection.memberId)) continue
    connection.send({ kind, cid, mid })
  }
}

export const socketOptions = {
  maxPayload: longestFrameBytes,
  // What comes in splinters takes many times its size.
  maxFragments: 100,
  maxBufferedChunks: 1000,
  // Phones that have lost their line never say goodbye, and a site that stops waits for them.
  closeTimeout: 3000,
}
