/** Older messages come above the rows on screen, page by page, without moving what the member reads. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { verified } from '../../src/conversation/history/confirmed-position.ts'
import { installLocalHistory } from '../../src/conversation/history/history-connections.ts'
import { endsEarly, installLogWindow, trimLog } from '../../src/conversation/history/log-window.ts'
import { beginOlderHistory, olderHistory } from '../../src/conversation/history/older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../../src/conversation/history/older-rows.ts'
import {
  kvdQxAndroidEnsureHistoryScrollableV833,
  kvdQxAndroidLoadOlderOnDemandV820,
  kvdQxScheduleAndroidLivePruneV832,
} from '../../src/conversation/history/phone-app-log.ts'
import { loadMessages as loadFromSite } from '../../src/conversation/loading/load-messages.ts'
import { kvdQxRefreshMessageByIdV796 } from '../../src/conversation/loading/message-patches.ts'
import { kvdQxForgetMessageNodeRoot } from '../../src/conversation/loading/row-release.ts'
import { kvdQxSchedulePostSendCatchupV832 } from '../../src/conversation/loading/send-catch-up.ts'
import { kvdQxApplyLocalMessageDiffV800 } from '../../src/conversation/opening/local-paint.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import { kvdQxResidentCaptureThreadV738 } from '../../src/conversation/opening/resident-threads.ts'
import { chat, me } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { noteLastWords } from '../../src/home/last-words.ts'
import { forceLogBottom } from '../../src/message-view/log/log-end.ts'
import { kvdQxLogBottomGap, noteScroll } from '../../src/message-view/log/log-place.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { installLogScroll } from '../../src/message-view/log/member-scroll.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { rowsOnScreen, type MessageRow } from '../../src/message-view/rows/row-lookup.ts'
import { onTakenBack } from '../../src/message-view/rows/taken-back.ts'
import { KVD_QXCHAT_ARCHIVE_DB_V741 } from '../../src/store/archive-database.ts'
import { archiveIsUpToDate, kvdQxArchivePutManyV741 } from '../../src/store/archive-put.ts'
import { kvdQxArchiveGetMetaV741, kvdQxArchiveReadPageV2 } from '../../src/store/archive.ts'
import type { HistoryPosition } from '../../src/store/history-record.ts'
import {
  breakDatabases,
  group,
  loseNetwork,
  message,
  now,
  sampleState,
  site,
  startPage,
  type SentRequest,
} from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'

const version = 'm:9:c:0'
const loadMessages = vi.fn<typeof loadFromSite>(async () => {})

beforeEach(() => {
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms({ loadMessages })
  loadMessages.mockReset().mockResolvedValue()
  chat.state = sampleState({ me, conversations: [group(1, ['Bence'])] })
  chat.currentConv = chat.state.conversations[0]!
  chat.current = 1
  openings.end()
  page.panel.classList.remove('home-mode')
  const styles = `
    #kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 400px; overflow: auto; overflow-anchor: none }
    .kvdPelorixMsg { height: 50px; overflow: hidden }`
  document.body.append(Object.assign(document.createElement('style'), { textContent: styles }))
  beginOlderHistory()
  Object.assign(logScroll, { isByMember: false, isHeld: false })
})

afterEach(() => delete (window as { PelorixNative?: unknown }).PelorixNative)

const some = (first: number, last: number): Message[] =>
  Array.from({ length: last - first + 1 }, (_, at) => message(first + at))
const shown = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => Number(row.dataset.mid))
const older = (force = true) => kvdQxArchiveHydrateCurrentThreadV741(1, force)

/** The archive and the screen hold these; the server has confirmed them from `floor` up. */
async function begin(kept: Message[], onScreen: Message[], fields: Partial<HistoryPosition> = {}): Promise<void> {
  const lastId = Number(kept.at(-1)!.id)
  const position = { owner: me(), cid: 1, key: version, cutoff: 0, lastId, floor: 1, privacyFloor: 0, ...fields }
  const range = { from: Number(kept[0]!.id), to: lastId }
  await kvdQxArchivePutManyV741(1, kept, { position, range, now: true })
  kvdQxApplyLocalMessageDiffV800(1, onScreen)
  verified.kvdQxHistoryPositionV1 = position
  await atEnd()
}

/** A painted log goes to its end with the next frame. */
const atEnd = () => vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))

