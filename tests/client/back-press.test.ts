/** Back on a phone closes what covers the conversation, and leaves the conversation open. */
import { beforeEach, expect, test, vi } from 'vitest'
import { installMessageOverlay, openOverlay } from '../../src/actions/message-overlay.ts'
import { installHeaderMenu, kvdQxOpenHeaderThreadMenu } from '../../src/conversation/frame/header-menu.ts'
import { chat } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { watchBackPresses } from '../../src/core/layers/back-press.ts'
import { kvdConfirm } from '../../src/core/layers/dialogs.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { $ } from '../../src/core/page.ts'
import { installGroupDialog, openGroup } from '../../src/home/beginning/group-dialog.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { leaveBackToHistory } from '../../src/home/frame/enter-home.ts'
import { installMainMenu, setMenu } from '../../src/home/menu-button.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { message, privateWith, sampleState, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/** The browser's own, which only a real key of the phone reaches. */
const watchers = new Set<{ onclose?: () => void }>()
class Watcher {
  onclose?: () => void
  constructor() {
    watchers.add(this)
  }
  destroy(): void {
    watchers.delete(this)
  }
}

/** Of layers that nobody has pressed on, the browser ends several at once, the last one first. */
async function pressBack(count = 1): Promise<void> {
  for (const watcher of [...watchers].slice(-count).toReversed()) {
    watchers.delete(watcher)
    watcher.onclose?.()
  }
  await wait(0)
}

beforeEach(() => {
  vi.stubGlobal('CloseWatcher', Watcher)
  startPage()
  connectRooms()
})

test.each([
  ['the menu of a message', 'kvdPelorixMsgOverlay', () => openOverlay(addMsg(message(1))!, message(1))],
  ['the menu of the conversation', 'kvdQxHeaderThreadMenu', () => kvdQxOpenHeaderThreadMenu()],
  ['the main menu', 'kvdPelorixMenuPanel', () => setMenu(true)],
  ['a new group', 'kvdQxGroupModal', () => openGroup()],
  ['a question', 'kvdPelorixDialogOverlay', () => void kvdConfirm('Biztos?')],
])('%s', async (_name, id, open) => {
  for (const install of [installMessageOverlay, installHeaderMenu, installMainMenu, installGroupDialog]) install()
  chat.state = sampleState({ conversations: [privateWith('Bence', 1)] })
  Object.assign(chat, { current: 1, currentConv: chat.state.conversations[0] })
  $('kvdPelorixPanel')!.classList.remove('home-mode')
  const isOpen = () => !$(id)!.hidden && !$(id)!.closest('[aria-hidden="true"]')

  open()
  expect([isOpen(), watchers.size]).toEqual([true, 1])
  await pressBack()
  await vi.waitFor(() => expect([isOpen(), watchers.size]).toEqual([false, 0]))
})

test('a folder leads to the list, but not from below a conversation that was opened in it', async () => {
  connectRooms({ renderHome })
  chat.state = sampleState({ conversations: [privateWith('Bence', 1, { my_archived: 1 })] })
  const open = () => {
    homeFolder.open = 'archive'
    renderHome()
  }
  open()
  await pressBack()
  expect([homeFolder.open, watchers.size]).toEqual(['', 0])
  open()
  leaveBackToHistory()
  expect(watchers.size).toBe(0)
  homeFolder.open = ''
})

test('what opens below a question gets neither its keys nor its Back', async () => {
  installGroupDialog()
  chat.state = sampleState()
  const asked = kvdConfirm('Biztos?')
  const yes = document.querySelector('.kvdPelorixDialogOk')
  await vi.waitFor(() => expect(document.activeElement).toBe(yes))
  openGroup()
  expect([$('kvdQxGroupModal')!.hidden, document.activeElement]).toEqual([false, yes])
  // As a conversation does.
  const leave = vi.fn()
  const release = watchBackPresses(leave)
  await pressBack()
  expect([await asked, leave.mock.calls.length]).toEqual([false, 0])
  release()
  await pressBack()
  expect($('kvdQxGroupModal')!.hidden).toBe(true)
})

test('with several layers that nobody has pressed on, one Back closes one', async () => {
  const closed: string[] = []
  const release = new Map<string, () => void>()
  for (const name of ['below', 'above']) {
    const close = () => {
      closed.push(name)
      release.get(name)!()
    }
    release.set(name, watchBackPresses(close))
  }
  await pressBack(2)
  expect([closed, watchers.size]).toEqual([['above'], 1])
  await pressBack()
  expect([closed, watchers.size]).toEqual([['above', 'below'], 0])
})
