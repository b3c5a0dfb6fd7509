/**
 * The three folders of the home view: archived and blocked conversations, and hidden members. Their entries in the
 * menu show how much they hold; an open one takes the place of the list.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { homeFolder, type HomeFolder } from '../../core/model/home-folder.ts'
import { page, setText } from '../../core/page.ts'
import { kvdQxArchivedConversations, kvdQxBlockedConversations, kvdQxHiddenMembers } from './list-filters.ts'

interface FolderTexts {
  /** In the menu and in the conversation header's title. */
  name: string
  /** Above the list. */
  heading: string
  /** In the home view's header. */
  pageTitle: string
  empty: string
  backClass: string
}

export const folderTexts: Record<Exclude<HomeFolder, ''>, FolderTexts> = {
  archive: {
    name: 'Archivált',
    heading: 'Archivált beszélgetések',
    pageTitle: 'Archívum',
    empty: 'Nincs archivált beszélgetés.',
    backClass: 'kvdQxArchiveBackBtn',
  },
  blocked: {
    name: 'Tiltott',
    heading: 'Tiltott beszélgetések',
    pageTitle: 'Tiltott beszélgetések',
    empty: 'Nincs tiltott beszélgetés.',
    backClass: 'kvdQxArchiveBackBtn kvdQxBlockedBackBtn',
  },
  hidden: {
    name: 'Elrejtett tagok',
    heading: 'Elrejtett tagok',
    pageTitle: 'Elrejtett tagok',
    empty: 'Nincs elrejtett tag.',
    backClass: 'kvdQxArchiveBackBtn kvdQxHiddenMembersBackBtn',
  },
}

function openHomeFolder(folder: HomeFolder): void {
  homeFolder.open = folder
  ask.renderHome()
}

export const closeHomeFolder = (): void => openHomeFolder('')

const entries = [
  { folder: 'archive', button: 'archivedBtn', count: 'archivedCount', mark: 'has-archived' },
  { folder: 'blocked', button: 'blockedBtn', count: 'blockedCount', mark: 'has-blocked' },
  { folder: 'hidden', button: 'hiddenMembersBtn', count: 'hiddenMembersCount', mark: 'has-hidden-members' },
] as const

/** A press on a folder's entry in the menu opens it. */
export function installFolderEntries(): void {
  for (const { folder, button } of entries) page[button]?.addEventListener('click', () => openHomeFolder(folder))
}

export function updateFolderBadges(): void {
  const conversations = chat.state?.conversations
  const held = {
    archive: kvdQxArchivedConversations(conversations).length,
    blocked: kvdQxBlockedConversations(conversations).length,
    hidden: kvdQxHiddenMembers().length,
  }
  for (const { folder, button, count, mark } of entries) {
    const amount = held[folder]
    const { name } = folderTexts[folder]
    setText(page[button]?.querySelector('.kvdPelorixBtnLabel'), amount ? `${name} (${amount})` : name)
    setText(page[count], amount ? String(amount) : '')
    page[count]?.style.setProperty('display', amount ? 'inline-flex' : 'none')
    page[button]?.classList.toggle(mark, amount > 0)
    page[button]?.classList.toggle('is-active', homeFolder.open === folder)
  }
}
