/** Back on a phone closes what covers the conversation, and leaves the conversation open. */
import { expect, test, vi } from 'vitest'
import { installMessageOverlay, openOverlay } from '../../src/actions/message-overlay.ts'
import { installHeaderMenu, kvdQxOpenHeaderThreadMenu } from '../../src/conversation/frame/header-menu.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdConfirm } from '../../src/core/layers/dialogs.ts'
import { $ } from '../../src/core/page.ts'
import { installGroupDialog, openGroup } from '../../src/home/beginning/group-dialog.ts'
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

function pressBack(): void {
  const top = [...watchers].at(-1)!
  watchers.delete(top)
  top.onclose?.()
}

test.each([
  ['the menu of a message', 'kvdPelorixMsgOverlay', () => openOverlay(addMsg(message(1))!, message(1))],
  ['the menu of the conversation', 'kvdQxHeaderThreadMenu', () => kvdQxOpenHeaderThreadMenu()],
  ['the main menu', 'kvdPelorixMenuPanel', () => setMenu(true)],
  ['a new group', 'kvdQxGroupModal', () => openGroup()],
  ['a question', 'kvdPelorixDialogOverlay', () => void kvdConfirm('Biztos?')],
])('%s', async (_name, id, open) => {
  vi.stubGlobal('CloseWatcher', Watcher)
  startPage()
  connectRooms()
  for (const install of [installMessageOverlay, installHeaderMenu, installMainMenu, installGroupDialog]) install()
  chat.state = sampleState({ conversations: [privateWith('Bence', 1)] })
  Object.assign(chat, { current: 1, currentConv: chat.state.conversations[0] })
  $('kvdPelorixPanel')!.classList.remove('home-mode')
  const isOpen = () => !$(id)!.hidden && !$(id)!.closest('[aria-hidden="true"]')

  open()
  expect([isOpen(), watchers.size]).toEqual([true, 1])
  pressBack()
  await vi.waitFor(() => expect([isOpen(), watchers.size]).toEqual([false, 0]))
})
