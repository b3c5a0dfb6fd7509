/** The menu of a conversation in the list: how it opens and closes, what it offers, and what its items do. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { installGroupDialog } from '../../src/home/beginning/group-dialog.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { closeThreadMenu, installThreadMenu } from '../../src/home/row-menu/thread-menu.ts'
import { onMuteChanged } from '../../src/home/row-menu/thread-settings.ts'
import { installThreadHold } from '../../src/home/rows/thread-hold.ts'
import { group, now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadState = vi.fn<Ask['loadState']>()
const muteChanged = vi.fn()
onMuteChanged(muteChanged)

beforeEach(() => {
  closeThreadMenu()
  startPage()
  kvdChatHome.page = 'chats'
  vi.clearAllMocks()
  loadState.mockImplementation(async () => {})
  connectRooms({ renderHome, loadState })
  installGroupDialog()
  installThreadHold()
  installThreadMenu()
})

function show(...conversations: Conversation[]): void {
  chat.state = sampleState({ conversations, show_self_in_chat_list: 1 })
  renderHome()
}

const row = (id: number): HTMLElement => page.log.querySelector<HTMLElement>(`[data-cid="${id}"]`)!
const order = (): (string | undefined)[] =>
  [...page.log.querySelectorAll<HTMLElement>('[data-cid]')].map(({ dataset }) => dataset.cid).filter((id) => id !== '0')

function rightClick(id: number, pointerType = 'mouse'): boolean {
  const event = new PointerEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, pointerType })
  return !row(id).dispatchEvent(event)
}

const isOpen = (): boolean => document.querySelector('#kvdQxThreadMenuOverlay')?.checkVisibility() === true
const items = (): HTMLElement[] =>
  isOpen() ? [...document.querySelectorAll<HTMLElement>('[data-thread-menu-action]')] : []
const labels = (): string[] => items().map((item) => item.textContent!.trim())

function choose(id: number, action: string): void {
  rightClick(id)
  items()
    .find(({ dataset }) => dataset.threadMenuAction === action)!
    .click()
}

const dialog = () => document.querySelector('.kvdPelorixDialogOverlay.show')

async function answer(button: 'Ok' | 'Cancel'): Promise<string> {
  await vi.waitFor(() => expect(dialog()).not.toBeNull())
  const question = dialog()!.querySelector('.kvdPelorixDialogBody')!.textContent!
  dialog()!.querySelector<HTMLElement>(`.kvdPelorixDialog${button}`)!.click()
  return question
}

test('it offers what fits the conversation as it is now', () => {
  show(
    privateWith('Bence', 1, { my_is_pinned: 1, conversation_push_mute_until: now() - 60 }),
    group(2, ['Réka'], { conversation_push_mute_until: now() + 60 }),
    group(3, [], { created_by: 'system:web_notifications', type: 'common' }),
    privateWith('Anna', 4, { is_self: 1, members: ['Anna'] }),
  )
  const offered = (id: number): string => {
    rightClick(id)
    return labels().join()
  }
  const [gift, unread] = ['Ajándék / cucc küldése', 'Olvasatlanná jelölés']
  const more = `${gift},Ki láthat engem`
  expect([1, 2, 4].map(offered)).toEqual([
    `Rögzítés levétele,Archiválás,Némítás,${more},Csoportos chat: Bence,${unread},Tiltás,Beszélgetés törlése`,
    `Rögzítés,Archiválás,Némítás feloldása,${more},${unread},Tiltás,Törlés`,
    `Rögzítés,Archiválás,Némítás,${more},${unread},Beszélgetés törlése`,
  ])
  choose(2, 'gift')
  expect(document.querySelector('#kvdQxGiftPickerOverlay')!.checkVisibility()).toBe(true)
  choose(1, 'group')
  expect(document.querySelector('#kvdQxGroupModal:not([hidden]) .kvdQxGroupChipName')!.textContent).toBe('Bence')
  page.panel.querySelector<HTMLElement>('[data-chat-tab="notifications"]')!.click()
  expect(offered(3)).toBe(`Rögzítés,Archiválás,Némítás,${gift},${unread},Tiltás,Törlés`)
})

test('a right click opens it, never the browser’s own; Escape and the shade close it', async () => {
  show(privateWith('Bence', 1), group(2, []))
  expect([rightClick(0), isOpen()]).toEqual([true, false])
  // A finger's long press has opened the menu already, or was given up.
  expect([rightClick(1, 'touch'), isOpen()]).toEqual([true, false])
  expect([rightClick(1), isOpen(), row(1).dataset.longpress]).toEqual([true, true, '1'])
  renderHome()
  expect(isOpen()).toBe(true)
  document.querySelector<HTMLElement>('.kvdQxThreadMenuShade')!.click()
  expect([isOpen(), row(1).dataset.longpress]).toEqual([false, '0'])

  await userEvent.keyboard('{Tab}')
  row(2).focus()
  rightClick(2)
  const focused = () => document.activeElement!.textContent!.trim()
  expect(focused()).toBe('Rögzítés')
  await userEvent.keyboard('{ArrowUp}')
  expect(focused()).toBe('Törlés')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(focused()).toBe('Archiválás')
  await userEvent.keyboard('{Escape}')
  expect([isOpen(), document.activeElement]).toEqual([false, row(2)])
})

test('a setting is asked for once at a time, and shows when the server has answered', async () => {
  let reply = (_answer: Record<string, unknown>): void => {}
  site.answer('conversation_list_action', () => new Promise((resolve) => (reply = resolve)))
  show(group(5, []), privateWith('Bence', 1), group(3, []))
  choose(3, 'pin')
  expect(isOpen()).toBe(false)
  choose(3, 'pin')
  expect(isOpen()).toBe(true)
  reply({ ok: true, conversation_id: 3, my_is_pinned: 1 })
  await vi.waitFor(() => expect(order()).toEqual(['3', '1', '5']))
  expect(row(3).classList).toContain('is-pinned')
  expect(site.asked('conversation_list_action').map(({ body }) => body)).toMatchObject([
    { conversation_id: 3, action: 'pin', pinned: 1 },
  ])
})

test('what the member has opened meanwhile stays open', async () => {
  show(privateWith('Bence', 1), group(2, []))
  loadState.mockImplementation(async () => {
    chat.current = 2
    page.panel.classList.remove('home-mode')
  })
  choose(1, 'block')
  await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
  await Promise.resolve()
  expect([chat.current, page.panel.classList.contains('home-mode')]).toEqual([2, false])
})

test('a mute is passed on to those who show notifications, unless the server kept another', async () => {
  const until = now() + 1000
  show(group(2, []))
  site.answer('conversation_list_action', { ok: true, muted: 1, conversation_push_mute_until: until })
  choose(2, 'mute')
  await vi.waitFor(() => expect(muteChanged).toHaveBeenCalledExactlyOnceWith(2, true, until))
  choose(2, 'mute')
  expect(await answer('Ok')).toBe('Menü művelet nem sikerült: A szerver nem a kért némítási állapotot mentette.')
  expect(muteChanged).toHaveBeenCalledOnce()
  site.answer('conversation_list_action', { ok: false, err: 'forbidden', detail: 'Nincs jogod.' })
  choose(2, 'archive')
  expect(await answer('Ok')).toBe('Menü művelet nem sikerült: Nincs jogod (forbidden)')
})

test('a group is ended, left, or stays, as the member may', async () => {
  show(
    group(2, ['Réka'], { can_delete_group: 1, can_leave_group: 1 }),
    group(3, ['Réka'], { can_leave_group: 1 }),
    group(4, ['Réka']),
  )
  choose(2, 'delete')
  expect(await answer('Cancel')).toBe('Törlöd ezt a csoportot mindenkinél?\n\nCsoport 2')
  choose(3, 'delete')
  expect(await answer('Ok')).toBe('Kilépsz ebből a csoportból?\n\nCsoport 3')
  await vi.waitFor(() => expect(order()).toEqual(['2', '4']))
  expect(site.asked('leave_group')[0]!.body).toMatchObject({ conversation_id: 3 })
  choose(4, 'delete')
  expect(await answer('Ok')).toBe('Ezt a beszélgetést most nem tudod törölni.')
})
