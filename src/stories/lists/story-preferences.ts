/** The member's own settings for stories, and what they have seen; kept on this device for each account. */
import { recall, remember } from '../../core/device/device-store.ts'
import { uniqNames } from '../../core/names.ts'
import { isRecord, parseJson } from '../../core/text.ts'
import { isStoryId, knownAudience, kvdChatStory, kvdChatStoryOwner, type StoryPreferences } from './story-model.ts'

/** How many stories are remembered as seen; the oldest fall out first. */
const mostSeen = 128

export const kvdChatStoryPreferenceKey = (): string => `talvenor-story-settings:${kvdChatStoryOwner()}`

const areOurs = (): boolean => kvdChatStory.owner !== '' && kvdChatStory.owner === kvdChatStoryOwner()

export function kvdChatStoryPreferences(): StoryPreferences {
  if (!areOurs()) return readPreferences({})
  return (kvdChatStory.preferences ??= readPreferences(parseJson(recall(kvdChatStoryPreferenceKey()))))
}

/** Takes a whole record. It counts for this page even when the device can't keep it, which the answer tells. */
export function kvdChatStoryStorePreferences(preferences: StoryPreferences): boolean {
  if (!areOurs()) return false
  kvdChatStory.preferences = preferences
  return remember(kvdChatStoryPreferenceKey(), JSON.stringify(preferences))
}

function readPreferences(stored: unknown): StoryPreferences {
  const { audience, members, muted, notificationDot, seen, ownerSeen } = isRecord(stored) ? stored : {}
  return {
    audience: knownAudience(audience),
    members: uniqNames(textsIn(members)),
    muted: uniqNames(textsIn(muted)),
    notificationDot: notificationDot !== false,
    seen: textsIn(seen).slice(-mostSeen),
    ownerSeen: Object.fromEntries(countsIn(ownerSeen).slice(-mostSeen)),
  }
}

const textsIn = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : []

const countsIn = (record: unknown): [string, number][] =>
  Object.entries(isRecord(record) ? record : {}).filter(
    (entry): entry is [string, number] =>
      isStoryId(entry[0]) && Number.isSafeInteger(entry[1]) && Number(entry[1]) >= 0,
  )

export function rememberSeen(id: string): void {
  const preferences = kvdChatStoryPreferences()
  kvdChatStoryStorePreferences({ ...preferences, seen: [...preferences.seen.slice(1 - mostSeen), id] })
}

export function rememberOwnerSeen(id: string, views: number): void {
  const preferences = kvdChatStoryPreferences()
  const others = Object.entries(preferences.ownerSeen).filter(([other]) => other !== id)
  const ownerSeen = Object.fromEntries([...others.slice(1 - mostSeen), [id, views]])
  kvdChatStoryStorePreferences({ ...preferences, ownerSeen })
}
