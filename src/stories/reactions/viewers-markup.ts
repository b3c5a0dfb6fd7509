/** Those who have watched a member's own story, as the server tells them and as they are shown. */
import closeDrawing from '../../../art/icons/close.svg'
import plusDrawing from '../../../art/icons/plus.svg'
import upDrawing from '../../../art/icons/up.svg'
import { icon } from '../../core/icons.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { displayName } from '../../core/names.ts'
import { html, isRecord, type Markup } from '../../core/text.ts'
import {
  isStoryReaction,
  kvdChatStoryReactionIcon,
  kvdChatStoryReactions,
  type StoryReaction,
} from './story-reactions.ts'

/**
 * What the server says about one person, reduced to what can be shown: readViewer makes it from a
 * raw row, then firstViewer draws it for the line under the story and viewerRow for the list.
 */
export interface Viewer {
  name: string
  /** False for somebody who reacted without watching it to its end. */
  hasWatched: boolean
  /**
   * Holds known keys only, each once, so badges can look them up without checking again.
   */
  reactions: StoryReaction[]
}

/** A row of the answer; nothing for one without a name. */
export function readViewer(row: unknown): Viewer[] {
  // The empty array lets a caller's flatMap drop an unusable row without a separate filter.
  if (!isRecord(row) || typeof row.name !== 'string' || !row.name) return []
  const reactions = Array.isArray(row.reactions) ? row.reactions.filter(isStoryReaction) : []
  // Only an explicit false counts as not watched; a row without the field counts as watched.
  // Reactions keep the order of their first appearance: ["like", "heart", "like", "x"] becomes
  // ["like", "heart"].
  return [{ name: row.name, hasWatched: row.viewed !== false, reactions: [...new Set(reactions)] }]
}

const avatar = (name: string): Markup =>
  html`<span class="kvdChatStoryOwnerAvatar">${avatarHtml(name, '', '', true)}</span>`

/**
 * The drawing is hidden behind a spoken label, the first entry of the reaction's tuple. Each badge
 * asks for its own icon, because the ids inside two copies must differ.
 */
const badges = (reactions: StoryReaction[]): Markup[] =>
  reactions.map(
    (key) =>
      html`<span data-reaction="${key}" role="img" aria-label="${kvdChatStoryReactions[key][0]}"
        >${kvdChatStoryReactionIcon(key)}</span
      >`,
  )

/**
 * Two siblings without a common parent, since they fill an element that summaryMarkup already has.
 * The badges sit on the avatar here, not beside the name.
 */
export const firstViewer = ({ name, reactions }: Viewer): Markup => html`
  <span class="kvdStoryAudienceAvatar187">
    ${avatar(name)}
    <span class="kvdChatStoryOwnerInlineReactions">${badges(reactions)}</span>
  </span>
  <span class="kvdChatStoryOwnerName oneLine">${displayName(name)}</span>
`

/**
 * The wrapper for the badges is made only for somebody who reacted.
 */
export const viewerRow = ({ name, reactions }: Viewer): Markup => html`
  <div class="kvdChatStoryOwnerPerson" role="listitem">
    ${avatar(name)}
    <span class="kvdChatStoryOwnerIdentity">
      <b class="oneLine">${displayName(name)}</b>
      ${reactions.length > 0 && html`<span class="kvdChatStoryOwnerChips">${badges(reactions)}</span>`}
    </span>
  </div>
`

/**
 * The count and the first viewer start empty and are found by their class names when the panel's
 * code renders, so a renamed class has to change there too.
 */
export const summaryMarkup = html`
  <button type="button" class="kvdChatStoryOwnerSummary" aria-label="Megtekintők" aria-expanded="false">
    <span class="kvdChatStoryOwnerChevron" aria-hidden="true">${icon(upDrawing)}</span>
    <span class="kvdChatStoryOwnerCount oneLine"></span>
    <span class="kvdChatStoryOwnerFirst" hidden></span>
  </button>
`

/**
 * The panel's code finds these parts by what follows "kvdChatStoryOwner" in their class. The frame
 * holds only the replay button at first; the story is put before it when the panel opens. That
 * button stays disabled until there are runs to replay.
 */
export const panelMarkup = html`
  <section class="kvdChatStoryOwnerPanel" aria-label="Megtekintők" hidden>
    <div class="kvdChatStoryOwnerPreview">
      <button type="button" class="kvdChatStoryOwnerBack round" aria-label="Vissza a történethez">
        ${icon(closeDrawing)}
      </button>
      <div class="kvdChatStoryOwnerFrame">
        <button type="button" class="kvdChatStoryOwnerReplay" aria-label="Reakciók lejátszása" disabled></button>
      </div>
      <button type="button" class="kvdChatStoryOwnerAdd" aria-label="Új történet">
        <span aria-hidden="true">${icon(plusDrawing)}</span>
        A törté&shy;neted
      </button>
    </div>
    <div class="kvdChatStoryOwnerBody">
      <h2 class="kvdChatStoryOwnerLabel">Megtekintők</h2>
      <span class="kvdChatStoryOwnerTotal"></span>
      <p class="kvdChatStoryOwnerNotice"></p>
      <div class="kvdChatStoryOwnerList" role="list"></div>
    </div>
  </section>
`
