/**
 * A message whose row is there already. Most often nothing of it changed, or the server has confirmed what the row
 * shows; only when its content is another is the row drawn again, and always in its place.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxMsgCoreSig, kvdQxMsgVisualSigV664 } from '../../core/model/message-signatures.ts'
import { isMediaGroup, messagesIn, type DisplayItem, type Message } from '../../core/records.ts'
import { build, fill, num } from '../../core/text.ts'
import { kvdQxScheduleBottomAfterRow } from '../log/log-end.ts'
import { kvdQxInitVoiceCardsIn } from '../media/file-cards.ts'
import { kvdQxDeliveryRenderStatusV1, kvdQxShowSentAckV681 } from '../status/delivery-receipts.ts'
import { updateReactions } from '../status/reaction-pills.ts'
import { kvdQxShouldShowSeenForMessage, updateSeen } from '../status/seen-avatars.ts'
import { postTime } from '../times/date-words.ts'
import { keepingPictures } from './kept-pictures.ts'
import { showsQuoteOf, updateQuotes } from './quotes.ts'
import type { MessageRow } from './row-lookup.ts'
import { lookOf, nonceKey, rowAttributes, rowContent, sourceSlot, type RowLook } from './row-markup.ts'
import { insertMsgSorted } from './row-order.ts'
import { signatureAttribute, writeAttributes } from './row-parts.ts'
import { tellFacesShown } from './runs.ts'
import { tellSendConfirmed } from './unsent-messages.ts'

/** Answers the row that shows the message now: another element when a live row became the marker of a deleted one. */
export function updateRow(row: MessageRow, message: Message, isBatch: boolean): MessageRow {
  if (stillShows(row, message)) {
    mergeStatuses(new Map([[row, message]]))
    return row
  }
  const look = lookOf(message)
  const isNowStored = num(message.id) > 0 && num(row.dataset.mid) <= 0
  const justSent = isNowStored && row.dataset.offlinePending === '1'
  if (isConfirmation(row, message)) {
    confirm(row, look, justSent)
    return row
  }
  if (look.deleted && row.dataset.msgDeleted === '1' && showsQuoteOf(row, message)) {
    row.__kvdMsg = { ...row.__kvdMsg, ...message }
    writeAttributes(row, { ...rowAttributes(look), 'data-hydrated': 'true' })
    return row
  }
  redraw(row, look, justSent)
  updateQuotes(message)
  if (isNowStored) insertMsgSorted(row)
  if (look.deleted) return asMarker(row, message)
  if (!isBatch) {
    kvdQxScheduleHydrate(row, true)
    kvdQxScheduleBottomAfterRow(row, false)
  }
  return row
}

/** Whether a row needs no drawing to show this copy of its message: the quote in it counts as well. */
export function stillShows(row: MessageRow, message: DisplayItem): boolean {
  if (row.getAttribute(signatureAttribute) !== kvdQxMsgCoreSig(message)) return false
  if (isMediaGroup(message)) return true
  const queued = num(message._offline_pending) > 0
  const isFlagged = (name: string, on: boolean) => (row.getAttribute(name) === '1') === on
  return (
    isFlagged('data-offline-pending', queued) &&
    isFlagged('data-send-pending', queued || num(message._send_pending) > 0) &&
    row.classList.contains('kvdQxOfflineFailed') === (num(message._offline_failed) !== 0) &&
    showsQuoteOf(row, message)
  )
}

/** Takes over who saw the messages and who reacted, which rebuild nothing. */
export function mergeStatuses(items: ReadonlyMap<MessageRow, DisplayItem>): void {
  const messages = [...items].flatMap(([row, item]) => {
    if (row.__kvdMsg) row.__kvdMsg = { ...row.__kvdMsg, ...item }
    if (isMediaGroup(item)) row._mediaItems = [...item.items]
    return row.__kvdMsg && !isMediaGroup(row.__kvdMsg) ? row.__kvdMsg : messagesIn(item)
  })
  if (!messages.length) return
  updateReactions(Object.fromEntries(messages.map(({ id, reactions = {} }) => [id, reactions])))
  const seen = messages.filter((message) => kvdQxShouldShowSeenForMessage(message))
  updateSeen(Object.fromEntries(seen.map((message) => [message.id, message.seen ?? []])))
}

/** The row was drawn before the server had the message, and the server stored just what it shows. */
function isConfirmation(row: MessageRow, message: Message): boolean {
  const shown = row.__kvdMsg
  const nonce = nonceKey(message)
  if (!nonce || num(message.id) <= 0 || num(message.deleted_at) > 0 || !shown || isMediaGroup(shown)) return false
  if ((row.dataset.clientNonce || nonceKey(shown)) !== nonce) return false
  if (!/^(c|off_)/i.test(row.dataset.mid || String(shown.id))) return false
  return kvdQxMsgVisualSigV664(message) === kvdQxMsgVisualSigV664(shown)
}

/** Turns the waiting row into the message's own without drawing it again, and moves it to its place. */
function confirm(row: MessageRow, look: RowLook, justSent: boolean): void {
  const { message } = look
  chat.msgStore.delete(row.dataset.mid || String(row.__kvdMsg?.id))
  row.__kvdMsg = message
  writeAttributes(row, { ...rowAttributes(look), 'data-hydrated': undefined })
  const time = row.querySelector<HTMLElement>('[data-post-time-at]')
  if (time && time.dataset.postTimeAt !== String(message.created_at)) {
    time.dataset.postTimeAt = String(message.created_at)
    time.textContent = postTime(message.created_at)
  }
  if (justSent) {
    showSource(row, look)
    kvdQxShowSentAckV681(row)
  } else {
    for (const status of row.querySelectorAll('.kvdQxDeliveryPending')) status.remove()
  }
  row.querySelector<HTMLElement>('.kvdPelorixSeenUnder')?.setAttribute('data-seen-for', String(message.id))
  mergeStatuses(new Map([[row, message]]))
  insertMsgSorted(row)
  tellSendConfirmed(message)
}

/** The place that said "Küldés" tells from now on where the message came from. */
function showSource(row: MessageRow, look: RowLook): void {
  const footer = row.querySelector('.kvdPelorixBubbleFooter')
  footer?.querySelector('.kvdPelorixSourceInBubble')?.remove()
  const source = build(sourceSlot(look)) as HTMLElement | null
  if (source) footer?.insertBefore(source, footer.querySelector('.kvdPelorixTimeInBubble'))
}

function redraw(row: MessageRow, look: RowLook, justSent: boolean): void {
  row.__kvdMsg = look.message
  writeAttributes(row, rowAttributes(look))
  keepingPictures(row, () => fill(row, rowContent(look, justSent)))
  tellFacesShown([row])
  kvdQxDeliveryRenderStatusV1(row, look.message)
  kvdQxInitVoiceCardsIn(row)
}

/** A fresh element takes the place of the live row, so that whatever still ran on that one ends with it. */
function asMarker(row: MessageRow, message: Message): MessageRow {
  const marker = row.cloneNode(true) as MessageRow
  marker.__kvdMsg = message
  marker.dataset.hydrated = 'true'
  row.replaceWith(marker)
  return marker
}
