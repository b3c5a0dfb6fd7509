/** Opening a conversation: who may, what shows first, what is kept of the one before, and which opening wins. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { textTypedIn } from '../../src/composer/box/drafts.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { kvdQxEnsureBlockedNotice } from '../../src/conversation/frame/composer-lock.ts'
import { installBrowserHistory } from '../../src/conversation/opening/browser-history.ts'
import { selectConv } from '../../src/conversation/opening/open-conversation.ts'
import {
  qxLastRememberedConversationId,
  qxRememberCurrentConversation,
} from '../../src/conversation/opening/remembered-view.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat, me } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import {
  kvdQxAndroidHomePinnedV829,
  kvdQxAndroidPinHomeV829,
  kvdQxAndroidReleaseHomePinV829,
} from '../../src/core/model/home-pin.ts'
import { inHomeMode, page } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdQxReturnToChatList } from '../../src/home/leaving.ts'
import { raf2 } from '../../src/message-view/log/after-paint.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { kvdQxArchivePutManyV741 } from '../../src/store/archive-put.ts'
import { kvdQxRememberMsgMemory } from '../../src/store/message-cache.ts'
import { group, message, pressPage, sampleState, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/** Two conversations that no other case has used, so that nothing is kept of them yet. */
let a = 0
let b = 0

/** Stands for the server: conversation n has the messages 10n + 1 and 10n + 2. */
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {
  const { current } = chat
  const messages = [1, 2].map((at) => message(current * 10 + at, { conversation_id: current }))
  for (const loaded of messages) chat.msgStore.set(String(loaded.id), loaded)
  chat.lastId = current * 10 + 2
  page.log.querySelector('.kvdQxThreadNotice')?.remove()
  addMessages(messages)
})

beforeEach(() => {
  startPage()
  a = b + 1
  b = a + 1
  kvdQxAndroidReleaseHomePinV829()
  homeFolder.open = homeFolder.returnTo = ''
  history.replaceState(null, '', location.pathname)
  vi.clearAllMocks()
  connectRooms({ loadMessages, renderHome, kvdQxEnsureBlockedNotice })
  chat.state = sampleState({ conversations: [group(a, ['Bence']), group(b, ['Réka'])] })
  renderHome()
})

const shownIds = () =>
  [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map(({ dataset }) => Number(dataset.mid))
const idsOf = (id: number) => [id * 10 + 1, id * 10 + 2]

test('nobody is taken out of a held home view but by their own hand or a notification that they tapped', async () => {
  kvdQxAndroidPinHomeV829()
  expect(await selectConv(a)).toBe(false)
  expect([chat.current, inHomeMode()]).toEqual([0, true])
  await selectConv(a, { allowPinnedOpenV829: true })
  expect([chat.current, kvdQxAndroidHomePinnedV829()]).toEqual([a, true])
  await selectConv(b, { userInitiatedV829: true })
  expect([chat.current, kvdQxAndroidHomePinnedV829()]).toEqual([b, false])
  expect(await selectConv(99_999, { userInitiatedV829: true })).toBe(false)
  expect(chat.current).toBe(b)
})

test('what the device remembers shows before the server is asked', async () => {
  kvdQxRememberMsgMemory(a, [message(a * 10 + 1, { conversation_id: a })])
  loadMessages.mockImplementationOnce(async () => expect(shownIds()).toEqual([a * 10 + 1]))
  const opening = selectConv(a)
  expect(page.log.textContent).toBe('Beszélgetés betöltése…')
  expect(page.mainTitle!.textContent).toBe(`Csoport ${a}`)
  await opening
  expect(loadMessages).toHaveBeenCalledOnce()
  expect([chat.qxOpeningConv, location.hash]).toEqual([false, `#c=${a}`])
})

test('news that come while the archive is asked are loaded', async () => {
  const [conversation] = chat.state!.conversations
  Object.assign(conversation!, { content_change_key: 'm:9:c:0' })
  const position = { owner: me(), cid: a, key: 'm:9:c:0', cutoff: 0, lastId: a * 10 + 1, floor: 1, privacyFloor: 0 }
  const kept = [message(a * 10 + 1, { conversation_id: a })]
  await kvdQxArchivePutManyV741(a, kept, { position, now: true })
  kvdQxRememberMsgMemory(a, kept, position)
  await selectConv(a)
  // The archive answers with a later task at the earliest.
  chat.currentConv = { ...conversation!, content_change_key: 'm:11:c:0' }
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledOnce())
})

