/**
 * The list of stories comes after the conversations. That the member has one, and so a card above them, the device
 * remembers: no row moves when it comes.
 */
import { forget, recall, tryRemember } from '../core/device-store.ts'
import { num } from '../core/text.ts'
import { kvdChatStory, kvdChatStoryLifetime, kvdChatStoryOwner, kvdChatStoryTime } from './story-model.ts'
import { kvdChatStoryOwn } from './visible-stories.ts'

const storeKey = (): string => `talvenor-own-story-until:${kvdChatStoryOwner()}`

/** Nobody has told yet, but there should be one. */
export const expectsOwnStory = (): boolean => !kvdChatStory.loaded && num(recall(storeKey())) > Date.now()

/** For after every change of the stories. */
export function rememberOwnStory(): void {
  if (!kvdChatStory.loaded) return
  const newest = kvdChatStoryOwn()
  const until = newest ? String(kvdChatStoryTime(newest) + kvdChatStoryLifetime) : ''
  if (recall(storeKey()) === until) return
  if (until) tryRemember(storeKey(), until)
  else forget(storeKey())
}
