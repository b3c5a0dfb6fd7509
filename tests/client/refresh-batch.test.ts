import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { stateLoad } from '../../src/core/wire/state-refresh.ts'
import { followRealtimeEvent } from '../../src/live/refresh-batch.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadMessages = vi.fn(async () => {})
const loadState = vi.fn(async () => {})

let clock = Date.now()

beforeEach(() => {
  // Far enough from the last case that nothing counts as asked for just now.
  vi.useFakeTimers({ now: (clock += 60_000) })
  startPage()
  vi.clearAllMocks()
  connectRooms({ loadMessages, loadState })
  chat.state = sampleState({ conversations: [group(3, ['Bence']), group(4, ['Bence'])] })
  stateLoad.kvdQxHomeStateDirtyV770 = false
})

afterEach(() => {
  vi.useRealTimers()
})

function open(id: number): void {
  chat.current = id
  chat.currentConv = chat.state!.conversations.find((conversation) => conversation.id === id) ?? null
  page.panel.classList.toggle('home-mode', !id)
  if (id) addMsg(message(id * 100, { conversation_id: id }))
}

/** What the client asks for once it has gathered these events. */
async function asksFor(...events: [kind: string, cid: number, mid?: number][]): Promise<string[]> {
  for (const [kind, cid, mid = 0] of events) followRealtimeEvent({ kind, cid, mid, ts: 0 })
  await vi.advanceTimersByTimeAsync(3000)
  const asked = site.requests.map(({ action }) => action)
  for (const [, full] of loadMessages.mock.calls as unknown as [boolean, boolean][]) {
    asked.push(full ? 'all messages' : 'new messages')
  }
  return asked.concat(loadState.mock.calls.map(() => 'state'))
}

test.each<[screen: number, kind: string, cid: number, asked: string[]]>([
  [3, 'message', 3, ['new messages']],
  [3, 'message_edit', 3, ['all messages']],
  [3, 'message_delete', 3, ['all messages']],
  [3, 'reaction', 3, ['seen_status']],
  [3, 'typing_on', 3, ['presence_overview', 'conversation_probe']],
  [3, 'typing_on', 4, []],
  [3, 'message', 4, []],
  [3, 'state', 4, ['state']],
  [0, 'message', 4, ['state']],
  [0, 'message', 0, ['state']],
  [0, 'typing_off', 4, ['presence_overview', 'typing_overview']],
  [0, 'something_new', 4, ['state']],
])('with %i open, "%s" in %i reloads %j', async (screen, kind, cid, asked) => {
  open(screen)
  expect(await asksFor([kind, cid])).toEqual(asked)
  expect(stateLoad.kvdQxHomeStateDirtyV770).toBe(screen === 3 && /^message|^reaction/.test(kind))
})

test('a burst is one reload, and the whole page when a message is gone', async () => {
  open(3)
  const burst = await asksFor(['message', 3], ['message_delete', 3], ['message', 3], ['state', 0], ['state', 4])
  expect(burst).toEqual(['all messages', 'state'])
})

test('one edited message is fetched alone and at once', async () => {
  open(3)
  followRealtimeEvent({ kind: 'message_edit', cid: 3, mid: 77, ts: 0 })
  await vi.advanceTimersByTimeAsync(0)
  const [request] = site.asked('messages')
  expect(Object.fromEntries(request!.query)).toMatchObject({ conversation_id: '3', before: '78' })
})
