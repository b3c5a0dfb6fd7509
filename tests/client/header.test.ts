/** The conversation's header and its menu, and what the menu's actions do to the conversation they were chosen for. */
import { beforeEach, expect, test, vi } from 'vitest'
import { installHeaderMenu } from '../../src/conversation/frame/header-menu.ts'
import { onHeaderPainted, renderHeader } from '../../src/conversation/frame/header.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat, conversationById } from '../../src/core/chat.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { page, publish } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { group, message, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const renderHome = vi.fn<Ask['renderHome']>()
const loadState = vi.fn<Ask['loadState']>(async () => {})
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})
const painted = vi.fn()
onHeaderPainted(painted)

beforeEach(() => {
  startPage()
  homeFolder.open = ''
  vi.clearAllMocks()
  connectRooms({ renderHome, loadState, loadMessages, renderHeader: () => void renderHeader() })
  installHeaderMenu()
})

function open(conversation: Conversation): void {
  chat.state ??= sampleState()
  const others = chat.state.conversations.filter(({ id }) => id !== conversation.id)
  chat.state.conversations = [...others, conversation]
  chat.current = conversation.id
  chat.currentConv = conversation
  page.panel.classList.remove('home-mode')
  renderHeader(true)
}

const menuItems = () => [...document.querySelectorAll<HTMLElement>('[data-header-thread-action]')]

function choose(action: string): void {
  page.headerMenuBtn!.click()
  menuItems()
    .find(({ dataset }) => dataset.headerThreadAction === action)!
    .click()
}

const dialog = () => document.querySelector('.kvdPelorixDialogOverlay.show')

/** Waits for the chat's question and answers it. */
async function answer(button: 'Ok' | 'Cancel', text?: string): Promise<string> {
  await vi.waitFor(() => expect(dialog()).not.toBeNull())
  const question = dialog()!.querySelector('.kvdPelorixDialogBody')!.textContent!
  if (text !== undefined) dialog()!.querySelector('input')!.value = text
  dialog()!.querySelector<HTMLElement>(`.kvdPelorixDialog${button}`)!.click()
  return question
}

const listActions = () => site.asked('conversation_list_action').map(({ body }) => body)

test('it shows who it is with, and is painted again only for news', () => {
  open(privateWith('Bence', 1))
  expect(page.mainTitle!.textContent).toBe('Bence')
  expect(page.privateNotice!.textContent).toBe('Bence · online')
  expect(page.panel.querySelector('.kvdChatConversationAvatar')!.textContent).toBe('B')
  painted.mockClear()
  expect([renderHeader(), painted.mock.calls.length]).toEqual([false, 0])
  chat.state!.online = {}
  expect([renderHeader(), painted.mock.calls.length]).toEqual([true, 1])

  open(group(3, ['Bence', 'Réka'], { name: 'A  Balaton-felvidéki\nkirándulás szervezői' }))
  expect(page.mainTitle!.textContent).toBe('A Balaton-felvidéki kirándulás szervezői')
  expect([...page.mainTitle!.classList]).toEqual(expect.arrayContaining(['is-long', 'is-xlong']))
  expect(page.privateNotice!.title).toBe('Csoporttagok: Anna, Bence, Réka')
  expect(page.panel.querySelector('.kvdChatConversationAvatar')).toBeNull()
})

test('calls and menu are offered where they apply', () => {
  const buttons = () =>
    [page.voiceHeadBtn, page.videoHeadBtn, page.headerMenuBtn].map((button) => button!.style.display)
  open(privateWith('Bence', 1))
  expect(buttons()).toEqual(['inline-flex', 'inline-flex', 'inline-flex'])
  open(privateWith('Anna', 4, { is_self: 1, members: ['Anna'] }))
  expect(buttons()).toEqual(['none', 'none', 'inline-flex'])
  page.headerMenuBtn!.click()
  open(group(5, [], { name: 'Weboldal értesítések' }))
  expect(buttons()).toEqual(['none', 'none', 'none'])
  expect(page.headerMenuBtn!.ariaExpanded).toBe('false')
  open(privateWith('Réka', 2, { peer_incoming_calls_enabled: 0 }))
  expect(page.voiceHeadBtn!.title).toBe('A másik fél kikapcsolta a bejövő hívásokat')
})

