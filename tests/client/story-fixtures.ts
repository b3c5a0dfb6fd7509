/** Stories, and the member who meets them: what their tests have in common. */
import { vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import type { State } from '../../src/core/records.ts'
import { kvdChatStorySync } from '../../src/stories/lists/story-lists.ts'
import { kvdChatStoryId, type ComposedStory, type Story } from '../../src/stories/lists/story-model.ts'
import { now, sampleState } from './fixtures.ts'

/** On a site that has stories, unless said otherwise. */
export function signIn(me = 'Anna', fields: Partial<State> = {}): void {
  chat.state = sampleState({ me, stories_supported: 1, stories_csrf: 'secret', ...fields })
  kvdChatStorySync()
}

/** What an earlier file's tests have kept on the device would be listed, too. */
export const forgetDeviceStories = (): Promise<unknown> =>
  new Promise((resolve, reject) => {
    const removal = indexedDB.deleteDatabase('talvenor-android-story-preview')
    removal.onsuccess = resolve
    removal.onerror = () => reject(removal.error)
  })

/** As the site lists it. */
export const storyOf = (owner: string, fields: Partial<Story> = {}): Story => ({
  id: kvdChatStoryId(),
  owner,
  kind: 'image',
  created_at: now() - 60,
  audience: 'all',
  members: [],
  ...fields,
})

/** Anna's, as it goes from the composer to where it is kept. */
export const storyFrom = (file: File, fields: Partial<ComposedStory> = {}): ComposedStory => ({
  owner: 'anna',
  id: kvdChatStoryId(),
  kind: 'image',
  file,
  name: file.name,
  audience: 'all',
  members: [],
  ...fields,
})

/** The site of the tests has no pictures: until the mocks are restored, one pixel stands for each. */
export function showPixels(): void {
  const pixel = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(function (this: Element) {
    this.setAttribute('src', pixel)
  })
}
