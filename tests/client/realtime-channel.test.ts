/*
 * Drives the realtime channel against sockets whose other end is played by the tests. Frames that
 * the channel sends are collected on the socket, and the tests call its handlers to open it, speak
 * or close it. One channel is installed for all tests and keeps its tokens from one to the next,
 * while each test begins by making it connect anew. Spies record what the channel reports to the
 * rest of the page. The test with real requests also covers how answers of the api turn into
 * announcements.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { publish } from '../../src/core/page.ts'
import {
  restRealtime,
  wakeRealtime,
  installRealtime,
  kvdQxRtOpen,
  kvdQxRtPoke,
  KVDPelorixRealtime,
} from '../../src/core/wire/realtime-channel.ts'
import { followRealtime } from '../../src/core/wire/realtime-socket.ts'
import { api } from '../../src/core/wire/transport.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { followPage } from './rooms.ts'

const BrowserSocket = window.WebSocket
const sockets: SiteSocket[] = []

/** The site's end of a socket: it opens, speaks and closes when a test says so. */
class SiteSocket {
  /**
   * These stay null until the channel sets them; calling one is how a test speaks for the site.
   */
  onopen: (() => void) | null = null
  onmessage: ((event: { data: string }) => void) | null = null
  onclose: (() => void) | null = null
  heard: Record<string, unknown>[] = []
  constructor(readonly address: string) {
    sockets.push(this)
  }
  send(frame: string): void {
    this.heard.push(JSON.parse(frame))
  }
  close = vi.fn()
  /**
   * Events are told apart by their kind, while frames such as hello or ping have only a type.
   */
  kinds = (): unknown[] => this.heard.map((frame) => frame.kind ?? frame.type)
}

/**
 * Forty characters make a token that the channel accepts; shorter ones are dropped.
 */
const token = (letter: string): string => letter.repeat(40)
const newest = (): SiteSocket => sockets.at(-1)!

const seen = { event: vi.fn(), turned: vi.fn(), opened: vi.fn(), pinged: vi.fn(), hiding: vi.fn() }

beforeAll(() => {
  startPage()
  // This first call must come before the address is published, as it checks the page without a
  // channel. The imported name is a live binding, so after the second call the same name gives the
  // channel.
  installRealtime()
  expect(KVDPelorixRealtime, 'a page without an address has no channel').toBeUndefined()
  expect(kvdQxRtPoke('state', 0, { global: true })).toBe(false)
  window.WebSocket = SiteSocket as unknown as typeof WebSocket
  // The blanks are there to be trimmed: the socket must later be opened with the bare address.
  publish('__kvdPelorixRealtimeUrl', ' wss://site.example/realtime ')
  followRealtime(seen)
  installRealtime()
  followPage([wakeRealtime], [restRealtime])
})

afterAll(() => {
  KVDPelorixRealtime!.close()
  window.WebSocket = BrowserSocket
})

beforeEach(() => {
  startPage()
  vi.useFakeTimers()
  // Comes after the clock is faked, so that timers of the new connection run on it. The spies are
  // cleared last, or they would count what this restart reports.
  KVDPelorixRealtime!.networkChanged(true)
  vi.clearAllMocks()
})

afterEach(() => vi.useRealTimers())

test('an opened socket greets, subscribes in order of the conversations, and pings', () => {
  // Of four entries two remain: 3 without its blanks, then 12. The token of 5 is too short and x
  // is no conversation number. So the channels are a, then b, though 12 was written first.
  KVDPelorixRealtime!.updateChannels({ 12: token('b'), 3: ` ${token('a')} `, 5: 'short', x: token('c') })
  expect(kvdQxRtOpen()).toBe(false)
  newest().onopen!()
  expect(newest().address).toBe('wss://site.example/realtime')
  expect(newest().heard).toEqual([{ type: 'hello' }, { type: 'subscribe', channels: [token('a'), token('b')] }])
  expect(kvdQxRtOpen()).toBe(true)
  expect(seen.turned).toHaveBeenCalledWith(true)
  vi.advanceTimersByTime(25_000)
  expect(newest().heard.at(-1)!.type).toBe('ping')
  expect(seen.pinged).toHaveBeenCalledOnce()
})

test('events are handed on with their defaults, everything else is ignored', () => {
  newest().onopen!()
  const dispatched = vi.fn()
  window.addEventListener('KVDPelorixRealtimeEvent', dispatched, { once: true })
  // Text that is no JSON, JSON that is no frame, and a pong pass without effect. The last one
  // lacks nearly everything: its kind becomes state, the text 7 a number, mid 0, and the time is
  // now, which the fixed clock lets the test compare exactly.
  for (const data of ['no frame', '[]', '{"type":"pong"}', '{"type":"event","cid":"7"}']) newest().onmessage!({ data })
  expect(seen.event).toHaveBeenCalledExactlyOnceWith({ kind: 'state', cid: 7, mid: 0, ts: Date.now() })
  expect(dispatched).toHaveBeenCalledOnce()
})

