/** The website's own notices, each room of them as a row that opens like a conversation. */
import info from '../../art/icons/info.svg'
import { chat } from '../core/chat.ts'
import { icon } from '../core/icons.ts'
import { isWebNotifyConversation } from '../core/model/conversations.ts'
import type { Conversation } from '../core/records.ts'
import { build, html, num } from '../core/text.ts'
import { kvdQxActiveConversations } from './ground/list-filters.ts'
import { lookOf, sharedLook, signatureOf } from './rows/row-look.ts'
import { kvdQxBuildThreadButton } from './rows/thread-row.ts'

const drawn = new WeakMap<HTMLElement, string>()

/** What a room above shows under the notices. */
let lastRow: (() => HTMLElement) | undefined

export function endNotificationsWith(row: () => HTMLElement): void {
  lastRow = row
  const view = document.querySelector<HTMLElement>('[data-chat-view="notifications"]')
  if (!view) return
  drawn.delete(view)
  kvdChatHomeNotifications(view)
}

export function kvdChatHomeNotifications(view: HTMLElement): void {
  const rooms = kvdQxActiveConversations(chat.state?.conversations).filter(isWebNotifyConversation)
  const signature = [sharedLook(), ...rooms.map((room) => `${signatureOf(lookOf(room))}`)].join()
  if (drawn.get(view) === signature) return
  drawn.set(view, signature)
  view.replaceChildren(build(html`<h2 class="kvdChatHomeSectionTitle">${heading(rooms)}</h2>`), ...rooms.map(noticeRow))
  if (lastRow) view.append(lastRow())
}

function heading(rooms: readonly Conversation[]): string {
  if (!rooms.length && !lastRow) return 'Nincs új értesítés.'
  return rooms.some(({ unread }) => num(unread) > 0) ? 'Új' : 'Tevékenység'
}

/** Nobody writes there, so it needs no face and no lock. */
function noticeRow(room: Conversation): HTMLElement {
  const row = kvdQxBuildThreadButton(room)
  row.firstElementChild?.replaceWith(
    build(html`<span class="kvdPelorixAvatar kvdChatNotificationIcon">${icon(info)}</span>`),
  )
  row.querySelector('.kvdPelorixThreadFlag.is-readonly')?.remove()
  return row
}