/** A server that has all messages up to one. */
const serveUpTo =
  (newest: number) =>
  ({ query }: SentRequest) => {
    const [after, before, limit] = ['after', 'before', 'limit'].map((field) => Number(query.get(field)))
    const first = after ? after + 1 : Math.max(1, (before || newest + 1) - limit!)
    const messages = some(first, Math.min(newest, first + limit! - 1, (before || newest + 1) - 1))
    return { ok: true, messages, has_more_before: first > 1 ? 1 : 0, content_change_key: version }
  }

/** The same after a change: its answer about the conversation as a whole begins with the first of these. */
const serveNewest =
  (messages: Message[], content_change_key: string, isThere = (_id: unknown) => true) =>
  (request: SentRequest) => {
    const content_last_message_id = Number(messages.at(-1)!.id)
    const changed = { content_mode: 'reconcile', content_change_key, content_last_message_id }
    if (!request.query.has('archive_sync')) return { ok: true, messages, has_more_before: 1, ...changed }
    const page = serveUpTo(content_last_message_id)(request)
    return { ...page, messages: page.messages.filter(({ id }) => isThere(id)) }
  }

const inView = () => rowsOnScreen().map((row) => Number(row.dataset.mid))

/** The member scrolls down, not faster than a busy machine has the next rows. Answers what is in view then. */
async function readOn(last = Infinity): Promise<number[]> {
  const next = Math.min(last, inView().at(-1)! + 10)
  await vi.waitFor(() => expect(!endsEarly() || shown().includes(next)).toBe(true))
  logScroll.isByMember = true
  page.log.scrollTop += 300
  await new Promise((drawn) => requestAnimationFrame(drawn))
  return inView()
}

/** Answers what the member has seen on the way, from the top. */
async function readDown(): Promise<number[]> {
  const read = new Set<number>()
  while (endsEarly() || kvdQxLogBottomGap() > 0) for (const id of await readOn()) read.add(id)
  return [...read]
}

const servePages = serveUpTo(1500)

describe('a page', () => {
  test('comes from the archive without a request, and nothing moves under the eyes', async () => {
    await begin(some(1, 300), some(205, 300))
    page.log.scrollTop = 700
    const row = page.log.querySelector('[data-mid="220"]')!
    const { top } = row.getBoundingClientRect()
    expect(await older()).toBe(48)
    expect(shown()).toEqual(some(157, 300).map(({ id }) => id))
    expect(Math.abs(row.getBoundingClientRect().top - top)).toBeLessThan(1)
    expect(site.requests).toEqual([])
  })

  test('lets a glide to the end go on, for who writes while it joins', async () => {
    await begin(some(1, 300), some(205, 300))
    page.log.scrollTop = 0
    noteScroll()
    forceLogBottom(true, true)
    await vi.waitFor(() => expect(page.log.scrollTop).toBeGreaterThan(0))
    expect(await older()).toBeGreaterThan(0)
    await atEnd()
  })

  test('goes on to the first message, and then nothing more is asked for', async () => {
    await begin(some(1, 150), some(120, 150))
    while (await older());
    expect(shown()).toHaveLength(150)
    expect(olderHistory.qxOlderMessagesDone).toBe(true)
  })

  test('is asked of the server below what it has confirmed, and then kept', async () => {
    site.answer('messages', servePages)
    await begin([...some(1, 500), ...some(1445, 1500)], some(1445, 1500), { floor: 1445 })
    expect(await older()).toBe(48)
    expect(shown()[0]).toBe(1397)
    expect(site.asked('messages').map(({ query }) => query.get('before'))).toEqual(['1445'])
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ trustedHistoryFloor: 1397 })
    expect((await kvdQxArchiveReadPageV2(1, 1398))!.rows.at(-1)!.id).toBe(1397)
  })

  test('comes after an edit, too, which has given the conversation another version', async () => {
    const edited = 'm:10:c:0'
    site.answer('messages', (request) => {
      const news = { messages: [message(150, { body: 'Átírva', edited_at: 9 })], content_mode: 'delta' }
      const page = request.query.has('before')
        ? servePages(request)
        : { ok: true, ...news, content_last_message_id: 150 }
      return { ...page, content_change_key: edited }
    })
    loadMessages.mockImplementation(loadFromSite)
    await begin(some(100, 150), some(100, 150), { floor: 100 })
    expect(await older()).toBe(48)
    expect(site.asked('messages').map(({ query }) => query.get('before'))).toEqual(['100', null, '100'])
  })

  test('that could not be had is asked for again', async () => {
    await begin(some(100, 150), some(100, 150), { floor: 100 })
    site.answer('messages', new Error('no network'))
    expect(await older()).toBe(0)
    expect(olderHistory.qxOlderMessagesDone).toBe(false)
    site.answer('messages', servePages)
    expect(await older()).toBe(48)
  })

  test('that the device can no longer read comes from the server, and is no beginning', async () => {
    expectFailures()
    site.answer('messages', servePages)
    await begin(some(1, 150), some(120, 150))
    const broken = breakDatabases()
    expect(await older()).toBe(48)
    site.answer('messages', new Error('no network'))
    expect(await older()).toBe(0)
    expect(olderHistory.qxOlderMessagesDone).toBe(false)
    broken.mend()
    site.answer('messages', servePages)
    while (await older());
    expect(shown()).toEqual(some(1, 150).map(({ id }) => id))
  })

  test.each([
    ['the member scrolls', () => void (logScroll.isByMember = true)],
    ['the conversation has opened anew', () => openings.end()],
    ['another conversation is open', () => void (chat.current = 2)],
  ])('is dropped when %s meanwhile', async (_why, change) => {
    await begin(some(1, 150), some(120, 150))
    const reading = older()
    change()
    expect(await reading).toBe(0)
    expect(shown()).toHaveLength(31)
  })

  test('joins only the message before which it belongs', async () => {
    await begin(some(1, 150), some(120, 150))
    const reading = older()
    for (const row of [...page.log.children].slice(0, 10)) kvdQxForgetMessageNodeRoot(row as MessageRow, chat.msgStore)
    expect(await reading).toBe(0)
    await older()
    expect(shown()).toEqual(some(82, 150).map(({ id }) => id))
  })

  test('is wanted near the beginning only', async () => {
    await begin(some(1, 300), some(205, 300))
    page.log.scrollTop = page.log.scrollHeight
    expect(await older(false)).toBe(0)
    page.log.scrollTop = 2600
    expect(await older(false)).toBe(48)
  })
})

