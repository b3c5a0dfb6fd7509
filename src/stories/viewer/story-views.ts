/** Remembers that a story has been viewed, here and on the server. */
import { num } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdChatStoryRefresh } from '../lists/story-lists.ts'
import { isDeviceStory, kvdChatStoryOnServer, kvdChatStoryOwner, type Story } from '../lists/story-model.ts'
import { kvdChatStoryPreferences, rememberOwnerSeen, rememberSeen } from '../lists/story-preferences.ts'
import { isOwnStory } from '../lists/visible-stories.ts'

/** `owner` is for whom the viewer was opened. */
export async function kvdChatStoryMarkViewed(story: Story, owner: string): Promise<void> {
  if (!owner || owner !== kvdChatStoryOwner() || !story.id) return
  const onServer = kvdChatStoryOnServer() && !isDeviceStory(story)
  if (isOwnStory(story)) await acknowledgeViews(story, onServer)
  else if (onServer && story.seen !== true) await markSeen(story)
}

/** Its owner has seen how many have viewed it. */
async function acknowledgeViews({ id, view_count, owner_ack_count }: Story, onServer: boolean): Promise<void> {
  const views = num(view_count)
  if (views > (kvdChatStoryPreferences().ownerSeen[id] ?? -1)) {
    rememberOwnerSeen(id, views)
    kvdChatStoryRefresh()
  }
  const isKnown = Number.isSafeInteger(owner_ack_count) && owner_ack_count! >= views
  if (onServer && !isKnown) await api('story_mark_viewed', { id, acknowledge_view_count: views })
}

async function markSeen({ id }: Story): Promise<void> {
  if (!kvdChatStoryPreferences().seen.includes(id)) {
    rememberSeen(id)
    kvdChatStoryRefresh()
  }
  await api('story_mark_viewed', { id })
}
