/**
 * The markup of one message: an ordinary row, the marker of a deleted message, or a notice of the system. The classes
 * and attributes on the row's element tell everybody else what it shows.
 */
import { kvdQxIsGiftBody } from '../../appearance/gift-messages.ts'
import { kvdQxBubbleStyleForName } from '../../appearance/member-colours.ts'
import { chat, me } from '../../core/chat.ts'
import { kvdQxMessageSourceLabel } from '../../core/device/source-device.ts'
import { isPictureType, kvdQxIsChatSticker } from '../../core/model/message-kinds.ts'
import {
  kvdQxCanonicalMessageOrderIdV734,
  kvdQxMsgCoreSig,
  unconfirmedOrder,
} from '../../core/model/message-signatures.ts'
import { same } from '../../core/names.ts'
import type { DisplayItem, Message } from '../../core/records.ts'
import { noMarkup, num, trimmed, type Markup } from '../../core/text.ts'
import { linkPreviewCard } from '../links/link-previews.ts'
import { fileCard } from '../media/file-cards.ts'
import { reactionsHtml } from '../status/reaction-pills.ts'
import { postTime } from '../times/date-words.ts'
import { deletedWords } from './message-label.ts'
import { replyInline } from './quotes.ts'
import { messageTextHtml } from './row-content.ts'
import { rowHtml } from './row-html.ts'
import { classes, flag, metaLine, rowInner, seenBox, timeInBubble, toolsHtml, type RowAttributes } from './row-parts.ts'

/** What follows from a message's fields and decides how its row looks. */
export interface RowLook {
  message: Message
  mine: boolean
  /**
   * A positive `deleted_at` decides this. Such a row keeps its place and its quote, but shows a
   * fixed sentence without file, link card, tools or reactions.
   */
  deleted: boolean
  /** Waits in the queue of this device, or is being sent in any other way. */
  queued: boolean
  /**
   * Includes `queued`, so a message on its way by other means is `pending && !queued`, as
   * `statusSlot` asks.
   */
  pending: boolean
  failed: boolean
  /**
   * Empty when the body is nothing but a link that has its own card.
   */
  text: Markup
  linkCard: Markup
  /** Nothing but the card of its link. */
  linkOnly: boolean
  /** Words in the bubble, the card of their link under it. */
  mixed: boolean
  picture: boolean
  video: boolean
}

/** The nonce as it stands on the row and in selectors. */
export const nonceKey = (message: Pick<Message, 'client_nonce'>): string =>
  String(message.client_nonce ?? '').replace(/[^\w.:-]/g, '')

/**
 * Works out once what `rowAttributes` and `rowContent` both need, so that the row's classes and
 * its markup agree. With a link card, a body of only the link gives `linkOnly`, and one with
 * further words gives `mixed`; a picture or film rules out both.
 */
export function lookOf(message: Message): RowLook {
  const deleted = num(message.deleted_at) > 0
  const mime = trimmed(message.file_mime).toLowerCase()
  const picture = Boolean(message.file_url) && isPictureType(mime)
  const video = Boolean(message.file_url) && mime.startsWith('video/')
  // Must come before the text: `messageTextHtml` leaves a link out of the words only when it is
  // told that a card shows it.
  const linkCard = deleted ? noMarkup : linkPreviewCard(message)
  const hasLink = linkCard.toString() !== ''
  const text = deleted ? deletedText : messageTextHtml(message, hasLink)
  const hasText = text.toString() !== ''
  const queued = num(message._offline_pending) > 0
  return {
    message,
    mine: same(message.sender, me()),
    deleted,
    queued,
    pending: queued || num(message._send_pending) > 0,
    failed: num(message._offline_failed) !== 0,
    text,
    linkCard,
    linkOnly: hasLink && !hasText && !picture && !video,
    mixed: hasLink && hasText && !picture && !video,
    picture,
    video,
  }
}

/**
 * Made once, when the module loads, and shared by the rows of deleted messages.
 */
const deletedText = rowHtml`<span class="kvdPelorixDeleted">${deletedWords}</span>`

/** The attributes that every kind of row has. */
export function commonAttributes(message: DisplayItem): RowAttributes {
  // An order from `unconfirmedOrder` upwards isn't written on the row; the attribute gets
  // undefined instead.
  const order = kvdQxCanonicalMessageOrderIdV734(message)
  // These are read back: `kvdQxRowByMid` compares `data-mid`, and `currentMsgFromRow` prefers the
  // id, conversation, sender and body found here to those of the stored message. An empty value
  // makes it fall back to that message.
  return {
    'data-mid': message.id,
    'data-order-id': order < unconfirmedOrder ? order : undefined,
    'data-cid': message.conversation_id || chat.current || '',
    'data-sender': message.sender,
    'data-body': message.body ?? '',
    'data-created-at': message.created_at || '',
    'data-core-sig': kvdQxMsgCoreSig(message),
  }
}

/**
 * `data-msg-deleted` is more than styling: the gestures and `currentMsgFromRow` compare it with
 * '1' to recognise a marker. `data-send-pending` is set for queued messages too, since `pending`
 * includes them.
 */
export function rowAttributes(look: RowLook): RowAttributes {
  const { message } = look
  return {
    class: classes(
      'kvdPelorixMsg',
      look.mine && 'mine',
      look.deleted && 'kvdPelorixDeletedMsg',
      kvdQxIsChatSticker(message) && 'kvdChatStickerMessage',
      look.pending && 'kvdQxSendPending',
      look.queued && 'kvdQxOfflinePending',
      look.failed && 'kvdQxOfflineFailed',
    ),
    ...commonAttributes(message),
    'data-client-nonce': nonceKey(message) || undefined,
    'data-mine': flag(look.mine),
    'data-source-device': message.source_device ?? '',
    'data-msg-deleted': flag(look.deleted),
    'data-offline-pending': flag(look.queued),
    'data-send-pending': flag(look.pending),
    'data-hydrated': 'false',
    style: kvdQxBubbleStyleForName(message.sender),
  }
}

