/**
 * What an answer shows of the message that it answers, and what a press on that works with. The loaded message knows it
 * best; when it isn't loaded, the copy that the site sends along with the answer does.
 */
import { kvdQxReplyBubbleStyleForName } from '../../appearance/member-colours.ts'
import { chat, me } from '../../core/chat.ts'
import { displayName, same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import type { Message, QuotedMessage } from '../../core/records.ts'
import { isRecord, noMarkup, num, withoutHalfSign, type Markup } from '../../core/text.ts'
import { replyQuoteReactionsHtml } from '../status/reaction-pills.ts'
import { kvdQxMessageUiLabel } from './message-label.ts'
import { rowHtml } from './row-html.ts'
import { kvdQxFindMediaGroupContainingId, kvdQxMediaGroupActionMessageV752, type MessageRow } from './row-lookup.ts'

/** A quote shows this much of the answered text. */
const quoteLength = 220

/** What a message answers; null for what is gone, undefined when this copy of the message doesn't say. */
const quotedIn = ({ reply_to, reply }: Message): Message | QuotedMessage | null | undefined =>
  chat.msgStore.get(String(reply_to)) ?? reply

/** What a message answers, nothing when it answers none or one that is unknown here. */
export function replyInline(message: Message): Markup {
  const id = num(message.reply_to)
  const quoted = id ? quotedIn(message) : null
  if (!isRecord(quoted)) return noMarkup
  const reactions = replyQuoteReactionsHtml(quoted.reactions ?? {})
  const withReactions = reactions.toString() ? ' kvdHasReplyQuoteReacts' : ''
  return rowHtml`
    <div class="kvdPelorixReplyAbove">
      <div class="kvdPelorixReplyInfo">${whoAnswers(message.sender, quoted.sender)}</div>
      <div class="kvdPelorixReplyQuote${withReactions}" data-reply-mid="${quoted.id || id}"
        data-reply-sender="${quoted.sender}" style="${kvdQxReplyBubbleStyleForName(quoted.sender)}">
        <span>${quotedText(quoted)}</span>
        ${reactions}
      </div>
    </div>`
}

const quotedText = (quoted: Message | QuotedMessage): string =>
  withoutHalfSign(kvdQxMessageUiLabel(quoted, 'média/fájl').slice(0, quoteLength))

/** As a sign, not as the blue emoji that iPhones make of it. */
const arrow = '↩\uFE0E'

export function whoAnswers(sender: string, quoted: string): string {
  const mine = same(sender, me())
  const toMe = same(quoted, me())
  if (mine) return toMe ? `${arrow} Válaszoltál saját magadnak.` : `${arrow} Válaszoltál neki: ${displayName(quoted)}`
  const who = displayName(sender) || 'Valaki'
  return toMe ? `${arrow} ${who} válaszolt neked.` : `${arrow} ${who} válaszolt neki: ${displayName(quoted)}`
}

/** Whether a row shows of the answered message what this copy of the answer tells. */
export function showsQuoteOf(row: MessageRow, message: Message): boolean {
  const quoted = num(message.reply_to) ? quotedIn(message) : undefined
  if (quoted === undefined) return true
  const shown = row.querySelector('.kvdPelorixReplyQuote > span')
  return (shown?.textContent ?? '') === (quoted ? quotedText(quoted) : '')
}

/** Words that their sender has changed or taken back must not live on in the answers to them. */
export function updateQuotes(message: Message): void {
  for (const quote of page.log.getElementsByClassName('kvdPelorixReplyQuote')) {
    if (quote.getAttribute('data-reply-mid') !== String(message.id)) continue
    quote.firstElementChild!.textContent = quotedText(message)
    const { __kvdMsg: answer } = quote.closest<MessageRow>('.kvdPelorixMsg')!
    for (const copy of [answer, chat.msgStore.get(String(answer?.id))]) if (copy?.reply) copy.reply = embedded(message)
  }
}

const embedded = (message: Message): QuotedMessage => {
  const { id, sender, body, deleted_at, file_url, file_name, file_mime, reactions } = message
  return { id: num(id), sender, body, deleted_at, file_url, file_name, file_mime, reactions }
}

/**
 * The message that a row quotes, when the pointer is on the quote. Its words are never taken from the quote, which shows
 * only the beginning of a text, and in place of a picture that it is one: where nothing else knows them, there are none.
 */
export function replyMsgFromQuoteTarget(target: Element, row: MessageRow): Message | null {
  const quote = target.closest<HTMLElement>('.kvdPelorixReplyQuote[data-reply-mid]')
  const id = num(quote?.dataset.replyMid)
  if (!quote || !id) return null
  // Who answers an album answers its first picture.
  const album = kvdQxFindMediaGroupContainingId(id)
  if (album) return { ...kvdQxMediaGroupActionMessageV752(album), id, _reply_quote_el: quote }
  const message = (chat.msgStore.get(String(id)) ?? row.__kvdMsg?.reply) as Message | undefined
  return {
    ...message!,
    id,
    conversation_id: num(row.dataset.cid) || message?.conversation_id || chat.current,
    sender: quote.dataset.replySender || message?.sender || '',
    deleted_at: num(message?.deleted_at),
    _reply_quote_el: quote,
  }
}
