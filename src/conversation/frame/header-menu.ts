/**
 * What can be done with the open conversation: a small menu under its button in the header. It closes when something
 * is chosen, when the log is scrolled and when the conversation is left; a press elsewhere reaches what it is meant for.
 */
import archive from '../../../art/icons/archive.svg'
import block from '../../../art/icons/block.svg'
import eyeHidden from '../../../art/icons/eye-hidden.svg'
import eyeOff from '../../../art/icons/eye-off.svg'
import eye from '../../../art/icons/eye.svg'
import nickname from '../../../art/icons/nickname.svg'
import theme from '../../../art/icons/theme.svg'
import trash from '../../../art/icons/trash.svg'
import { chat } from '../../core/chat.ts'
import { callBridge, type Bridge } from '../../core/device/android-app.ts'
import { icon } from '../../core/icons.ts'
import { doors } from '../../core/later.ts'
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { convTitle, isWebNotifyConversation } from '../../core/model/conversations.ts'
import { kvdQxFlag } from '../../core/model/flags.ts'
import { $, page, pageGlobal, publish } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { build, fill, html, type Markup } from '../../core/text.ts'
import { followLogScroll } from '../../message-view/log/member-scroll.ts'
import { kvdQxRunCurrentConversationListAction, type OwnSetting } from './current-settings.ts'
import { kvdQxHeaderThreadMenuCanUse } from './header.ts'
import { removeConversation } from './removal.ts'
import { renameCurrentChatHeader } from './rename.ts'

interface Item {
  action: string
  icon: string
  label: string
  sub: string
  /** An action that the member can't take back. */
  isDanger?: boolean
  run(conversation: Conversation, click: MouseEvent): unknown
}

/** In px; the viewport is the visible part of the page, which the keyboard shortens. */
const widest = 344
const narrowest = 286
const edge = 10
const belowButton = 8
const leastHeight = 90

let menu: HTMLElement | undefined
let items: Item[] = []

export function installHeaderMenu(): void {
  page.headerMenuBtn?.addEventListener('click', kvdQxOpenHeaderThreadMenu)
  page.panel.addEventListener('pointerdown', pressBeside, true)
  followLogScroll({ begins: kvdQxCloseHeaderThreadMenu })
  Object.assign(doors, { kvdQxCloseHeaderThreadMenu })
  publish('kvdQxOpenHeaderThreadMenuV304', kvdQxOpenHeaderThreadMenu)
  publish('kvdQxCloseHeaderThreadMenuV304', kvdQxCloseHeaderThreadMenu)
  publish('kvdQxIsHeaderThreadMenuOpenV304', isOpen)
}

const isOpen = (): boolean => Boolean(menu?.isConnected) && !menu!.hidden

function pressBeside({ target }: Event): void {
  if (!page.headerMenuBtn?.contains(target as Node)) kvdQxCloseHeaderThreadMenu()
}

export function kvdQxOpenHeaderThreadMenu(event?: Event): void {
  event?.preventDefault()
  event?.stopPropagation()
  const conversation = chat.currentConv
  if (!chat.current || !conversation || !kvdQxHeaderThreadMenuCanUse(conversation)) return
  items = itemsFor(conversation)
  if (!menu?.isConnected) document.body.append((menu = buildMenu()))
  fill(menu.firstElementChild!, html`${items.map(itemHtml)}`)
  // A click without a press comes from the keyboard, which has to go on in here: the menu is the last thing of the page.
  const byKey = event instanceof MouseEvent && !event.detail
  openLayer(menu, kvdQxCloseHeaderThreadMenu, byKey ? menu.querySelector('button') : null)
  page.headerMenuBtn?.setAttribute('aria-expanded', 'true')
  place(menu.firstElementChild as HTMLElement)
}

function kvdQxCloseHeaderThreadMenu(): void {
  if (!isOpen()) return
  closeLayer(menu!)
  page.headerMenuBtn?.setAttribute('aria-expanded', 'false')
}

function buildMenu(): HTMLElement {
  const element = build(
    html`<div id="kvdQxHeaderThreadMenu" class="kvdQxHeaderThreadMenu">
      <div class="kvdQxHeaderThreadMenuBox" role="menu" aria-label="Beszélgetés menü"></div>
    </div>`,
  )
  element.addEventListener('click', choose)
  return element
}

const itemHtml = ({ action, icon: drawing, label, sub, isDanger }: Item): Markup =>
  html`<button
    type="button"
    class="kvdQxHeaderThreadMenuItem ${isDanger && 'is-danger'}"
    data-header-thread-action="${action}"
    role="menuitem"
  >
    <span class="kvdQxHeaderThreadMenuIcon" aria-hidden="true">${icon(drawing)}</span>
    <span class="kvdQxHeaderThreadMenuText"
      ><span class="kvdQxHeaderThreadMenuLabel">${label}</span
      ><span class="kvdQxHeaderThreadMenuSub">${sub}</span></span
    >
  </button>`

