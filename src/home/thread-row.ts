/**
 * One conversation as a row of the list: avatar, title with presence and marks, what happened last, and at the side
 * the time with the unread count or the faces of those who saw the last own message.
 */
import archive from '../../art/icons/archive.svg'
import block from '../../art/icons/block.svg'
import eyeHidden from '../../art/icons/eye-hidden.svg'
import eye from '../../art/icons/eye.svg'
import lock from '../../art/icons/lock.svg'
import muteBell from '../../art/icons/mute-bell.svg'
import pin from '../../art/icons/pin.svg'
import restrict from '../../art/icons/restrict.svg'
import { avatarHtml } from '../core/model/avatars.ts'
import { me } from '../core/chat.ts'
import { time } from '../core/clock.ts'
import {
  convTitle,
  isGroupLikeConv,
  kvdQxSilenceCallEndUnreadV131,
  kvdQxThreadIsBlocked,
  kvdQxThreadIsMuted,
  typingLabel,
} from '../core/model/conversations.ts'
import { kvdQxCanWrite, kvdQxPrivateConnectionPending } from '../core/model/friend-gate.ts'
import { icon } from '../core/icons.ts'
import { displayName, same } from '../core/names.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../core/wire/network.ts'
import { isOnlineName, threadAvailabilityBadgeHtml } from '../core/model/presence.ts'
import type { Conversation } from '../core/records.ts'
import { build, html, noMarkup, num, type Markup } from '../core/text.ts'
import { kvdQxShouldShowSeenForMessage } from '../message-view/status/seen-avatars.ts'
import { groupSplitAvatarHtml } from './group-avatar.ts'
import { threadSubHtml } from './thread-subtitle.ts'

const mostReaders = 4

/** Where a row stands; in a folder a press on it and what it says are others. */
export type RowPlace = 'list' | 'archive' | 'blocked'

/** What a folder's rows say in place of the subtitle and the time. */
const folderRows = {
  archive: {
    className: 'kvdQxArchivedThreadBtn',
    hint: 'Koppintás: megnyitás archívból',
    badge: html`<span class="kvdQxArchiveRestoreBadge">Archív</span>`,
  },
  blocked: {
    className: 'kvdQxBlockedThreadBtn',
    hint: 'Koppintás: tiltás feloldása',
    badge: html`<span class="kvdQxArchiveRestoreBadge kvdQxBlockedRestoreBadge">Feloldás</span>`,
  },
}

export const kvdQxBuildThreadButton = (conversation: Conversation, place: RowPlace = 'list'): HTMLButtonElement =>
  build<HTMLButtonElement>(threadRow(conversation, place))

/** `ring` tells of the other's stories. */
export function threadRow(conversation: Conversation, place: RowPlace = 'list', ring = ''): Markup {
  kvdQxSilenceCallEndUnreadV131(conversation)
  const folder = place === 'list' ? undefined : folderRows[place]
  const title = folder?.hint ?? 'Hosszú nyomás / jobb klikk: menü'
  const classes = ['kvdPelorixThreadBtn', ...marks(conversation), folder?.className, ring].filter(Boolean).join(' ')
  return html`<button
    type="button"
    class="${classes}"
    data-cid="${conversation.id}"
    data-type="${conversation.type}"
    data-self="${conversation.is_self ? 1 : ''}"
    title="${title}"
  >
    ${threadAvatarHtml(conversation)}<span class="kvdPelorixThreadText"
      ><span class="kvdPelorixThreadTitleRow"
        ><span class="kvdPelorixThreadTitle">${convTitle(conversation)}</span
        >${threadAvailabilityBadgeHtml(conversation)}${threadStatusHtml(conversation)}</span
      ><span class="kvdPelorixThreadSub">${folder?.hint ?? threadSubHtml(conversation)}</span></span
    >${folder?.badge ?? side(conversation)}
  </button>`
}

const unreadCount = (conversation: Conversation): number =>
  kvdQxThreadIsBlocked(conversation) ? 0 : Math.max(0, num(conversation.unread))

const isReadonly = (conversation: Conversation): boolean =>
  !conversation.my_archived && !kvdQxCanWrite(conversation) && !isBeingConfirmed(conversation)

/** Every start begins so: locks on all private rows would only flash up until the server has answered. */
const isBeingConfirmed = (conversation: Conversation): boolean =>
  kvdQxPrivateConnectionPending(conversation) && !kvdQxIsDefinitelyOfflineV537()

