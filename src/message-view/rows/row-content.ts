/**
 * The words of a message: its text, with links to follow, or the sentence of a gift; and above them, in an answer,
 * what is answered.
 */
import { giftHtml } from '../../appearance/gift-art.ts'
import { kvdQxGiftLabel, kvdQxParseGift, type Gift } from '../../appearance/gift-messages.ts'
import { kvdQxReplyBubbleStyleForName } from '../../appearance/member-colours.ts'
import { chat, me } from '../../core/chat.ts'
import { displayName, same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import type { Message, QuotedMessage } from '../../core/records.ts'
import { isRecord, noMarkup, num, type Markup } from '../../core/text.ts'
import { linkifyText, textBesideCard } from '../links/links.ts'
import { kvdQxMessageUiLabel } from './message-label.ts'
import { replyQuoteReactionsHtml } from '../status/reaction-pills.ts'
import { rowHtml } from './row-html.ts'
import { kvdChatStoryReplyPreview } from './story-preview.ts'

/** A quote shows this much of the answered text. */
const quoteLength = 220

/** The text of a message. A link that has a card of its own is left out; a body of nothing else then gives nothing. */
export function messageTextHtml(message: Message, hasLinkCard: boolean): Markup {
  const story = kvdChatStoryReplyPreview(message)
  if (story !== noMarkup) return rowHtml`${story}${linkifyText(message.body)}`
  const gift = kvdQxParseGift(message.body)
  if (gift) return giftLine(gift, same(message.sender, me()))
  const text = hasLinkCard ? textBesideCard(message.body ?? '') : (message.body ?? '')
  return text ? linkifyText(text) : noMarkup
}

const giftLine = (gift: Gift, mine: boolean): Markup =>
  rowHtml`
    <span class="kvdQxGiftInlineMsg" data-gift="${gift.id}">
      <span class="kvdQxGiftMini" aria-hidden="true">${giftHtml(gift)}</span>${' '}
      <span>${kvdQxGiftLabel(gift, mine)}</span>
    </span>`

/** What a message answers, nothing when it answers none or one that is unknown here. */
export function replyInline(message: Message): Markup {
  const id = num(message.reply_to)
  const quoted = id ? (chat.msgStore.get(String(id)) ?? message.reply) : null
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

/** Never ends in the middle of an emoji. */
const quotedText = (quoted: Message | QuotedMessage): string =>
  kvdQxMessageUiLabel(quoted, 'média/fájl')
    .slice(0, quoteLength)
    .replace(/[\uD800-\uDBFF]$/, '')

/** Words that their sender has changed or taken back must not live on in the answers to them. */
export function updateQuotes(message: Message): void {
  for (const quote of page.log.getElementsByClassName('kvdPelorixReplyQuote')) {
    if (quote.getAttribute('data-reply-mid') !== String(message.id)) continue
    quote.firstElementChild!.textContent = quotedText(message)
  }
}

export function whoAnswers(sender: string, quoted: string): string {
  const mine = same(sender, me())
  const toMe = same(quoted, me())
  if (mine) return toMe ? '↩ Válaszoltál saját magadnak.' : `↩ Válaszoltál neki: ${displayName(quoted)}`
  const who = displayName(sender) || 'Valaki'
  return toMe ? `↩ ${who} válaszolt neked.` : `↩ ${who} válaszolt neki: ${displayName(quoted)}`
}
