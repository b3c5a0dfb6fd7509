/*
 * Checks how the client decides whether it is connected, against a scripted site and a clock that
 * the tests move by hand. A failed request or a hint from the browser starts a probe, and it takes
 * failed probes to report a loss, which then reaches the strip and the call button. The listeners
 * are installed once for all cases, so what the client knows carries over from case to case and is
 * brought back to "connected" before each. The last case covers polling, which waits while a
 * deletion is unanswered.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { kvdQxSyncVoiceHeadNetworkStateV545 } from '../../src/conversation/calls/call-buttons.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import { onNetworkShown } from '../../src/core/wire/network-strip.ts'
import {
  followNetwork,
  installNetwork,
  kvdQxIsDefinitelyOfflineV537,
  kvdQxNativeNetworkChangedV537,
  kvdQxNetMark,
  kvdQxProbeConnectivityV537,
} from '../../src/core/wire/network.ts'
import {
  duringDeletion,
  kvdQxArmDeleteCritical,
  onDeleteCriticalEnd,
  qxCanPoll,
} from '../../src/core/wire/poll-permission.ts'
import { api } from '../../src/core/wire/transport.ts'
import { privateWith, sampleState, site, startPage } from './fixtures.ts'

/**
 * Handing the site an error as its answer makes the request fail as without a network. The awaited
 * `api` calls don't throw it on, so the cases need no catch.
 */
const dead = new TypeError('no network')
const seen = { reached: vi.fn(), lost: vi.fn(), probed: vi.fn(), handover: vi.fn(), phoneOnline: vi.fn() }
/**
 * The client reads this through a function, so a case can change it without connecting its
 * listeners again.
 */
let queued = false

/**
 * A hidden strip counts as empty, whatever text it still holds.
 */
const strip = (): string => ($('kvdQxNetStrip')!.hidden ? '' : $('kvdQxNetStrip')!.textContent)

beforeAll(() => {
  // The clock is replaced before anything is installed, so timers started by the installation obey
  // the tests too.
  vi.useFakeTimers()
  followNetwork({ ...seen, waiting: () => queued })
  onNetworkShown(kvdQxSyncVoiceHeadNetworkStateV545)
  installNetwork()
})

beforeEach(async () => {
  startPage()
  kvdQxNetMark(true)
  // Timers left from the case before run out here. The requests and calls are cleared afterwards,
  // so that none of these leftovers are counted.
  await vi.advanceTimersByTimeAsync(5000)
  site.requests = []
  vi.clearAllMocks()
})

afterEach(() => {
  queued = false
})

afterAll(() => vi.useRealTimers())

/**
 * One failed request sets the probing going, and the 880 ms that follow are enough for the loss to
 * be established, though not yet for the strip to show it.
 */
async function loseNetwork(): Promise<void> {
  site.answer('ping', dead)
  site.answer('state', dead)
  await api('state', {}, 'GET')
  await vi.advanceTimersByTimeAsync(180 + 700)
}

test('one failed request, or a word of the browser, only makes the client look', async () => {
  site.answer('state', dead)
  await api('state', {}, 'GET')
  await vi.advanceTimersByTimeAsync(2000)
  // The failed request leads to a single probe, which gets through, so there is no second. The
  // browser's own event adds one more, making two.
  expect(site.asked('ping')).toHaveLength(1)
  dispatchEvent(new Event('offline'))
  await vi.advanceTimersByTimeAsync(2000)
  expect(site.asked('ping')).toHaveLength(2)
  expect(seen.lost).not.toHaveBeenCalled()
  expect(strip()).toBe('')
})

