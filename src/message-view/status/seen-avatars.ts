/** The small faces of those who have seen a message, under the member's own messages. */
import { chat, me } from '../../core/chat.ts'
import { when } from '../../core/clock.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { isWebNotifyConversation } from '../../core/model/conversations.ts'
import { displayName, prof, same } from '../../core/names.ts'
import type { Conversation, Message, SeenMark } from '../../core/records.ts'
import { build, fill, noMarkup, type Markup } from '../../core/text.ts'
import { rowHtml } from '../rows/row-html.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { markLastReads } from './last-reads.ts'
import { statusRows } from './status-row.ts'

/** One's own messages; in the room where the website reports, its reports too. */
export const kvdQxShouldShowSeenForMessage = (
  message: Message | null | undefined,
  conversation: Conversation | null = chat.currentConv,
): boolean =>
  Boolean(message) &&
  (same(message?.sender, me()) || (same(message?.sender, 'Weboldal') && isWebNotifyConversation(conversation)))

/** A button for each member who has seen it, in their order; nothing for none. */
export function seenAvatars(seen: readonly SeenMark[] | undefined, includeSelf = false): Markup {
  const readers = readersOf(seen, includeSelf)
  if (!readers.length) return noMarkup
  return rowHtml`
    <span class="kvdPelorixSeenAvatarStack" data-seen-sig="${signatureOf(readers)}">${readers.map(seenAvatar)}</span>`
}

function readersOf(seen: readonly SeenMark[] | undefined, includeSelf: boolean): SeenMark[] {
  const marks: readonly SeenMark[] = Array.isArray(seen) ? seen : []
  return marks.filter((mark) => mark?.name && (includeSelf || !same(mark.name, me())))
}

/** Polls mostly bring what is shown already. */
const signatureOf = (readers: SeenMark[]): string =>
  readers.map(({ name, at }) => `${displayName(name)}:${at}:${prof(name)?.avatar ?? ''}`).join('|')

function seenAvatar({ name, at }: SeenMark): Markup {
  const label = `${displayName(name)} látta: ${when(at)}`
  return rowHtml`
    <button type="button" tabindex="-1" class="kvdPelorixSeenAvatarBtn" data-reader="${name}" title="${label}"
      aria-label="${label}">
      ${avatarHtml(name, 'kvdPelorixSeenAvatar')}
    </button>`
}

/** Brings the faces under a message up to date. */
export const updateSeenUnder = (id: number | string, seen: readonly SeenMark[]): void => updateSeen({ [id]: seen })

/** The same for many messages, by their ids. */
export function updateSeen(all: Record<string, readonly SeenMark[]>): void {
  // With the next opening they then stand from the first frame on, and no row moves.
  for (const [id, seen] of Object.entries(all)) {
    const stored = chat.msgStore.get(id)
    if (stored) stored.seen = [...seen]
  }
  const isWebsite = isWebNotifyConversation(chat.currentConv)
  let hasChanged = false
  for (const [id, row] of statusRows(Object.keys(all), 'seen')) {
    const signature = signatureOf(readersOf(all[id], isWebsite))
    const old = row.querySelector<HTMLElement>('.kvdPelorixSeenUnder')
    if ((old?.firstElementChild?.getAttribute('data-seen-sig') ?? '') === signature) continue
    const box = old ?? newBox(row, id, isWebsite)
    if (!box) continue
    hasChanged = true
    fill(box, seenAvatars(all[id], isWebsite))
    box.style.display = signature ? 'flex' : 'none'
  }
  if (hasChanged) markLastReads()
}

function newBox(row: MessageRow, id: string, isWebsite: boolean): HTMLElement | undefined {
  const body = (isWebsite || row.classList.contains('mine')) && row.querySelector('.kvdPelorixMsgBody')
  if (!body) return undefined
  const box = build(rowHtml`
    <div class="kvdPelorixSeenUnder kvdPelorixSeenAvatars" data-seen-for="${id}" style="display:none"></div>`)
  body.append(box)
  return box
}
