/** An opened conversation shows what the device has: its rows as they were left, the archive, or the small cache. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { kvdQxSyncBubbleColors } from '../../src/appearance/bubble-colours.ts'
import { forgetHistoryPosition, verified } from '../../src/conversation/history/confirmed-position.ts'
import { beginOlderHistory, noteBeginning } from '../../src/conversation/history/older-history.ts'
import { kvdQxResidentRestoreThreadV738, paintFromDevice } from '../../src/conversation/opening/first-paint.ts'
import {
  kvdQxApplyLocalMessageDiffV800,
  kvdQxRestoreConversationFromArchiveV800,
  paintNewestAtHand,
  qxRenderCachedMessages,
  readAhead,
  takeArchivePosition,
} from '../../src/conversation/opening/local-paint.ts'
import { noteNews } from '../../src/conversation/opening/news.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import {
  dropResidentThread,
  kvdQxResidentCaptureThreadV738,
  kvdQxTakeResidentHistoryV1,
} from '../../src/conversation/opening/resident-threads.ts'
import { chat, me } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { kvdQxConversationClearStateV766 } from '../../src/core/model/clear-cutoffs.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { build, html } from '../../src/core/text.ts'
import { installLinkPreviews } from '../../src/message-view/links/link-previews.ts'
import { kvdQxArchivePutManyV741 } from '../../src/store/archive-put.ts'
import { kvdQxArchiveReadPageV2 } from '../../src/store/archive.ts'
import type { HistoryPosition } from '../../src/store/history-record.ts'
import { kvdQxRememberMsgMemory, qxMsgCacheKey } from '../../src/store/message-cache.ts'
import { group, message, now, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const versions = { content_change_key: 'm:9:c:0' }

beforeEach(() => {
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms()
  const conversations = [1, 2, 3, 4, 5].map((id) => group(id, ['Bence'], versions))
  chat.state = sampleState({ me, conversations })
  noteNews(conversations.map((conversation) => ({ ...conversation, last: message(1) })))
})

/** As an opening does it, without anything drawn yet. */
function open(id: number): void {
  Object.assign(chat, { current: id, currentConv: chat.state!.conversations[id - 1], msgStore: new Map(), lastId: 0 })
  openings.end()
  beginOlderHistory()
  forgetHistoryPosition()
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren(build(html`<div class="kvdQxThreadNotice">Beszélgetés betöltése…</div>`))
}

const some = (first: number, last: number, fields: Partial<Message> = {}): Message[] =>
  Array.from({ length: last - first + 1 }, (_, at) => message(first + at, fields))
const shown = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => Number(row.dataset.mid))
const gap = () => page.log.scrollHeight - page.log.clientHeight - page.log.scrollTop

const position = (fields: Partial<HistoryPosition> = {}): HistoryPosition => ({
  owner: me(),
  cid: 1,
  key: 'm:9:c:0',
  cutoff: 0,
  lastId: 500,
  floor: 1,
  privacyFloor: 0,
  ...fields,
})

