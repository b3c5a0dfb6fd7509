import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { kvdQxArmDeleteCritical, onDeleteCriticalEnd } from '../../src/core/wire/poll-permission.ts'
import { kvdQxHomeStateChangedV770, kvdQxLoadStateSoon, stateLoad } from '../../src/core/wire/state-refresh.ts'
import {
  restartPolling,
  resumePollingAfterDelete,
  startPolling,
  startTypingPolling,
  stopPolling,
  stopTypingPolling,
} from '../../src/live/polling.ts'
import { group, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadState = vi.fn(async () => {})

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  loadState.mockClear()
  connectRooms({ loadState })
  vi.useFakeTimers()
})

afterEach(() => {
  stopPolling()
  stopTypingPolling()
  vi.useRealTimers()
})

function openGroup(): void {
  chat.current = 3
  chat.currentConv = group(3, ['Bence'])
  page.panel.classList.remove('home-mode')
}

test('the state is polled often on the list and seldom in a conversation', async () => {
  startPolling()
  startPolling()
  await vi.advanceTimersByTimeAsync(26_000)
  expect(loadState.mock.calls.length).toBeGreaterThanOrEqual(8)
  expect(loadState.mock.calls.length).toBeLessThanOrEqual(13)

  openGroup()
  restartPolling()
  loadState.mockClear()
  await vi.advanceTimersByTimeAsync(46_000)
  expect(loadState).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(28_000)
  expect(loadState).toHaveBeenCalledOnce()

  // An SOS can't wait for that.
  chat.state!.can_manage_sos = 1
  restartPolling()
  await vi.advanceTimersByTimeAsync(5000)
  expect(loadState.mock.calls.length).toBeGreaterThan(1)
})

test('the second loop looks at what is on screen', async () => {
  startTypingPolling()
  await vi.advanceTimersByTimeAsync(2400)
  expect(site.asked('typing_overview')).toHaveLength(1)
  openGroup()
  await vi.advanceTimersByTimeAsync(6300)
  expect(site.asked('conversation_probe').length).toBeGreaterThan(0)
  expect(site.asked('typing_overview')).toHaveLength(1)
})

test('in a conversation, too, somebody asks who is there, and not more often than it is worth', async () => {
  openGroup()
  startTypingPolling()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(site.asked('presence_overview').length).toBeGreaterThanOrEqual(2)
  expect(site.asked('presence_overview').length).toBeLessThanOrEqual(4)
})

test('a deletion ends both loops; its end starts them again and makes up for a refused load', async () => {
  onDeleteCriticalEnd(resumePollingAfterDelete)
  startPolling()
  startTypingPolling()
  kvdQxArmDeleteCritical(5000)
  await vi.advanceTimersByTimeAsync(4900)
  expect(loadState).not.toHaveBeenCalled()
  expect(site.requests).toEqual([])
  await vi.advanceTimersByTimeAsync(5000)
  expect(loadState).toHaveBeenCalled()
  expect(site.asked('typing_overview').length).toBeGreaterThan(0)
})

test('of several wishes for a state the last one counts', async () => {
  kvdQxLoadStateSoon(500)
  kvdQxLoadStateSoon(0)
  kvdQxLoadStateSoon(300)
  await vi.advanceTimersByTimeAsync(299)
  expect(loadState).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(loadState).toHaveBeenCalledOnce()
})

test('a change that only the covered list would show waits for the return to it', async () => {
  openGroup()
  expect(kvdQxHomeStateChangedV770(0)).toBe(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(loadState).not.toHaveBeenCalled()
  expect(stateLoad.kvdQxHomeStateDirtyV770).toBe(true)
  chat.current = 0
  expect(kvdQxHomeStateChangedV770(30)).toBe(false)
  await vi.advanceTimersByTimeAsync(30)
  expect(loadState).toHaveBeenCalledOnce()
})
