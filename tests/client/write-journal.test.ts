/** The journal of writes to the archive, and what the end of a page still brings to safety. */
import { beforeEach, expect, test, vi } from 'vitest'
import { chat, me } from '../../src/core/chat.ts'
import { storedKeys } from '../../src/core/device/device-store.ts'
import { kvdQxArchiveReadPageV2 } from '../../src/store/archive.ts'
import { kvdQxFlushHistoryCacheV1 } from '../../src/store/history-flush.ts'
import {
  kvdQxHistoryCompleteWriteV1,
  kvdQxHistoryFilterWriteV1,
  kvdQxHistoryForgetV1,
  kvdQxHistoryJournalPrefixV1,
  kvdQxHistoryLogoutOwnerV1,
  kvdQxHistoryReadJournalV1,
  kvdQxHistoryTrackWriteV1,
  kvdQxHistoryWriteCurrentV1,
} from '../../src/store/write-journal.ts'
import { message, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  const me = `Ágnes:${crypto.randomUUID()}`
  startPage(me)
  chat.state = sampleState({ me })
})

const track = (...messages: Parameters<typeof kvdQxHistoryTrackWriteV1>[2][number][]) =>
  kvdQxHistoryTrackWriteV1(me(), 1, messages)!
const journal = () => kvdQxHistoryReadJournalV1(me(), 1)

test('a message in two writes keeps the fields of both until the newer one is done', () => {
  const first = track(message(1, { body: 'régi', file_name: 'a.pdf' }), message(2))
  const second = track({ id: 1, sender: 'Bence', body: 'új', created_at: 1 })
  expect(second.rows).toMatchObject([{ body: 'új', file_name: 'a.pdf' }])
  kvdQxHistoryCompleteWriteV1(first)
  expect([...journal()]).toMatchObject([[1, { token: second.token, message: { body: 'új' } }]])
  kvdQxHistoryCompleteWriteV1(second)
  expect(storedKeys()).toEqual([])
})

test('whatever is forgotten while a write waits is left out of it', () => {
  const write = track(message(1), message(2), message(3))
  kvdQxHistoryForgetV1(me(), 1, [2])
  expect(kvdQxHistoryFilterWriteV1(write, write.rows).map(({ id }) => id)).toEqual([1, 3])
  kvdQxHistoryForgetV1(me(), 1, undefined, 1)
  expect([...journal().keys()]).toEqual([3])
  kvdQxHistoryForgetV1(me(), 1)
  expect(kvdQxHistoryWriteCurrentV1(write)).toBe(false)
  expect(storedKeys()).toEqual([])
})

test('a logout ends all writes of that member, and only theirs', () => {
  const write = track(message(1))
  const name = me()
  chat.state!.me = `${name}:1`
  track(message(1))
  chat.state!.me = name
  kvdQxHistoryLogoutOwnerV1()
  expect(kvdQxHistoryWriteCurrentV1(write)).toBe(false)
  expect(kvdQxHistoryTrackWriteV1(name, 1, [message(2)])).toBeUndefined()
  expect(storedKeys()).toHaveLength(1)
})

test('what the full store refused is written when the page goes', async () => {
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError')
  })
  track(message(1), message(2))
  full.mockRestore()
  expect(storedKeys()).toEqual([])
  kvdQxFlushHistoryCacheV1()
  expect([...journal().keys()]).toEqual([1, 2])
  expect((await kvdQxArchiveReadPageV2(1))!.rows).toHaveLength(2)
  expect(storedKeys()).toEqual([])
})

test('a broken journal is no journal', async () => {
  const key = `${kvdQxHistoryJournalPrefixV1}${encodeURIComponent(me())}:1`
  for (const text of ['{', '{"v":1,"owner":"Bence","cid":1,"entries":[{"token":"a","message":{"id":1}}]}', 'null']) {
    localStorage.setItem(key, text)
    expect((await kvdQxArchiveReadPageV2(1))!.rows).toEqual([])
    expect(storedKeys()).toEqual([])
  }
})
