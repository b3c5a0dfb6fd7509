/** The pages beside the list: who can be met, how a conversation with them begins, and the website's notices. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { closeLayer, openLayer } from '../../src/core/layers/layers.ts'
import { friendGate } from '../../src/core/model/friend-gate.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { page } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { openPrivate } from '../../src/home/new-conversation.ts'
import { installPeople } from '../../src/home/people-presses.ts'
import { kvdChatHomeDirectory } from '../../src/home/people/directory.ts'
import { installRowTaps } from '../../src/home/row-taps.ts'
import { group, message, now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const selectConv = vi.fn<Ask['selectConv']>(async () => {})

beforeEach(() => {
  startPage()
  selectConv.mockClear()
  connectRooms({ renderHome, selectConv })
  installRowTaps()
  installPeople()
  homeFolder.open = ''
  friendGate.kvdChatFriendAwaitingState = false
  Object.assign(kvdChatHome, { page: 'chats', peopleFilter: 'active' })
})

function show(key: string, fields: Partial<State> = {}): void {
  chat.state = sampleState(fields)
  renderHome()
  page.panel.querySelector<HTMLElement>(`[data-chat-tab="${key}"]`)!.click()
}

const find = (selector: string): HTMLElement => page.log.querySelector<HTMLElement>(selector)!
const texts = (selector: string): string[] =>
  [...page.log.querySelectorAll(selector)].map((element) => element.textContent!.trim())
const names = (): string[] => texts('.kvdChatPersonName')

test('the pen leads to everybody; those who are here, or wait for an answer, have a list of their own', () => {
  const people = {
    people_directory: ['Bence', 'Réka', 'Kata', 'Dani'],
    friendships: { Bence: 'accepted', réka: 'accepted', Kata: 'incoming', Dani: 'outgoing' },
  }
  show('people', people)
  expect(names()).toEqual(['Bence', 'Kata', 'Dani'])
  expect(texts('.kvdChatPeopleFilter')).toEqual(['1 aktív', 'Összes'])
  expect(texts('.kvdChatFriendRequests')).toEqual(['Ismerősnek jelölések · 1', 'Küldött'])
  expect(texts('.kvdChatPersonPresence')).toEqual(['Aktív most'])

  page.panel.querySelector<HTMLElement>('[data-chat-tab="chats"]')!.click()
  page.panel.querySelector<HTMLElement>('.kvdChatHomeCompose')!.click()
  expect(names()).toEqual(['Bence', 'Réka', 'Kata', 'Dani'])
  expect(texts('.kvdChatPersonAction')).toEqual(['Ismerős', 'Ismerős', 'Elfogadás', 'Elutasítás', 'Visszavonás'])
  expect(texts('button.kvdChatPersonContact .kvdChatPersonName')).toEqual(['Bence', 'Réka'])
  expect(page.panel.querySelector<HTMLElement>('.kvdChatHomeCompose')!.hidden).toBe(true)
})

test('without friendships nobody can be written to, and waiting for an answer counts for nothing', () => {
  show('people', { friends_supported: 0, friendships: { Réka: 'outgoing' } })
  expect(names()).toEqual(['Bence'])
  expect(page.log.querySelector('.kvdChatFriendRequests, button.kvdChatPersonContact')).toBeNull()
  find('[data-friend-step="request"]').click()
  expect(texts('.kvdChatFriendFeedback')).toEqual(['A jelölés a szerveres bekötés után küldhető.'])
  expect(site.requests).toEqual([])
})

test('a filter keeps the focus, and a repaint without news keeps every element', () => {
  show('people')
  const filter = find('[data-chat-filter="all"]')
  filter.focus()
  filter.click()
  expect(document.activeElement).toBe(find('[data-chat-filter="all"][aria-pressed="true"]'))
  const before = [...page.log.querySelectorAll('*')]
  renderHome()
  expect([...page.log.querySelectorAll('*')]).toEqual(before)
})

test('a server without a directory: hidden and blocked members are left out, and oneself', () => {
  chat.state = sampleState({
    people_directory: undefined,
    admins: ['ANNA', 'Bence', 'Réka', 'Kata', 'Dani', 'bence'],
    my_hidden_members: ['kata', { name: 'Dani' }],
    conversations: [privateWith('Réka', 2, { my_blocked_by_other: 1 }), group(3, ['Bence'], { my_blocked: 1 })],
  })
  expect(kvdChatHomeDirectory()).toEqual(['Bence'])
  chat.state._offline_cached = 1
  expect(kvdChatHomeDirectory()).toEqual([])
})

test('who is in the archive is not shown as being here', () => {
  show('people', { conversations: [privateWith('Bence', 1, { my_archived: 1 })] })
  expect(texts('.kvdChatHomeEmpty')).toEqual(['Most nincs aktív tag.'])
})

test('a press on a friend begins the conversation, which opens before the server lists it', async () => {
  site.answer('create_private', { ok: true, conversation_id: 7, my_can_write: 1, peer_incoming_calls_enabled: 0 })
  show('people', { conversations: [] })
  find('[data-peer="Bence"] .kvdChatPersonContact').click()
  await vi.waitFor(() => expect(selectConv).toHaveBeenCalledExactlyOnceWith(7, { userInitiatedV829: true }))
  expect(site.asked('create_private')[0]!.body.target).toBe('Bence')
  expect(chat.qxPendingPrivateConvs.get(7)).toMatchObject({
    members: ['Anna', 'Bence'],
    my_can_write: 1,
    peer_incoming_calls_enabled: 0,
    my_incoming_calls_from_peer_enabled: 1,
  })
})

test.each([
  ['opened somebody else', () => void kvdQxConversationIntentBeginV753()],
  ['gone to another page', () => page.panel.querySelector<HTMLElement>('[data-chat-tab="menu"]')!.click()],
  ['opened a menu', () => openLayer(page.menuPanel!, () => {})],
])('an answer that comes when the member has %s opens nothing', async (_, turnAway) => {
  let answer: (reply: Record<string, unknown>) => void
  site.answer('create_private', () => new Promise((resolve) => (answer = resolve)))
  show('people')
  const button = find('[data-peer="Bence"] .kvdChatPersonContact')
  button.click()
  await vi.waitFor(() => expect(site.asked('create_private')).toHaveLength(1))
  expect(button.ariaBusy).toBe('true')
  turnAway()
  answer!({ ok: true, conversation_id: 7 })
  await vi.waitFor(() => expect(button.ariaBusy).toBe(null))
  await wait(0)
  expect(selectConv).not.toHaveBeenCalled()
  closeLayer(page.menuPanel!)
})

test('a conversation begins with friends only, and only while the server is reached', async () => {
  chat.state = sampleState({ friendships: { Bence: 'outgoing', Réka: 'accepted' } })
  renderHome()
  await openPrivate('Bence')
  expect([kvdChatHome.page, kvdChatHome.peopleFilter]).toEqual(['people', 'all'])
  friendGate.kvdChatFriendAwaitingState = true
  await openPrivate('Réka')
  expect(site.asked('create_private')).toEqual([])

  friendGate.kvdChatFriendAwaitingState = false
  site.answer('create_private', { ok: false, err: 'not_found' })
  await openPrivate('Réka')
  const dialog = document.querySelector('.kvdPelorixDialogBody')!
  expect(dialog.textContent).toBe('Privát chat nem indult: már nem érhető el (not_found)')
  expect(selectConv).not.toHaveBeenCalled()
})

test('notices of the website have a page to themselves', () => {
  const notices = group(5, [], {
    type: 'common',
    name: 'Weboldal értesítések',
    created_by: 'system:web_notifications',
    my_can_write: 0,
    last: message(9, { body: 'Új hozzászólás', created_at: now() }),
  })
  const read = { ...notices, unread: 0 }
  show('notifications', { conversations: [privateWith('Bence', 1), { ...notices, unread: 2 }] })
  expect(texts('.kvdChatHomeSectionTitle')).toEqual(['Új'])
  expect(texts('.kvdPelorixThreadTitle')).toEqual(['Weboldal értesítések'])
  expect(find('.kvdPelorixThreadBtn .kvdPelorixThreadFlag.is-readonly')).toBeNull()
  expect(page.panel.querySelectorAll('.kvdChatHomeNavButton.has-unread')).toHaveLength(1)
  find('.kvdPelorixThreadBtn').click()
  expect(selectConv).toHaveBeenCalledWith(5, { userInitiatedV829: true })

  show('notifications', { conversations: [read] })
  expect(texts('.kvdChatHomeSectionTitle')).toEqual(['Tevékenység'])
  show('notifications', { conversations: [] })
  expect(texts('.kvdChatAuxView > *')).toEqual(['Nincs új értesítés.'])
})
