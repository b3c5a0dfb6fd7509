/** The main menu over a conversation: how it opens and closes, what it offers, and the settings that it changes. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import { chat } from '../../src/core/chat.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { kvdQxPublishStateVRoot } from '../../src/core/model/publish-state.ts'
import { $, page } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { installMainMenu, setMenu } from '../../src/home/menu-button.ts'
import { applyFont } from '../../src/home/menu/menu-font.ts'
import { isMenuFloating } from '../../src/home/menu/menu-panel.ts'
import { group, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms({ renderHome })
  kvdChatHome.page = 'chats'
  chat.state = sampleState()
  installMainMenu()
})

function open(conversation: Conversation): void {
  chat.current = conversation.id
  chat.currentConv = conversation
  page.panel.classList.remove('home-mode')
}

const menuButton = (): HTMLElement => page.menuBtn!
const offers = (): string[] =>
  [...page.menuPanel!.querySelectorAll<HTMLElement>('.kvdPelorixMenuItem')]
    .filter((entry) => entry.checkVisibility())
    .map((entry) => entry.textContent!.trim())
const label = (id: string): string => $(id)!.textContent!.trim()
const dialogText = () => document.querySelector('.kvdPelorixDialogBody')?.textContent

test('it floats over the conversation, under its button, until something else is pressed or opens', async () => {
  open(privateWith('Bence', 1))
  menuButton().focus()
  await userEvent.keyboard('{Enter}')
  expect([isMenuFloating(), menuButton().ariaExpanded]).toEqual([true, 'true'])
  const { offsetLeft, offsetWidth, offsetTop } = page.menuPanel!
  expect([offsetLeft, offsetWidth]).toEqual([12, innerWidth - 24])
  expect(offsetTop).toBeGreaterThanOrEqual(menuButton().getBoundingClientRect().bottom + 8)
  // The keyboard goes on inside, and comes back.
  expect(page.menuPanel!.contains(document.activeElement)).toBe(true)
  await userEvent.keyboard('{Escape}')
  expect([isMenuFloating(), document.activeElement]).toEqual([false, menuButton()])

  const ends: Record<string, () => unknown> = {
    'its button': () => menuButton().click(),
    'a press beside it': () => page.log.click(),
    'another conversation': () => kvdQxConversationIntentBeginV753(),
    'a dialog': () => void kvdAlert('Szia!'),
    'an entry': () => $('kvdQxNewGroupBtn')!.click(),
    'the list': renderHome,
  }
  for (const [name, end] of Object.entries(ends)) {
    open(privateWith('Bence', 1))
    menuButton().click()
    expect(isMenuFloating(), name).toBe(true)
    $('kvdQxChatSoundsBtnV1')!.click()
    expect(isMenuFloating(), 'a switch').toBe(true)
    end()
    expect([isMenuFloating(), page.menuPanel!.checkVisibility()], name).toEqual([false, false])
  }
})

test('on the home view it is a page, which closing leaves alone', () => {
  renderHome()
  setMenu(true)
  setMenu(false)
  expect([kvdChatHome.page, isMenuFloating(), page.menuPanel!.checkVisibility()]).toEqual(['menu', false, true])
  expect($('kvdQxMenuIdentityTop')!.textContent).toContain('Anna')
  open(privateWith('Bence', 1))
  page.log.replaceChildren()
  menuButton().click()
  expect([isMenuFloating(), $('kvdQxMenuIdentityTop')!.checkVisibility()]).toEqual([true, false])
})

test('it offers what the member may do there', () => {
  const sent = ['Ajándék / cucc küldése', 'Küldött képek', 'Küldött linkek']
  const switches = ['Alkalmazáson belüli hangok: BE', 'Gyorsajándék gomb: BE']
  const always = [...sent, 'Új csoport', ...switches, 'Ürítés nálam']
  const calls = 'Hívások fogadása tőle: Bence – BE'
  const rights = { can_manage_group_members: 1, can_delete_group: 1, can_leave_group: 1 } as const
  const managing = ['Új tag felvétele', 'Tag kirakása']
  const ends = ['Kilépés a csoportból', 'Csoport törlése']
  const cases: [Conversation, string[]][] = [
    [privateWith('Bence', 1), [calls]],
    [privateWith('Anna', 1, { is_self: 1, members: ['Anna'] }), []],
    [group(1, ['Bence'], rights), [...managing, ...ends]],
    [group(1, ['Bence'], { ...rights, type: 'common' }), ends],
    [group(1, ['Bence'], { ...rights, members: ['Bence'] }), []],
    [group(1, ['Bence'], { ...rights, my_blocked: 1 }), []],
    [group(1, ['Bence']), []],
    [group(1, ['Bence'], { ...rights, name: 'Weboldal értesítések' }), []],
  ]
  for (const [conversation, more] of cases) {
    open(conversation)
    setMenu(true)
    expect(offers().toSorted(), JSON.stringify(conversation)).toEqual([...always, ...more, 'Kijelentkezés'].toSorted())
  }
})

test('a switch turns when the server has agreed, and asks once', async () => {
  renderHome()
  setMenu(true)
  const availability = $('kvdPelorixAvailabilityBtn')!
  site.answer('toggle_availability', { ok: false, err: 'db_busy', detail: 'Próbáld később.' })
  availability.click()
  availability.click()
  await vi.waitFor(() => expect(dialogText()).toBe('Láthatóság kapcsolás hiba: Próbáld később (db_busy)'))
  expect(site.asked('toggle_availability').map(({ body }) => body.visible)).toEqual([0])
  expect(label('kvdPelorixAvailabilityBtn')).toBe('Láthatóság: BE')

  site.answer('toggle_availability', { ok: true, availability_hidden: 1, visible: 1 })
  availability.click()
  await vi.waitFor(() => expect(label('kvdPelorixAvailabilityBtn')).toBe('Láthatóság: KI'))
  expect([availability.ariaChecked, chat.state!.my_availability_hidden]).toEqual(['false', 1])

  $('kvdPelorixIncomingCallsBtn')!.click()
  await vi.waitFor(() => expect(site.asked('toggle_incoming_calls')[0]?.body.enabled).toBe(0))
  // An answer that doesn't say means that they are on.
  await vi.waitFor(() => expect(chat.state!.my_incoming_calls_enabled).toBe(1))
})

test('calls are refused from the one whose conversation was open', async () => {
  const [bence, reka] = chat.state!.conversations as [Conversation, Conversation]
  open(bence)
  setMenu(true)
  site.answer('conversation_incoming_calls_set', () => {
    open(reka)
    return { ok: true }
  })
  $('kvdPelorixConversationIncomingCallsBtn')!.click()
  await vi.waitFor(() => expect(bence.my_incoming_calls_from_peer_enabled).toBe(0))
  expect(label('kvdPelorixConversationIncomingCallsBtn')).toMatch(/Réka – BE$/)
  expect(reka.my_incoming_calls_from_peer_enabled).toBeUndefined()
  const { body } = site.asked('conversation_incoming_calls_set')[0]!
  expect(body).toMatchObject({ conversation_id: bence.id, enabled: 0 })
})

test('letters have the size of the account, or else the last one on this device', async () => {
  const level = () => /kvdPelorixFont\d/.exec(page.panel.className)?.[0].at(-1)
  expect(level()).toBe('2')
  $('kvdPelorixFontTools')!.querySelector<HTMLElement>('[data-pelorix-font="3"]')!.click()
  expect([level(), localStorage.getItem('kvdPelorixFontSize')]).toEqual(['3', '3'])
  await vi.waitFor(() => expect(site.asked('chat_font_size_set')[0]?.body.size).toBe(3))
  chat.state = sampleState({ chat_font_size: 1 })
  kvdQxPublishStateVRoot()
  await vi.waitFor(() => expect(level()).toBe('1'))
  expect($('kvdPelorixFontTools')!.querySelector('.active')!.ariaLabel).toBe('Kis betűk')

  for (const [stored, account, shown] of [
    ['3', 'Anna', '3'],
    ['7', 'Anna', '2'],
    ['', 'JX', '3'],
  ] as const) {
    chat.state = null
    page.panel.dataset.adminName = account
    localStorage.setItem('kvdPelorixFontSize', stored)
    applyFont()
    expect(level(), stored + account).toBe(shown)
  }
})
