/**
 * The stories that lie on this device, of every account that has signed in here. A connection lives for one operation
 * only: an idle one would be in the way of another page that brings a newer layout.
 */
import { endOf, type DatabaseLayout, withDatabase } from '../../core/database.ts'
import { isDeviceStory, kvdChatStoryId, kvdChatStoryLifetime, kvdChatStoryTime } from './story-model.ts'
import type { DeviceStory, Story } from './story-model.ts'

const layout: DatabaseLayout = {
  name: 'talvenor-android-story-preview',
  version: 3,
  openMs: 8000,
  busy: 'Story storage is busy',
  upgrade,
}

export type StoryOperation = 'list' | 'archive' | 'put' | 'delete'

/**
 * Writes what there is to write, and answers the owner's stories, newest first: those that are over for "archive", else
 * the others. What is answered is stored.
 */
export async function kvdChatStoryTransaction(
  operation: StoryOperation,
  owner: string,
  record?: DeviceStory | { id: string },
): Promise<DeviceStory[]> {
  return withDatabase(layout, async (database) => {
    const writes = operation === 'put' || operation === 'delete'
    const transaction = database.transaction('storyItems', writes ? 'readwrite' : 'readonly')
    const stories = transaction.objectStore('storyItems')
    if (operation === 'put') stories.put(record)
    if (operation === 'delete') stories.delete(record!.id)
    const rows = stories.index('owner_created').getAll(rangeOf(operation, owner))
    await endOf(transaction)
    return (rows.result as Story[]).filter(isDeviceStory).reverse()
  })
}

function rangeOf(operation: StoryOperation, owner: string): IDBKeyRange {
  const dayAgo = Date.now() - kvdChatStoryLifetime
  if (operation === 'archive') return IDBKeyRange.bound([owner, 0], [owner, dayAgo])
  return IDBKeyRange.bound([owner, dayAgo], [owner, Number.MAX_SAFE_INTEGER], true)
}

function upgrade(database: IDBDatabase, transaction: IDBTransaction): void {
  const known = database.objectStoreNames
  const stories = known.contains('storyItems')
    ? transaction.objectStore('storyItems')
    : database.createObjectStore('storyItems', { keyPath: 'id' })
  if (!stories.indexNames.contains('owner')) stories.createIndex('owner', 'owner')
  if (!stories.indexNames.contains('owner_created')) stories.createIndex('owner_created', ['owner', 'createdAt'])
  if (known.contains('stories')) moveOldStories(database, transaction.objectStore('stories'), stories)
}

/** The first layout had one story for each member, without an id. */
function moveOldStories(database: IDBDatabase, from: IDBObjectStore, to: IDBObjectStore): void {
  const walk = from.openCursor()
  walk.onsuccess = () => {
    if (!walk.result) return database.deleteObjectStore(from.name)
    const story: Story = walk.result.value
    const createdAt = kvdChatStoryTime(story)
    if (story.owner && isDeviceStory(story) && createdAt > 0) to.add({ ...story, id: kvdChatStoryId(), createdAt })
    walk.result.continue()
  }
}
