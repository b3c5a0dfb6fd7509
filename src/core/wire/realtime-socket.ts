/**
 * The one WebSocket to the site: opening, staying open, subscribing, sending and hearing short frames. It carries
 * no content, only word that something changed; what is done about it is the followers' business.
 */
import { sinceMs, stretch } from '../clock.ts'
import { subjectFollowers } from '../followers.ts'
import { guard } from '../guard.ts'
import { $, pageGlobal, qxPageVisible } from '../page.ts'
import { isRecord, num, parseJson, trimmed } from '../text.ts'
import { sessionHasEnded } from './session-end.ts'

export interface RealtimeEvent {
  kind: string
  /** The conversation, 0 for none. */
  cid: number
  /** The message, 0 for none. */
  mid: number
  /** In ms. */
  ts: number
}

/** What a room above does about the channel. All are optional; followers are called in their order. */
interface RealtimeFollower {
  event?(event: RealtimeEvent): void
  /** The socket opened or closed: polling periods change. */
  turned?(open: boolean): void
  /** It listens now. What happened before, since the last answer of the site, was not told. */
  opened?(again: boolean): void
  /** Every 25 s while the socket is open. */
  pinged?(): void
  /** The page was hidden: the socket closes next. */
  hiding?(): void
}

const firstBackoffMs = 1200
const longestBackoffMs = 22_000
const pingMs = 25_000
/** The longest that an answer to a ping takes on a slow phone network. */
const pongMs = 10_000
/** A connection that ends sooner has failed. */
const healthyMs = 15_000
const mostChannels = 512

const channel = subjectFollowers<RealtimeFollower>()
export const followRealtime = channel.add
export const tellRealtime = channel.tell
const channels = new Map<number, string>()

let socket: WebSocket | undefined
/** The socket has opened and not closed yet. */
let live = false
let openedBefore = false
/** Something has come since the last ping. */
let isHeard = false
/** A server that never answers pings costs one connection, not one every time. */
let replacesSilent = true
let closedByUs = false
let backoffMs = firstBackoffMs
let failures = 0
const cooldown = stretch()
let reconnectTimer = 0
let pingTimer = 0

export const isToken = (token: string): boolean => /^[\w-]{40,64}$/.test(token)

export const channelOf = (conversation: number): string => channels.get(conversation) ?? ''

const address = (): string => trimmed(pageGlobal('__kvdPelorixRealtimeUrl'))

/** The page has a channel, and a signed-in member who may use it. */
export const realtimeAllowed = (): boolean =>
  !sessionHasEnded() &&
  !pageGlobal('__kvdPelorixRealtimeDisabled') &&
  address() !== '' &&
  $('kvdPelorixPanel') !== null &&
  !document.querySelector('.kvdQxLoginModern, .kvdQxLoginCard')

export const isOpen = (): boolean => live

export const isCoolingDown = (): boolean => cooldown.runs()

/** Opens a socket unless there is one; on a hidden page only when forced. */
export function connect(force = false): void {
  if (!realtimeAllowed() || !(qxPageVisible() || force)) return
  if (isCoolingDown()) return schedule()
  if (socket) return
  closedByUs = false
  const startedAt = Date.now()
  const next = guard(() => new WebSocket(address()))
  if (!next) return schedule()
  socket = next
  next.onopen = welcome
  next.onmessage = ({ data }) => hear(String(data))
  // After an error the browser closes the socket by itself.
  next.onclose = () => lose(next, startedAt)
}

/** The page is shown again, or the member came back to it. */
export function reconnect(): void {
  closedByUs = false
  connect()
}

function welcome(): void {
  const again = openedBefore
  openedBefore = true
  live = true
  forgetFailures()
  send({ type: 'hello' })
  subscribe()
  clearInterval(pingTimer)
  pingTimer = window.setInterval(() => {
    ping()
    tellRealtime((follower) => follower.pinged?.())
  }, pingMs)
  tellRealtime((follower) => follower.turned?.(true))
  tellRealtime((follower) => follower.opened?.(again))
}

/** A connection can die without a word, also before its first ping was answered. */
function ping(): void {
  const asked = socket
  isHeard = false
  send({ type: 'ping', ts: Date.now() })
  setTimeout(() => {
    if (!live || socket !== asked || isHeard || !replacesSilent) return
    replacesSilent = false
    networkChanged()
  }, pongMs)
}

function forgetFailures(): void {
  backoffMs = firstBackoffMs
  failures = 0
  cooldown.end()
}

/** Also called for a socket that a newer one has replaced: its failure counts, the newer one stays. */
function lose(lost: WebSocket, startedAt: number): void {
  if (lost === socket) drop()
  failures = sinceMs(startedAt) >= healthyMs ? 0 : failures + 1
  if (failures >= 3) cooldown.begin(Math.min(60_000, 5000 * 2 ** Math.min(4, failures - 3)))
  schedule()
}

function drop(): void {
  const wasLive = live
  socket = undefined
  live = false
  clearInterval(pingTimer)
  if (wasLive) tellRealtime((follower) => follower.turned?.(false))
}

/** Tries again later, each time later than before. */
function schedule(): void {
  if (!realtimeAllowed() || closedByUs || !qxPageVisible()) return
  clearTimeout(reconnectTimer)
  const wait = Math.max(backoffMs, cooldown.leftMs()) + Math.floor(Math.random() * 900)
  reconnectTimer = window.setTimeout(connect, wait)
  backoffMs = Math.min(longestBackoffMs, Math.floor(1.55 * backoffMs))
}

/** Closes the channel until the page is shown again. */
export function close(): void {
  closedByUs = true
  clearTimeout(reconnectTimer)
  const old = socket
  drop()
  old?.close()
}

/** Another network, or none: the old socket is dead, though it may not know it for minutes. */
export function networkChanged(online = true): void {
  if (!realtimeAllowed()) return
  clearTimeout(reconnectTimer)
  closedByUs = false
  forgetFailures()
  const old = socket
  if (old) old.onopen = old.onmessage = old.onclose = null
  drop()
  old?.close(1000, 'network-change')
  if (online) connect(true)
}

/** Takes the conversations' tokens over, in place of all earlier ones. */
export function updateChannels(tokens: Record<string, unknown> | null | undefined): void {
  const before = [...channels].join()
  channels.clear()
  for (const [id, token] of Object.entries(tokens ?? {})) {
    if (num(id) > 0 && isToken(trimmed(token))) channels.set(num(id), trimmed(token))
  }
  // Every state brings them, and the server looks at each.
  if ([...channels].join() !== before) subscribe()
}

function subscribe(): void {
  const ids = [...channels.keys()].sort((one, other) => one - other)
  send({ type: 'subscribe', channels: ids.slice(0, mostChannels).map(channelOf) })
}

/** Sends a frame; false when the channel is closed. */
export function send(frame: Record<string, unknown>): boolean {
  if (live) socket?.send(JSON.stringify(frame))
  return live
}

function hear(text: string): void {
  isHeard = true
  const frame = parseJson(text)
  if (!isRecord(frame)) return
  if (frame.type === 'pong') replacesSilent = true
  if (frame.type !== 'event') return
  const event: RealtimeEvent = {
    kind: trimmed(frame.kind) || 'state',
    cid: num(frame.cid),
    mid: num(frame.mid),
    ts: num(frame.ts) || Date.now(),
  }
  dispatchEvent(new CustomEvent('KVDPelorixRealtimeEvent', { detail: event }))
  tellRealtime((follower) => follower.event?.(event))
}