test('two failed probes show the loss, the first answer its end', async () => {
  chat.currentConv = privateWith('Bence', 1)
  page.voiceHeadBtn!.dataset.kvdVoiceContextReady = '1'
  await loseNetwork()
  expect(kvdQxIsDefinitelyOfflineV537()).toBe(true)
  expect(seen.lost).toHaveBeenCalledOnce()
  // The listeners know of the loss at once, but the strip holds back for a while. A short gap thus
  // passes without a message.
  expect(strip()).toBe('')
  await vi.advanceTimersByTimeAsync(900)
  expect(strip()).toBe('Offline')
  expect(page.voiceHeadBtn).toMatchObject({ disabled: true, title: 'Offline – hívás nem indítható' })

  // An error page from a gateway is a response, but not one from the site, so it must not end the
  // offline state.
  site.answer('state', new Response('<title>Bad gateway</title>', { status: 502 }))
  await api('state', {}, 'GET')
  expect(strip()).toBe('Offline')

  site.answer('ping', { ok: true })
  // With fake timers, `waitFor` moves the clock between its checks, and so the next probe comes
  // due.
  await vi.waitFor(() => expect(strip()).toBe('Újra online'))
  expect(seen.reached).toHaveBeenCalledExactlyOnceWith(true)
  expect(seen.probed).toHaveBeenCalledExactlyOnceWith(true)
  expect(page.voiceHeadBtn).toMatchObject({ disabled: false, title: 'Hanghívás indítása' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(strip()).toBe('')
})

test('a probe that fails after another request got through proves nothing', async () => {
  let fail = (_failure: Error): void => {}
  // The probe is left open and gets its failure only after another request has succeeded. The
  // newer success outweighs it: the probe reports true, and no further one follows within three
  // seconds.
  site.answer('ping', () => new Promise((resolve) => (fail = resolve)))
  const probe = kvdQxProbeConnectivityV537()
  await vi.advanceTimersByTimeAsync(10)
  await api('state', {}, 'GET')
  fail(dead)
  expect(await probe).toBe(true)
  await vi.advanceTimersByTimeAsync(3000)
  expect(site.asked('ping')).toHaveLength(1)
})

test('the phone changing its network voids what is under way', async () => {
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'wifi' })
  await vi.advanceTimersByTimeAsync(100)
  expect(seen.phoneOnline).toHaveBeenLastCalledWith(false)

  // This probe never gets an answer, so nothing but the phone's report can end it. It ends as
  // false, yet the client does not take itself for offline, even though the report says `online:
  // false`.
  site.answer('ping', () => new Promise(() => {}))
  const probe = kvdQxProbeConnectivityV537()
  const detail = { online: false, network_handle: 'mobile' }
  dispatchEvent(new CustomEvent('kvd-native-network', { detail }))
  expect(await probe).toBe(false)
  expect(seen.handover).toHaveBeenCalledOnce()
  expect(kvdQxIsDefinitelyOfflineV537()).toBe(false)
  site.answer('ping', { ok: true })
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'mobile' })
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'mobile' })
  expect(seen.phoneOnline.mock.calls).toEqual([[false], [true], [false]])
})

test('probing goes on while something waits to be sent', async () => {
  queued = true
  await vi.advanceTimersByTimeAsync(15_000)
  // Nothing has failed here. The waiting item alone keeps the probes coming, three of them in 15
  // seconds.
  expect(site.asked('ping')).toHaveLength(3)
})

test('a deletion holds polling back until the site has answered it, and then says so', async () => {
  const resume = vi.fn()
  onDeleteCriticalEnd(resume)
  chat.state = sampleState()
  kvdQxArmDeleteCritical(1800)
  kvdQxArmDeleteCritical(450)
  let answer = () => {}
  const deletion = duringDeletion(new Promise<void>((answered) => (answer = answered)))
  expect(qxCanPoll()).toBe(false)
  // Both armed times, 1800 and 450 ms, have passed by now. What still holds polling back is the
  // unanswered deletion.
  await vi.advanceTimersByTimeAsync(2500)
  expect(resume).not.toHaveBeenCalled()
  answer()
  await deletion
  // Polling is allowed as soon as the deletion settles, while the listener is told shortly after,
  // and once although two times were armed.
  expect(qxCanPoll()).toBe(true)
  await vi.advanceTimersByTimeAsync(300)
  expect(resume).toHaveBeenCalledOnce()
})
