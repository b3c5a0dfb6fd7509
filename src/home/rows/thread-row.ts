/**
 * One conversation as a row of the list: avatar, title with presence and marks, what happened last, and at the side
 * the time with the unread count or the faces of those who saw the last own message. What it shows stands in
 * row-look.ts.
 */
import archive from '../../../art/icons/archive.svg'
import block from '../../../art/icons/block.svg'
import clock from '../../../art/icons/clock.svg'
import eyeHidden from '../../../art/icons/eye-hidden.svg'
import eye from '../../../art/icons/eye.svg'
import lock from '../../../art/icons/lock.svg'
import muteBell from '../../../art/icons/mute-bell.svg'
import pin from '../../../art/icons/pin.svg'
import restrict from '../../../art/icons/restrict.svg'
import { icon } from '../../core/icons.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { typingLabel } from '../../core/model/conversations.ts'
import { presenceBadge } from '../../core/model/presence.ts'
import { displayName } from '../../core/names.ts'
import type { Conversation } from '../../core/records.ts'
import { build, html, noMarkup, type Markup } from '../../core/text.ts'
import { groupSplitAvatarHtml } from './group-avatar.ts'
import { lookOf, type RowLook, type RowMark, type RowPlace } from './row-look.ts'
import { typingHtml } from './thread-subtitle.ts'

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
  build<HTMLButtonElement>(threadRow(lookOf(conversation, place), typingLabel(conversation)))

/** Who types stands apart from the look: the list's own poll paints it into the row. */
export function threadRow(look: RowLook, typing = ''): Markup {
  const folder = look.place === 'list' ? undefined : folderRows[look.place]
  const subtitle = typing ? typingHtml(typing) : look.subtitle
  return html`<button
    type="button"
    class="${classes(look, typing, folder?.className)}"
    data-cid="${look.id}"
    data-type="${look.type}"
    data-self="${look.isSelf ? 1 : ''}"
    title="${folder?.hint ?? 'Hosszú nyomás / jobb klikk: menü'}"
  >
    ${face(look)}<span class="kvdPelorixThreadText"
      ><span class="kvdPelorixThreadTitleRow"
        ><span class="kvdPelorixThreadTitle oneLine">${look.title}</span
        >${presenceBadge(look.title, look.presence)}${flagsHtml(look)}</span
      ><span class="kvdPelorixThreadSub oneLine">${folder?.hint ?? subtitle}</span></span
    >${folder?.badge ?? side(look)}
  </button>`
}

function classes({ unread, marks, ring }: RowLook, typing: string, folder?: string): string {
  const states = [unread > 0 && 'has-unread', typing && 'is-typing', ...marks.map((mark) => `is-${mark}`)]
  return ['kvdPelorixThreadBtn', ...states, folder, ring].filter(Boolean).join(' ')
}

const face = ({ isGroup, title, faces, hasOnlineRing }: RowLook): Markup =>
  isGroup
    ? groupSplitAvatarHtml({ name: title, avatar_members: faces }, true)
    : avatarHtml(faces[0]!, hasOnlineRing ? 'is-online-ring' : '', '', true)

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
function flagsHtml({ marks }: RowLook): Markup {
  if (!marks.length) return noMarkup
  const is = (mark: RowMark): boolean => marks.includes(mark)
  const shown = [
    is('pinned') && flags.pinned,
    is('archived') && flags.archived,
    is('restricted') && flags.restricted,
    (is('blocked') || is('unavailable')) && flags.blocked,
    is('member-hidden-by-me') ? flags.hidden : is('visibility-restricted') && flags.visibility,
    is('readonly') && flags.readonly,
    is('muted') && flags.muted,
  ].filter((icon) => typeof icon === 'object')
  return shown.length ? html`<span class="kvdPelorixThreadFlags">${shown}</span>` : noMarkup
}

/** The time of the last message, and below it the unread count, or what became of the own last word. */
function side({ time, unread, isWaiting, readers }: RowLook): Markup {
  const below = unread
    ? html`<span class="kvdPelorixThreadUnread" aria-label="${unread} olvasatlan"
        >${unread > 99 ? '99+' : unread}</span
      >`
    : isWaiting
      ? waitingSign
      : faces(readers)
  if (!time && !unread && !readers.length) return noMarkup
  return html`<span class="kvdPelorixThreadSide"
    >${time && html`<span class="kvdPelorixThreadTime">${time}</span>`}${below}</span
  >`
}

const waitingSign = html`<span class="kvdPelorixThreadWaiting" title="Küldésre vár" aria-label="Küldésre vár" role="img"
  >${icon(clock)}</span
>`

/** Under a message these faces are buttons; a row is a button already. */
const faces = (readers: readonly string[]): Markup | false =>
  readers.length > 0 &&
  html`<span class="kvdPelorixSeenAvatarStack"
    >${readers.map(
      (name) =>
        html`<span class="kvdPelorixSeenAvatarBtn" title="${displayName(name)} látta"
          >${avatarHtml(name, 'kvdPelorixSeenAvatar')}</span
        >`,
    )}</span
  >`
