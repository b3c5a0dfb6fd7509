/*
 * Browser events that send a page to the background or bring it back are fired by hand, on a fake
 * clock and against a fake site, and the tests check which requests and beacons follow and when.
 * The lifecycle listeners are installed once, while the document counts as hidden, so what they
 * remember passes from one test to the next and the order of the tests matters. Before each test
 * the page is set up anew and the document made visible. Requests are counted from the last time
 * the list was emptied.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { messageLoad } from '../../src/conversation/loading/load-turns.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { page, pageGlobal } from '../../src/core/page.ts'
import { kvdQxInvalidateStateLoadV708, stateLoad } from '../../src/core/wire/state-refresh.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { installLifecycle, leavePage, markColdBootSettled, returnToPage } from '../../src/live/lifecycle.ts'
import { startPolling, startTypingPolling, stopPolling, stopTypingPolling } from '../../src/live/polling.ts'
import { loadState } from '../../src/live/state-load.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

const second = 1000
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})
const beacons = vi.spyOn(navigator, 'sendBeacon')
const hidden = vi.spyOn(document, 'hidden', 'get')

const pass = (ms: number): Promise<unknown> => vi.advanceTimersByTimeAsync(ms)

/**
 * The getter must give the new value before the event goes out, because dispatchEvent runs the
 * listeners at once.
 */
function turn(isHidden: boolean): void {
  hidden.mockReturnValue(isHidden)
  document.dispatchEvent(new Event('visibilitychange'))
}

/** The words that the page sends when it goes: their actions and reasons. */
const lastWords = async (): Promise<string[]> =>
  Promise.all(
    beacons.mock.calls.map(async ([address, body]) => {
      // The body is a Blob, whose text can only be read asynchronously. An entry comes out as, for
      // example, "presence_offline visibility_hidden 0".
      const fields = JSON.parse(await (body as Blob).text())
      return `${new URL(address, location.href).searchParams.get('api')} ${fields.reason} ${fields.visible}`
    }),
  )

/**
 * Needs a loaded state, since it pushes into chat.state. The site's next answer holds the group
 * too, so that a reload still finds the open conversation.
 */
function openGroup(): void {
  site.answer('state', { ...sampleState({ conversations: [group(3, ['Bence'])] }) })
  chat.state!.conversations.push(group(3, ['Bence']))
  chat.current = 3
  chat.currentConv = group(3, ['Bence'])
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren()
}

const states = (): number => site.asked('state').length

beforeAll(() => {
  vi.useFakeTimers()
  startPage()
  hidden.mockReturnValue(true)
  installLifecycle()
  followPage([returnToPage], [leavePage])
})

beforeEach(() => {
  startPage()
  hidden.mockReturnValue(false)
  connectRooms({ loadState, loadMessages, renderHome })
  site.answer('state', { ...sampleState() })
  // mockReset drops the return value along with the recorded calls, so it has to be set again
  // afterwards.
  beacons.mockReset().mockReturnValue(true)
  loadMessages.mockReset().mockResolvedValue()
  messageLoad.qxMessagesBusy = false
})

afterEach(() => {
  // The fake clock runs on through the whole file, so a loop left running would send its requests
  // into the next test's counts.
  kvdQxInvalidateStateLoadV708()
  stopPolling()
  stopTypingPolling()
})

afterAll(() => vi.useRealTimers())

// The first two tell of a page that has never been in the background, so they stand before the others.

test('a page that starts hidden loads its state when it is first shown', async () => {
  // The getter has said "visible" since beforeEach; the event is what tells the page.
  turn(false)
  await pass(100)
  expect(page.log.querySelectorAll('.kvdPelorixThreadBtn')).toHaveLength(2)
  await pass(10 * second)
})

test('a page that has just started needs no rescue; later one that was merely left alone does', async () => {
  markColdBootSettled()
  await pass(5 * second)
  dispatchEvent(new Event('focus'))
  await pass(50)
  expect(states()).toBe(0)
  await pass(10 * second)
  // With polling stopped, the one state request counted below comes from the focus event, about 16
  // s after the boot was settled. The focus at 5 s asked for nothing.
  stopPolling()
  await pass(second)
  site.requests = []
  dispatchEvent(new Event('focus'))
  await pass(50)
  expect(states()).toBe(1)
  await pass(10 * second)
})

test('a page that goes says so once, is quiet, and drops what it had asked for', async () => {
  await loadState()
  openGroup()
  startPolling()
  startTypingPolling()
  let answerLate = (_answer: object): void => {}
  // The answer is held back until answerLate is called, so the load below must not be awaited
  // here: the test would hang.
  site.answer('state', () => new Promise((resolve) => (answerLate = resolve as typeof answerLate)))
  void loadState()
  messageLoad.qxMessagesBusy = true
  turn(true)
  dispatchEvent(new Event('pagehide'))
  document.dispatchEvent(new Event('freeze'))
  expect(await lastWords()).toEqual(['active_conversation visibility_hidden 0', 'presence_offline visibility_hidden 0'])
  expect([stateLoad.qxStateBusy, messageLoad.qxMessagesBusy]).toEqual([false, false])
  // The late answer has no conversations; the identity check below shows that it did not replace
  // this object.
  const { state } = chat
  answerLate(sampleState({ conversations: [] }))
  site.requests = []
  await pass(300 * second)
  expect(chat.state).toBe(state)
  expect(site.requests).toEqual([])
})