describe('rows that were left', () => {
  function leave(id: number, last = id * 10): void {
    open(id)
    kvdQxApplyLocalMessageDiffV800(id, some(id * 10 - 2, last))
    expect(kvdQxResidentCaptureThreadV738(id)).toBe(true)
  }

  test('come back as they were, from the three conversations left last', () => {
    for (const id of [1, 2, 3]) leave(id)
    leave(1)
    leave(4)
    expect(page.log.childNodes).toHaveLength(0)
    expect(kvdQxTakeResidentHistoryV1(2)).toBeNull()
    open(1)
    const kept = kvdQxTakeResidentHistoryV1(1)!
    page.log.replaceChildren(kept.frag)
    expect(shown()).toEqual([8, 9, 10])
    expect([...kept.msgStore.keys()]).toEqual(['8', '9', '10'])
    expect(kept.lastId).toBe(10)
    expect(kvdQxTakeResidentHistoryV1(1)).toBeNull()
  })

  test('are the newest of a long log, and older ones can be asked for again', () => {
    open(1)
    kvdQxApplyLocalMessageDiffV800(1, some(1, 150))
    noteBeginning(true)
    kvdQxResidentCaptureThreadV738(1)
    const kept = kvdQxTakeResidentHistoryV1(1)!
    expect(kept.frag.querySelectorAll('.kvdPelorixMsg')).toHaveLength(96)
    expect(kept).toMatchObject({ olderDone: false, lastId: 150 })
    expect([kept.msgStore.size, kept.msgStore.has('54'), kept.msgStore.has('55')]).toEqual([96, false, true])
  })

  test('take the colours and pictures that their senders have chosen since', async () => {
    kvdQxSyncBubbleColors({ Bence: 'teal' })
    leave(1)
    kvdQxSyncBubbleColors({ Bence: 'red' })
    chat.state = { ...chat.state!, profiles: { Bence: { avatar: '/new.png' } } }
    open(1)
    kvdQxResidentRestoreThreadV738(1)
    expect(page.log.querySelector('.kvdPelorixAvatar')?.getAttribute('style')).toContain('/new.png')
    await vi.waitFor(() => expect(page.log.querySelector('.kvdPelorixMsg')?.getAttribute('style')).toContain('#ef4444'))
  })

  test('have their link cards completed, which still waited when they were left', async () => {
    installLinkPreviews()
    site.answer('link_meta', { title: 'Hír a világból' })
    open(1)
    kvdQxApplyLocalMessageDiffV800(1, some(1, 3, { body: 'https://hir.hu/1' }))
    kvdQxResidentCaptureThreadV738(1)
    open(2)
    // The hydration that the first opening had arranged is over.
    await wait(0)
    await new Promise((idle) => requestIdleCallback(idle))
    open(1)
    kvdQxResidentRestoreThreadV738(1)
    await vi.waitFor(() => expect(page.log.textContent).toContain('Hír a világból'))
  })

  test.each([
    ['the conversation was cleared', () => void kvdQxConversationClearStateV766().observeCutoff(2, 19)],
    ['another member has signed in', () => void (chat.state!.me = 'Bence')],
    ['the member sees other messages now', () => void (chat.currentConv!.content_visibility_key = '0'.repeat(16))],
    ['nothing of the conversation may be kept', () => dropResidentThread(2)],
  ])('are not shown when %s', (_why, change) => {
    leave(2)
    open(2)
    change()
    expect(kvdQxTakeResidentHistoryV1(2)).toBeNull()
  })
})

test('of all others nothing is left in memory', async () => {
  const rows: WeakRef<Element>[] = []
  chat.state!.conversations = Array.from({ length: 12 }, (_, at) => group(at + 1, ['Bence'], versions))
  for (let id = 1; id <= 12; id++) {
    open(id)
    kvdQxApplyLocalMessageDiffV800(id, some(id * 100, id * 100 + 9))
    for (const row of page.log.children) rows.push(new WeakRef(row))
    kvdQxResidentCaptureThreadV738(id)
  }
  const session = cdp() as unknown as { send(command: string): Promise<void> }
  await vi.waitFor(async () => {
    await session.send('HeapProfiler.collectGarbage')
    expect(rows.filter((row) => row.deref())).toHaveLength(30)
  })
})

