/**
 * The list of stories comes after the conversations. That the member has one, and so a card above them, the device
 * remembers: no row moves when it comes.
 */
import { forget, recall, tryRemember } from '../../core/device/device-store.ts'
import { sessionHasEnded } from '../../core/wire/session-end.ts'
import { num } from '../../core/text.ts'
import { kvdChatStory, kvdChatStoryLifetime, kvdChatStoryOwner, kvdChatStoryTime } from './story-model.ts'
import { kvdChatStoryOwn } from './visible-stories.ts'

export const ownStoryKey = (): string => `talvenor-own-story-until:${kvdChatStoryOwner()}`

/** Nobody has told yet, but there should be one. */
export const expectsOwnStory = (): boolean => !kvdChatStory.loaded && num(recall(ownStoryKey())) > Date.now()

/** For after every change of the stories. */
export function rememberOwnStory(): void {
  if (!kvdChatStory.loaded || sessionHasEnded()) return
  const newest = kvdChatStoryOwn()
  const until = newest ? String(kvdChatStoryTime(newest) + kvdChatStoryLifetime) : ''
  if (recall(ownStoryKey()) === until) return
  if (until) tryRemember(ownStoryKey(), until)
  else forget(ownStoryKey())
}
