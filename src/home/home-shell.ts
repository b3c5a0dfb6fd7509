/**
 * The home view and its pages. The list is one of them and paints itself; every other page is drawn here, into the
 * same log.
 */
import bellActive from '../../art/icons/bell-active.svg'
import bell from '../../art/icons/bell.svg'
import chatsActive from '../../art/icons/chats-active.svg'
import chats from '../../art/icons/chats.svg'
import menuActive from '../../art/icons/menu-active.svg'
import menu from '../../art/icons/menu.svg'
import peopleActive from '../../art/icons/people-active.svg'
import people from '../../art/icons/people.svg'
import { ask } from '../core/ask.ts'
import { chat } from '../core/chat.ts'
import { isWebNotifyConversation } from '../core/model/conversations.ts'
import { homeFolder } from '../core/model/home-folder.ts'
import { inHomeMode, page } from '../core/page.ts'
import type { Conversation } from '../core/records.ts'
import { build, html } from '../core/text.ts'
import { forgetStateTokens } from '../core/wire/state-refresh.ts'
import { syncStoriesWithView } from '../stories/lists/story-lists.ts'
import { kvdChatStoryHasUnread } from '../stories/lists/visible-stories.ts'
import { kvdQxPrepareHomeShellV685 } from './frame/enter-home.ts'
import { paintHomeChrome, type Tab } from './frame/home-chrome.ts'
import { folderTexts } from './ground/folders.ts'
import { kvdChatHome, type HomePage } from './ground/home-state.ts'
import { kvdChatHomeMenuMount, kvdChatHomeMenuRestore } from './menu/menu-panel.ts'
import { kvdChatHomeNotifications } from './notifications-page.ts'
import { kvdChatHomePeople } from './people/people-page.ts'

interface Page extends Tab {
  key: HomePage
  /** Fills the page's view. The list has none: it paints the log itself. */
  draw?(view: HTMLElement): void
}

const kvdChatHomePages: readonly Page[] = [
  { key: 'chats', label: 'Beszélgetések', hyphenated: 'Beszél\u00adgetések', icon: chats, activeIcon: chatsActive },
  {
    key: 'people',
    label: 'Emberek',
    hyphenated: 'Embe\u00adrek',
    icon: people,
    activeIcon: peopleActive,
    draw: kvdChatHomePeople,
  },
  {
    key: 'notifications',
    label: 'Értesítések',
    hyphenated: 'Érte\u00adsítések',
    icon: bell,
    activeIcon: bellActive,
    draw: kvdChatHomeNotifications,
  },
  { key: 'menu', label: 'Menü', icon: menu, activeIcon: menuActive, draw: kvdChatHomeMenuMount },
]

/** Where each page was scrolled to when the member left it. */
const scrolledTo = new Map<HomePage, number>()

const kvdChatHomeFolderOpen = (): boolean => homeFolder.open !== ''

const shownPage = (): HomePage => (kvdChatHomeFolderOpen() ? 'chats' : kvdChatHome.page)

/** Goes to a page; the page that shows already begins at its top again. */
export function kvdChatHomeSelect(key: string, peopleFilter?: 'active' | 'all'): void {
  const tab = kvdChatHomePages.find((known) => known.key === key)
  if (!tab || (chat.current && !inHomeMode())) return
  if (chat.current) kvdQxPrepareHomeShellV685()
  scrolledTo.set(kvdChatHome.page, kvdChatHomeFolderOpen() ? 0 : page.log.scrollTop)
  const again = tab.key === kvdChatHome.page
  kvdChatHome.page = tab.key
  if (peopleFilter) kvdChatHome.peopleFilter = peopleFilter
  homeFolder.open = ''
  ask.renderHome()
  page.log.scrollTop = again ? 0 : (scrolledTo.get(tab.key) ?? 0)
  if (tab.key === 'people') kvdChatHomeRefreshDirectory()
}

/** Asks for the whole state, since who may be met can change without the server telling. */
export function kvdChatHomeRefreshDirectory(): void {
  forgetStateTokens()
  void ask.loadState()
}

/** Draws the frame and the page that shows. False when that is the list, which the caller then paints. */
export function kvdChatHomeRender(options: { bootPatchOnly?: boolean }, active: readonly Conversation[]): boolean {
  syncStoriesWithView()
  kvdChatHomeChrome(active)
  const tab = kvdChatHomePages.find(({ key }) => key === shownPage())
  if (!tab?.draw) {
    kvdChatHome.page = 'chats'
    kvdChatHomeMenuRestore()
    return false
  }
  if (options.bootPatchOnly && !chat.current) page.panel.classList.add('home-mode')
  else kvdQxPrepareHomeShellV685()
  tab.draw(viewOf(tab))
  return true
}

/** The page's own section, which fills the log; what stood there before is gone. */
function viewOf({ key, label }: Page): HTMLElement {
  const shown = page.log.querySelector<HTMLElement>(':scope > .kvdChatAuxView')
  if (shown?.dataset.chatView === key) return shown
  kvdChatHomeMenuRestore()
  const view = build(html`<section class="kvdChatAuxView" data-chat-view="${key}" aria-label="${label}"></section>`)
  page.log.replaceChildren(view)
  page.log.scrollTop = 0
  return view
}

/** Brings the header and the tabs up to date. */
function kvdChatHomeChrome(active: readonly Conversation[]): void {
  const shown = shownPage()
  const label = shown === 'chats' ? '' : kvdChatHomePages.find(({ key }) => key === shown)?.label
  const unread = active.filter((conversation) => Number(conversation.unread) > 0)
  paintHomeChrome({
    tabs: kvdChatHomePages,
    shown,
    title: homeFolder.open ? folderTexts[homeFolder.open].pageTitle : (label ?? ''),
    unread: new Set(unread.map(pageOf)),
    hasNewStory: kvdChatStoryHasUnread(),
    choose: kvdChatHomeSelect,
    compose: () => kvdChatHomeSelect('people', 'all'),
  })
}

/** The page that shows a conversation: the website's own room has one to itself. */
export const pageOf = (conversation: Conversation): HomePage =>
  isWebNotifyConversation(conversation) ? 'notifications' : 'chats'
