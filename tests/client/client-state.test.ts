/** What app, server and notifications learn of the conversation on screen. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  kvdQxClearMutedConversationNotificationsV635,
  qxClearPushForConversation,
} from '../../src/conversation/reading/clear-notifications.ts'
import { readActive } from '../../src/conversation/reading/read-active.ts'
import { chat } from '../../src/core/chat.ts'
import { page, publish } from '../../src/core/page.ts'
import { qxNotifyServiceWorkerState } from '../../src/core/wire/client-state.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { expectFailures } from './setup.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date', 'setTimeout', 'requestIdleCallback'] })
})

afterEach(() => {
  vi.useRealTimers()
  for (const name of ['PelorixNative', 'PelorixAndroid']) publish(name, undefined)
})

function show(id: number): void {
  chat.current = id
  page.panel.classList.toggle('home-mode', !id)
  Object.assign(readActive, { kvdQxReadActiveCid: id, kvdQxReadActiveUntil: Date.now() + 100_000 })
}

/** A bridge object whose methods note what they were called with. */
function bridge(name: string, ...methods: string[]): string[] {
  const calls: string[] = []
  const note = (method: string) => [method, (...values: unknown[]) => void calls.push([method, ...values].join(' '))]
  publish(name, Object.fromEntries(methods.map(note)))
  return calls
}

const reports = () =>
  site.asked('active_conversation').map(({ body }) => [body.conversation_id, body.visible, body.view])

test('the app hears of every look, the server of changes and of a sign of life', async () => {
  const calls = bridge('PelorixNative', 'setActiveConversation')
  publish('AndroidBridge', (window as unknown as Record<string, unknown>).PelorixNative)
  show(0)
  qxNotifyServiceWorkerState()
  show(5)
  qxNotifyServiceWorkerState()
  qxNotifyServiceWorkerState(true)
  vi.advanceTimersByTime(1600)
  qxNotifyServiceWorkerState()
  expect(reports()).toHaveLength(2)
  qxNotifyServiceWorkerState(true)
  vi.advanceTimersByTime(12_000)
  qxNotifyServiceWorkerState()
  vi.advanceTimersByTime(0)
  expect(reports()).toEqual([
    [0, 1, 'chatlist'],
    [5, 1, 'conversation'],
    [5, 1, 'conversation'],
    [5, 1, 'conversation'],
  ])
  expect(calls).toEqual(['setActiveConversation 0 0', ...Array(5).fill('setActiveConversation 5 1')])
  publish('AndroidBridge', undefined)
})

test('a report that the server refused is made again, unless a newer one went out meanwhile', async () => {
  site.answer('active_conversation', { ok: false, err: 'db_busy' })
  vi.useRealTimers()
  show(6)
  await vi.waitFor(() => {
    qxNotifyServiceWorkerState()
    expect(reports().length).toBeGreaterThan(1)
  })
})

const clears = () => site.asked('read_clear_notify').map(({ body }) => body.conversation_id)

test('reading clears the notifications of the newest conversation only, once in a while', async () => {
  const calls = bridge('PelorixAndroid', 'clearNotifications', 'clearPelorixNotifications', 'postMessage')
  qxClearPushForConversation(7)
  show(5)
  qxClearPushForConversation(5)
  show(7)
  qxClearPushForConversation(7)
  vi.advanceTimersByTime(600)
  qxClearPushForConversation(7)
  vi.advanceTimersByTime(600)
  expect(clears()).toEqual([7])
  expect(calls).toEqual(['clearPelorixNotifications 7'])

  vi.advanceTimersByTime(4500)
  const messages = bridge('PelorixAndroid', 'postMessage')
  qxClearPushForConversation(7)
  vi.advanceTimersByTime(600)
  expect(clears()).toEqual([7, 7])
  expect(JSON.parse(messages[0]!.slice('postMessage '.length))).toMatchObject({ chat_id: 7 })
})

test('a method that fails leaves the clearing to the next; a muted conversation tries them all', () => {
  const failures = expectFailures()
  const calls = bridge('PelorixNative', 'clearPelorixNotifications', 'cancelNotificationsForConversation')
  publish('PelorixAndroid', {
    clearNotifications: () => {
      throw new Error('old app')
    },
  })
  show(8)
  qxClearPushForConversation(8)
  vi.advanceTimersByTime(600)
  expect(calls).toEqual(['clearPelorixNotifications 8'])
  kvdQxClearMutedConversationNotificationsV635(9)
  expect(calls.slice(1)).toEqual(['clearPelorixNotifications 9', 'cancelNotificationsForConversation 9'])
  expect(failures).toHaveLength(2)
})