test('shown again, the chat is current at once, and the loops wait for that', async () => {
  await loadState()
  openGroup()
  turn(true)
  await pass(3600 * second)
  site.requests = []
  site.answer('state', { ...sampleState({ conversations: [group(3, ['Bence'], { last: message(900) })] }) })
  let messagesAreThere = (): void => {}
  // Raises the busy flag and stays pending until messagesAreThere is called. The flag is not
  // lowered here; beforeEach does that for the next test.
  loadMessages.mockImplementation(() => {
    messageLoad.qxMessagesBusy = true
    return new Promise((resolve) => (messagesAreThere = resolve))
  })
  turn(false)
  dispatchEvent(new Event('focus'))
  dispatchEvent(new Event('pageshow'))
  await pass(50)
  // Three events announce the return, yet they lead to one state request and one load of messages
  // between them.
  expect([states(), loadMessages.mock.calls]).toEqual([1, [[false, true]]])
  expect(chat.currentConv!.last!.id).toBe(900)
  expect(page.log.textContent).toBe('Beszélgetés frissítése…')
  await pass(4 * second)
  expect(site.asked('conversation_probe')).toEqual([])
  messagesAreThere()
  await pass(2 * second)
  expect(site.asked('conversation_probe').length).toBeGreaterThan(0)
  expect([states(), loadMessages.mock.calls.length]).toEqual([1, 1])
})

test('a load that never ends does not hold the loops for good', async () => {
  await loadState()
  turn(true)
  await pass(2 * second)
  site.answer('state', () => new Promise(() => {}))
  site.requests = []
  turn(false)
  // The loops are still held 6 s after the return and run by 10 s, although the state request is
  // never answered.
  await pass(6 * second)
  expect(site.asked('typing_overview')).toEqual([])
  await pass(4 * second)
  expect(site.asked('typing_overview').length).toBeGreaterThan(0)
})

test('a short look elsewhere costs no message: what it cut off is loaded again', async () => {
  await loadState()
  openGroup()
  turn(true)
  await pass(10 * second)
  turn(false)
  // No time passes between the event and this check, so the load has to start within the event
  // itself.
  expect(loadMessages).toHaveBeenCalledOnce()
  await pass(second)
  turn(true)
  await pass(second)
  turn(false)
  expect(loadMessages).toHaveBeenCalledTimes(2)
})

test('however quickly the page is shown again, the site hears that somebody looks', async () => {
  await loadState()
  await pass(10 * second)
  site.requests = []
  for (const isHidden of [true, false, true, false]) {
    turn(isHidden)
    await pass(100)
  }
  expect(site.asked('active_conversation').map(({ body }) => body.visible)).toEqual([0, 1, 0, 1])
  // Two departures with two beacons each, the pair seen in the earlier test, make four.
  expect(await lastWords()).toHaveLength(4)
})

test("the app's word that it is back counts like the browser's", async () => {
  const resumed = [
    () => pageGlobal<() => void>('kvdQxChatResumeV708')!(),
    () => document.dispatchEvent(new Event('resume')),
    () => dispatchEvent(new Event('resume')),
  ]
  for (const resume of resumed) {
    hidden.mockReturnValue(true)
    dispatchEvent(new Event('freeze'))
    await pass(10 * second)
    // Only the getter changes, without a visibilitychange event, so the word that follows is the
    // page's one sign of its return.
    hidden.mockReturnValue(false)
    resume()
    await pass(50)
    expect(states()).toBe(1)
    site.requests = []
  }
})

test('a device that slept with the page on screen catches up with its first beat', async () => {
  await loadState()
  openGroup()
  turn(false)
  await pass(14 * second)
  loadMessages.mockClear()
  site.requests = []
  // Moves the date an hour ahead without firing the timers in between, as when a device sleeps.
  // The beat that falls due within the next 1.1 s has to notice the gap.
  vi.setSystemTime(Date.now() + 3600 * second)
  await pass(1.1 * second)
  expect([states(), loadMessages.mock.calls.length]).toEqual([1, 1])
})

test('a page that seemed to end and stayed polls again', async () => {
  await loadState()
  turn(false)
  await pass(20 * second)
  dispatchEvent(new Event('beforeunload'))
  expect(await lastWords()).toContain('presence_offline beforeunload 0')
  // No event of return follows, so polling has to start again by itself within 19 s.
  site.requests = []
  await pass(19 * second)
  expect(states()).toBeGreaterThan(0)
})

test('where beacons are refused, plain requests carry the last words', async () => {
  turn(false)
  await pass(10 * second)
  // sendBeacon returns false when the browser does not accept the data for sending.
  beacons.mockReturnValue(false)
  turn(true)
  const [word] = site.asked('presence_offline')
  expect(word).toMatchObject({ method: 'POST', body: { reason: 'visibility_hidden', visible: 0 } })
  expect(word!.headers.get('X-KVD-Client-Visible')).toBe('0')
})
