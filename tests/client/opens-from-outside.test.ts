/** Ways into a conversation from outside the chat: notifications, the address, the last visit. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import {
  installOpensFromOutside,
  kvdQxOpenInitialConversationOnceV722,
  openingFromOutsideIsQuiet,
  qxHandlePushOpenMessage,
  qxOpenConversationFromPush,
} from '../../src/conversation/opening/opens-from-outside.ts'
import {
  qxCleanVoiceLaunchUrl,
  qxConvIdFromHash,
  qxConvIdFromUrlSearch,
  qxIsVoiceLaunchPayload,
} from '../../src/conversation/opening/page-address.ts'
import { qxLastRememberedConversationId, qxRememberView } from '../../src/conversation/opening/remembered-view.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import {
  kvdQxAndroidHomePinnedV829,
  kvdQxAndroidPinHomeV829,
  kvdQxAndroidReleaseHomePinV829,
} from '../../src/core/model/home-pin.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { page, publish } from '../../src/core/page.ts'
import { stateLoad } from '../../src/core/wire/state-refresh.ts'
import { privateWith, sampleState, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

const selectConv = vi.fn<Ask['selectConv']>()
const loadState = vi.fn<Ask['loadState']>()
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})

/** Conversations that no other case has used: the same notification within two seconds does nothing. */
let id = 10

const address = () => location.pathname + location.search + location.hash
const goTo = (rest: string) => history.replaceState(null, '', location.pathname + rest)
const push = (conversation_id: number, message_id = 0) =>
  qxOpenConversationFromPush({ conversation_id, message_id }, true, true)

installOpensFromOutside()
followPage()

beforeEach(() => {
  startPage()
  id += 10
  chat.state = sampleState({ conversations: [privateWith('Bence', id), privateWith('Réka', id + 1)] })
  kvdQxAndroidReleaseHomePinV829()
  goTo('')
  vi.resetAllMocks()
  selectConv.mockImplementation(async (opened) => {
    chat.current = opened
    page.panel.classList.remove('home-mode')
  })
  connectRooms({ selectConv, loadState, loadMessages })
})

describe('the address', () => {
  test.each([
    ['#c=42', 42],
    ['#pelorix&c=42', 42],
    ['#pelorix', 0],
    ['?open_chat=7', 7],
    ['?conv_id=8#pelorix', 8],
    ['?conv_id=x&conversation_id=0', 0],
    ['?voice_call_id=9#c=42', 0],
    ['?conversation_id=4#x&voice_launch=1', 0],
  ])('%s names %i', (rest, named) => {
    goTo(rest)
    expect(qxConvIdFromHash() || qxConvIdFromUrlSearch()).toBe(named)
  })

  const call = 'pwa=1&open_pelorix=1&voice_panel=1&voice_launch=1'
  test.each([
    [
      '?voice_call_id=9#pelorix',
      `?${call}&call_id=9&voice_action=open&call_action=open&voice_call_id=9&incoming_call_id=9`,
    ],
    ['?voice_call_id=9&call_id=8', '?pwa=1&open_pelorix=1'],
    [
      '?group_call_id=5&cid=7',
      `?${call}&call_id=5&voice_action=open&call_action=open&group_call_id=5&voice_group=1&conversation_id=7&conv_id=7`,
    ],
  ])('%s starts a call and keeps nothing else', (rest, query) => {
    qxRememberView('conversation', 3)
    goTo(rest)
    qxCleanVoiceLaunchUrl()
    expect(address()).toBe(`${location.pathname}${query}#pelorix`)
    expect(qxLastRememberedConversationId()).toBe(0)
  })

  test('a payload starts a call by its fields or by its address', () => {
    expect(qxIsVoiceLaunchPayload({ call_action: 'Accept', conversation_id: 4 })).toBe(true)
    expect(qxIsVoiceLaunchPayload({ url: '/chat/?incoming_call_id=4' })).toBe(true)
    expect(qxIsVoiceLaunchPayload({ url: '/chat/#c=4', call_id: 3, voice_launch: null })).toBe(false)
  })

  test('a change of it opens its conversation, unless the member has gone back to the list', async () => {
    location.hash = `#c=${id}`
    await vi.waitFor(() => expect(selectConv).toHaveBeenCalledWith(id, expect.objectContaining({ source: 'push' })))
    chat.current = 0
    page.panel.classList.add('home-mode')
    kvdQxAndroidPinHomeV829()
    location.hash = `#c=${id + 1}`
    await vi.waitFor(() => expect(location.hash).toBe('#pelorix'))
    expect(selectConv).toHaveBeenCalledOnce()
  })
})