describe('the archive', () => {
  test('shows the newest messages at the end of the log, and takes the confirmed position over', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 500), { position: position(), now: true })
    open(1)
    expect(await kvdQxRestoreConversationFromArchiveV800(1)).toBe(true)
    expect(shown()).toEqual(some(405, 500).map(({ id }) => id))
    expect(page.log.querySelector('.kvdQxThreadNotice')).toBeNull()
    await vi.waitFor(() => expect(gap()).toBeLessThan(2))
    expect(verified.kvdQxHistoryPositionV1).toEqual(position())
  })

  test('is read from the touch on, for the conversation that the tap then opens', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { now: true })
    await kvdQxArchivePutManyV741(2, some(11, 15, { conversation_id: 2 }), { now: true })
    const read = vi.spyOn(IDBObjectStore.prototype, 'getAll')
    for (const [touched, opened] of [
      [1, 1],
      [1, 2],
    ] as const) {
      readAhead(touched)
      open(opened)
      expect(await kvdQxRestoreConversationFromArchiveV800(opened)).toBe(true)
      expect(shown()[0]).toBe(opened === 1 ? 1 : 11)
    }
    expect(read).toHaveBeenCalledTimes(3)
    read.mockRestore()
  })

  test('shows nothing from before a hole, nor what the member may not see', async () => {
    const holed = position({ floor: 1445, lastId: 1500, privacyFloor: 1450 })
    await kvdQxArchivePutManyV741(1, [...some(1, 20), ...some(1445, 1500)], { position: holed, now: true })
    open(1)
    // The phone app begins with the list's copy of the newest message, which may be an old one.
    kvdQxApplyLocalMessageDiffV800(1, [message(20)])
    await kvdQxRestoreConversationFromArchiveV800(1)
    expect(shown()[0]).toBe(1450)
  })

  test.each([
    ['has told of all that has changed since', 'm:7:c:0', [1, 2, 3, 4, 5, 6, 7]],
    ['lacks a message, or one was changed', 'm:6:c:0', [1, 2, 3, 4, 5]],
    ['is for after a clear', 'm:7:c:4', [1, 2, 3, 4, 5]],
  ])('shows new messages at once when the list %s', async (_what, key, expected) => {
    const held = position({ key, lastId: 5 })
    await kvdQxArchivePutManyV741(1, some(1, 5), { position: held, now: true })
    for (const last of some(5, 7)) noteNews([{ ...chat.state!.conversations[0]!, last }])
    open(1)
    await paintFromDevice(1)
    expect(shown()).toEqual(expected)
    // Without the network they are there again, though the member may have left before the site answered.
    expect((await kvdQxArchiveReadPageV2(1))!.rows.map(({ id }) => id)).toEqual(expected)
  })

  test('is dropped when another conversation has opened, or something was cleared, meanwhile', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { now: true })
    open(1)
    const late = kvdQxRestoreConversationFromArchiveV800(1)
    open(1)
    expect(await late).toBe(false)
    expect(shown()).toEqual([])
    chat.state!.conversations[0]!.member_visibility_hidden_by_me = 1
    chat.state!.conversations[0]!.type = 'private'
    expect(await kvdQxRestoreConversationFromArchiveV800(1)).toBe(false)
  })

  test('says nothing when the server has answered before it', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { now: true })
    open(1)
    const late = kvdQxRestoreConversationFromArchiveV800(1)
    kvdQxApplyLocalMessageDiffV800(1, [message(5, { body: 'Átírva' })])
    verified.kvdQxHistoryPositionV1 = position({ lastId: 5 })
    expect(await late).toBe(false)
    expect([shown(), page.log.textContent]).toEqual([[5], expect.stringContaining('Átírva')])
  })

  test('keeps the order around rows that are there already, and the notice at the end', async () => {
    open(1)
    const notice = html`<div
      class="kvdPelorixSystemNotice kvdQxBlockedUnavailableNotice"
      data-kvd-readonly-notice="1"
    ></div>`
    page.log.append(build(notice))
    kvdQxApplyLocalMessageDiffV800(1, [message(510, { sender: me() })], true)
    kvdQxApplyLocalMessageDiffV800(1, some(505, 509))
    expect(shown()).toEqual([505, 506, 507, 508, 509, 510])
    expect(page.log.lastElementChild).toHaveAttribute('data-kvd-readonly-notice')
  })
})

