/** Only what the member really has in front of them counts as read. */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { verified } from '../../src/conversation/history/confirmed-position.ts'
import { beginOlderHistory, whileReadingOlder } from '../../src/conversation/history/older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../../src/conversation/history/older-rows.ts'
import { loadMessages } from '../../src/conversation/loading/load-messages.ts'
import { kvdQxApplyLocalMessageDiffV800 } from '../../src/conversation/opening/local-paint.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import { kvdQxCanMarkRead, readActive } from '../../src/conversation/reading/read-active.ts'
import {
  installReadActivity,
  kvdQxClearReadActive,
  kvdQxArmReadForConversation,
  kvdQxMarkCachedOpenReadV810,
  markReadOnLeaving,
} from '../../src/conversation/reading/read-marks.ts'
import { chat, me } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { build, html } from '../../src/core/text.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { kvdQxArchivePutManyV741 } from '../../src/store/archive-put.ts'
import { atOnce } from './at-once.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

// Installed once for all tests here. What the modules remember between tests is put back one by
// one in the next block.
beforeAll(() => {
  installReadActivity()
  followPage([], [kvdQxClearReadActive])
})

beforeEach(() => {
  // Stored positions carry their owner, so a new name for every test keeps the messages archived
  // by one test from turning up in the next.
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms()
  // The first has something unread, the second serves as another conversation to turn to, and the
  // third lies in the member's archive.
  const conversations = [group(1, ['Bence'], { unread: 3 }), group(2, ['Bence']), group(3, [], { my_archived: 1 })]
  chat.state = sampleState({ me, conversations })
  chat.current = 1
  chat.currentConv = conversations[0]!
  openings.end()
  page.panel.classList.remove('home-mode')
  // These objects belong to modules and outlive a test. A scroll or an armed conversation left
  // over from before would hold back marks, or allow them, for no visible reason.
  Object.assign(logScroll, { isByMember: false, isHeld: false })
  beginOlderHistory()
  Object.assign(readActive, { kvdQxReadActiveCid: 0, kvdQxReadActiveUntil: 0 })
  // The window of the test browser may lack the focus, and without it nothing may be marked read.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const some = (first: number, last: number): Message[] =>
  Array.from({ length: last - first + 1 }, (_, at) => message(first + at))
const marks = () => site.asked('mark_read_fast').map(({ body }) => body)

describe('the server is told', () => {
  beforeEach(() => {
    vi.useFakeTimers()
    site.answer('mark_read_fast', atOnce({ ok: true, unread: 0 }))
  })

  // Both touches fall into one wait and share a request. The second is the opening, and its kind
  // wins: no ids are listed, and consume_all covers the whole conversation, although the first
  // touch was an ordinary one.
  test('of everything at an opening, and once for a burst of touches', async () => {
    kvdQxArmReadForConversation(1)
    kvdQxArmReadForConversation(1, 'open_initial')
    await vi.advanceTimersByTimeAsync(1000)
    expect(marks()).toHaveLength(1)
    expect(marks()[0]).toMatchObject({ conversation_id: 1, message_ids: [], consume_all: 1 })
    // The count is kept on the open conversation and in the list, and both have to drop.
    expect([chat.currentConv!.unread, chat.state!.conversations[0]!.unread]).toEqual([0, 0])
  })

  // A later touch names its messages, at most the newest 160 here: of 302 these are 143 to 302.
  // The two pictures at the end are both named, however they are grouped on screen.
  test('of the newest messages at a later touch, each picture of an album too', async () => {
    const picture = { file_url: '/kep.jpg', file_mime: 'image/jpeg', body: '' }
    const album = [message(301, picture), message(302, picture)]
    kvdQxApplyLocalMessageDiffV800(1, [...some(1, 300), ...album])
    kvdQxArmReadForConversation(1)
    await vi.advanceTimersByTimeAsync(1000)
    const [mark] = marks()
    expect(mark!.message_ids).toEqual(some(143, 302).map(({ id }) => id))

    // With nothing unread there is nothing to tell.
    kvdQxArmReadForConversation(1)
    await vi.advanceTimersByTimeAsync(1000)
    expect(marks()).toHaveLength(1)
  })

  test('when the member has finished a scroll', async () => {
    // The touch is not lost while the member scrolls. It waits, and once the scroll is over the
    // mark goes out without another touch.
    logScroll.isByMember = true
    kvdQxArmReadForConversation(1, 'open_initial')
    await vi.advanceTimersByTimeAsync(1000)
    expect(marks()).toEqual([])
    logScroll.isByMember = false
    await vi.advanceTimersByTimeAsync(1000)
    expect(marks()).toHaveLength(1)
  })

  // The load brings two unread messages but tells the server nothing by itself. Only the touch
  // afterwards does, and it names exactly those two.
  test('of what came while the window lay behind another, at the next touch', async () => {
    site.answer('messages', atOnce({ ok: true, messages: some(1, 2), unread: 2 }))
    chat.currentConv!.unread = 0
    void loadMessages(false, false)
    await vi.advanceTimersByTimeAsync(1000)
    kvdQxArmReadForConversation(1)
    await vi.advanceTimersByTimeAsync(1000)
    expect(marks().map(({ message_ids }) => message_ids)).toEqual([[1, 2]])
  })

  test('of what stood there when the member went back to the list, which then shows it', async () => {
    // This has to come before the chat is emptied: the call takes no argument, so the conversation
    // can only come from the shared state. Its answer arrives after the member has left, and must
    // still reach the row in the list.
    markReadOnLeaving()
    Object.assign(chat, { current: 0, currentConv: null })
    await vi.advanceTimersByTimeAsync(1000)
    expect([marks().length, chat.state!.conversations[0]!.unread]).toEqual([1, 0])
  })

  // A refusal leaves the count at 3. That is what lets the second touch ask again, whereas a count
  // set to 0 too early would silence it.
  test('again when it refused', async () => {
    site.answer('mark_read_fast', atOnce({ ok: false }))
    for (let touch = 0; touch < 2; touch++) {
      kvdQxArmReadForConversation(1)
      await vi.advanceTimersByTimeAsync(1000)
    }
    expect(marks()).toHaveLength(2)
    expect(chat.currentConv!.unread).toBe(3)
  })
})

describe('a conversation may be marked read', () => {
  test('for six hours after the last touch', () => {
    vi.useFakeTimers()
    // Before any touch nothing may be marked, even with the conversation open and the window in
    // focus.
    expect(kvdQxCanMarkRead()).toBe(false)
    kvdQxArmReadForConversation(1)
    // Without an id the question is about the open conversation; being armed for 1 says nothing
    // about 2.
    expect([kvdQxCanMarkRead(), kvdQxCanMarkRead(2)]).toEqual([true, false])
    // One millisecond beyond 21,600,000, the length of the six hours.
    vi.setSystemTime(Date.now() + 6 * 3600 * 1000 + 1)
    expect(kvdQxCanMarkRead()).toBe(false)
  })

  test('never from the archive', () => {
    Object.assign(chat, { current: 3, currentConv: chat.state!.conversations[2] })
    // Even the opening, which elsewhere marks everything, is turned down for an archived
    // conversation.
    expect(kvdQxArmReadForConversation(3, 'open_initial')).toBe(false)
    expect(kvdQxCanMarkRead()).toBe(false)
  })

  test('in a window that has the focus; the phone app need only show it', () => {
    kvdQxArmReadForConversation(1)
    vi.spyOn(document, 'hasFocus').mockReturnValue(false)
    expect(kvdQxCanMarkRead()).toBe(false)
    // The presence of this object on the window is what lifts the need for focus. A hidden page
    // still blocks the mark.
    Object.assign(window, { PelorixNative: {} })
    expect(kvdQxCanMarkRead()).toBe(true)
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
    expect(kvdQxCanMarkRead()).toBe(false)
    // Restoring the spies does not remove a plain property, so it has to be deleted here or later
    // tests would run as the phone app.
    delete (window as { PelorixNative?: unknown }).PelorixNative
  })

  test('while no story lies over it', () => {
    kvdQxArmReadForConversation(1)
    // An open modal dialog in the panel is enough to block the mark, and taking it out of the page
    // lifts the block at once. The conversation stays armed all the while.
    const story = document.createElement('dialog')
    page.panel.append(story)
    story.showModal()
    expect(kvdQxCanMarkRead()).toBe(false)
    story.remove()
    expect(kvdQxCanMarkRead()).toBe(true)
  })

  // Targets are functions because the table below is built before any test runs, when the page of
  // the test does not exist yet.
  const outside = () => document.body
  const inside = () => page.log
  const sheet = () => {
    document.body.append(build(html`<div id="kvdSheet"></div>`))
    return document.body.lastElementChild!
  }
  const button = () => {
    const row = build(html`<button class="kvdPelorixThreadBtn" data-cid="2"><b>Bence</b></button>`)
    page.log.append(row)
    // The press lands on the text inside the button, so the id has to be found on an element
    // further up. The button also lies in the log, and must win over the rule for a press there.
    return row.firstElementChild!
  }
  test.each([
    ['a press in it', 'pointerdown', inside, 1],
    ['a key in it', 'keydown', inside, 1],
    ['a press on another in the list', 'pointerdown', button, 2],
    ['a key elsewhere', 'keydown', outside, 2],
    ['a press in a sheet over it', 'pointerdown', sheet, 2],
    ['a press elsewhere', 'pointerdown', outside, 0],
    ['leaving the window', 'blur', () => window, 0],
  ])('or no longer after %s', (_what, type, target, active) => {
    // Armed for 2 while 1 is open. The result then tells the cases apart: 1 means that the open
    // conversation took over, 2 that it was kept or chosen in the list, and 0 that nothing is
    // armed any more.
    kvdQxArmReadForConversation(2)
    target().dispatchEvent(new Event(type, { bubbles: type !== 'blur' }))
    expect(readActive.kvdQxReadActiveCid).toBe(active)
  })
})

describe('the first unread message of a conversation that opened from the device', () => {
  // A row counts only when it lies wholly within the log. One that is not on the page gives false
  // instead of an error, so the check can be repeated until the row arrives.
  const isInView = (id: number) => {
    const row = page.log.querySelector(`[data-mid="${id}"]`)?.getBoundingClientRect()
    const log = page.log.getBoundingClientRect()
    return row !== undefined && row.top >= log.top && row.bottom <= log.bottom
  }

  /** The device holds 300 messages, of which the newest are on screen. */
  async function begin(firstOnScreen: number): Promise<void> {
    // At 50 pixels a row, no more than about eight fit into the 400 of the log, so a message far
    // up cannot be in view by chance. With scroll anchoring off, the browser does not shift the
    // log by itself when rows are added above.
    const styles = `
      #kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 400px; overflow: auto; overflow-anchor: none }
      .kvdPelorixMsg { height: 50px; overflow: hidden }`
    document.body.append(Object.assign(document.createElement('style'), { textContent: styles }))
    const position = { owner: me(), cid: 1, key: 'm:9:c:0', cutoff: 0, lastId: 300, floor: 1, privacyFloor: 0 }
    // The archive gets all 300 messages, the page only those from firstOnScreen on. Both are tied
    // to the same position, which names this member and conversation.
    await kvdQxArchivePutManyV741(1, some(1, 300), { position, now: true })
    kvdQxApplyLocalMessageDiffV800(1, some(firstOnScreen, 300))
    verified.kvdQxHistoryPositionV1 = position
    // Each test starts at the end of the log; otherwise a later look at the first unread message
    // would prove nothing.
    await vi.waitFor(() => expect(isInView(300)).toBe(true))
    kvdQxArmReadForConversation(1)
  }

  // Only 240 to 300 are on the page. For 250 scrolling is enough, while 60 has to be fetched from
  // the archive with the rows between before it can be shown.
  test.each([250, 60])('is brought into view, however far up: %i', async (first) => {
    await begin(240)
    site.answer('mark_read_fast', { ok: true, unread: 0, first_unread_id: first })
    expect(await kvdQxMarkCachedOpenReadV810(1)).toBe(true)
    await vi.waitFor(() => expect(isInView(first)).toBe(true))
  })

  test('is of no interest at the next opening', async () => {
    await begin(240)
    site.answer('mark_read_fast', { ok: true, unread: 0, first_unread_id: 60 })
    // The answer names 60 while older history is being read. The opening that follows must forget
    // it, so that filling in rows from the archive afterwards adds none.
    await whileReadingOlder(() => kvdQxMarkCachedOpenReadV810(1))
    kvdQxArmReadForConversation(1, 'open_initial')
    expect(await kvdQxArchiveHydrateCurrentThreadV741(1)).toBe(0)
  })

  test.each([
    ['when the member reads elsewhere already', () => (logScroll.isHeld = true)],
    [
      'on iPhones, where the log keeps to its end',
      () => vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('iPhone'),
    ],
  ])('is left alone %s', async (_, happens) => {
    await begin(200)
    site.answer('mark_read_fast', () => {
      // The change happens while the request is under way. Whether to scroll must therefore be
      // decided when the answer is there, not when the question is sent. Message 210 is already on
      // the page, so nothing else would prevent the jump.
      happens()
      return { ok: true, unread: 0, first_unread_id: 210 }
    })
    await kvdQxMarkCachedOpenReadV810(1)
    // An event that must not happen cannot be waited for, so three frames give a wrong scroll the
    // time to show.
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => requestAnimationFrame(done))))
    expect(isInView(300)).toBe(true)
  })
})
