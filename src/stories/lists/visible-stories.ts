/** Which stories a member sees, and which of them are new. */
import { nameKey, same } from '../../core/names.ts'
import { num } from '../../core/text.ts'
import { kvdChatStory, kvdChatStoryActive, kvdChatStoryOnServer, kvdChatStoryOwner, type Story } from './story-model.ts'
import { kvdChatStoryPreferences } from './story-preferences.ts'

/** Newest first, those of this device last. None while the lists are those of another account. */
export function kvdChatStoryVisible(): Story[] {
  const { owner, server, items, localItems } = kvdChatStory
  if (owner !== kvdChatStoryOwner() || server !== kvdChatStoryOnServer()) return []
  const muted = new Set(kvdChatStoryPreferences().muted.map(nameKey))
  return [...items, ...localItems].filter((story) => kvdChatStoryActive(story) && !muted.has(nameKey(story.owner)))
}

export const kvdChatStoryItemsFor = (name: string): Story[] =>
  kvdChatStoryVisible().filter((story) => same(story.owner, name))

/** The member's newest. */
export const kvdChatStoryOwn = (): Story | undefined => kvdChatStoryVisible().find(isOwnStory)

export const isOwnStory = (story: Pick<Story, 'owner'>): boolean => same(story.owner, kvdChatStoryOwner())

export const kvdChatStoryUploading = (): boolean =>
  kvdChatStory.uploadingOwner !== '' && kvdChatStory.uploadingOwner === kvdChatStoryOwner()

export const kvdChatStorySeen = (story: Story): boolean =>
  story.seen === true || kvdChatStoryPreferences().seen.includes(story.id)

/** How many views of an own story its owner has seen; -1 before the first look. */
function kvdChatStoryOwnerAcknowledged({ id, owner_ack_count }: Story): number {
  const here = kvdChatStoryPreferences().ownerSeen[id] ?? -1
  return Math.max(here, Number.isSafeInteger(owner_ack_count) ? owner_ack_count! : -1)
}

export const kvdChatStoryWatched = (story: Story): boolean =>
  isOwnStory(story) ? kvdChatStoryOwnerAcknowledged(story) >= 0 : kvdChatStorySeen(story)

/** There is something new in it: the story itself, or views that its owner has not seen yet. */
export const kvdChatStoryBlue = (story: Story): boolean =>
  isOwnStory(story) ? num(story.view_count) > kvdChatStoryOwnerAcknowledged(story) : !kvdChatStorySeen(story)

export const kvdChatStoryRing = (story: Story | null | undefined): string =>
  story && kvdChatStoryBlue(story) ? 'is-story-blue' : ''

/** Lower-cased. */
export const kvdChatStoryUnreadOwners = (): Set<string> =>
  new Set(
    kvdChatStoryVisible()
      .filter((story) => !kvdChatStorySeen(story))
      .map((story) => nameKey(story.owner)),
  )

export const kvdChatStoryHasUnread = (): boolean =>
  kvdChatStoryPreferences().notificationDot &&
  kvdChatStoryVisible().some((story) => !isOwnStory(story) && !kvdChatStorySeen(story))
