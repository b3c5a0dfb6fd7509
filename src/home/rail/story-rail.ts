/**
 * The rail above the list: the member's own story or the way to one, members with stories, and who is here now. The
 * People page has one with stories only. This draws it; story-presses.ts answers its buttons.
 */
import { chat, me } from '../../core/chat.ts'
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { isOnlineName } from '../../core/model/presence.ts'
import { aliasName, displayName, nameKey, prof, same, uniqNames } from '../../core/names.ts'
import { page, setHidden, setText } from '../../core/page.ts'
import { html, noMarkup, trimmed, type Markup } from '../../core/text.ts'
import { ringClass, storyAuthors } from '../../stories/lists/story-authors.ts'
import { kvdChatStory, kvdChatStoryOnServer, type Story } from '../../stories/lists/story-model.ts'
import { kvdChatStoryBlue, kvdChatStoryItemsFor, kvdChatStoryUploading } from '../../stories/lists/visible-stories.ts'
import {
  emptyCoverCard,
  kvdStoryCoverCard187,
  kvdStoryFirstOwn187,
  tellCoverShown,
} from '../../stories/rail/cover-card.ts'
import { kvdStoryCoverImage187 } from '../../stories/rail/cover-picture.ts'
import { archivedPeople } from '../ground/list-filters.ts'
import { inPlace, isInSight } from './rail-order.ts'

const statusMs = 6000
let hideTimer = 0

/** The block that stands first in the list, to be filled. */
export const kvdChatHomeActiveStrip = html`<div class="kvdQxHomeTop">
  <div class="kvdQxHomeStories" role="group" aria-label="Történetek és aktív emberek"></div>
  <div class="kvdChatStoryStatus kvdChatStoryInlineStatus" role="status" hidden></div>
</div>`

/** Answers whether anything changed. */
export function kvdChatHomeSyncStrip(list: HTMLElement): boolean {
  const top = list.querySelector('.kvdQxHomeTop')
  if (!top) return false
  showStatus(top.querySelector<HTMLElement>('.kvdChatStoryStatus')!)
  return kvdChatHomeStoryStrip(top.querySelector<HTMLElement>('.kvdQxHomeStories')!)
}

/** It lies over the list for a moment, so that no row moves for it. */
function showStatus(line: HTMLElement): void {
  const { status } = kvdChatStory
  if (line.textContent === status) return
  setText(line, status)
  setHidden(line, !status)
  clearTimeout(hideTimer)
  hideTimer = window.setTimeout(() => setHidden(line, true), statusMs)
}

/** Fills a rail; answers whether anything changed. */
export function kvdChatHomeStoryStrip(rail: HTMLElement, peersOnly = false): boolean {
  const authors = storyAuthors()
  const { awaited, isNew } = kvdChatStory
  // Whoever has a story stands before them.
  const here = peersOnly || awaited ? [] : kvdQxHomeTopAvailableAdmins(chat.state?.admins ?? [])
  const names = inPlace(rail, uniqNames([...[...authors.values()].map(({ owner }) => owner), ...here]))
  const people = names.map((name) => personItem(name, authors.get(nameKey(name))))
  if (peersOnly) return patchList(rail, [createItem(), ...people])

  const stories = me() ? kvdChatStoryItemsFor(me()) : []
  const cover = kvdStoryFirstOwn187(stories)
  const isOpen = awaited && isNew
  const items = isOpen ? [placeOfCard] : [...ownItems(stories, cover), ...people]
  const hasCard = Boolean(cover) || kvdChatStoryUploading() || isOpen || expectsCard()
  const changed = sized(rail, hasCard, () => patchList(rail, items))
  if (!cover) return changed
  // The ring is no part of the card's look: whoever comes back from the story finds the button that they pressed.
  rail.firstElementChild!.classList.toggle('is-story-blue', stories.some(kvdChatStoryBlue))
  if (changed) tellCoverShown(rail, cover)
  return changed
}

/**
 * Beside the card the others stand in two rows, which stay when it goes: the list below would move up. Whoever reads
 * further down sees nothing of that.
 */
function sized(rail: HTMLElement, hasCard: boolean, paint: () => boolean): boolean {
  const isHigh = rail.classList.contains('kvdStoryRail187')
  if (isHigh === hasCard || (isHigh && isInSight(rail) && !page.log.scrollTop)) return paint()
  const { scrollTop } = page.log
  const height = scrollTop && rail.offsetHeight
  rail.classList.toggle('kvdStoryRail187')
  const changed = paint()
  if (scrollTop) page.log.scrollTop = scrollTop + rail.offsetHeight - height
  return changed
}