describe('inside the phone app', () => {
  beforeEach(() => Object.assign(window, { PelorixNative: {} }))

  test('a log is filled until it can be scrolled, with four pages at most', async () => {
    await begin(some(1, 500), some(497, 500))
    page.log.style.height = '20000px'
    expect(kvdQxAndroidEnsureHistoryScrollableV833(1, 0)).toBe(true)
    await vi.waitFor(() => expect(shown()).toHaveLength(4 + 4 * 32))
    await new Promise((done) => setTimeout(done, 200))
    expect(shown()).toHaveLength(4 + 4 * 32)
  })

  test('an older message is looked for, first on the device, then on the server', async () => {
    site.answer('messages', servePages)
    await begin(some(90, 150), some(140, 150), { floor: 90 })
    expect(await kvdQxAndroidLoadOlderOnDemandV820(1, 60)).toBeGreaterThan(80)
    expect(shown()[0]).toBeLessThanOrEqual(60)
  })

  test('a short log waits for what the archive has confirmed, and asks nobody else', async () => {
    await begin(some(1, 150), some(143, 150))
    const position = verified.kvdQxHistoryPositionV1
    verified.kvdQxHistoryPositionV1 = undefined
    verified.inquiry = wait(300).then(() => void (verified.kvdQxHistoryPositionV1 = position))
    kvdQxAndroidEnsureHistoryScrollableV833(1, 0)
    await vi.waitFor(() => expect(shown().length).toBeGreaterThan(30))
    expect(site.requests).toEqual([])
  })

  test('a log that stayed short on a weak line grows once the server has answered', async () => {
    await begin(some(100, 150), some(143, 150), { floor: 143 })
    verified.kvdQxHistoryPositionV1 = undefined
    let fail = (_failure: Error): void => {}
    site.answer('messages', () => new Promise<Error>((_answer, reject) => (fail = reject)))
    kvdQxAndroidEnsureHistoryScrollableV833(1, 0)
    await vi.waitFor(() => expect(site.requests).toHaveLength(1))
    const failOlder = fail
    const newest = { content_mode: 'snapshot', content_floor: 143, content_last_message_id: 150 }
    site.answer('messages', (request) =>
      request.query.has('before')
        ? servePages(request)
        : { ok: true, messages: some(143, 150), has_more_before: 1, content_change_key: version, ...newest },
    )
    await loadFromSite(false, true)
    failOlder(new Error('no network'))
    await vi.waitFor(() => expect(shown().length).toBeGreaterThan(30))
  })

  test('a first page that only began to appear is asked for again', async () => {
    site.answer('messages', servePages)
    await begin(some(30, 60), some(30, 60))
    verified.kvdQxHistoryPositionV1 = undefined
    const scroll = new MutationObserver(() => (logScroll.isByMember = true))
    scroll.observe(page.log, { childList: true })
    await kvdQxAndroidLoadOlderOnDemandV820(1)
    scroll.disconnect()
    expect(shown()[0]).toBeGreaterThan(1)
    logScroll.isByMember = false
    await kvdQxAndroidLoadOlderOnDemandV820(1)
    expect(shown()[0]).toBe(1)
  })

  test('the rows of a long log go back into the archive while the member is at its end', async () => {
    chat.state!.conversations[0]!.last = null
    kvdQxApplyLocalMessageDiffV800(1, some(1, 50))
    await atEnd()
    // Who has scrolled up reads there, also with the keyboard still open.
    page.log.scrollTop = 0
    page.inp!.focus()
    logScroll.isHeld = true
    kvdQxScheduleAndroidLivePruneV832(0)
    await new Promise((done) => setTimeout(done, 120))
    expect(shown()).toHaveLength(50)
    page.log.scrollTop = page.log.scrollHeight
    logScroll.isHeld = false
    kvdQxScheduleAndroidLivePruneV832(0)
    await vi.waitFor(() => expect(shown()).toEqual(some(15, 50).map(({ id }) => id)))
    expect(chat.msgStore.size).toBe(36)
    expect((await kvdQxArchiveReadPageV2(1))!.rows).toHaveLength(14)
  })
})