describe('a small cache that the site has confirmed', () => {
  const held = () => position({ lastId: 5 })

  test('shows with the press itself, and the archive then answers for it', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { position: held(), now: true })
    kvdQxRememberMsgMemory(1, some(1, 5), held())
    open(1)
    const version = paintNewestAtHand(1)
    expect([version, shown()]).toEqual(['m:9:c:0', [1, 2, 3, 4, 5]])
    await takeArchivePosition(1, version)
    expect(verified.kvdQxHistoryPositionV1).toEqual(held())
  })

  test('takes along what the list has told of since', () => {
    kvdQxRememberMsgMemory(1, some(1, 5), { ...held(), key: 'm:8:c:0' })
    noteNews([{ ...chat.state!.conversations[0]!, last: message(6) }])
    open(1)
    expect([paintNewestAtHand(1), shown()]).toEqual(['m:8:c:0', [1, 2, 3, 4, 5, 6]])
  })

  test('leaves a long message to the site: the list has only its beginning', () => {
    const versions = { 6: 'm:10:c:0', 7: 'm:11:c:0' }
    kvdQxRememberMsgMemory(1, some(1, 5), held())
    for (const last of [message(6, { body: 'Egyszer volt…', is_cut: 1 }), message(7)]) {
      chat.state!.conversations[0]!.content_change_key = versions[last.id as 6 | 7]
      noteNews([{ ...chat.state!.conversations[0]!, last }])
      open(1)
      expect([paintNewestAtHand(1), shown()]).toEqual(['', []])
    }
    kvdQxRememberMsgMemory(1, some(1, 6), { ...held(), key: versions[6], lastId: 6 })
    paintNewestAtHand(1)
    expect(shown()).toEqual([1, 2, 3, 4, 5, 6, 7])
  })

  test('never brings back what was taken back between two states', () => {
    const last = (id: number, revision: number) =>
      noteNews([{ ...chat.state!.conversations[0]!, content_change_key: `m:${revision}:c:0`, last: message(id) }])
    // 6 has come and gone again before the copy was made; then came 7, of which no state tells, and 8.
    last(6, 7)
    kvdQxRememberMsgMemory(1, some(1, 5), { ...held(), key: 'm:8:c:0' })
    last(8, 10)
    chat.state!.conversations[0]!.content_change_key = 'm:10:c:0'
    open(1)
    expect([paintNewestAtHand(1), shown()]).toEqual(['', []])
    kvdQxRememberMsgMemory(1, [...some(1, 5), message(7)], { ...held(), key: 'm:9:c:0', lastId: 7 })
    paintNewestAtHand(1)
    expect(shown()).toEqual([1, 2, 3, 4, 5, 7, 8])
  })

  test('of an earlier release is not believed: a failed read had left holes there', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 20), { position: position({ lastId: 20 }), now: true })
    const messages = [...some(1, 5), ...some(16, 20)]
    localStorage.setItem(qxMsgCacheKey(1), JSON.stringify({ v: 5, position: position({ lastId: 20 }), messages }))
    open(1)
    await paintFromDevice(1)
    expect(shown()).toEqual(some(1, 20).map(({ id }) => id))
  })

  test('is followed by what only the archive has: the page ended right after a send', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { position: held(), now: true })
    await kvdQxArchivePutManyV741(1, [message(6, { sender: me() })], { now: true })
    kvdQxRememberMsgMemory(1, some(1, 5), held())
    open(1)
    await takeArchivePosition(1, paintNewestAtHand(1))
    expect(shown()).toEqual([1, 2, 3, 4, 5, 6])
  })

  test.each([
    ['something has changed since', { key: 'm:7:c:0' }, []],
    ['it lacks the newest message', { lastId: 6 }, []],
    ['it has a hole', { floor: 4 }, [4, 5]],
  ])('shows only what is sure when %s', (_what, fields, expected) => {
    kvdQxRememberMsgMemory(1, some(1, 5), { ...held(), ...fields })
    open(1)
    paintNewestAtHand(1)
    expect(shown()).toEqual(expected)
  })

  test('says nothing of an archive that has another version', async () => {
    await kvdQxArchivePutManyV741(1, some(1, 5), { position: position({ key: 'm:10:c:0', lastId: 5 }), now: true })
    kvdQxRememberMsgMemory(1, some(1, 5), held())
    open(1)
    // Meanwhile the list has followed another tab.
    const version = paintNewestAtHand(1)
    chat.currentConv!.content_change_key = 'm:10:c:0'
    await takeArchivePosition(1, version)
    expect(verified.kvdQxHistoryPositionV1).toBeUndefined()
  })
})

test('the small cache paints at once, albums as one row', () => {
  const pictures = some(3, 5, { body: '', file_url: '/a.png', file_mime: 'image/png', created_at: now() })
  kvdQxRememberMsgMemory(1, [...some(1, 2), ...pictures])
  open(1)
  expect(qxRenderCachedMessages(1)).toBe(true)
  expect(page.log.querySelectorAll('.kvdPelorixMsg')).toHaveLength(3)
  expect(chat.lastId).toBe(5)
})
