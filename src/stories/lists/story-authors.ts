/** Other members as authors of stories: which of theirs a press opens, and the ring round their faces. */
import { nameKey } from '../../core/names.ts'
import type { Story } from './story-model.ts'
import { kvdChatStoryRing, kvdChatStorySeen, kvdChatStoryVisible, isOwnStory } from './visible-stories.ts'

/** By lower-cased name, who told last comes first. Each stands with the oldest story that is new, else with the newest. */
export function storyAuthors(): Map<string, Story> {
  const authors = new Map<string, Story>()
  for (const story of kvdChatStoryVisible()) {
    const author = nameKey(story.owner)
    if (!isOwnStory(story) && (!authors.has(author) || !kvdChatStorySeen(story))) authors.set(author, story)
  }
  return authors
}

/** Blue for what is new, grey for what was seen, none without a story. */
export const ringClass = (story: Story | undefined): string => (story ? kvdChatStoryRing(story) || 'is-story-seen' : '')
