/**
 * What can be done with a conversation of the list: a sheet that keeps the conversation that it opened for, however the
 * list changes below it. What opens it stands in thread-hold.ts.
 */
import { conversationById } from '../../core/chat.ts'
import { icon } from '../../core/icons.ts'
import { doors } from '../../core/later.ts'
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { inHomeMode } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { build, fill, html, num, type Markup } from '../../core/text.ts'
import { kvdChatHomeGuardThreadMenuRelease } from '../rows/row-hold.ts'
import { itemsFor, type Item } from './thread-menu-items.ts'
import { isChanging } from './thread-settings.ts'

interface OpenMenu {
  conversation: Conversation
  row: HTMLElement
  items: Item[]
}

let menu: HTMLElement | undefined
let open: OpenMenu | undefined

export function installThreadMenu(): void {
  doors.openThreadMenu = openFromBtn
}

function openFromBtn(row: HTMLElement, held = false): void {
  const conversation = conversationById(num(row.dataset.cid))
  if (!conversation?.id || !inHomeMode()) return
  navigator.vibrate?.(18)
  const shown = openThreadMenu(conversation, row)
  if (held) kvdChatHomeGuardThreadMenuRelease(shown, conversation.id)
}

function openThreadMenu(conversation: Conversation, row: HTMLElement): HTMLElement {
  closeThreadMenu()
  const items = itemsFor(conversation)
  open = { conversation, row, items }
  row.dataset.longpress = '1'
  if (!menu?.isConnected) document.body.append((menu = buildMenu()))
  fill(menu.querySelector('.kvdQxThreadMenuItems')!, html`${items.map(itemHtml)}`)
  const byKeyboard = row.matches(':focus-visible')
  const start = menu.querySelector<HTMLElement>(byKeyboard ? '.kvdQxThreadMenuItem' : '.kvdQxThreadMenuSheet')!
  openLayer(menu, closeThreadMenu, start)
  return menu
}

export function closeThreadMenu(): void {
  if (!menu || !open) return
  open.row.dataset.longpress = '0'
  open = undefined
  closeLayer(menu)
}

function buildMenu(): HTMLElement {
  const element = build(
    html`<div id="kvdQxThreadMenuOverlay" class="layer" hidden>
      <div class="kvdQxThreadMenuShade" data-thread-menu-close></div>
      <div class="kvdQxThreadMenuSheet" role="menu" aria-label="Beszélgetés menü" tabindex="-1">
        <div class="kvdQxThreadMenuItems" role="none"></div>
      </div>
    </div>`,
  )
  element.addEventListener('click', choose)
  element.addEventListener('contextmenu', (event) => event.preventDefault())
  return element
}

const itemHtml = ({ action, icon: drawing, label }: Item): Markup =>
  html`<button
    type="button"
    class="kvdQxThreadMenuItem ${action === 'delete' && 'is-danger'}"
    data-thread-menu-action="${action}"
    role="menuitem"
  >
    <span class="kvdQxThreadMenuIcon" aria-hidden="true">${icon(drawing)}</span
    ><span class="kvdQxThreadMenuLabel">${label}</span>
  </button>`

function choose({ target }: MouseEvent): void {
  if (!(target instanceof Element) || !open) return
  if (target.closest('[data-thread-menu-close]')) return closeThreadMenu()
  const { conversation, items } = open
  const pressed = target.closest<HTMLElement>('[data-thread-menu-action]')?.dataset.threadMenuAction
  const item = items.find(({ action }) => action === pressed)
  if (!item || isChanging(conversation.id, item.action)) return
  closeThreadMenu()
  item.run()
}
