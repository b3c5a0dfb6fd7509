/** Going back to the list, and what the browser's history holds. */
import { beforeEach, expect, test, vi } from 'vitest'
import { setTyping } from '../../src/composer/box/typing-signal.ts'
import { takeOverSend } from '../../src/composer/sending/confirmed-sends.ts'
import { confirmItems, nonceOf, storeQueueItem } from '../../src/composer/sending/send-queue.ts'
import {
  historyLock,
  kvdQxHistoryOpenConversation,
  kvdQxHistorySetHome,
} from '../../src/conversation/opening/browser-history.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { friendGate } from '../../src/core/model/friend-gate.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { kvdQxAndroidHomePinnedV829, kvdQxAndroidReleaseHomePinV829 } from '../../src/core/model/home-pin.ts'
import { kvdQxConversationIntentGeneration } from '../../src/core/model/intent.ts'
import { inHomeMode, page } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { installLastWords } from '../../src/home/last-words.ts'
import { installLeaving, kvdChatFriendSync, kvdQxReturnToChatList } from '../../src/home/leaving.ts'
import { group, message, pressPage, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const selectConv = vi.fn<Ask['selectConv']>(async () => {})

beforeEach(() => {
  startPage()
  homeFolder.open = homeFolder.returnTo = ''
  kvdChatHome.page = 'chats'
  friendGate.kvdChatFriendAwaitingState = false
  selectConv.mockClear()
  connectRooms({ renderHome, selectConv })
  installLeaving()
  chat.state = sampleState({ conversations: [privateWith('Bence', 1), group(2, [], { my_archived: 1 })] })
})

/** The conversation view as an opening leaves it. */
function openThread(id = 1): void {
  kvdQxAndroidReleaseHomePinV829()
  chat.current = id
  chat.currentConv = chat.state!.conversations.find((conversation) => conversation.id === id) ?? null
  page.panel.classList.remove('home-mode')
  page.log.innerHTML = '<div class="kvdPelorixMsg" data-mid="5"><p>Szia</p></div>'
}

const atHome = (): boolean => !chat.current && inHomeMode() && page.log.querySelector('.kvdPelorixThreadList') !== null

test('a step back from any conversation leads to the list, and a step forward back to it again', async () => {
  kvdQxHistorySetHome()
  pressPage()
  openThread()
  kvdQxHistoryOpenConversation(1)
  kvdQxHistoryOpenConversation(2)
  expect([location.hash, history.state]).toEqual([
    '#c=2',
    { kvdQxChat: 1, view: 'conversation', cid: 2, parentHome: 1 },
  ])
  history.back()
  await vi.waitFor(() => expect(atHome()).toBe(true))
  expect([location.hash, history.state.view]).toEqual(['#pelorix', 'home'])

  history.forward()
  await vi.waitFor(() => expect(history.state.cid).toBe(0))
  expect([location.hash, selectConv.mock.calls.length]).toEqual(['#pelorix', 0])

  // An opening from a notification lifts both locks.
  historyLock.home = false
  kvdQxAndroidReleaseHomePinV829()
  const state = { kvdQxChat: 1, view: 'conversation', cid: 2 }
  window.dispatchEvent(new PopStateEvent('popstate', { state }))
  expect(selectConv).toHaveBeenCalledWith(2, { history: false })
})

test('a conversation that the page has opened by itself gets the list below it with the first press', () => {
  const added = vi.spyOn(history, 'pushState')
  openThread()
  kvdQxHistoryOpenConversation(1)
  kvdQxHistoryOpenConversation(1)
  expect([added.mock.calls.length, history.state]).toMatchObject([0, { cid: 1, parentHome: 0 }])
  // To the browser, the end of a scroll is no press.
  dispatchEvent(new Event('pointerup'))
  expect(history.state.parentHome).toBe(0)
  pressPage()
  pressPage()
  expect([added.mock.calls.length, history.state]).toMatchObject([1, { cid: 1, parentHome: 1 }])
  added.mockRestore()
})

test('however the list comes back, it is polled at its own pace again', () => {
  const restartPolling = vi.fn()
  connectRooms({ renderHome, restartPolling })
  openThread()
  kvdQxReturnToChatList()
  openThread()
  // As after a deletion.
  chat.current = 0
  renderHome()
  expect(restartPolling).toHaveBeenCalledTimes(2)
})

test('while the page still opens the conversation that its address names, the list leaves the address alone', () => {
  history.replaceState(null, '', '#c=7')
  openThread()
  chat.qxInitialRestorePending = true
  renderHome()
  expect([atHome(), location.hash]).toEqual([true, '#c=7'])
  chat.qxInitialRestorePending = false
  renderHome()
  expect(location.hash).toBe('#pelorix')
})

test('the return ends what was under way and leads back into the folder it came from', () => {
  openThread(2)
  homeFolder.returnTo = 'archive'
  const intent = kvdQxConversationIntentGeneration()
  page.back!.click()
  expect(atHome()).toBe(true)
  expect(page.log.querySelector<HTMLElement>('.kvdPelorixThreadBtn')!.dataset.cid).toBe('2')
  expect(kvdQxConversationIntentGeneration()).toBe(intent + 1)
  expect(kvdQxAndroidHomePinnedV829()).toBe(true)

  openThread(1)
  kvdQxReturnToChatList()
  expect(page.log.querySelector<HTMLElement>('.kvdPelorixThreadBtn')!.dataset.cid).toBe('1')
})

test('the row says at once what was said last, and what has yet to be sent', () => {
  const says = () => page.log.querySelector('.kvdPelorixThreadBtn .kvdPelorixThreadSub')!.textContent
  const waits = () => page.log.querySelector('.kvdPelorixThreadWaiting') !== null
  installLastWords()
  openThread()
  const shown = [message(100), message(102, { body: 'Ott leszek' }), message(103, { deleted_at: 1 })]
  chat.msgStore = new Map(shown.map((each) => [String(each.id), each]))
  chat.lastId = 103
  kvdQxReturnToChatList()
  expect([says(), waits()]).toEqual(['Ott leszek', false])

  const item = storeQueueItem({ conversation_id: 1, body: 'Én is' })!
  renderHome()
  expect([says(), waits()]).toEqual(['Te: Én is', true])
  const [talk] = chat.state!.conversations!
  const before = talk!.last
  talk!.last = message(105, { body: 'Hol vagy?', created_at: item.created_at + 60 })
  renderHome()
  expect([says(), waits()], 'others write on while it waits').toEqual(['Hol vagy?', false])
  talk!.last = before
  confirmItems([nonceOf(item)])
  takeOverSend({ ok: true, message: message(104, { sender: 'Anna', body: 'Én is' }) }, 1, nonceOf(item))
  expect([says(), waits()]).toEqual(['Te: Én is', false])
})

test('a return to any page leads to its top, however far down the conversation was', () => {
  page.log.style.cssText = 'height:100px;overflow:auto'
  chat.state!.people_directory = Array.from({ length: 40 }, (_, index) => `Tag ${index}`)
  Object.assign(kvdChatHome, { page: 'people', peopleFilter: 'all' })
  renderHome()
  openThread()
  page.log.innerHTML = '<p style="height:3000px"></p>'
  page.log.scrollTop = 900
  kvdQxReturnToChatList()
  expect([page.log.scrollHeight > 1000, page.log.scrollTop]).toEqual([true, 0])
})

test('the others stop reading that somebody types', async () => {
  openThread()
  setTyping(true)
  await vi.waitFor(() => expect(site.asked('typing')).toHaveLength(1))
  kvdQxReturnToChatList()
  const signals = site.asked('typing').map(({ query }) => [query.get('conversation_id'), query.get('typing')])
  expect(signals).toEqual([
    ['1', '1'],
    ['1', '0'],
  ])
})

function touch(type: string, target: Element, x: number, y: number): void {
  const finger = new Touch({ identifier: 1, target, clientX: x, clientY: y })
  const touches = type === 'touchend' ? [] : [finger]
  target.dispatchEvent(new TouchEvent(type, { bubbles: true, touches, changedTouches: [finger] }))
}

test.each([
  { from: 42, dx: 58, dy: 40, leaves: true },
  { from: 43, dx: 80, dy: 0, leaves: false },
  { from: 10, dx: 58, dy: 50, leaves: false },
  { from: 10, dx: 54, dy: 0, leaves: true },
  { from: 10, dx: 53, dy: 0, leaves: false },
  { from: 10, dx: 57, dy: 0, ms: 400, leaves: false },
  { from: 10, dx: 80, dy: 0, on: 'img', leaves: false },
])('a swipe from the edge: $from px, $dx × $dy, leaves: $leaves', ({ from, dx, dy, ms = 100, on = 'p', leaves }) => {
  openThread()
  page.log.innerHTML = '<p>Szia<img alt=""></p>'
  const target = page.log.querySelector(on)!
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  touch('touchstart', target, from, 100)
  touch('touchmove', target, from + 20, 100)
  touch('touchmove', target, from + dx, 100 + dy)
  clock.mockReturnValue(1000 + ms)
  touch('touchend', target, from + dx, 100 + dy)
  clock.mockRestore()
  expect(atHome()).toBe(leaves)
  expect(page.panel.classList.contains('kvdQxSwipeBackArmed')).toBe(false)
})

test('a private conversation is left when the friendship has ended, not when the state merely lacks it', () => {
  openThread()
  chat.state = sampleState({ conversations: [] })
  kvdChatFriendSync()
  expect(chat.current).toBe(1)
  chat.state = sampleState({ friendships: { Bence: 'none' } })
  kvdChatFriendSync()
  expect(atHome()).toBe(true)
})