test('the next start returns to a conversation only when all of it could be drawn', async () => {
  await selectConv(a)
  await vi.waitFor(() => expect(qxLastRememberedConversationId()).toBe(a))
  const picture = new Image()
  Object.defineProperty(picture, 'complete', { value: false })
  loadMessages.mockImplementationOnce(async () => page.log.append(picture))
  await selectConv(b)
  await new Promise((drawn) => raf2(() => raf2(() => drawn(null))))
  qxRememberCurrentConversation()
  expect(qxLastRememberedConversationId()).toBe(0)
  picture.dispatchEvent(new Event('load'))
  await vi.waitFor(() => expect(qxLastRememberedConversationId()).toBe(b))
})

test('a return finds the rows as they were left', async () => {
  await selectConv(a)
  const row = page.log.querySelector('.kvdPelorixMsg')
  await selectConv(b)
  expect(shownIds()).toEqual(idsOf(b))
  const opening = selectConv(a)
  expect(page.log.querySelector('.kvdPelorixMsg')).toBe(row)
  await opening
  expect([shownIds(), chat.lastId, chat.msgStore.size]).toEqual([idsOf(a), a * 10 + 2, 2])
})

/** As the browser has painted it: whoever measures may come after the next change. */
const paintedPlace = (element: Element): Promise<number> =>
  new Promise((resolve) => {
    const observer = new IntersectionObserver(([painted]) => {
      observer.disconnect()
      resolve(painted!.boundingClientRect.top)
    })
    observer.observe(element)
  })

test('what is in view comes first, and the rest joins it without moving anything, also on a return', async () => {
  const many = Array.from({ length: 90 }, (_, at) => message(a * 1000 + at, { conversation_id: a }))
  kvdQxRememberMsgMemory(a, many)
  page.log.style.cssText = 'height: 300px; overflow: auto'
  for (const _visit of ['first', 'again']) {
    loadMessages.mockResolvedValueOnce(undefined)
    const counts: number[] = []
    const counting = new MutationObserver(() => counts.push(shownIds().length))
    counting.observe(page.log, { childList: true })
    const opening = selectConv(a)
    const places = new Set<number>()
    while (!(await Promise.race([opening.then(() => true), wait(0)])) || !places.size) {
      const newest = page.log.querySelector(`[data-mid="${many.at(-1)!.id}"]`)
      if (newest) places.add(await paintedPlace(newest))
    }
    counting.disconnect()
    places.add(await paintedPlace(page.log.lastElementChild!))
    expect(shownIds()).toEqual(many.map(({ id }) => id))
    expect(counts.find((count) => count > 0)).toBeLessThan(90)
    expect([...places]).toHaveLength(1)
    await selectConv(b)
  }
})

describe('of several openings', () => {
  test('the last one wins, and a second tap changes nothing', async () => {
    await Promise.all([selectConv(a), selectConv(b), selectConv(b)])
    expect(shownIds()).toEqual(idsOf(b))
    expect([loadMessages.mock.calls.length, location.hash, chat.qxOpeningConv]).toEqual([1, `#c=${b}`, false])
    await selectConv(b)
    expect(loadMessages).toHaveBeenCalledOnce()
  })

  test('none is left when the member goes back to the list', async () => {
    const opening = selectConv(a, { userInitiatedV829: true })
    kvdQxReturnToChatList()
    await opening
    expect([chat.current, inHomeMode(), loadMessages.mock.calls.length]).toEqual([0, true, 0])
    expect([location.hash, page.log.querySelectorAll('.kvdPelorixThreadBtn').length]).toEqual(['#pelorix', 2])
  })
})

test('a step back leads to the list, to the folder that the conversation was opened from', async () => {
  homeFolder.open = 'archive'
  installBrowserHistory()
  pressPage()
  const steps = history.length
  await selectConv(a)
  await selectConv(b)
  expect([homeFolder.open, homeFolder.returnTo, history.length - steps]).toEqual(['', 'archive', 1])
  expect(history.state).toMatchObject({ view: 'conversation', cid: b, parentHome: 1 })
  await selectConv(a, { history: false })
  expect(location.hash).toBe(`#c=${b}`)
})

test('unsent words stay in the box and belong to the conversation where they were typed', async () => {
  await selectConv(a)
  composerInput()!.value = 'Holnap'
  textTypedIn(a)
  await selectConv(b)
  expect([composerInput()!.value, localStorage.getItem(`kvdQxChatDraft:${a}`)]).toEqual(['Holnap', 'Holnap'])
  composerInput()!.value = ''
  textTypedIn(b)
  await selectConv(a)
  expect(composerInput()!.value).toBe('Holnap')
})

test('an unread conversation begins at its first unread message', async () => {
  chat.state!.conversations[0]!.unread = 3
  await selectConv(a)
  expect(logScroll.qxWantedScrollMode).toBe('first_unread')
  expect(loadMessages.mock.calls[0]).toMatchObject([false, true, { openInitial: true }])
  await selectConv(b)
  expect(logScroll.qxWantedScrollMode).toBe('bottom')
})
