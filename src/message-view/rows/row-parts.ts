/** What every kind of row is made of: its attributes, the sender's face and name, the time, the seen avatars. */
import { chat } from '../../core/chat.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { isWebNotifyConversation } from '../../core/model/conversations.ts'
import { displayName } from '../../core/names.ts'
import type { Message } from '../../core/records.ts'
import { html, noMarkup, type Markup } from '../../core/text.ts'
import { kvdQxShouldShowSeenForMessage, seenAvatars } from '../status/seen-avatars.ts'
import { postTime } from '../times/date-words.ts'
import { rowActions } from './row-actions.ts'
import { rowHtml } from './row-html.ts'
import type { MessageRow } from './row-lookup.ts'

/** By name; one without a value is not written. */
export type RowAttributes = Record<string, string | number | undefined>

export const flag = (on: boolean): '1' | '0' => (on ? '1' : '0')

export const classes = (...names: (string | false)[]): string => names.filter(Boolean).join(' ')

/** Written after the markup was read: in markup, each quote of its JSON would be an entity to write and to read. */
export const signatureAttribute = 'data-core-sig'

/** A whole row as markup, but for its signature. */
export const rowElement = (attributes: RowAttributes, content: Markup): Markup =>
  html`<div${Object.entries(attributes).map(attribute)}>${content}</div>`

const attribute = ([name, value]: [string, string | number | undefined]): Markup =>
  value === undefined || name === signatureAttribute ? noMarkup : html` ${name}="${value}"`

/** Writes attributes onto a row that is drawn again. What other rooms wrote beside them stays. */
export function writeAttributes(row: MessageRow, attributes: RowAttributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined && row.getAttribute(name) !== String(value)) row.setAttribute(name, String(value))
  }
  if (attributes['data-order-id'] === undefined) row.removeAttribute('data-order-id')
}

/** The row's inner box: on rows of others it begins with the sender's face. */
export const rowInner = (message: Message, mine: boolean, body: Markup): Markup =>
  rowHtml`
    <div class="kvdPelorixMsgInner">
      ${!mine && avatarHtml(message.sender)}
      <div class="kvdPelorixMsgBody">${body}</div>
    </div>`

/** The line above a bubble: who wrote it, and whether it was changed since. */
export function metaLine(message: Message, mine: boolean, edited = false): Markup {
  if (mine && !edited) return noMarkup
  const name = !mine && rowHtml`<span>${displayName(message.sender)}</span>`
  return rowHtml`<div class="kvdPelorixMeta">${name}${edited && rowHtml` <span>módosítva</span>`}</div>`
}

export const timeInBubble = (createdAt: number): Markup =>
  rowHtml`<span class="kvdPelorixTimeInBubble" data-post-time-at="${createdAt}">${postTime(createdAt)}</span>`

/** The button that opens the actions, where there are any. */
export const toolsHtml = (): Markup =>
  rowActions.openOverlay
    ? rowHtml`
        <div class="kvdPelorixWebTools">
          <button type="button" tabindex="-1" class="kvdPelorixWebTool react" data-msg-more="1" data-webtool="react"
            aria-label="Reakció">
            <span class="kvdPelorixReactEmoji">🙂</span>
          </button>
        </div>`
    : noMarkup

/** The faces of those who saw the message, under rows that show them. */
export function seenBox(message: Message, id: number | string): Markup {
  if (!id || !kvdQxShouldShowSeenForMessage(message, chat.currentConv)) return noMarkup
  const avatars = seenAvatars(message.seen ?? [], isWebNotifyConversation(chat.currentConv))
  const display = avatars.toString() ? 'flex' : 'none'
  return rowHtml`
    <div class="kvdPelorixSeenUnder kvdPelorixSeenAvatars" data-seen-for="${id}" style="display:${display}">
      ${avatars}
    </div>`
}
