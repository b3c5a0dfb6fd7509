/*
 * Checks that the page finds its way back after lost requests, silent servers, changes of network
 * and dead sockets. The state is really loaded and drawn, while messages are loaded by a spy that
 * only records the calls. All of it runs on a faked clock, so polling, retries and timeouts happen
 * when a test moves the time. The modules keep their timers and flags between tests, so each test
 * ends by stopping the loops and clearing pending retries.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import {
  kvdQxResetCriticalRetryV709,
  kvdQxScheduleCriticalRetryV709,
} from '../../src/conversation/loading/critical-retry.ts'
import { messageLoad } from '../../src/conversation/loading/load-turns.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { inHomeMode, page, publish } from '../../src/core/page.ts'
import { installNetwork, kvdQxNativeNetworkChangedV537, kvdQxNetMark, probeSoon } from '../../src/core/wire/network.ts'
import { installRealtime, kvdQxRtOpen, KVDPelorixRealtime, wakeRealtime } from '../../src/core/wire/realtime-channel.ts'
import { forgetStateTokens, kvdQxInvalidateStateLoadV708, stateLoad } from '../../src/core/wire/state-refresh.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { restartPolling, restartTypingPolling, stopPolling, stopTypingPolling } from '../../src/live/polling.ts'
import { installRecovery, kvdQxMaybeOnlineRecoveryV357, showStateProblem } from '../../src/live/recovery.ts'
import { loadState } from '../../src/live/state-load.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

/**
 * Two ways to fail: this one rejects the request at once, the next never settles, which only a
 * time limit of the page can end.
 */
const dead = new TypeError('no network')
const silent = () => new Promise<never>(() => {})
const second = 1000
const hour = 3600 * second

const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})

beforeAll(() => {
  // Must come before the installs, so that whatever timers they set are on the faked clock.
  vi.useFakeTimers()
  startPage()
  installNetwork()
  installRecovery()
  followPage([wakeRealtime, probeSoon, kvdQxMaybeOnlineRecoveryV357])
})

beforeEach(async () => {
  startPage()
  forgetStateTokens()
  connectRooms({ loadState, loadMessages, renderHome })
  // The network counts as fine again, and five seconds let the work that this sets off run out.
  // Only then are the state set and the requests and calls cleared, or leftovers would be counted
  // in the test.
  kvdQxNetMark(true)
  await vi.advanceTimersByTimeAsync(5 * second)
  chat.state = sampleState()
  renderHome()
  site.requests = []
  loadMessages.mockClear()
})

// A retry or loop that stays behind would fire as soon as the next test moves the clock. The busy
// flag is reset as well, since it holds back retries for messages.
afterEach(() => {
  stopPolling()
  stopTypingPolling()
  kvdQxInvalidateStateLoadV708()
  kvdQxResetCriticalRetryV709('state')
  kvdQxResetCriticalRetryV709('messages')
  messageLoad.qxMessagesBusy = false
})

afterAll(() => vi.useRealTimers())

function openGroup(): void {
  chat.state!.conversations.push(group(3, ['Bence']))
  chat.current = 3
  // The open conversation is an object of its own beside the one in the list, with the same id.
  chat.currentConv = group(3, ['Bence'])
  page.panel.classList.remove('home-mode')
}

const questions = ['state', 'ping', 'conversation_probe', 'typing_overview', 'presence_overview']

/** The server is away for an hour, while the member looks on; back, it has news. */
async function loseServerForAnHour(): Promise<void> {
  restartPolling()
  restartTypingPolling()
  for (const action of questions) site.answer(action, dead)
  // Long enough for the loops to meet several failures before the long absence.
  await vi.advanceTimersByTimeAsync(20 * second)
  // Moves only the time of day and runs no timers, unlike advancing the clock. The loops thus wake
  // to find an hour gone, without an hour of polls in between.
  vi.setSystemTime(Date.now() + hour)
  await vi.advanceTimersByTimeAsync(second)
  // Cleared right before the server returns, so that what is counted afterwards is the recovery
  // and not the failed attempts.
  loadMessages.mockClear()
  site.requests = []
  serverIsBack()
  await vi.advanceTimersByTimeAsync(5 * second)
}