test('a tapped notification opens its conversation over a held home view and gives the address back to the chat', async () => {
  kvdQxAndroidPinHomeV829()
  goTo(`?open_chat=${id}`)
  qxHandlePushOpenMessage({ type: 'KVD_QXCHAT_PUSH_OPEN', data: { url: `/chat/?message_id=5#c=${id}` } })
  await vi.waitFor(() => expect(address()).toBe(`${location.pathname}#c=${id}`))
  expect(kvdQxAndroidHomePinnedV829()).toBe(false)
  expect(openingFromOutsideIsQuiet()).toBe(true)
})

test('only this site may send messages', () => {
  const data = { type: 'KVD_QXCHAT_PUSH_OPEN', data: { conversation_id: id } }
  for (const origin of ['https://elsewhere.example', 'null', '']) {
    qxHandlePushOpenMessage(new MessageEvent('message', { origin, data }))
    qxHandlePushOpenMessage({ type: 'message', origin, data })
  }
  expect(selectConv).not.toHaveBeenCalled()
})

test('several notifications for one conversation are one opening, which also shows the newest message', async () => {
  chat.lastId = 90
  const results = await Promise.all([push(id, 80), push(id, 95)])
  expect([results, selectConv.mock.calls.length, loadMessages.mock.calls]).toEqual([[true, true], 1, [[false, false]]])

  expect(await push(id, 85)).toBe(true)
  expect(loadMessages).toHaveBeenCalledOnce()
  expect(await push(id, 99)).toBe(true)
  expect([selectConv.mock.calls.length, loadMessages.mock.calls.length]).toEqual([1, 3])
})

test('an unknown conversation is looked for in one new state', async () => {
  loadState.mockImplementation(async () => {
    chat.state!.conversations.push(privateWith('Dóra', id + 5))
  })
  expect(await push(id + 5)).toBe(true)
  expect(await push(id + 6)).toBe(false)
  expect(loadState).toHaveBeenCalledTimes(2)
  expect(chat.current).toBe(id + 5)
})

test('a state that failed to load decides nothing about an unknown conversation', async () => {
  loadState.mockImplementation(async () => void stateLoad.qxStateFailCount++)
  const opening = push(id + 5)
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  chat.state!.conversations.push(privateWith('Dóra', id + 5))
  stateLoad.qxStateFailCount = 0
  expect(await opening).toBe(true)
})

test('what the member does while the state is awaited wins', async () => {
  let answer = () => {}
  loadState.mockImplementation(() => new Promise((done) => (answer = done)))
  const opening = push(id + 7)
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  chat.current = id
  kvdQxConversationIntentBeginV753()
  chat.state!.conversations.push(privateWith('Dóra', id + 7))
  answer()
  expect([await opening, chat.current, selectConv.mock.calls.length]).toEqual([false, id, 0])
})

test('messages for the call module reach it, and frames inside the page', async () => {
  const load = vi.fn(async () => {})
  publish('__kvdPelorixLoadVoice', load)
  const heard = new Promise((done) =>
    addEventListener('KVDQxChatVoiceLifecycleControl', (event) => done((event as CustomEvent).detail), { once: true }),
  )
  qxHandlePushOpenMessage({ type: 'KVD_QXCHAT_VOICE_LIFECYCLE_CONTROL', data: { end: 4 } })
  expect(await heard).toEqual({ end: 4 })
  qxHandlePushOpenMessage({ data: { type: 'KVD_QXCHAT_PUSH_OPEN', data: { conversation_id: id, voice_call_id: 4 } } })
  expect(load.mock.calls).toEqual([['voice-lifecycle'], ['push-incoming-call']])
  expect(selectConv).not.toHaveBeenCalled()
  publish('__kvdPelorixLoadVoice', undefined)
})

test('a page without an address returns to the conversation that was on screen last, once, when it is seen', async () => {
  vi.useFakeTimers()
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  qxRememberView('conversation', id)
  const opening = kvdQxOpenInitialConversationOnceV722()
  expect(kvdQxOpenInitialConversationOnceV722()).toBe(opening)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(selectConv).not.toHaveBeenCalled()
  hidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  await opening
  vi.useRealTimers()
  expect(selectConv.mock.calls).toEqual([[id, { source: 'push', allowPinnedOpenV829: false }]])
})
