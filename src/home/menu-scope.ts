/**
 * Which entries of the main menu show. The page serves all of them, hidden; an entry appears here as soon as
 * something answers its press.
 */
import { $, inHomeMode } from '../core/page.ts'
import { chat, me } from '../core/chat.ts'
import { kvdQxConvUnavailable } from '../core/conversations.ts'
import { same } from '../core/names.ts'
import { updateFolderBadges } from './folders.ts'

/** No conversation is on screen. */
export const kvdQxIsHomeView = (): boolean => !chat.current || inHomeMode()

interface Entry {
  id: string
  shown(home: boolean): boolean
  display?: string
}

const atHome = (home: boolean): boolean => home
const inConversation = (home: boolean): boolean => !home

function managesMembers(home: boolean): boolean {
  const open = chat.currentConv
  if (home || open?.type !== 'group' || kvdQxConvUnavailable(open)) return false
  return open.can_manage_group_members === 1 && Boolean(open.members?.some((name) => same(name, me())))
}

const entries: readonly Entry[] = [
  { id: 'kvdQxArchivedBtn', shown: atHome },
  { id: 'kvdQxBlockedBtn', shown: atHome },
  { id: 'kvdQxHiddenMembersBtn', shown: atHome },
  { id: 'kvdQxNewGroupBtn', shown: inConversation },
  { id: 'kvdPelorixAddGroupMemberBtn', shown: managesMembers },
  { id: 'kvdPelorixRemoveGroupMemberBtn', shown: managesMembers },
  { id: 'kvdPelorixLogoutBtn', shown: () => true },
]

export function kvdQxUpdateMenuScope(): void {
  const home = kvdQxIsHomeView()
  for (const { id, shown, display } of entries) kvdQxSetMenuVisible(id, shown(home), display)
  updateFolderBadges()
}

/** An entry carries its state in several marks, since page modules and the style sheet read different ones. */
export function kvdQxSetMenuVisible(id: string, show: boolean, display = 'inline-flex'): void {
  const entry = $(id)
  if (!entry || entry.dataset.kvdMenuHidden === (show ? '0' : '1')) return
  entry.classList.toggle('kvdQxMenuHidden', !show)
  entry.dataset.kvdMenuHidden = show ? '0' : '1'
  entry.setAttribute('aria-hidden', String(!show))
  entry.hidden = !show
  entry.style.setProperty('display', show ? display : 'none', 'important')
  entry.style.visibility = show ? 'visible' : 'hidden'
  entry.style.pointerEvents = show ? '' : 'none'
}