test('the menu holds what fits the conversation and lies under its button', () => {
  const actions = () => menuItems().map(({ dataset }) => dataset.headerThreadAction)
  publish('PelorixNative', { editBluetoothContact: () => expect.unreachable() })
  open(privateWith('Bence', 1))
  page.headerMenuBtn!.click()
  expect(actions()).toEqual(['nickname', 'theme', 'bluetooth_contact', 'block', 'read_receipts', 'archive', 'delete'])
  expect(document.querySelector('#kvdQxHeaderThreadMenu')!.textContent).toContain('Bekapcsolva')
  // Only a finger may open the app's own view.
  menuItems()[2]!.click()
  publish('PelorixNative', undefined)
  renderHeader(true)
  expect(page.headerMenuBtn!.ariaExpanded).toBe('true')

  open(group(3, ['Bence'], { my_read_receipts: 0, my_archived: 1 }))
  page.headerMenuBtn!.click()
  expect(actions()).toEqual(['nickname', 'theme', 'read_receipts', 'archive', 'delete'])
  expect(document.querySelector('#kvdQxHeaderThreadMenu')!.textContent).toMatch(/Kikapcsolva.*Archívból vissza/s)
  const { width, left } = document.querySelector<HTMLElement>('.kvdQxHeaderThreadMenuBox')!.style
  expect([width, left]).toEqual(['344px', '10px'])

  // Nobody blocks themselves.
  open(privateWith('Anna', 4, { is_self: 1, members: ['Anna'] }))
  page.headerMenuBtn!.click()
  expect(actions()).toEqual(['theme', 'read_receipts', 'archive', 'delete'])
})

test('blocking asks first and leads to the blocked ones; receipts are switched without a question', async () => {
  site.answer('conversation_list_action', ({ body }) => ({ ok: true, my_blocked: body.blocked, my_read_receipts: 0 }))
  open(privateWith('Bence', 1))
  choose('read_receipts')
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledWith(false, true))
  choose('block')
  expect(await answer('Cancel')).toContain('Tiltod ezt a beszélgetést?')
  choose('block')
  await answer('Ok')
  await vi.waitFor(() => expect(renderHome).toHaveBeenCalled())
  expect(homeFolder.open).toBe('blocked')
  expect(listActions()).toMatchObject([
    { action: 'read_receipts', read_receipts: 0 },
    { action: 'block', blocked: 1 },
  ])
})

test('archiving survives a busy database and a lost answer, and believes no other state', async () => {
  const archive = async (...answers: Record<string, unknown>[]) => {
    site.answer('conversation_list_action', () => answers.shift() ?? { ok: false, err: 'none' })
    open(group(3, ['Bence']))
    choose('archive')
    await answer('Ok')
  }
  await archive({ ok: false, err: 'db_busy' }, { ok: true, my_archived: 1 })
  await vi.waitFor(() => expect(conversationById(3)!.my_archived).toBe(1))

  site.answer('state', { ...sampleState({ conversations: [group(3, [], { my_archived: 1 })] }) })
  await archive({ ok: false, err: 'server_timeout' })
  await vi.waitFor(() => expect(conversationById(3)!.my_archived).toBe(1))
  expect(dialog()).toBeNull()

  await archive({ ok: true, my_archived: 0 })
  expect(await answer('Ok')).toBe(
    'Művelet nem sikerült: a szerver nem a kért állapotot mentette (archive_state_mismatch)',
  )
  expect(conversationById(3)!.my_archived).toBeUndefined()
})

test('a name becomes one line of at most sixty characters', async () => {
  open(group(3, ['Bence']))
  choose('nickname')
  await answer('Ok', 'x'.repeat(61))
  expect(await answer('Ok')).toBe('Max 60 karakter legyen, ne regényt írjunk fejlécnek.')
  choose('nickname')
  await answer('Ok', ' Nyári \t tábor ')
  await vi.waitFor(() => expect(page.mainTitle!.textContent).toBe('Nyári tábor'))
  expect(site.asked('rename_conversation').map(({ body }) => body.name)).toEqual(['Nyári tábor'])
})

test('the group that was asked about is left, whatever has been opened meanwhile', async () => {
  open(group(3, ['Bence'], { can_leave_group: 1 }))
  choose('delete')
  await vi.waitFor(() => expect(dialog()).not.toBeNull())
  open(privateWith('Bence', 1))
  expect(await answer('Ok')).toContain('Törlöd / elhagyod ezt a csoportos beszélgetést?\n\nCsoport 3')
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  expect(site.asked('leave_group')[0]!.body).toMatchObject({ conversation_id: 3 })
  expect([conversationById(3), chat.current, renderHome.mock.calls.length]).toEqual([undefined, 1, 0])
})

test('a private conversation is cleared and leaves list and screen; one that can only be emptied stays', async () => {
  site.answer('clear_conversation_for_me', { ok: true, cleared_last_id: 100 })
  open(privateWith('Bence', 1, { can_delete_private: 1 }))
  choose('delete')
  expect(await answer('Ok')).toContain('A beszélgetés először csak nálad tűnik el.')
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  expect([conversationById(1), chat.current]).toEqual([undefined, 0])

  open(privateWith('Réka', 2))
  chat.msgStore.set('5', message(5))
  choose('delete')
  expect(await answer('Ok')).toContain('Üríted ezt a beszélgetést csak nálad?')
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledWith(true, true, { clearReloadV766: true }))
  expect([chat.msgStore.size, page.log.textContent]).toEqual([0, 'Ebben a beszélgetésben még nincs üzenet.'])
  expect(chat.qxPendingPrivateConvs.get(2)).toMatchObject({ last: null, cleared_last_id: 100 })
})