describe('a long log', () => {
  /** The member has read back to the first of a thousand messages. */
  beforeEach(async () => {
    installLogWindow()
    await begin(some(1, 1000), some(1, 1000))
    page.log.scrollTop = 0
    noteScroll()
    trimLog()
  })

  test('keeps what is near the view, and goes on as the member reads down to the newest', async () => {
    const { length } = shown()
    expect(length).toBeLessThan(100)
    expect(shown()).toEqual(some(1, length).map(({ id }) => id))
    expect(chat.msgStore.size).toBe(length)
    // Somebody writes meanwhile.
    kvdQxApplyLocalMessageDiffV800(1, [message(1001)])
    while (!(await readOn()).includes(1001)) {
      expect(shown()).toEqual([...shown()].sort((one, other) => one - other))
    }
    // Bence has written them all: none stands apart until the log rests, to shrink then.
    expect(page.log.querySelectorAll('.kvdPelorixMsg:not([data-run-followed])')).toHaveLength(1)
    expect(shown()).toEqual(some(shown()[0]!, 1001).map(({ id }) => id))
    expect(endsEarly()).toBe(false)
    logScroll.isByMember = false
    trimLog()
    expect(shown().length).toBeLessThan(200)
    expect(shown().at(-1)).toBe(1001)
    expect(kvdQxLogBottomGap()).toBeLessThan(2)
    expect(olderHistory.qxOlderMessagesDone).toBe(false)
  })

  test.each([false, true])('shows the newest to whoever is taken to its end, gliding: %s', async (smooth) => {
    kvdQxApplyLocalMessageDiffV800(1, [message(0, { id: 'c3a4', client_nonce: 'c3a4', sender: me() })], true)
    forceLogBottom(smooth, true)
    await vi.waitFor(() => expect(shown().slice(0, -1)).toEqual(some(905, 1000).map(({ id }) => id)))
    await atEnd()
    expect(page.log.querySelector('.kvdPelorixMsg:last-of-type')).toHaveAttribute('data-mid', 'c3a4')
  })

  test('shows the newest to whoever has drawn it to its last row, faster than the next ones come', async () => {
    // So it rests after any scroll by hand while more follows.
    logScroll.isHeld = true
    page.log.scrollTop = page.log.scrollHeight
    await vi.waitFor(() => expect(shown()).toEqual(some(905, 1000).map(({ id }) => id)))
    await atEnd()
  })

  test('adds no rows while its scroll bar is drawn: the last row would not stay the last', async () => {
    const { length } = shown()
    Object.assign(logScroll, { isByMember: true, isDrawn: true })
    page.log.scrollTop = page.log.scrollHeight - page.log.clientHeight - 500
    await wait(150)
    expect(shown()).toHaveLength(length)
    page.log.scrollTop = page.log.scrollHeight
    Object.assign(logScroll, { isByMember: false, isDrawn: false })
    await vi.waitFor(() => expect(shown()).toEqual(some(905, 1000).map(({ id }) => id)))
  })

  test('stays where it is read when the server speaks of the newest alone, and makes up for it at its end', async () => {
    site.answer('messages', serveNewest(some(602, 1001), 'm:10:c:0'))
    const read = shown()
    const topOfFirst = () => page.log.querySelector('[data-mid="1"]')!.getBoundingClientRect().top
    const before = topOfFirst()
    await loadFromSite(false, false)
    expect(shown().slice(0, read.length)).toEqual(read)
    expect(Math.abs(topOfFirst() - before)).toBeLessThan(1)
    while (endsEarly()) await readOn()
    expect(shown()).toEqual(some(1, 1001).map(({ id }) => id))
    expect(loadMessages).toHaveBeenCalledWith(false, true)
  })

  test('goes on from the server while the device cannot be read, and waits while neither can', async () => {
    expectFailures()
    const broken = breakDatabases()
    site.answer('messages', new Error('no network'))
    const { length } = shown()
    page.log.scrollTop = page.log.scrollHeight
    logScroll.isByMember = true
    await vi.waitFor(() => expect(site.requests.length).toBeGreaterThan(1))
    expect([shown().length, endsEarly()]).toEqual([length, true])
    site.answer('messages', servePages)
    await vi.waitFor(() => expect(shown().length).toBeGreaterThan(length))
    broken.mend()
    await readDown()
    expect(shown()).toEqual(some(1, 1000).map(({ id }) => id))
  })

  test('shows the newest from the server when the device cannot be read', async () => {
    expectFailures()
    const broken = breakDatabases()
    site.answer('messages', servePages)
    forceLogBottom(false, true)
    await vi.waitFor(() => expect(shown()).toEqual(some(1405, 1500).map(({ id }) => id)))
    broken.mend()
  })

  test('takes no new archive for the one that the browser has thrown away', async () => {
    site.answer('messages', servePages)
    const removal = indexedDB.deleteDatabase(KVD_QXCHAT_ARCHIVE_DB_V741)
    await new Promise((done) => removal.addEventListener('success', done))
    const { length } = shown()
    page.log.scrollTop = page.log.scrollHeight
    logScroll.isByMember = true
    await vi.waitFor(() => expect(shown().length).toBeGreaterThan(length))
    await archiveIsUpToDate()
    logScroll.isByMember = false
    forceLogBottom(false, true)
    await vi.waitFor(() => expect(shown()).toEqual(some(1405, 1500).map(({ id }) => id)))
  })

  test('has no hole where more has come than the server tells at once', async () => {
    // Erased meanwhile, and still in the archive.
    const isThere = (id: unknown) => id !== 500
    site.answer('messages', serveNewest(some(1101, 1500), 'm:510:c:0', isThere))
    await loadFromSite(false, false)
    await archiveIsUpToDate()
    const read = await readDown()
    const there = some(read[0]!, 1500).map(({ id }) => id)
    expect(read).toEqual(there.filter(isThere))
  })

  test('ends without a network where the device lacks messages, and goes on through them with one', async () => {
    // Each time more had come than the site tells at once.
    for (const [first, key] of [
      [1051, 'm:110:c:0'],
      [1151, 'm:210:c:0'],
    ] as const) {
      site.answer('messages', serveNewest(some(first, first + 49), key))
      await loadFromSite(false, false)
    }
    await archiveIsUpToDate()
    await loseNetwork()
    const read = new Set<number>()
    const readTo = async (last: number) => {
      while (!read.has(last)) for (const id of await readOn(last)) read.add(id)
    }
    await readTo(1000)
    await vi.waitFor(() => expect(shown().at(-1)).toBe(1000))
    // Whoever rests at the last row has not come to the end.
    expect(kvdQxLogBottomGap()).toBe(Infinity)
    Object.assign(logScroll, { isByMember: false, isHeld: true })
    trimLog()
    kvdQxNetMark(true)
    await readTo(1200)
    expect([...read]).toEqual(some([...read][0]!, 1200).map(({ id }) => id))
  })

  test('says nothing of the last words when its end has gone', () => {
    const conversation = chat.state!.conversations[0]!
    conversation.last = message(1000)
    noteLastWords()
    expect(conversation.last.id).toBe(1000)
  })

  test('has an edit of a message that it has let go when the reader comes down again', async () => {
    site.answer('messages', { ok: true, messages: [message(500, { body: 'Átírva', edited_at: 9 })] })
    expect(await kvdQxRefreshMessageByIdV796(1, 500)).toBe(false)
    await archiveIsUpToDate()
    expect((await kvdQxArchiveReadPageV2(1, 501))!.rows.at(-1)!.body).toBe('Átírva')
    // What the archive lacks stays out of it: it would seem to reach as far back.
    verified.kvdQxHistoryPositionV1!.floor = 600
    site.answer('messages', { ok: true, messages: [message(500, { body: 'Újra', edited_at: 10 })] })
    await kvdQxRefreshMessageByIdV796(1, 500)
    await archiveIsUpToDate()
    expect((await kvdQxArchiveReadPageV2(1, 501))!.rows.at(-1)!.body).toBe('Átírva')
  })

  test('that lacks the newest is not kept for a return', () => {
    expect(kvdQxResidentCaptureThreadV738(1)).toBe(false)
  })
})

