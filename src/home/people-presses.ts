/**
 * What presses on people do on their own page: one listener serves all of them, however often they are drawn anew.
 */
import { ask } from '../core/ask.ts'
import { doors } from '../core/later.ts'
import { kvdChatFriendsEnabled } from '../core/model/friend-gate.ts'
import { page } from '../core/page.ts'
import { readFriendLink } from './friend-link.ts'
import { kvdChatHome } from './ground/home-state.ts'
import { kvdChatHomeRefreshDirectory } from './home-shell.ts'
import { openPrivate } from './new-conversation.ts'
import type { FriendDialog } from './people/friend-dialog.ts'
import { friendFailure, kvdChatFriendUpdate, pressedStep, type FriendStep } from './people/friends.ts'
import { kvdChatHomeBindThreadHold } from './rows/row-hold.ts'

export function installPeople(): void {
  readFriendLink()
  page.log.addEventListener('click', press)
  kvdChatHomeBindThreadHold(
    ({ target }) => friendsButton(target),
    ({ dataset: { peer } }) => doors.kvdChatFriendDialog?.('friend', { peer, held: true }),
    ({ dataset: { peer } }) => peer,
  )
  page.log.addEventListener('contextmenu', rightClick)
}

const friendsButton = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('.kvdChatFriendManage') : null

function press({ target, detail }: MouseEvent): void {
  const button = target instanceof Element ? target.closest<HTMLButtonElement>('.kvdChatAuxView button') : null
  const row = button?.closest<HTMLElement>('.kvdChatPersonRow')
  const { chatFilter, friendList } = button?.dataset ?? {}
  if (chatFilter) chooseFilter(chatFilter === 'all' ? 'all' : 'active')
  else if (friendList) doors.kvdChatFriendDialog?.(friendList as FriendDialog)
  else if (row) pressPerson(row, button!, detail === 0)
}

function chooseFilter(filter: typeof kvdChatHome.peopleFilter): void {
  kvdChatHome.peopleFilter = filter
  ask.renderHome()
  if (filter === 'all') kvdChatHomeRefreshDirectory()
}

function pressPerson(row: HTMLElement, button: HTMLElement, byKeyboard: boolean): void {
  const { peer = '' } = row.dataset
  const step = pressedStep(button)
  if (step) void take(step, peer, row)
  else if (button.classList.contains('kvdChatPersonContact')) void openPrivate(peer, button)
  // A tap does nothing there, so that no friendship ends by a slip of the finger: one holds the button.
  else if (byKeyboard) doors.kvdChatFriendDialog?.('friend', { peer })
}

/** A mouse can't hold a button as a finger does. */
function rightClick(event: MouseEvent): void {
  const peer = friendsButton(event.target)?.dataset.peer
  if (!peer) return
  event.preventDefault()
  doors.kvdChatFriendDialog?.('friend', { peer })
}

/** Members whose friendship is just being changed: their row may be drawn anew meanwhile. */
const running = new Set<string>()

async function take(step: FriendStep, peer: string, row: HTMLElement): Promise<void> {
  if (running.has(peer)) return
  if (!kvdChatFriendsEnabled()) return report(row, 'A jelölés a szerveres bekötés után küldhető.')
  running.add(peer)
  const hadFocus = row.contains(document.activeElement)
  setBusy(row, true)
  report(row, '')
  const outcome = await kvdChatFriendUpdate(peer, step)
  running.delete(peer)
  setBusy(row, false)
  if (outcome === 'refused') report(row, friendFailure)
  if (hadFocus && document.activeElement === document.body) stepButtons(row)[0]?.focus({ preventScroll: true })
}

const stepButtons = (row: HTMLElement): HTMLButtonElement[] => [
  ...row.querySelectorAll<HTMLButtonElement>('.kvdChatPersonAction'),
]

function setBusy(row: HTMLElement, busy: boolean): void {
  for (const button of stepButtons(row)) button.disabled = busy
}

function report(row: HTMLElement, text: string): void {
  const line = row.querySelector('.kvdChatFriendFeedback')
  if (line) line.textContent = text
}