function serverIsBack(): void {
  for (const action of questions) site.answer(action, { ok: true })
  // The list and the probe name the same last message, 900, which the page has not seen. Either
  // way of asking can therefore discover the news.
  const last = message(900, { body: 'Merre vagytok?' })
  site.answer('state', { ...sampleState({ conversations: [group(3, ['Bence'], { last })] }) })
  site.answer('conversation_probe', { ok: true, conversation_id: 3, last_message_id: last.id })
}

test('a server that was away for an hour has the list current within seconds', async () => {
  // A fingerprint lets the server answer in short that nothing has changed. After so long an
  // absence the page must not send the one it has.
  stateLoad.qxStateFingerprintV661 = 'f1'
  await loseServerForAnHour()
  expect(page.log.textContent).toContain('Merre vagytok?')
  // Friendships may have ended meanwhile: only a whole state tells.
  expect(site.asked('state')[0]!.query.has('state_fingerprint')).toBe(false)
  // The sample state begins with two conversations. One is left, so the answer replaced the list
  // and was not merged into it.
  expect(chat.state!.conversations).toHaveLength(1)
})

test('an open conversation stays on screen meanwhile, and catches up', async () => {
  openGroup()
  // The list alone is not enough here: the probe reports a newer message, and the open
  // conversation has to load it.
  await loseServerForAnHour()
  expect(inHomeMode()).toBe(false)
  expect(loadMessages).toHaveBeenCalled()
})

test('one lost request for the state is made up for, though the network is fine', async () => {
  site.answer('state', dead)
  // No polling is started in this test, so the second request can only come from a retry that the
  // failure itself has set up.
  await loadState()
  serverIsBack()
  await vi.advanceTimersByTimeAsync(1.5 * second)
  expect(page.log.textContent).toContain('Merre vagytok?')
})

test('a server that keeps silent is asked again, ever more seldom, and never for nobody', async () => {
  // The first request never ends, so there must be a limit after which it is given up. From then
  // on the server answers with errors, and within 26 seconds at least three requests have gone
  // out.
  site.answer('state', silent)
  void loadState()
  await vi.advanceTimersByTimeAsync(16 * second)
  site.answer('state', { ok: false, err: 'server_error' })
  await vi.advanceTimersByTimeAsync(10 * second)
  expect(site.asked('state').length).toBeGreaterThanOrEqual(3)
  await vi.advanceTimersByTimeAsync(60 * second)
  site.requests = []
  // By now the waits have grown: two to four requests in 120 seconds, about one every 30 to 60.
  // The list with its two rows stays, as failures do not clear it.
  await vi.advanceTimersByTimeAsync(120 * second)
  expect(site.asked('state').length).toBeGreaterThanOrEqual(2)
  expect(site.asked('state').length).toBeLessThanOrEqual(4)
  expect(page.log.querySelectorAll('.kvdPelorixThreadBtn')).toHaveLength(2)

  // Nobody looks at a hidden page, so for two minutes nothing is asked. The return of the focus
  // then asks at once instead of waiting for the next turn, and a success sets the count of
  // failures back to 0.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  site.requests = []
  await vi.advanceTimersByTimeAsync(120 * second)
  expect(site.asked('state')).toEqual([])
  hidden.mockRestore()
  serverIsBack()
  dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(second)
  expect(page.log.textContent).toContain('Merre vagytok?')
  expect(stateLoad.qxStateFailCount).toBe(0)
})

test('messages are tried again while their conversation is open, and not beside a running load', async () => {
  openGroup()
  kvdQxScheduleCriticalRetryV709('messages', 3)
  // The retry falls due while another load is running. It is put off and not dropped: once the
  // flag is gone it runs, exactly once.
  messageLoad.qxMessagesBusy = true
  await vi.advanceTimersByTimeAsync(1.4 * second)
  expect(loadMessages).not.toHaveBeenCalled()
  messageLoad.qxMessagesBusy = false
  await vi.advanceTimersByTimeAsync(3.3 * second)
  expect(loadMessages).toHaveBeenCalledExactlyOnceWith(false, true)
  kvdQxScheduleCriticalRetryV709('messages', 3)
  // The retry was meant for conversation 3. With 4 open it lapses, since loading now would fetch a
  // conversation that nobody asked for.
  chat.current = 4
  await vi.advanceTimersByTimeAsync(60 * second)
  expect(loadMessages).toHaveBeenCalledOnce()
})

