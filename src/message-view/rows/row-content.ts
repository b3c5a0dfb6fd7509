/** The words of a message: its text, with links to follow, or the sentence of a gift. */
import { giftHtml } from '../../appearance/gift-art.ts'
import { kvdQxGiftLabel, kvdQxParseGift, type Gift } from '../../appearance/gift-messages.ts'
import { me } from '../../core/chat.ts'
import { same } from '../../core/names.ts'
import type { Message } from '../../core/records.ts'
import { noMarkup, type Markup } from '../../core/text.ts'
import { linkifyText, textBesideCard } from '../links/links.ts'
import { rowHtml } from './row-html.ts'
import { kvdChatStoryReplyPreview } from './story-preview.ts'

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