test.each([
  ['an edit', some(501, 900), 'm:10:c:0'],
  ['many new messages', some(1401, 1800), 'm:909:c:0'],
])('who reads far up stays there after %s, and finds neither a hole nor what is gone', async (_, messages, key) => {
  installLogWindow()
  await begin(some(1, 900), some(1, 900))
  page.log.scrollTop = 1000
  noteScroll()
  const row = page.log.querySelector('[data-mid="22"]')!
  const { top } = row.getBoundingClientRect()
  const isThere = (id: unknown) => id !== 25 && id !== 400
  site.answer('messages', serveNewest(messages, key, isThere))
  const gone: number[] = []
  onTakenBack((ids) => void gone.push(...ids))
  await loadFromSite(false, true)
  expect(Math.abs(row.getBoundingClientRect().top - top)).toBeLessThan(1)
  expect(shown()).not.toContain(25)
  expect(gone).toEqual([25, 400])
  const read = await readDown()
  const there = some(read[0]!, Number(messages.at(-1)!.id)).map(({ id }) => id)
  expect(read).toEqual(there.filter(isThere))
})

test('a long log has no hole below messages that were refused, and shrinks above them, too', async () => {
  installLogWindow()
  const writtenAt = (id: number) => now() - 1000 + id
  const written = some(1, 400).map((each) => ({ ...each, created_at: writtenAt(Number(each.id)) }))
  await begin(written, written)
  const refused = ['c1', 'c2', 'c3', 'c4', 'c5', 'c6']
  for (const id of refused) addMsg(message(0, { id, sender: me(), created_at: writtenAt(86) }))
  page.log.scrollTop = 0
  trimLog()
  expect(shown()).not.toContain(200)
  const read = await readDown()
  expect(read.filter((id) => id > 0)).toEqual(some(read[0]!, 400).map(({ id }) => id))
  logScroll.isByMember = false
  trimLog()
  expect(shown().length).toBeLessThan(200)
  expect(page.log.querySelectorAll('[data-mid^="c"]')).toHaveLength(refused.length)
})

