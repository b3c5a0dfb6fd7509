/** What this device tells the site of the messages that it has, and what members read of their own. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { api } from '../../src/core/wire/transport.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { qxChatGroupMediaMessages } from '../../src/message-view/media/media-grouping.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { messageRows } from '../../src/message-view/rows/row-lookup.ts'
import { kvdChatGroupIncomingMessages } from '../../src/message-view/rows/runs.ts'
import { installDeliveryReceipts } from '../../src/message-view/status/delivery-receipts.ts'
import { wakeReceipts } from '../../src/message-view/status/receipt-queue.ts'
import { message, now, sampleState, site, startPage } from './fixtures.ts'
import { followPage } from './rooms.ts'

beforeAll(() => {
  installDeliveryReceipts()
  followPage([wakeReceipts])
})

let members = 0
let me = ''

/** Every case has a member of its own, since the receipts of one live as long as the page. */
beforeEach(() => {
  me = `Tag${++members}`
  startPage(me)
  chat.state = sampleState({ me })
  chat.current = 1
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})

afterEach(() => vi.useRealTimers())

/** Lets the client's clock run until something holds. */
async function until(holds: () => boolean): Promise<void> {
  while (!holds()) {
    await vi.advanceTimersByTimeAsync(250)
    await new Promise(requestAnimationFrame)
  }
}

const messages = (count: number, first = 1) => Array.from({ length: count }, (_, at) => message(first + at))

async function receive(received: Message[]): Promise<void> {
  site.answer('messages', { ok: true, messages: received })
  await api('messages&conversation_id=1', {}, 'GET')
}

const batches = () => site.asked('delivery_ack').map(({ body }) => (body.receipts as { message_id: number }[]).length)
const storeKey = () => `kvd_chat_device_receipts_v1:${me.toLowerCase()}`
const stored = () => JSON.parse(localStorage.getItem(storeKey()) ?? '[]')

test('what others wrote is confirmed in batches, once', async () => {
  await receive([...messages(250), message(300, { sender: me }), message(301, { deleted_at: 1 }), message(0)])
  await until(() => stored().length === 0)
  expect(batches()).toEqual([100, 100, 50])
  expect(site.asked('delivery_ack')[0]!.body).toMatchObject({ recipient: me.toLowerCase() })

  await receive(messages(251))
  await until(() => stored().length === 0)
  expect(batches()).toEqual([100, 100, 50, 1])

  // The list's own copy of the last one, in a state that says only what has changed.
  site.answer('state', { ok: true, partial: 1, conversations: [{ id: 1, last: message(400) }] })
  await api('state', {}, 'GET')
  await until(() => batches().length === 5)
})

test('a site that refuses is asked more and more rarely, and at once when the network is back', async () => {
  const times: number[] = []
  site.answer('delivery_ack', () => {
    times.push(Date.now())
    return { ok: false }
  })
  await receive(messages(1))
  await until(() => times.length === 4)
  const pauses = times.slice(1).map((time, at) => time - times[at]!)
  for (const [at, least] of [2000, 4000, 8000].entries()) expect(pauses[at]).toBeGreaterThanOrEqual(least)
  expect(stored()).toHaveLength(1)

  site.answer('delivery_ack', { ok: true, accepted: [] })
  const before = Date.now()
  dispatchEvent(new Event('online'))
  await until(() => stored().length === 0)
  expect(Date.now() - before).toBeLessThan(8000)

  // Not accepted: it comes again with its message.
  await receive(messages(1))
  await until(() => batches().length === 6)
})

test('receipts wait on the device for their own member, two weeks at most', async () => {
  const day = 24 * 60 * 60 * 1000
  const receipt = (message_id: number, age: number) => ({
    conversation_id: 1,
    message_id,
    received_at: Date.now() - age,
  })
  localStorage.setItem(
    storeKey(),
    JSON.stringify([receipt(1, 15 * day), receipt(2, 13 * day), { message_id: 'x' }, null]),
  )
  site.answer('state', { ok: true, me, conversations: [] })
  await api('state', {}, 'GET')
  await until(() => batches().length === 1)
  expect(site.asked('delivery_ack')[0]!.body.receipts).toEqual([{ conversation_id: 1, message_id: 2 }])
})

