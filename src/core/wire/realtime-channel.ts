/**
 * The realtime channel as the rest of the client uses it: whether it is open, and how to let other members know of a
 * change at once. Pages that name no realtime address have none; then everything works by polling.
 */
import { chat } from '../chat.ts'
import { publish, qxPageVisible } from '../page.ts'
import type { ApiResult } from '../records.ts'
import { num, trimmed } from '../text.ts'
import { type Departure } from '../wake.ts'
import {
  channelOf,
  close,
  connect,
  isCoolingDown,
  isOpen,
  isToken,
  networkChanged,
  realtimeAllowed,
  reconnect,
  send,
  tellRealtime,
  updateChannels,
} from './realtime-socket.ts'

const firstConnectMs = 350

interface PokeExtra {
  mid?: number
  channel?: string
  /** For everybody instead of one conversation's members. */
  global?: boolean
}

const channel = {
  isOpen,
  connect,
  networkChanged,
  close,
  poke,
  updateChannels,
  refreshTimers: () => tellRealtime((follower) => follower.turned?.(isOpen())),
  isCoolingDown,
}

/** The channel, also on the window for modules of the page; undefined where the page has none. */
export let KVDPelorixRealtime: typeof channel | undefined

/** Sets the channel up if the page has one. */
export function installRealtime(): void {
  if (!realtimeAllowed()) return
  KVDPelorixRealtime = channel
  publish('KVDPelorixRealtime', channel)
  setTimeout(connect, firstConnectMs)
}

/** The page is shown again, or the member came back to it. */
export function wakeRealtime(): void {
  if (KVDPelorixRealtime && qxPageVisible() && realtimeAllowed()) reconnect()
}

/** On a hidden page the channel rests, after a last word. */
export function restRealtime(reason: Departure): void {
  if (!KVDPelorixRealtime || reason !== 'visibility_hidden') return
  tellRealtime((follower) => follower.hiding?.())
  close()
}

export const kvdQxRtOpen = (): boolean => Boolean(KVDPelorixRealtime?.isOpen())

/**
 * A conversation's token, "" for none. One that an answer brings is newer than the one we have and replaces it.
 */
export function kvdQxRtChannelForCid(conversation: number, answer?: ApiResult): string {
  const brought = trimmed(answer?.realtime_channel)
  if (!isToken(brought)) return knownToken(conversation)
  if (chat.state && conversation > 0 && brought !== knownToken(conversation)) {
    chat.state.realtime_channels = { ...chat.state.realtime_channels, [conversation]: brought }
    updateChannels(chat.state.realtime_channels)
  }
  return brought
}

function knownToken(conversation: number): string {
  const token = trimmed(chat.state?.realtime_channels?.[conversation])
  return isToken(token) ? token : ''
}

/** Tells the others that something changed in a conversation; false when the word did not go out. */
export function kvdQxRtPoke(kind: string, conversation: number = chat.current, extra: PokeExtra = {}): boolean {
  if (!KVDPelorixRealtime) return false
  const token = extra.global || extra.channel ? extra.channel : knownToken(conversation)
  return poke(kind, conversation, { ...extra, channel: token })
}

const kindsForEverybody = ['state', 'presence']

function poke(kind = 'state', conversation = 0, { global, channel, ...fields }: PokeExtra = {}): boolean {
  const named = trimmed(channel)
  const token = global ? '' : isToken(named) ? named : channelOf(num(conversation))
  if (!token && !(global && kindsForEverybody.includes(kind))) return false
  const frame = { type: 'event', kind, cid: num(conversation), ts: Date.now(), ...fields }
  return send(token ? { ...frame, channel: token } : frame)
}

let announced = false

/** Lets the others see that this member came (once) or goes. */
export function kvdQxRtAnnouncePresenceV660(online: boolean): boolean {
  if (online && announced) return false
  announced = false
  const sent = kvdQxRtPoke('presence', 0, { global: true })
  announced = online && sent
  return sent
}
