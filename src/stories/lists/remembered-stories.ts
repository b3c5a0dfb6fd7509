/**
 * The list of stories comes after the conversations. The device remembers the last one: the faces above the list are
 * there with it, in their places and with their rings, and no row moves.
 */
import { forget, recall, tryRemember } from '../../core/device/device-store.ts'
import { isRecord, num, parseJson } from '../../core/text.ts'
import { sessionHasEnded } from '../../core/wire/session-end.ts'
import {
  isDeviceStory,
  kvdChatStory,
  kvdChatStoryLifetime,
  kvdChatStoryOwner,
  kvdChatStoryServerItem,
  kvdChatStoryTime,
  type Story,
} from './story-model.ts'
import { kvdChatStoryOwn } from './visible-stories.ts'

interface Memory {
  /** Those of the server; what lies on the device is there as fast. */
  stories: Story[]
  /** The end of the last own story that lies on this device, in ms. */
  ownUntil: number
}

/** In characters: those that didn't fit come with the list. */
const longest = 60_000

export const rememberedStoriesKey = (): string => `talvenor-stories:${kvdChatStoryOwner()}`

/** Undefined when this device has never been told. */
export function rememberedStories(): Memory | undefined {
  const memory = parseJson(recall(rememberedStoriesKey()))
  if (!isRecord(memory) || !Array.isArray(memory.stories)) return undefined
  return { stories: memory.stories.filter(kvdChatStoryServerItem), ownUntil: num(memory.ownUntil) }
}

/** For after every change of the stories. */
export function rememberStories(): void {
  const { loaded, cutOff, items } = kvdChatStory
  if (!loaded || cutOff || sessionHasEnded()) return
  const own = kvdChatStoryOwn()
  const ownUntil = own && isDeviceStory(own) ? kvdChatStoryTime(own) + kvdChatStoryLifetime : 0
  let room = longest
  const stories = items.filter((story) => (room -= JSON.stringify(story).length) > 0)
  const text = JSON.stringify({ stories, ownUntil } satisfies Memory)
  if (recall(rememberedStoriesKey()) === text) return
  // An old list would be worse than none.
  if (!tryRemember(rememberedStoriesKey(), text)) forget(rememberedStoriesKey())
}