test('a lost socket comes back; from the third failure in a row it pauses', () => {
  newest().onopen!()
  vi.clearAllMocks()
  newest().onclose!()
  expect(seen.turned).toHaveBeenCalledExactlyOnceWith(false)
  // The longest that each wait may take. Within it exactly one new socket must appear, which then
  // closes without ever having opened.
  const failures = [2100, 2760, 5900, 10_900]
  for (const longestWait of failures) {
    const before = sockets.length
    vi.advanceTimersByTime(longestWait)
    expect(sockets).toHaveLength(before + 1)
    newest().onclose!()
  }
  expect(KVDPelorixRealtime!.isCoolingDown()).toBe(true)
  expect(seen.turned, 'failing to open changes nothing for the loops').toHaveBeenCalledOnce()
  // A change of network ends the pause: the new socket is there without any time passing.
  KVDPelorixRealtime!.networkChanged()
  newest().onopen!()
  expect(seen.opened).toHaveBeenLastCalledWith(true)
})

test('hiding the page says good-bye before it closes; showing it reconnects at once', () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get')
  const turn = (state: DocumentVisibilityState) => {
    visibility.mockReturnValue(state)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const first = newest()
  first.onopen!()
  // Runs inside the callback itself, to show that the socket can still send at that moment.
  // Closing first would swallow the good-bye.
  seen.hiding.mockImplementationOnce(() => expect(kvdQxRtOpen()).toBe(true))
  turn('hidden')
  expect(seen.hiding).toHaveBeenCalledOnce()
  expect(first.close).toHaveBeenCalledOnce()
  // A closed socket normally comes back within seconds, but not while the page is hidden.
  vi.advanceTimersByTime(60_000)
  expect(newest()).toBe(first)

  turn('visible')
  const second = newest()
  expect(second).not.toBe(first)
  second.onopen!()
  // Sockets may report their end long after they were replaced. Only the current one may change
  // whether the channel counts as open.
  first.onclose!()
  expect(kvdQxRtOpen(), 'the late end of the old socket leaves the new one alone').toBe(true)
  visibility.mockRestore()
})

test('own changes are announced on the channel that the answer names', async () => {
  // The requests below run their course in real time and would hang on the faked clock.
  vi.useRealTimers()
  chat.state = sampleState({ realtime_channels: { 1: token('a'), 2: token('b') } })
  KVDPelorixRealtime!.updateChannels(chat.state.realtime_channels)
  newest().onopen!()
  newest().heard = []

  // The answer names a new channel for conversation 1. It has to be subscribed first, in the place
  // of the old token, and the event then goes out on it.
  site.answer('react', { ok: true, message_id: 55, realtime_channel: token('n') })
  await api('react', { conversation_id: 1 })
  expect(newest().heard).toEqual([
    { type: 'subscribe', channels: [token('n'), token('b')] },
    { type: 'event', kind: 'reaction', cid: 1, mid: 55, channel: token('n'), ts: expect.any(Number) },
  ])

  newest().heard = []
  // The number after "after" decides whether the answer allows a read mark, so the same request
  // can be silent with 0 and announce seen with 1.
  site.answer('messages', ({ query }) => ({ ok: true, marked_read: 2, read_mark_allowed: Number(query.get('after')) }))
  await api('messages&conversation_id=2&after=0', {}, 'GET')
  await api('send', { conversation_id: 2 })
  await api('edit_message', { conversation_id: 9 })
  expect(newest().heard, 'silent reads, sends, and conversations without a channel').toEqual([])
  await api('messages&conversation_id=2&after=1', {}, 'GET')
  // Two requests for the state in a row announce presence only once. Presence and state concern no
  // single conversation and so carry no channel.
  await api('state', {}, 'GET')
  await api('state', {}, 'GET')
  await api('create_private', { name: 'Réka' })
  expect(newest().kinds()).toEqual(['seen', 'presence', 'state'])
  expect(newest().heard.map((frame) => frame.channel)).toEqual([token('b'), undefined, undefined])

  // Modules of the page take ids from addresses and forms.
  KVDPelorixRealtime!.poke('message', '2' as unknown as number, { channel: 'broken' })
  expect(newest().heard.at(-1)).toMatchObject({ cid: 2, channel: token('b') })
})

test('a socket that died without a word is replaced', () => {
  const socket = newest()
  socket.onopen?.()
  // The first ping goes out at 25 seconds and is answered. At 37.5 the socket is kept; the next
  // ping, at 50, gets no answer, and by 62.5 a new socket has taken over.
  vi.advanceTimersByTime(25_500)
  expect(socket.kinds()).toContain('ping')
  socket.onmessage?.({ data: '{"type":"pong"}' })
  vi.advanceTimersByTime(12_000)
  expect(newest(), 'it answers its pings').toBe(socket)
  vi.advanceTimersByTime(25_000)
  const second = newest()
  expect(second).not.toBe(socket)
  expect(socket.close).toHaveBeenCalled()
  second.onopen?.()
  // The second socket has never answered a ping, so silence proves nothing and it is kept. Without
  // this rule, a server that knows no pings would cause a reconnect again and again.
  vi.advanceTimersByTime(120_000)
  expect(newest(), 'perhaps this server answers no pings').toBe(second)
})
