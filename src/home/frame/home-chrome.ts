/**
 * What frames the home view: its header with the title and the button that begins a conversation, and the bar with a
 * tab for each page.
 */
import pen from '../../../art/icons/compose.svg'
import { icon } from '../../core/icons.ts'
import { page } from '../../core/page.ts'
import { siteSettings } from '../../core/site-settings.ts'
import { build, html } from '../../core/text.ts'
import { siteDomain } from '../../core/web-address.ts'
import { kvdChatHomeBindIosViewport } from './ios-viewport.ts'

export interface Tab {
  key: string
  label: string
  /** The label as the tab shows it, when it may break: phones may enlarge all texts. */
  hyphenated?: string
  icon: string
  activeIcon: string
}

interface ChromeLook {
  tabs: readonly Tab[]
  shown: string
  /** Empty for the site's own name. */
  title: string
  unread: ReadonlySet<string>
  /** Others have told new stories. */
  hasNewStory: boolean
  choose(key: string): void
  /** Begins a new conversation. */
  compose(): void
}

let title: HTMLElement | undefined
let composeButton: HTMLElement | undefined
let buttons: HTMLElement[] = []

export function paintHomeChrome(look: ChromeLook): void {
  if (!title?.isConnected) title = addChrome(look)
  paintTitle(title, look.title)
  if (composeButton) composeButton.hidden = look.title !== ''
  page.panel.dataset.chatHomePage = look.shown
  for (const button of buttons) paintTab(button, look)
}

function addChrome({ tabs, choose, compose }: ChromeLook): HTMLElement {
  page.panel.classList.add('kvdChatTabbedHome')
  kvdChatHomeBindIosViewport()
  const header = build(html`<div class="kvdChatHomeHeader"><h1 class="kvdChatHomeTitle"></h1></div>`)
  composeButton = build(
    html`<button type="button" class="kvdChatHomeCompose round" aria-label="Új beszélgetés">${icon(pen)}</button>`,
  )
  composeButton.addEventListener('click', compose)
  header.append(composeButton)
  page.log.before(header)
  buttons = tabs.map((tab) => tabButton(tab, choose))
  const bar = build(html`<nav class="kvdChatHomeNav" aria-label="Chat főmenü"></nav>`)
  bar.append(...buttons)
  page.panel.append(bar)
  return header.firstElementChild as HTMLElement
}

function tabButton(tab: Tab, choose: (key: string) => void): HTMLElement {
  const button = build(
    html`<button
      type="button"
      class="kvdChatHomeNavButton"
      data-chat-tab="${tab.key}"
      data-label="${tab.hyphenated ?? tab.label}"
      aria-label="${tab.label}"
    >
      ${icon(tab.icon)}<span class="kvdChatHomeNavBadge"></span>
    </button>`,
  )
  button.addEventListener('click', () => choose(tab.key))
  return button
}

function paintTitle(element: HTMLElement, text: string): void {
  const heading = text || siteDomain()
  if (element.dataset.heading === heading) return
  element.dataset.heading = heading
  const logo = text ? '' : siteSettings().logo
  element.innerHTML = html`${logo && html`<img class="kvdChatHomeLogo" src="${logo}" alt="" />`}${heading}`.toString()
}

function paintTab(button: HTMLElement, { tabs, shown, unread, hasNewStory }: ChromeLook): void {
  const tab = tabs.find(({ key }) => key === button.dataset.chatTab)
  if (!tab) return
  const active = tab.key === shown
  button.classList.toggle('has-unread', unread.has(tab.key))
  button.ariaDescription = unread.has(tab.key) ? 'Van olvasatlan' : null
  if (tab.key === 'people' && button.classList.contains('has-new-story') !== hasNewStory) {
    button.classList.toggle('has-new-story')
    button.ariaLabel = hasNewStory ? `${tab.label}, új történet` : tab.label
  }
  if (active === button.classList.contains('is-active')) return
  button.classList.toggle('is-active', active)
  button.firstElementChild?.replaceWith(build<HTMLElement>(icon(active ? tab.activeIcon : tab.icon)))
  if (active) button.setAttribute('aria-current', 'page')
  else button.removeAttribute('aria-current')
}
