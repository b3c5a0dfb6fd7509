/** In which order the viewer shows stories: one member after the other, each from the oldest on. */
import { same, uniqNames } from '../../core/names.ts'
import type { Story, StoryArchive } from '../lists/story-model.ts'
import { kvdChatStoryItemsFor, kvdChatStoryVisible } from '../lists/visible-stories.ts'

export interface StoryOrder {
  /** For the viewer that follows: what has gone meanwhile keeps its place in it. */
  all: readonly Story[]
  /** The nearest ones that can still be shown. */
  previous(): Story | undefined
  next(): Story | undefined
  /** For whom the progress track has a segment. */
  ofMember(): Story[]
}

/** Around one story; without a given order the member's own come first. An archive keeps the order of its items. */
export function storyOrder(
  story: Story,
  owner: string,
  archive?: StoryArchive | null,
  all: readonly Story[] = archive ? [...archive.items] : inOrder(owner),
): StoryOrder {
  const at = all.findIndex(({ id }) => id === story.id)
  const isThere = () => {
    const ids = new Set((archive ? archive.items : kvdChatStoryVisible()).map(({ id }) => id))
    return ({ id }: Story) => ids.has(id)
  }
  return {
    all,
    previous: () => all.slice(0, Math.max(0, at)).findLast(isThere()),
    next: () => (at < 0 ? undefined : all.slice(at + 1).find(isThere())),
    ofMember: () => (archive ? [story] : all.filter((other) => same(other.owner, story.owner)).filter(isThere())),
  }
}

function inOrder(owner: string): Story[] {
  const members = uniqNames([owner, ...kvdChatStoryVisible().map((story) => story.owner)])
  return members.flatMap((name) => kvdChatStoryItemsFor(name).reverse())
}