function ownItems(stories: readonly Story[], cover: Story | undefined): ListItem[] {
  if (!me()) return []
  if (kvdChatStoryUploading()) return [shortcutItem(stories.length > 0, true)]
  if (!cover) return [expectsCard() ? placeOfCard : shortcutItem(false, false)]
  return [
    {
      key: 'card',
      signature: `${me()}|${cover.id}|${Boolean(cover.file)}|${prof(me())?.avatar ?? ''}`,
      markup: () => kvdStoryCoverCard187(cover, avatarHtml(me(), '', '', true)),
    },
  ]
}

/** One of the device's own stories is on its way. */
const expectsCard = (): boolean => !kvdChatStory.loaded && kvdChatStory.ownUntil > Date.now()

const placeOfCard: ListItem = { key: 'expected', signature: '', markup: () => emptyCoverCard }

const savingText = () => (kvdChatStoryOnServer() ? 'Feltöltés…' : 'Mentés…')
const busyMark = html` disabled aria-busy="true"`

/** The way to a story of one's own; while one is being saved it says so. */
function shortcutItem(hasStory: boolean, uploading: boolean): ListItem {
  const caption = uploading ? savingText() : 'Történet létrehozása'
  const busy = uploading && busyMark
  return {
    key: 'shortcut',
    signature: `${me()}|${prof(me())?.avatar ?? ''}|${hasStory}|${caption}`,
    markup: () =>
      html`<div class="kvdChatStoryShortcut">
        <div class="kvdChatStoryAvatarTarget">
          <button
            type="button"
            class="kvdQxHomeStoryBtn is-me ${uploading && 'is-story-uploading'}"
            aria-label="${hasStory ? 'Saját történet megnyitása' : 'Történet létrehozása'}"
            ${busy}
          >
            <span class="kvdQxHomeStoryAvatar"
              >${avatarHtml(me(), '', '', true)}${uploading && html`<span class="kvdChatStorySpinner"></span>`}</span
            ></button
          ><button
            type="button"
            class="kvdChatStoryAvatarPlus"
            tabindex="-1"
            aria-label="Új történet hozzáadása"
            ${busy}
          >
            +
          </button>
        </div>
        <button type="button" class="kvdQxHomeStoryName oneLine kvdChatStoryCaption" tabindex="-1" ${busy}>
          ${caption}
        </button>
      </div>`,
  }
}

/** The same on the People page. */
const createItem = (uploading = kvdChatStoryUploading()): ListItem => ({
  key: 'create',
  signature: `${me()}|${prof(me())?.avatar ?? ''}|${uploading}`,
  markup: () =>
    html`<button
      type="button"
      class="kvdQxHomeStoryBtn kvdChatPeopleProfile kvdChatStoryCreate"
      aria-label="+ Történet"
      ${uploading && busyMark}
    >
      <span class="kvdQxHomeStoryAvatar"
        >${avatarHtml(me(), '', '', true)}<span class="kvdChatStoryPlus" aria-hidden="true">+</span></span
      ><span class="kvdQxHomeStoryName oneLine">${uploading ? savingText() : '+ Történet'}</span>
    </button>`,
})

function personItem(name: string, story: Story | undefined): ListItem {
  const label = displayName(name) || 'Tag'
  const online = isOnlineName(name)
  const ring = ringClass(story)
  return {
    key: nameKey(name),
    signature: `${label}|${prof(name)?.avatar ?? ''}|${online}|${story?.id ?? ''}|${ring}`,
    markup: () =>
      html`<button
        type="button"
        class="kvdQxHomeStoryBtn ${story ? `kvdChatStoryAction ${ring}` : `is-available-only ${online ? 'is-online' : ''}`}"
        data-kvd-presence-name="${name}"
        ${story && html` data-story="${story.id}" aria-label="${label} története"`}
      >
        <span class="kvdQxHomeStoryAvatar"
          >${avatarHtml(name, online ? 'is-online-ring' : '', '', true)}${coverOf(story)}</span
        ><span class="kvdQxHomeStoryName oneLine">${label}</span>
      </button>`,
  }
}

/** What is new lies over the face. */
const coverOf = (story: Story | undefined): Markup =>
  story && kvdChatStoryBlue(story) ? kvdStoryCoverImage187(story) : noMarkup

/** Of these members, those who are here; whom the member put into the archive stays out of sight here too. */
export function kvdQxHomeTopAvailableAdmins(names: readonly string[]): string[] {
  const left = archivedPeople()
  // Of thousands of members hardly any are here.
  const here = new Set(Object.keys(chat.state?.online ?? {}).map((name) => nameKey(aliasName(name))))
  return names.map(trimmed).filter((name) => {
    const key = nameKey(name)
    if (!here.has(key) || left.has(key) || same(name, me()) || !isOnlineName(name)) return false
    left.add(key)
    return true
  })
}
