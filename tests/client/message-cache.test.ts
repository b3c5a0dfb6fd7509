/** The small cache of messages, and how it makes room for what exists nowhere else. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { kvdQxOfflineQueueLoad, storeQueueItem } from '../../src/composer/sending/send-queue.ts'
import { chat } from '../../src/core/chat.ts'
import { onFullStore, recall, remember, storedKeys } from '../../src/core/device/device-store.ts'
import type { Message } from '../../src/core/records.ts'
import {
  flushMessageCache,
  kvdQxRememberMsgMemory,
  messageCachePrefix,
  qxForgetMsgCache,
  qxInvalidateMsgL1CacheV800,
  qxMsgCacheKey,
  qxQueueMsgCacheFromStoreV639,
  qxReadMsgCache,
  readConfirmedCopy,
} from '../../src/store/message-cache.ts'
import { dropSpareCopy } from '../../src/store/spare-copies.ts'
import { kvdQxHistoryJournalPrefixV1 } from '../../src/store/write-journal.ts'
import { group, message, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  const conversations = Array.from({ length: 12 }, (_, at) => group(at + 1, ['Bence']))
  chat.state = sampleState({ me, conversations })
})

afterEach(() => onFullStore(() => false))

const storeOf = (...messages: Message[]) => new Map(messages.map((message) => [String(message.id), message]))
const ids = (conversation = 1, limit?: number) => qxReadMsgCache(conversation, limit).map(({ id }) => id)
/** As after a reload: the memory is gone. */
function forgetMemory(): void {
  for (let id = 20; id < 30; id++) {
    chat.state!.conversations.push(group(id, []))
    kvdQxRememberMsgMemory(id, [])
  }
}

describe('the copy', () => {
  test('holds the newest messages of the last store, in order, through a reload', () => {
    const many = Array.from({ length: 200 }, (_, at) => message(200 - at))
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(900)))
    qxQueueMsgCacheFromStoreV639(1, storeOf(...many, message(0, { id: 'c3a4' })))
    flushMessageCache()
    forgetMemory()
    expect(ids(1, 16)).toEqual(Array.from({ length: 16 }, (_, at) => 185 + at))
    forgetMemory()
    expect(ids()).toHaveLength(160)
  })

  test('knows through a reload how far it was confirmed, and has all that its rows show', () => {
    const position = { owner: 'Anna', cid: 1, key: 'm:9:c:0', cutoff: 0, lastId: 2, floor: 1, privacyFloor: 0 }
    const reply = { id: 1, sender: 'Bence', body: 'Jössz?' }
    const messages = [message(1, { file_ratio: 1.5 }), message(2, { reply_to: 1, reply, _send_pending: 1 })]
    qxQueueMsgCacheFromStoreV639(1, storeOf(...messages), position)
    flushMessageCache()
    forgetMemory()
    const copy = readConfirmedCopy(1)!
    expect(copy).toMatchObject({ messages: [{ file_ratio: 1.5 }, { reply }], position })
    expect(copy.messages[1]).not.toHaveProperty('_send_pending')
  })

  test('is written at an idle moment, and not again while nothing changes', async () => {
    const store = storeOf(message(1))
    qxQueueMsgCacheFromStoreV639(1, store)
    await vi.waitFor(() => expect(recall(qxMsgCacheKey(1))).toContain('Üzenet 1'))
    const writes = vi.spyOn(Storage.prototype, 'setItem')
    qxQueueMsgCacheFromStoreV639(1, store)
    flushMessageCache()
    expect(writes).not.toHaveBeenCalled()
    writes.mockRestore()
  })

  test('never stands under what another member, or the same one later, may see', () => {
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1)))
    chat.state!.conversations[0]!.content_visibility_key = '0123456789abcdef'
    flushMessageCache()
    expect(storedKeys()).toEqual([])
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1)))
    flushMessageCache()
    chat.state!.me = 'Bence'
    expect(ids()).toEqual([])
    chat.state!.me = ''
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1)))
    expect(qxMsgCacheKey(1)).toBe('')
  })

  test('goes with its conversation', async () => {
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1)))
    expect(qxInvalidateMsgL1CacheV800(1)).toBe(true)
    flushMessageCache()
    expect(ids()).toEqual([])
    expect(await qxForgetMsgCache(1)).toBe(true)
    expect(storedKeys()).toEqual([])
  })

  test('that is broken reads as none', () => {
    localStorage.setItem(qxMsgCacheKey(1), '{"v":5,"messages":[{"id":1')
    expect(ids()).toEqual([])
    localStorage.setItem(qxMsgCacheKey(1), '{"v":5,"messages":[null,{"id":"x"},{"id":3}]}')
    expect(ids()).toEqual([3])
  })
})

test('memory keeps the eight conversations written last', () => {
  for (let id = 1; id <= 8; id++) kvdQxRememberMsgMemory(id, [message(id)])
  expect(ids(1)).toEqual([1])
  kvdQxRememberMsgMemory(9, [message(9)])
  expect(ids(1)).toEqual([])
  expect(ids(2)).toEqual([2])
})

describe('a full store', () => {
  const fillUp = () => {
    onFullStore(() => false)
    for (let size = 2 ** 20; size >= 1; size /= 2) while (remember(`filler ${storedKeys().length}`, 'x'.repeat(size)));
  }
  const record = (ts: number) => `{"v":5,"ts":${ts},"messages":[]}${' '.repeat(40_000)}`
  const copies = () => storedKeys().filter((key) => key.startsWith(messageCachePrefix))

  test('drops the oldest copies for a text that waits to be sent', () => {
    for (const ts of [3000, 1000, 2000]) localStorage.setItem(`${messageCachePrefix}${ts}`, record(ts))
    localStorage.setItem(`${kvdQxHistoryJournalPrefixV1}Anna:1`, record(0))
    fillUp()
    onFullStore(dropSpareCopy)
    expect(storeQueueItem({ conversation_id: 1, kind: 'text', body: 'ez nem veszhet el' })).toBeDefined()
    expect(kvdQxOfflineQueueLoad()).toMatchObject([{ body: 'ez nem veszhet el' }])
    expect(copies().sort()).toEqual([`${messageCachePrefix}2000`, `${messageCachePrefix}3000`])
    expect(remember('beállítás', 'x'.repeat(100_000))).toBe(true)
    expect(copies()).toEqual([])
  })

  test('keeps no old copy that would hide what is new', () => {
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1)))
    flushMessageCache()
    fillUp()
    qxQueueMsgCacheFromStoreV639(1, storeOf(message(1), message(2, { body: 'x'.repeat(5000) })))
    flushMessageCache()
    expect(ids()).toEqual([1, 2])
    forgetMemory()
    expect(ids()).toEqual([])
  })
})