function choose(click: MouseEvent): void {
  const pressed = (click.target as Element).closest<HTMLElement>('[data-header-thread-action]')
  const item = items.find(({ action }) => action === pressed?.dataset.headerThreadAction)
  if (!item) return
  click.preventDefault()
  click.stopPropagation()
  if (chat.current && chat.currentConv) void item.run(chat.currentConv, click)
}

const noticeVisibility: Item = {
  action: 'webnotify_visibility',
  icon: eyeHidden,
  label: 'Ki lássa ezt?',
  sub: 'Halvo állítja, kinek jelenjen meg ez a chatablak',
  run: closing(() => $('kvdPelorixWebNotifyVisibilityBtn')?.click()),
}

function itemsFor(conversation: Conversation): Item[] {
  if (isWebNotifyConversation(conversation)) return [noticeVisibility]
  const withPeer = conversation.type === 'private' && !conversation.is_self
  const receipts = kvdQxFlag(conversation.my_read_receipts, true) === 1
  const { my_blocked: isBlocked, my_archived: isArchived } = conversation
  const change = (setting: OwnSetting) => async () => {
    await kvdQxRunCurrentConversationListAction(setting)
    kvdQxCloseHeaderThreadMenu()
  }
  const all: (Item | false)[] = [
    // Own notes always bear the member's own name.
    !conversation.is_self && {
      action: 'nickname',
      icon: nickname,
      label: 'Becenév beállítása',
      sub: 'Fejlécnév ehhez a beszélgetéshez',
      run: closing(renameCurrentChatHeader),
    },
    {
      action: 'theme',
      icon: theme,
      label: 'Chat háttértéma',
      sub: 'Fejléc hosszan nyomva is nyílik',
      run: closing(() => doors.kvdQxOpenThemePickerV238?.()),
    },
    withPeer &&
      typeof appBridge()?.editBluetoothContact === 'function' && {
        action: 'bluetooth_contact',
        icon: nickname,
        label: 'Autórádiós név',
        sub: 'Névjegy társítása ehhez a beszélgetéshez',
        run: kvdQxEditBluetoothContact,
      },
    withPeer && {
      action: 'block',
      icon: block,
      label: isBlocked ? 'Tiltás feloldása' : 'Tiltás',
      sub: isBlocked ? 'Újra írhattok egymásnak' : 'Privát chat letiltása',
      run: change('block'),
    },
    {
      action: 'read_receipts',
      icon: receipts ? eye : eyeOff,
      label: 'Olvasási visszaigazolások',
      sub: receipts ? 'Bekapcsolva' : 'Kikapcsolva',
      run: change('read_receipts'),
    },
    {
      action: 'archive',
      icon: archive,
      label: isArchived ? 'Archívból vissza' : 'Chat archiválása',
      sub: isArchived ? 'Visszakerül a fő listába' : 'Eltűnik a fő listából',
      run: change('archive'),
    },
    {
      action: 'delete',
      icon: trash,
      label: 'Chat törlése',
      sub: 'Csak megerősítés után',
      isDanger: true,
      run: closing(removeConversation),
    },
  ]
  return all.filter((item) => item !== false)
}

function closing(run: (conversation: Conversation) => unknown) {
  return (conversation: Conversation) => {
    kvdQxCloseHeaderThreadMenu()
    return run(conversation)
  }
}

const appBridge = (): Bridge | undefined => pageGlobal<Bridge>('PelorixNative')

/** The name under which a car's radio reads this person's messages out. Only a finger may open the app's own view. */
function kvdQxEditBluetoothContact(conversation: Conversation, { isTrusted }: Event): void {
  const bridge = appBridge()
  if (!isTrusted || !bridge || !Number.isSafeInteger(conversation.id) || conversation.id !== chat.current) return
  kvdQxCloseHeaderThreadMenu()
  callBridge(bridge, 'editBluetoothContact', conversation.id, convTitle(conversation))
}

/** Under the button, their right edges in line, and within the visible part of the page. */
function place(box: HTMLElement): void {
  const button = page.headerMenuBtn?.getBoundingClientRect()
  const view = window.visualViewport
  if (!button || !view) return
  const width = Math.round(Math.min(widest, Math.max(narrowest, view.width - 2 * edge)))
  const left = Math.max(edge, Math.min(view.width - width - edge, button.right - width - view.offsetLeft))
  const top = Math.max(edge, Math.min(view.height - leastHeight, button.bottom + belowButton - view.offsetTop))
  const fromTop = `${Math.round(view.offsetTop + top)}px`
  Object.assign(box.style, { width: `${width}px`, left: `${Math.round(view.offsetLeft + left)}px`, top: fromTop })
  box.style.setProperty('--kvd-thread-menu-anchor', fromTop)
}