test('another network: what hangs on the old one is dropped, and asked again at once', async () => {
  openGroup()
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'wifi' })
  // Lets the first network settle, so that only the change to the second is measured.
  await vi.advanceTimersByTimeAsync(5 * second)
  site.answer('state', silent)
  void loadState()
  messageLoad.qxMessagesBusy = true
  await vi.advanceTimersByTimeAsync(second)
  loadMessages.mockClear()
  serverIsBack()
  // Both flags have to fall as soon as the old network is gone. The hanging request never ends by
  // itself, and its flag would block every new load.
  kvdQxNativeNetworkChangedV537(false, { network_handle: 'mobile' })
  expect([stateLoad.qxStateBusy, messageLoad.qxMessagesBusy]).toEqual([false, false])
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'mobile' })
  await vi.advanceTimersByTimeAsync(200)
  // The request that hung and the one that takes its place; the messages are loaded again in the
  // same 200 milliseconds.
  expect(site.asked('state')).toHaveLength(2)
  expect(loadMessages).toHaveBeenCalledWith(false, true)
})

test('another network during the start leaves the first loads alone', async () => {
  // While the start is still being restored, the first load is left to finish. Dropping it would
  // mean a second request, so exactly one is expected.
  chat.qxInitialRestorePending = true
  site.answer('state', silent)
  void loadState()
  kvdQxNativeNetworkChangedV537(true, { network_handle: 'next' })
  await vi.advanceTimersByTimeAsync(second)
  expect(stateLoad.qxStateBusy).toBe(true)
  expect(site.asked('state')).toHaveLength(1)
})

test('a socket that is dead without saying so delays news by a minute or so', async () => {
  const { WebSocket } = window
  window.WebSocket = class {
    onopen?: () => void
    constructor() {
      // Opens a moment after the constructor has returned, as the handler can be set only then.
      // Afterwards this socket neither closes nor speaks nor answers, which is how a dead line
      // looks to the page.
      setTimeout(() => this.onopen?.())
    }
    send = () => {}
    close = () => {}
  } as unknown as typeof WebSocket
  publish('__kvdPelorixRealtimeUrl', 'wss://site.example/realtime')
  installRealtime()
  await vi.advanceTimersByTimeAsync(second)
  expect(kvdQxRtOpen()).toBe(true)
  openGroup()
  restartTypingPolling()
  await vi.advanceTimersByTimeAsync(2 * second)
  // Message 901 is announced nowhere but in the probe. The page must go on probing now and then
  // although the socket counts as open, and so find the message within 75 seconds.
  site.answer('conversation_probe', { ok: true, conversation_id: 3, last_message_id: 901 })
  await vi.advanceTimersByTimeAsync(75 * second)
  expect(loadMessages).toHaveBeenCalledWith(false, false, { historySync: true })
  // The channel outlives the test, so it is closed and the browser's socket and the empty address
  // are put back.
  KVDPelorixRealtime!.close()
  window.WebSocket = WebSocket
  publish('__kvdPelorixRealtimeUrl', undefined)
})

test('a problem with the state leaves an open conversation on screen, unless the session has ended', () => {
  // The text is shown letter by letter: the tags must appear as characters and not make anything
  // bold.
  showStateProblem('<b>Karbantartás</b>')
  expect(page.log.textContent).toBe('<b>Karbantartás</b>')
  openGroup()
  page.log.textContent = 'Sziasztok!'
  showStateProblem('Karbantartás')
  expect([page.log.textContent, inHomeMode()]).toEqual(['Sziasztok!', false])
  // With the second argument the session is over. The conversation gives way to the list, and the
  // text is marked as an error.
  showStateProblem('Lejárt.', true)
  expect([page.log.querySelector('.is-error')?.textContent, inHomeMode()]).toEqual(['Lejárt.', true])
})
