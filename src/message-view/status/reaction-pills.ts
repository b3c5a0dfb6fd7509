/**
 * The reactions that members gave to a message, as pills under it and in every quote of it. They show kinds, not
 * numbers.
 */
import { chat } from '../../core/chat.ts'
import { page } from '../../core/page.ts'
import type { NameMap } from '../../core/records.ts'
import { build, noMarkup, num, type Markup } from '../../core/text.ts'
import { rowHtml } from '../rows/row-html.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import {
  kvdQxReactionCounts,
  kvdQxReactionLabel,
  kvdQxReactionVisualKeys,
  kvdQxReactionVisualSig,
  reactionIcon,
} from './reaction-catalogue.ts'
import { statusRows } from './status-row.ts'

type Reactions = NameMap<string>

/** The pills under a message, nothing without reactions. */
export const reactionsHtml = (reactions: Reactions): Markup =>
  pills(
    reactions,
    'kvdPelorixReacts',
    (key) => rowHtml`
      <button type="button" tabindex="-1" class="kvdPelorixReactPill" data-react-pill="${key}"
        title="${kvdQxReactionLabel(key)}">${emoji(key)}</button>`,
  )

/** The same in a quote. */
export const replyQuoteReactionsHtml = (reactions: Reactions): Markup =>
  pills(
    reactions,
    'kvdPelorixReplyQuoteReacts',
    (key) => rowHtml`
      <button type="button" tabindex="-1" class="kvdPelorixReplyQuoteReactPill" data-reply-react-pill="${key}"
        title="${key}">${emoji(key)}</button>`,
  )

const emoji = (key: string): Markup => rowHtml`<span class="kvdPelorixReactEmoji">${reactionIcon(key)}</span>`

function pills(reactions: Reactions, className: string, pill: (key: string) => Markup): Markup {
  const keys = kvdQxReactionVisualKeys(kvdQxReactionCounts(reactions))
  if (!keys.length) return noMarkup
  return rowHtml`
    <div class="${className}" data-kvd-react-sig="${kvdQxReactionVisualSig(reactions)}">${keys.map(pill)}</div>`
}

/** Stores the reactions to a message and shows them, when it belongs to the conversation that is expected. */
export const updateReactionsUnder = (id: number | string, reactions: Reactions, conversation = 0): void =>
  updateReactions({ [id]: reactions }, conversation)

/** The same for many messages, by their ids. */
export function updateReactions(all: Record<string, Reactions>, conversation = 0): void {
  const expected = conversation || chat.current
  const rows = statusRows(Object.keys(all), 'reaction')
  for (const [id, reactions] of Object.entries(all)) {
    const stored = chat.msgStore.get(id)
    if (stored) stored.reactions = reactions
    const row = rows.get(id)
    const footer = row && isIn(row, expected) && row.querySelector('.kvdPelorixBubbleFooter')
    if (!footer) continue
    if (row.__kvdMsg) row.__kvdMsg.reactions = reactions
    showPills(footer, reactions, reactionsHtml)
  }
  for (const quote of page.log.getElementsByClassName('kvdPelorixReplyQuote')) {
    const reactions = all[quote.getAttribute('data-reply-mid') ?? '']
    if (reactions && isIn(quote.closest('.kvdPelorixMsg'), expected)) showQuotePills(quote, reactions)
  }
}

/** The row may still be that of a conversation that was open before. */
function isIn(row: MessageRow | null, conversation: number): boolean {
  const shownIn = num(row?.dataset.cid)
  return !shownIn || [conversation, chat.current].every((id) => !id || id === shownIn)
}

function showQuotePills(quote: Element, reactions: Reactions): void {
  const hasPills = showPills(quote, reactions, replyQuoteReactionsHtml)
  if (quote.classList.contains('kvdHasReplyQuoteReacts') !== hasPills) {
    quote.classList.toggle('kvdHasReplyQuoteReacts', hasPills)
  }
}

/** Answers whether there are any. Pills that show the same already stay. */
function showPills(holder: Element, reactions: Reactions, markup: (reactions: Reactions) => Markup): boolean {
  const old = holder.querySelector(':scope > [data-kvd-react-sig]')
  const signature = kvdQxReactionVisualSig(reactions)
  if ((old?.getAttribute('data-kvd-react-sig') ?? '') === signature) return signature !== ''
  old?.remove()
  if (!signature) return false
  const pills = build(markup(reactions))
  if (holder.matches('.kvdPelorixReplyQuote')) holder.append(pills)
  else holder.prepend(pills)
  return true
}