test('what the device lacked comes between its rows, for who reads above that when the network returns', async () => {
  installLogWindow()
  await loseNetwork()
  await begin([...some(1, 100), ...some(561, 600)], some(561, 600), { floor: 561 })
  while (await older());
  expect(shown()).toEqual([...some(1, 100), ...some(561, 600)].map(({ id }) => id))
  page.log.scrollTop = 1000
  logScroll.isHeld = true
  kvdQxNetMark(true)
  site.answer('messages', serveNewest(some(401, 600), version))
  const before = inView()
  await loadFromSite(false, true)
  expect(inView()).toEqual(before)
  const read = await readDown()
  expect(read).toEqual(some(read[0]!, 600).map(({ id }) => id))
})

test('several sends of a moment make one load from the earliest on', async () => {
  kvdQxSchedulePostSendCatchupV832(2, 3)
  kvdQxSchedulePostSendCatchupV832(1, 20)
  kvdQxSchedulePostSendCatchupV832(1, 22)
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalled())
  expect(loadMessages.mock.calls).toEqual([[false, false, { afterOverride: 20, tailDrain: true }]])
})

test('who pulls at a log that stands at its beginning gets older messages', async () => {
  installLogScroll()
  installLocalHistory()
  await begin(some(1, 300), some(200, 300))
  page.log.scrollTop = 0
  await vi.waitFor(() => expect(logScroll.isByMember).toBe(false))
  for (const type of ['pointerdown', 'pointerup']) page.log.dispatchEvent(new PointerEvent(type, { bubbles: true }))
  await vi.waitFor(() => expect(shown()[0]).toBeLessThan(200))
})