const badge = () => page.log.querySelector<HTMLElement>('.kvdQxDeliverySent')
const badgeText = () => `${badge()?.textContent} · ${badge()?.title}`
const own = (id: number, fields: Partial<Message> = {}) => message(id, { sender: me, ...fields })
const seen = [{ name: 'Bence', at: now() }]
const to = (...names: string[]) => names.map((name) => ({ name }))

test('the badge tells what became of a message, and follows the newest request', async () => {
  addMsg(own(1), page.log)
  expect(badgeText()).toBe('Elküldve · Elküldve')
  let answerOld: (answer: Record<string, unknown>) => void = () => {}
  site.answer('seen_status', () => new Promise((done) => (answerOld = done)))
  const old = api('seen_status&ids=1', {}, 'GET')
  site.answer('seen_status', { ok: true, delivered: { 1: to('Bence') }, seen: { 1: [] } })
  await api('seen_status&ids=1', {}, 'GET')
  await vi.waitFor(() => expect(badgeText()).toBe('Kézbesítve · Megérkezett: Bence'))
  answerOld({ ok: true, delivered: { 1: [] }, seen: { 1: seen } })
  await old
  site.answer('seen_status', { ok: true, seen: { 1: seen } })
  await api('seen_status&ids=1', {}, 'GET')
  await vi.waitFor(() => expect(badgeText()).toBe('Olvasott · Megérkezett: Bence'))
  expect(badge()!.dataset.deliveryState).toBe('read')
})

test('a message that is deleted leaves the badge to the one before it', async () => {
  const [first] = addMessages([own(1, { seen }), own(2, { seen })])
  kvdChatGroupIncomingMessages(messageRows())
  expect(first!.hasAttribute('data-status-repeated')).toBe(true)
  addMsg(own(2, { deleted_at: 5, body: '' }))
  await vi.waitFor(() => expect(first!.hasAttribute('data-status-repeated')).toBe(false))
})

test('a badge that the next one makes needless goes with the next message, when the rows move anyway', async () => {
  const [first, second] = addMessages([own(41, { seen }), own(42)])
  kvdChatGroupIncomingMessages(messageRows())
  site.answer('seen_status', { ok: true, seen: { 42: seen } })
  await api('seen_status&ids=42', {}, 'GET')
  await vi.waitFor(() => expect(second!.dataset.status).toBe('read'))
  kvdChatGroupIncomingMessages(messageRows())
  expect(first!.hasAttribute('data-status-repeated')).toBe(false)
  // Who reads further up sees no row move with it.
  logScroll.isHeld = true
  addMsg(own(43, { seen }))
  kvdChatGroupIncomingMessages(messageRows())
  expect(first!.hasAttribute('data-status-repeated')).toBe(false)
  logScroll.isHeld = false
  addMsg(own(44, { seen }))
  kvdChatGroupIncomingMessages(messageRows())
  expect(first!.hasAttribute('data-status-repeated')).toBe(true)
})

test('an album has reached those who have all its pictures', () => {
  const picture = { body: '', file_url: '/kep.png', file_mime: 'image/png' }
  const delivered = [to('Bence', 'Réka'), to('Bence'), to('réka', 'bence')]
  addMessages(
    qxChatGroupMediaMessages(delivered.map((names, at) => own(at + 1, { ...picture, delivered: names }))),
    page.log,
  )
  expect(badgeText()).toBe('Kézbesítve · Megérkezett: Bence')
})

test('messages of others, and those that are not sent yet, have no badge', () => {
  addMessages([message(1), own(2, { deleted_at: 1 }), own(0, { id: 'c1', _send_pending: 1 })], page.log)
  expect(badge()).toBeNull()
  expect(page.log.querySelector('.kvdQxDeliveryPending')).not.toBeNull()
})
