/** The card with which the rail begins while the member has a story: its cover, and reactions to it flying over. */
import plus from '../../../art/icons/plus.svg'
import { followers } from '../../core/followers.ts'
import { icon } from '../../core/icons.ts'
import { html, type Markup } from '../../core/text.ts'
import { kvdChatStoryOwner, type Story } from '../lists/story-model.ts'
import { kvdChatStoryBlue, kvdChatStoryWatched } from '../lists/visible-stories.ts'
import { kvdStoryCoverImage187 } from './cover-picture.ts'

/** Of the member's own stories, newest first, the one that is shown and opened first. */
export function kvdStoryFirstOwn187(stories: readonly Story[]): Story | undefined {
  const inOrder = stories.toReversed()
  return inOrder.find((story) => !kvdChatStoryWatched(story)) ?? inOrder.find(kvdChatStoryBlue) ?? inOrder[0]
}

export const kvdStoryCoverCard187 = (story: Story, avatar: Markup): Markup =>
  html`<div class="kvdStoryOwnCard187">
    <button type="button" class="kvdStoryCardOpen187" data-story="${story.id}" aria-label="Saját történet megnyitása">
      ${kvdStoryCoverImage187(story, 'card')}<kvd-story-preview-187
        class="kvdStoryCardFlight187"
      ></kvd-story-preview-187
      ><span class="kvdStoryCardAvatar187">${avatar}</span
      ><span class="kvdStoryCardLabel187">A <span>törté&shy;neted</span></span>
    </button>
    <button type="button" class="kvdStoryCardAdd187" aria-label="Új történet hozzáadása">${icon(plus)}</button>
  </div>`

/** Where the story's list is still to come: the card's place, so that nothing below it moves. */
export const emptyCoverCard = html`<div class="kvdStoryOwnCard187"></div>`

type Shown = [plane: HTMLElement, story: Story, owner: string]

const shown = followers<Shown>()
let last: Shown | undefined

/** Follows the plane over each new card; who joins late gets the one that is there. */
export function onCoverShown(follower: (...card: Shown) => void): void {
  shown.add(follower)
  if (last?.[0].isConnected) follower(...last)
}

/** For after each change of the rail. */
export function tellCoverShown(rail: HTMLElement, story: Story): void {
  const plane = rail.querySelector<HTMLElement>('.kvdStoryCardFlight187')
  if (!plane || plane === last?.[0]) return
  last = [plane, story, kvdChatStoryOwner()]
  shown.tell(...last)
}