const marks = (conversation: Conversation): (string | false | 0 | undefined)[] => [
  unreadCount(conversation) > 0 && 'has-unread',
  typingLabel(conversation) && 'is-typing',
  conversation.my_is_pinned && 'is-pinned',
  conversation.my_archived && 'is-archived',
  conversation.my_restricted && 'is-restricted',
  conversation.visibility_restricted && 'is-visibility-restricted',
  conversation.member_visibility_hidden_by_me && 'is-member-hidden-by-me',
  conversation.member_visibility_hidden_from_me && 'is-member-hidden-from-me',
  isReadonly(conversation) && 'is-readonly',
  conversation.my_blocked && 'is-blocked',
  (conversation.my_blocked_by_other || conversation.conversation_unavailable) && 'is-unavailable',
  kvdQxThreadIsMuted(conversation) && 'is-muted',
]

const flag = (kind: string, text: string, drawing: string): Markup =>
  html`<span class="kvdPelorixThreadFlag ${kind}" title="${text}" aria-label="${text}" role="img"
    >${icon(drawing)}</span
  >`

const flags = {
  pinned: flag('is-pinned', 'Rögzítve', pin),
  archived: flag('is-archived', 'Archiválva', archive),
  restricted: flag('is-restricted', 'Korlátozva', restrict),
  blocked: flag('is-blocked', 'Letiltva', block),
  hidden: flag('is-visibility', 'Elrejtetted magad előle', eyeHidden),
  visibility: flag('is-visibility', 'Beszélgetés láthatóság korlátozva', eye),
  readonly: flag('is-readonly', 'Csak olvasás', lock),
  muted: flag('is-muted', 'Némítva', muteBell),
}

/** Small icons beside the title, nothing for an ordinary conversation. */
export function threadStatusHtml(conversation: Conversation): Markup {
  const shown = [
    conversation.my_is_pinned && flags.pinned,
    conversation.my_archived && flags.archived,
    conversation.my_restricted && flags.restricted,
    kvdQxThreadIsBlocked(conversation) && flags.blocked,
    conversation.member_visibility_hidden_by_me ? flags.hidden : conversation.visibility_restricted && flags.visibility,
    isReadonly(conversation) && flags.readonly,
    kvdQxThreadIsMuted(conversation) && flags.muted,
  ].filter((shownFlag) => typeof shownFlag === 'object')
  return shown.length ? html`<span class="kvdPelorixThreadFlags">${shown}</span>` : noMarkup
}

/** The time of the last message, and below it the unread count or who has seen the own last word. */
function side(conversation: Conversation): Markup {
  const sentAt = time(conversation.last?.created_at)
  const unread = unreadCount(conversation)
  const below = unread
    ? html`<span class="kvdPelorixThreadUnread" aria-label="${unread} olvasatlan"
        >${unread > 99 ? '99+' : unread}</span
      >`
    : seenBy(conversation)
  if (!sentAt && !below.toString()) return noMarkup
  return html`<span class="kvdPelorixThreadSide"
    >${sentAt && html`<span class="kvdPelorixThreadTime">${sentAt}</span>`}${below}</span
  >`
}

/**
 * The faces of who has seen the own last message. Under a message they are buttons; a row is a button already, and a
 * large group's readers would leave no room for its title.
 */
function seenBy(conversation: Conversation): Markup {
  const { last, seen = [] } = conversation
  if (!last || !seen.length || kvdQxThreadIsBlocked(conversation)) return noMarkup
  const readers = seen.filter(({ name }) => name && !same(name, me())).slice(0, mostReaders)
  if (!readers.length || !kvdQxShouldShowSeenForMessage(last, conversation)) return noMarkup
  return html`<span class="kvdPelorixSeenAvatarStack"
    >${readers.map(
      ({ name }) =>
        html`<span class="kvdPelorixSeenAvatarBtn" title="${displayName(name)} látta"
          >${avatarHtml(name, 'kvdPelorixSeenAvatar')}</span
        >`,
    )}</span
  >`
}

export function threadAvatarHtml(conversation: Conversation): Markup {
  if (isGroupLikeConv(conversation)) return groupSplitAvatarHtml(conversation, true)
  const others = (conversation.avatar_members ?? conversation.members ?? []).filter((name) => name && !same(name, me()))
  return avatarHtml(convAvatarName(conversation), others.some(isOnlineName) ? 'is-online-ring' : '', '', true)
}

function convAvatarName(conversation: Conversation): string {
  if (conversation.is_self) return conversation.members?.[0] ?? me()
  const others = (conversation.members ?? []).filter((name) => name && !same(name, me()))
  return others.find(isOnlineName) ?? others[0] ?? (conversation.name || 'Admin')
}
