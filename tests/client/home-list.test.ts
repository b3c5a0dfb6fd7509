/** The list of conversations: what it holds, what a repaint touches, its folders, and what a press does. */
import { beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import type { Ask } from '../../src/core/ask.ts'
import { chat, conversationById } from '../../src/core/chat.ts'
import { friendGate, kvdChatFriendBlocksOpen, kvdQxCanWrite } from '../../src/core/model/friend-gate.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { inHomeMode, page } from '../../src/core/page.ts'
import type { Conversation, State } from '../../src/core/records.ts'
import { installChatList, renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import {
  kvdQxActiveConversations,
  kvdQxArchivedConversations,
  kvdQxBlockedConversations,
} from '../../src/home/ground/list-filters.ts'
import { renderRooms } from '../../src/home/menu/rooms-bar.ts'
import { installRowTaps } from '../../src/home/row-taps.ts'
import { kvdChatStory } from '../../src/stories/lists/story-model.ts'
import { group, message, now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const selectConv = vi.fn<Ask['selectConv']>(async () => {})
const loadState = vi.fn<Ask['loadState']>(async () => {})

beforeEach(() => {
  startPage()
  // Else the strip would wait for stories.
  Object.assign(kvdChatStory, { owner: 'anna', server: false, awaited: false })
  homeFolder.open = ''
  kvdChatHome.page = 'chats'
  friendGate.kvdChatFriendAwaitingState = false
  vi.clearAllMocks()
  connectRooms({ renderHome, selectConv, loadState })
  installRowTaps()
})

const show = (fields: Partial<State>): void => {
  chat.state = sampleState(fields)
  renderHome()
}

const rows = (): HTMLElement[] => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixThreadBtn')]
const row = (id: number): HTMLElement => page.log.querySelector<HTMLElement>(`[data-cid="${id}"]`)!
const order = (): string[] => rows().map(({ dataset }) => dataset.cid ?? '')
const ids = (list: Conversation[]): number[] => list.map(({ id }) => id)

/** Runs a step and tells in which rows it changed anything; "log" stands for everything else. */
function touched(step: () => void): string[] {
  const observer = new MutationObserver(() => {})
  observer.observe(page.log, { subtree: true, childList: true, attributes: true, characterData: true })
  step()
  const places = observer.takeRecords().map(({ target }) => {
    const element = target instanceof Element ? target : target.parentElement
    return element?.closest<HTMLElement>('.kvdPelorixThreadBtn')?.dataset.cid ?? 'log'
  })
  return [...new Set(places)]
}

test('rows far below follow once somebody scrolls there', async () => {
  installChatList()
  const conversations = Array.from({ length: 300 }, (_, at) => group(at + 1, ['Bence']))
  show({ conversations })
  await vi.waitFor(() => expect(rows()).toHaveLength(300))
  for (const id of [3, 290]) conversations[id - 1]!.last = message(id, { body: 'Új szavak' })
  renderHome()
  expect([3, 290].map((id) => row(id).textContent.includes('Új szavak'))).toEqual([true, false])
  page.log.scrollTop = page.log.scrollHeight
  await vi.waitFor(() => expect(row(290).textContent).toContain('Új szavak'))
})

test('every conversation has one place: list, archive, blocked, or none', () => {
  chat.state = sampleState({ friendships: { BENCE: 'accepted', Réka: 'accepted', Dóra: 'outgoing' } })
  const list = [
    privateWith('Bence', 1),
    privateWith('bence', 2),
    privateWith('Dóra', 3),
    privateWith('Réka', 4, { member_visibility_hidden_from_me: 1 }),
    privateWith('Anna', 5, { is_self: 1, members: ['Anna'] }),
    group(6, ['Réka'], { my_archived: 1 }),
    group(7, ['Réka'], { my_archived: 1, my_blocked: 1 }),
    group(8, ['Réka']),
  ]
  expect(ids(kvdQxActiveConversations(list))).toEqual([1, 8])
  expect(ids(kvdQxArchivedConversations(list))).toEqual([6])
  expect(ids(kvdQxBlockedConversations(list))).toEqual([7])

  chat.state.show_self_in_chat_list = 1
  expect(ids(kvdQxActiveConversations(list))).toEqual([1, 5, 8])
  expect(kvdQxActiveConversations([list[0]!])).toMatchObject([{ id: 0, is_self: 1, name: 'Anna' }, { id: 1 }])
  chat.state.friends_supported = 0
  expect(ids(kvdQxActiveConversations(list))).toEqual([5, 8])
})

test('while no friendship can be confirmed, friends stay readable and nobody can be written to', () => {
  chat.state = sampleState({
    friendships: { Bence: 'accepted' },
    conversations: [privateWith('Bence', 1), privateWith('Dóra', 2)],
  })
  expect([kvdChatFriendBlocksOpen(1), kvdChatFriendBlocksOpen(2), kvdChatFriendBlocksOpen(99)]).toEqual([
    false,
    true,
    true,
  ])
  expect(kvdQxCanWrite(conversationById(1))).toBe(true)

  friendGate.kvdChatFriendAwaitingState = true
  expect([kvdChatFriendBlocksOpen(1), kvdChatFriendBlocksOpen(2)]).toEqual([false, true])
  expect(kvdQxCanWrite(conversationById(1))).toBe(false)

  Object.assign(chat.state, { _offline_cached: 1, friendships: undefined, _cached_private_view_ids: [2] })
  expect([kvdChatFriendBlocksOpen(1), kvdChatFriendBlocksOpen(2)]).toEqual([true, false])
  page.panel.dataset.adminName = 'Dóra'
  expect(kvdChatFriendBlocksOpen(2)).toBe(true)
})

test('an answer without news touches nothing; a message touches its row, which keeps element and picture', () => {
  const profiles = { Bence: { avatar: '/bence.png' }, Réka: { avatar: '/reka.png' } }
  show({ profiles })
  expect(order()).toEqual(['1', '2'])
  expect(touched(() => show({ profiles }))).toEqual([])

  const before = row(2)
  const avatar = before.querySelector('.kvdPelorixAvatar')
  const news = privateWith('Réka', 2, { unread: 150, last: message(900, { body: 'Itt vagyok <b>!</b>' }) })
  expect(touched(() => show({ profiles, conversations: [privateWith('Bence', 1), news] }))).toEqual(['2'])
  expect(row(2)).toBe(before)
  expect(row(2).querySelector('.kvdPelorixAvatar')).toBe(avatar)
  expect(row(2).querySelector('.kvdPelorixThreadSub')!.textContent).toBe('Itt vagyok <b>!</b>')
  expect(row(2).querySelector('.kvdPelorixThreadUnread')!.textContent).toBe('99+')

  const [first] = rows()
  show({ profiles, conversations: [news, group(3, ['Réka']), privateWith('Bence', 1)] })
  expect(order()).toEqual(['2', '3', '1'])
  expect(rows()[2]).toBe(first)
})

test('between the copy on the device and the first answer no row moves, and none looks locked', () => {
  show({ _offline_cached: 1, _cached_private_view_ids: [1, 2], online: {} })
  const { top } = row(1).getBoundingClientRect()
  expect(page.log.querySelector('.kvdPelorixThreadFlag.is-readonly')).toBeNull()
  show({})
  expect(page.log.querySelector('.kvdQxHomeStoryBtn')).not.toBeNull()
  expect(row(1).getBoundingClientRect().top).toBe(top)
})

test('presence moves on in the rows and in the strip above them', () => {
  show({})
  const people = () => page.log.querySelectorAll<HTMLElement>('.kvdQxHomeStories > [data-kvd-presence-name]')
  const strip = () => [...people()].map(({ dataset }) => dataset.kvdPresenceName)
  expect(strip()).toEqual(['Bence'])
  const server = chat.state!.server + 60
  expect(touched(() => show({ server, online: { Réka: server }, last_seen: { Bence: server - 59 } }))).toContain('1')
  // Nobody in sight moves: who has gone keeps their place until the list opens again.
  expect(strip()).toEqual(['Bence', 'Réka'])
  page.log.replaceChildren()
  renderHome()
  expect(strip()).toEqual(['Réka'])
  const badges = rows().map((each) => each.querySelector('.kvdPelorixThreadLastSeenBadge')?.textContent)
  expect(badges).toEqual(['most', 'online'])
  expect(row(2).querySelector('.is-online-ring')).not.toBeNull()
  expect(
    touched(() => show({ server: server + 0.4, online: { Réka: server }, last_seen: { Bence: server - 59 } })),
  ).toEqual([])
})

test('who comes and goes redraws no group: its faces tell it when the pointer is there', () => {
  const conversations = [group(3, ['Bence', 'Réka', 'Zoé'])]
  show({ conversations, online: {} })
  expect(touched(() => show({ conversations, online: { Réka: now() }, server: now() }))).not.toContain('3')
  const face = row(3).querySelectorAll<HTMLElement>('.kvdGroupPieSlice')[2]!
  expect(face.title).toBe('Réka')
  face.dispatchEvent(new PointerEvent('pointerover', { bubbles: true }))
  expect(face.title).toBe('Réka online')
})

test('a folder takes the place of the list until its back button is pressed', () => {
  show({ conversations: [privateWith('Bence', 1), group(2, [], { my_archived: 1 })] })
  homeFolder.open = 'archive'
  renderHome()
  expect(order()).toEqual(['2'])
  expect(page.log.textContent).toContain('Archivált beszélgetések')
  expect(page.panel.querySelector('.kvdChatHomeTitle')!.textContent).toBe('Archívum')
  row(2).click()
  expect(selectConv).toHaveBeenCalledWith(2, { userInitiatedV829: true })
  page.log.querySelector<HTMLElement>('.kvdQxArchiveBackBtn')!.click()
  expect(order()).toEqual(['1'])

  show({ conversations: [] })
  expect(page.log.querySelector('.kvdQxThreadNotice')!.textContent).toBe('Még nincs beszélgetés.')
})

test('a blocked conversation is freed by a press, however often it is pressed', async () => {
  loadState.mockImplementation(async () => {
    chat.state = sampleState({ conversations: [group(7, [])] })
  })
  show({ conversations: [group(7, [], { my_blocked: 1 })] })
  homeFolder.open = 'blocked'
  renderHome()
  row(7).click()
  row(7).click()
  await vi.waitFor(() => expect(page.log.textContent).toContain('Nincs tiltott beszélgetés.'))
  const wanted = { conversation_id: 7, action: 'block', blocked: 0 }
  expect(site.asked('conversation_list_action').map(({ body }) => body)).toMatchObject([wanted, wanted])
})

test('a late answer leaves the conversation open that the member has opened meanwhile', async () => {
  show({ my_hidden_members: ['Dóra', { name: ' ' }] })
  homeFolder.open = 'hidden'
  renderHome()
  expect(rows()).toHaveLength(1)
  loadState.mockImplementation(async () => {
    chat.current = 1
    page.panel.classList.remove('home-mode')
  })
  rows()[0]!.click()
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  await Promise.resolve()
  expect(site.asked('member_visibility_restore')[0]!.body).toMatchObject({ target: 'Dóra' })
  expect([chat.current, inHomeMode()]).toEqual([1, false])
})

test('the own notes are made when they are first pressed; a press that ends a long press opens nothing', async () => {
  site.answer('create_self', { ok: true, conversation: { id: 50, type: 'private', is_self: 1, members: ['Anna'] } })
  show({ show_self_in_chat_list: 1 })
  row(0).click()
  await vi.waitFor(() => expect(selectConv).toHaveBeenCalledWith(50, expect.anything()))
  expect(chat.qxPendingPrivateConvs.get(50)).toMatchObject({ is_self: 1 })

  selectConv.mockClear()
  row(1).dataset.longpress = '1'
  row(1).click()
  expect(selectConv).not.toHaveBeenCalled()
  row(1).click()
  expect(selectConv).toHaveBeenCalledOnce()
})

test('the menu offers the first eight conversations', () => {
  chat.state = sampleState({ conversations: Array.from({ length: 10 }, (_, index) => group(index + 1, [])) })
  chat.current = 3
  renderRooms()
  const chips = [...page.menuPanel!.querySelectorAll('.kvdPelorixRoomBtn[data-room]')]
  expect(chips).toHaveLength(8)
  expect(chips.filter((chip) => chip.matches('.active')).map((chip) => chip.textContent.trim())).toEqual(['Csoport 3'])
})
