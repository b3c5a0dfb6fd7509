/** Rows stand in one order, whatever the order in which they arrive. */
import { beforeEach, expect, test } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { kvdQxOldestVisibleMessageId } from '../../src/message-view/rows/row-lookup.ts'
import { insertMsgSorted, kvdQxCommitResidentRowsV737 } from '../../src/message-view/rows/row-order.ts'
import { message, now, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  page.log.replaceChildren()
  chat.state = sampleState()
  chat.current = 1
})

const order = () => [...page.log.children].map((row) => (row as HTMLElement).dataset.mid ?? row.className).join(' ')
const at = (id: number | string, seconds: number, fields: Partial<Message> = {}) =>
  message(0, { id, created_at: now() + seconds, ...fields })
const notice = () => {
  page.log.insertAdjacentHTML('beforeend', '<div class="notice" data-kvd-readonly-notice="1"></div>')
}

test('confirmed messages stand by their id, refused ones by their second, notices last', () => {
  notice()
  for (const [id, seconds] of [
    [5, 0],
    ['c1', 0],
    [9, 5],
    ['c2', 2],
    [7, 9],
    ['c3', 2],
  ] as const)
    addMsg(at(id, seconds))
  expect(order()).toBe('5 c1 c2 c3 7 9 notice')
})

test('what is on its way stands after all that the server has, and photos after texts, which are quicker', () => {
  const goes = { _send_pending: 1 } as const
  addMsg(at('p1', 0, { ...goes, _slow: 1, body: '', file_url: '/a.jpg', file_mime: 'image/jpeg' }))
  for (const id of ['c1', 'c2', 'c3']) addMsg(at(id, 1, { ...goes, client_nonce: id }))
  expect(order()).toBe('c1 c2 c3 p1')
  addMsg(at(5, 3, { client_nonce: 'c1' }))
  addMsg(at(6, 4))
  expect(order()).toBe('5 6 c2 c3 p1')
  addMsg(at(7, 5, { client_nonce: 'c3' }))
  kvdQxCommitResidentRowsV737(addMessages([at(8, 6)], null, { canonicalBatch: true }))
  expect(order()).toBe('5 6 7 8 c2 p1')
})

test('a row that is in its place stays there', async () => {
  const [first, last] = [addMsg(at(1, 0)), addMsg(at(2, 0))]
  const changes = new MutationObserver(() => {})
  changes.observe(page.log, { childList: true })
  insertMsgSorted(last)
  insertMsgSorted(first)
  expect(changes.takeRecords()).toEqual([])
})

test('a page of messages is put among the rows that are there', () => {
  notice()
  addMsg(at(510, 9, { sender: 'Anna' }))
  const rows = addMessages(
    [509, 505, 512, 507].map((id) => at(id, 0)),
    null,
    { canonicalBatch: true },
  )
  expect(rows.every((row) => !row.isConnected)).toBe(true)
  expect(kvdQxCommitResidentRowsV737(rows)).toBe(4)
  expect(order()).toBe('505 507 509 510 512 notice')
  expect(kvdQxCommitResidentRowsV737(rows)).toBe(0)
})

test('rows of a fragment are put in place too', () => {
  addMsg(at(3, 0))
  const rows = addMessages([at(4, 0), at(2, 0)], document.createDocumentFragment())
  kvdQxCommitResidentRowsV737(rows)
  expect(order()).toBe('2 3 4')
})

test('a message that waits among confirmed ones does not turn their order round', () => {
  addMsg(at(9, 0))
  addMsg(at('c1', 1))
  addMsg(at(10, 2))
  kvdQxCommitResidentRowsV737(addMessages([at(11, 3)], null, { canonicalBatch: true }))
  expect(order()).toBe('9 c1 10 11')
})

test('what others write goes on below messages that were refused, also of one second', () => {
  addMsg(at(10, 0))
  for (const id of ['c1', 'c2']) addMsg(at(id, 1))
  addMsg(at('c3', 9, { _send_pending: 1 }))
  const arrive = (...messages: Message[]) => {
    kvdQxCommitResidentRowsV737(addMessages(messages, null, { canonicalBatch: true }))
  }
  arrive(at(11, 2), at(12, 3))
  arrive(at(9, 0), at(13, 4))
  expect(order()).toBe('9 10 c1 c2 11 12 13 c3')
})

test('the oldest message is the first on screen, the smallest picture of an album, else the oldest loaded', () => {
  expect(kvdQxOldestVisibleMessageId()).toBe(0)
  for (const id of ['c1', '40', '12']) chat.msgStore.set(id, message(Number(id) || 0))
  addMsg(at('c1', 0))
  expect(kvdQxOldestVisibleMessageId()).toBe(12)
  page.log.insertAdjacentHTML(
    'afterbegin',
    '<div class="kvdPelorixMsg" data-mid="grp_9_8" data-media-group="1" data-media-item-ids="9,8"></div>',
  )
  expect(kvdQxOldestVisibleMessageId()).toBe(8)
})