/** What stands in the row. `justSent` is a message that the server has just taken from this device's queue. */
export function rowContent(look: RowLook, justSent = false): Markup {
  const { message, mine, pending, failed, mixed } = look
  // A `mixed` card stands here under the bubble, while `bubble` draws any other, so a card appears
  // once. The seen box waits until the message is neither pending, failed nor just sent.
  const body = rowHtml`
    ${metaLine(message, mine, num(message.edited_at) > 0)}
    ${replyInline(message)}
    <div class="kvdPelorixBubblePack">
      ${bubble(look)}
      ${mixed && rowHtml`<div class="kvdPelorixLinkPreviewOut">${look.linkCard}</div>`}
      <div class="kvdPelorixBubbleFooter">
        ${!look.deleted && reactionsHtml(message.reactions ?? {})}
        ${sourceSlot(look)}
        ${statusSlot(look, justSent)}
        ${timeInBubble(message.created_at)}
      </div>
    </div>
    ${!pending && !failed && !justSent && seenBox(message, message.id)}`
  return rowInner(message, mine, body)
}

function bubble(look: RowLook): Markup {
  const { message, text, deleted, picture, video } = look
  // Judged by the body, not by `text`: a message that is only a link has no text left beside its
  // card, yet isn't wordless.
  const wordless = !trimmed(message.body)
  const gift = kvdQxIsGiftBody(message.body)
  const className = classes(
    'kvdPelorixBubble',
    !gift && isEmojiOnly(message.body) && 'kvdPelorixEmojiOnly',
    gift && 'kvdPelorixBeerBubble',
    wordless && picture && 'kvdPelorixImageOnly',
    wordless && (picture || video) && 'kvdPelorixMediaOnly',
    look.linkOnly && 'kvdPelorixLinkOnly',
  )
  // A film without words gets the shell class in place of all the bubble classes,
  // `kvdPelorixBubble` included. A wordless picture keeps them and adds its own two.
  return rowHtml`
    <div class="${wordless && video ? 'kvdPelorixVideoShell' : className}">
      ${text.toString() && rowHtml`<span class="kvdPelorixText">${text}</span>`}
      ${!deleted && rowHtml`${fileCard(message)}${!look.mixed && look.linkCard}${toolsHtml()}`}
    </div>`
}

/** A few emoji and nothing else are drawn large. */
function isEmojiOnly(body: unknown): boolean {
  const text = trimmed(body)
  // The length counts UTF-16 units: six emoji of two units each make 12 and pass, a seventh makes
  // 14 and doesn't. Digits don't match `Extended_Pictographic`, so "12" stays ordinary text, and
  // an empty body fails because of the `+`.
  return text.length <= 12 && /^[\p{Extended_Pictographic}\s]+$/u.test(text)
}

/**
 * Has to stand above `sendingStatus`, which uses it while the module loads.
 */
const sendingDots = rowHtml`<span class="kvdQxSendingDots"><i></i><i></i><i></i></span>`

export const sendingStatus = rowHtml`
  <span class="kvdQxDeliveryPending" role="status" aria-label="Küldés folyamatban">
    <span class="kvdQxDeliveryPendingLabel">Küldés</span>
    ${sendingDots}
  </span>`

/**
 * For a queued message the sending notice takes the place of the source label; `statusSlot` then
 * leaves its own notice out, so that it isn't said twice.
 */
export function sourceSlot({ message, queued }: RowLook): Markup {
  if (queued) {
    return rowHtml`
      <span class="kvdPelorixSourceInBubble kvdQxOfflineSourcePendingV688" role="status"
        aria-label="Küldés folyamatban">Küldés${sendingDots}</span>`
  }
  const label = kvdQxMessageSourceLabel(message)
  return label ? rowHtml`<span class="kvdPelorixSourceInBubble" title="Üzenet forrása">${label}</span>` : noMarkup
}

/**
 * The first case that fits wins: failure goes before sending, and sending before "Elküldve".
 */
function statusSlot({ failed, pending, queued }: RowLook, justSent: boolean): Markup {
  if (failed) return rowHtml`<span class="kvdQxDeliveryPending is-failed">nem ment el</span>`
  if (pending && !queued) return sendingStatus
  return justSent
    ? rowHtml`<span class="kvdQxDeliverySent" role="status" aria-label="Elküldve">Elküldve</span>`
    : noMarkup
}

/** The system tells that a member gave the chat another name. */
export const isSystemNotice = (message: Message): boolean =>
  same(message.sender, 'pelorix') && trimmed(message.body).toLowerCase().includes('elnevezte a chat')

/**
 * `data-sender` comes after the spread, so the fixed spelling replaces the message's own. With its
 * class and `data-mid` a notice counts as a row in lookups such as `messageRows`.
 */
export const noticeAttributes = (message: Message): RowAttributes => ({
  class: 'kvdPelorixMsg kvdPelorixSystemNotice',
  ...commonAttributes(message),
  'data-sender': 'Pelorix',
  'data-hydrated': 'true',
})

/**
 * The body goes in as a plain string, which `html` escapes; unlike ordinary text it gets no links.
 */
export const noticeContent = (message: Message): Markup =>
  rowHtml`
    <div class="kvdPelorixSystemPill">
      <strong>Pelorix</strong>
      <span>${message.body}</span>
      <em data-post-time-at="${message.created_at}">${postTime(message.created_at)}</em>
    </div>`
