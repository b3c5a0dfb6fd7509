/*
 * Checks from the outside which stories a member gets to see, out of the server's story_list
 * answers, the records kept on the device and the preferences stored per account. The lists are
 * installed once for all tests, and signing in is what makes them load. After that a test reads
 * the visible owners, the requests that reached the fake site, or what lies in localStorage and
 * IndexedDB. The page state, the preferences and the device store are shared, so the hooks reset
 * them around each test and give back the real clock. The last test builds a database of the older
 * layout by hand and watches it being moved.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { kvdChatStoryTransaction } from '../../src/stories/lists/device-stories.ts'
import {
  installStories,
  wakeStories,
  kvdChatStoryHidePeer,
  kvdChatStoryLoadList,
  kvdChatStoryLoadLocal,
  kvdChatStorySync,
  onStoriesChanged,
} from '../../src/stories/lists/story-lists.ts'
import { kvdChatStory, kvdChatStoryId, type DeviceStory, type Story } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryPreferences, kvdChatStoryStorePreferences } from '../../src/stories/lists/story-preferences.ts'
import {
  kvdChatStoryBlue,
  kvdChatStoryHasUnread,
  kvdChatStoryItemsFor,
  kvdChatStoryOwn,
  kvdChatStoryUnreadOwners,
  kvdChatStoryVisible,
  kvdChatStoryWatched,
} from '../../src/stories/lists/visible-stories.ts'
import { kvdChatStoryMarkViewed } from '../../src/stories/viewer/story-views.ts'
import { atOnce } from './at-once.ts'
import { group, now, sampleState, site, startPage } from './fixtures.ts'
import { followPage } from './rooms.ts'
import { forgetDeviceStories, signIn, storyOf } from './story-fixtures.ts'

const database = 'talvenor-android-story-preview'
/**
 * In seconds, like created_at of the server's stories. The device's createdAt counts milliseconds,
 * so ages are multiplied by 1000 there.
 */
const day = 86_400

const changes = vi.fn()
onStoriesChanged(changes)
installStories()
followPage([wakeStories], [kvdChatStorySync])

/**
 * The handlers are set in the same turn in which the request was made, so no event can be missed.
 * A blocked request settles neither way until the connection that blocks it closes.
 */
const finished = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

// The listener is cleared last, so that changes reported while signing out are not counted in the
// test.
beforeEach(async () => {
  startPage()
  await forgetDeviceStories()
  page.panel.dataset.chatHomePage = 'chats'
  signIn('')
  changes.mockClear()
})

afterEach(() => {
  vi.useRealTimers()
  signIn('')
})

/**
 * Carries both times: created_at from the server's shape and createdAt in milliseconds, which
 * callers set to make a record old or new. The owner is given as the lower-case account key.
 */
const kept = (owner: string, createdAt: number): DeviceStory => ({
  ...storyOf(owner),
  createdAt,
  file: new Blob(['kép'], { type: 'image/png' }),
  name: 'kep.png',
})

/** Anna is signed in and the server has these stories. */
async function listed(...stories: unknown[]): Promise<void> {
  // The answer has to stand before signing in, because signing in already sends the request.
  site.answer('story_list', { ok: true, stories })
  signIn('Anna')
  // Waits for the flag and not for a story, since the list may rightly be empty.
  await vi.waitFor(() => expect(kvdChatStory.loaded).toBe(true))
}

const owners = (): string[] => kvdChatStoryVisible().map(({ owner }) => owner)

test('whole, active stories of people who are not muted show, and none while an account changes', async () => {
  // Three of the seven entries survive. A story exactly one day old is over, while one with 30
  // seconds left still shows. The id "ABC", the kind "audio" and the null are dropped without
  // taking the rest of the list with them.
  await listed(
    storyOf('Bence'),
    storyOf('Réka'),
    storyOf('Dani', { created_at: now() - day }),
    storyOf('Kata', { created_at: now() - day + 30 }),
    { ...storyOf('Lilla'), id: 'ABC' },
    { ...storyOf('Máté'), kind: 'audio' },
    null,
  )
  expect(owners()).toEqual(['Bence', 'Réka', 'Kata'])
  expect(kvdChatStoryItemsFor('bence')).toHaveLength(1)
  // Muting compares names without regard to case, and the unread owners come back as lower-case
  // keys.
  kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), muted: ['RÉKA'] })
  expect([...kvdChatStoryUnreadOwners()]).toEqual(['bence', 'kata'])
  expect(kvdChatStoryHasUnread()).toBe(true)

  chat.state = sampleState({ stories_supported: 0 })
  expect(owners()).toEqual([])
  // The state names another member while the loaded stories and settings still belong to the
  // first. Until the switch is done nothing shows, the settings read as empty, and storing is
  // refused with false instead of landing under the wrong account.
  chat.state = sampleState({ me: 'Bence', stories_supported: 1 })
  expect(owners()).toEqual([])
  expect(kvdChatStoryPreferences().muted).toEqual([])
  expect(kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), muted: ['Anna'] })).toBe(false)
})

test('a ring is blue while there is something new behind it', async () => {
  await listed()
  const seenHere = storyOf('Bence', { seen: false })
  const ackedHere = storyOf('anna', { view_count: 3, owner_ack_count: 5 })
  kvdChatStoryStorePreferences({
    ...kvdChatStoryPreferences(),
    seen: [seenHere.id],
    ownerSeen: { [ackedHere.id]: 3 },
  })
  // A story of someone else stops being blue when the server or this device has noted it as seen.
  // For an own story the views count: 3 views are covered by 5 acknowledged and 3 noted here, but
  // 6 exceed both, so the ring turns blue again.
  const cases: [Story, blue: boolean, watched: boolean][] = [
    [storyOf('Bence'), true, false],
    [storyOf('Bence', { seen: true }), false, true],
    [seenHere, false, true],
    [storyOf('Anna'), true, false],
    [storyOf('Anna', { view_count: 0, owner_ack_count: 0 }), false, true],
    [storyOf('Anna', { view_count: 1, owner_ack_count: 0 }), true, true],
    [ackedHere, false, true],
    [{ ...ackedHere, view_count: 6 }, true, true],
  ]
  // The table is compared with itself after both functions have filled in their columns, so a
  // failure shows the story it concerns.
  expect(cases.map(([one]) => [one, kvdChatStoryBlue(one), kvdChatStoryWatched(one)])).toEqual(cases)
})

test('of stored preferences only what makes sense is read', async () => {
  // Two more than the 128 that are kept, so the two oldest must go.
  const ids = Array.from({ length: 130 }, kvdChatStoryId)
  const stored = {
    audience: 'everyone',
    muted: [' Bence ', 7, 'BENCE', ''],
    notificationDot: 'no',
    seen: [...ids, 5],
    ownerSeen: { ...Object.fromEntries(ids.map((id, views) => [id, views])), short: 1, [kvdChatStoryId()]: -1 },
  }
  localStorage.setItem('talvenor-story-settings:anna', JSON.stringify(stored))
  await listed()
  const read = kvdChatStoryPreferences()
  // An unknown audience falls back to the narrowest one. Muted names are trimmed, lose their
  // duplicates in other case, and anything that is no name is dropped.
  expect(read).toMatchObject({ audience: 'private', members: [], muted: ['Bence'], notificationDot: true })
  expect(read.seen).toEqual(ids.slice(2))
  expect(Object.keys(read.ownerSeen)).toEqual(ids.slice(2))

  // This is the oldest entry left, with 2 views. Marking it again moves it to the newest end with
  // 500, so the next new entry pushes out ids[3] instead, and ids[4] keeps its 4.
  const oldest = storyOf('Anna', { id: ids[2], view_count: 500, owner_ack_count: 500 })
  await kvdChatStoryMarkViewed(oldest, 'anna')
  await kvdChatStoryMarkViewed(storyOf('Anna'), 'anna')
  const { ownerSeen } = JSON.parse(localStorage.getItem('talvenor-story-settings:anna')!)
  expect(Object.keys(ownerSeen)).toHaveLength(128)
  expect(ownerSeen).toMatchObject({ [ids[2]!]: 500, [ids[4]!]: 4 })
  expect(ownerSeen).not.toHaveProperty(ids[3]!)
})

test('settings that were changed in another tab are not taken back here', async () => {
  await listed(storyOf('Bence'))
  const key = 'talvenor-story-settings:anna'
  const changed = { audience: 'private', muted: ['Bence'] }
  // Puts a differing audience into this tab's settings first. If marking a view wrote from that
  // older copy, "all" would come back.
  kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), audience: 'all' })
  localStorage.setItem(key, JSON.stringify(changed))
  // Browsers send this event only to the other tabs, so the test has to dispatch it itself.
  dispatchEvent(new StorageEvent('storage', { key }))
  expect(owners()).toEqual([])
  await kvdChatStoryMarkViewed(storyOf('Réka'), 'anna')
  expect(JSON.parse(localStorage.getItem(key)!)).toMatchObject(changed)
})

test('the server hears of a view that it does not know yet', async () => {
  await listed()
  const own = storyOf('Anna', { view_count: 2, owner_ack_count: 2 })
  const others = storyOf('Bence')
  // Four views that need no request: an own story whose 2 views are acknowledged, one already
  // seen, one marked for an account that is not signed in, and one that is only on the device.
  await kvdChatStoryMarkViewed(own, 'anna')
  await kvdChatStoryMarkViewed(storyOf('Bence', { seen: true }), 'anna')
  await kvdChatStoryMarkViewed(others, 'bence')
  await kvdChatStoryMarkViewed(kept('anna', Date.now()), 'anna')
  expect(site.asked('story_mark_viewed')).toEqual([])

  await kvdChatStoryMarkViewed({ ...own, view_count: 3 }, 'anna')
  await kvdChatStoryMarkViewed(others, 'anna')
  expect(site.asked('story_mark_viewed').map(({ body }) => body)).toMatchObject([
    { id: own.id, acknowledge_view_count: 3 },
    { id: others.id },
  ])
  expect(kvdChatStoryPreferences().seen).toEqual([others.id])
})

test('the list is asked for every 15 seconds while stories can be seen', async () => {
  // The fake clock must be in place before signing in, or the timers of the list would run on the
  // real one.
  vi.useFakeTimers()
  site.answer('story_list', () => atOnce({ ok: true, stories: [storyOf('Bence'), storyOf('Anna')] }))
  signIn('Anna')
  kvdChatStorySync()
  await vi.advanceTimersByTimeAsync(14_000)
  // A sync after 14 seconds asks for nothing; the second request comes when the full 15 have
  // passed.
  kvdChatStorySync()
  expect(site.asked('story_list')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1000)
  expect(site.asked('story_list')).toHaveLength(2)
  expect(owners()).toEqual(['Bence', 'Anna'])

  site.answer('story_list', () => atOnce({ ok: false, err: 'db_busy' }))
  await vi.advanceTimersByTimeAsync(15_000)
  // A failed answer takes away the stories of others, but the own one stays.
  expect(owners()).toEqual(['Anna'])

  // Back in the network nobody waits for the next turn.
  site.answer('story_list', () => atOnce({ ok: true, stories: [storyOf('Bence'), storyOf('Anna')] }))
  window.dispatchEvent(new Event('online'))
  kvdChatStorySync()
  await vi.advanceTimersByTimeAsync(10)
  expect(owners()).toEqual(['Bence', 'Anna'])

  Object.assign(chat, { current: 3, currentConv: group(3, ['Bence']) })
  await vi.advanceTimersByTimeAsync(60_000)
  // One request at sign-in, one each after 15 and 30 seconds, and one on coming online. With a
  // chat open the following minute adds none.
  expect(site.asked('story_list')).toHaveLength(4)
})

test('a list that has not changed is answered by a word, as long as it is still the one on screen', async () => {
  const stories = [storyOf('Bence'), storyOf('Réka')]
  site.answer('story_list', ({ query }) =>
    query.get('story_fingerprint') === 'f1'
      ? { ok: true, unchanged: 1, story_fingerprint: 'f1' }
      : { ok: true, stories, story_fingerprint: 'f1' },
  )
  signIn('Anna')
  await vi.waitFor(() => expect(owners()).toEqual(['Bence', 'Réka']))
  const named = () => site.asked('story_list').at(-1)!.query.get('story_fingerprint')
  await kvdChatStoryLoadList('anna')
  expect([named(), owners()]).toEqual(['f1', ['Bence', 'Réka']])
  // What was taken away here, the site may know better.
  kvdChatStoryHidePeer('bence')
  await kvdChatStoryLoadList('anna')
  // Hiding a peer makes the list here differ from the one the fingerprint stands for. The next
  // request therefore names none and gets the whole list, instead of the short answer that would
  // keep the gap.
  expect([named(), owners()]).toEqual([null, ['Bence', 'Réka']])
})

test('a story leaves at the moment its day is over', async () => {
  vi.useFakeTimers()
  site.answer('story_list', () => atOnce({ ok: true, stories: [storyOf('Bence', { created_at: now() - day + 5 })] }))
  signIn('Anna')
  await vi.advanceTimersByTimeAsync(100)
  expect(owners()).toEqual(['Bence'])
  changes.mockClear()
  await vi.advanceTimersByTimeAsync(5000)
  expect(changes).toHaveBeenCalled()
  expect(owners()).toEqual([])
  // The 5 seconds end before the next request is due, so the story left by the clock alone.
  expect(site.asked('story_list')).toHaveLength(1)
})

test('a blocked member is gone at once, whatever an older answer says', async () => {
  const stories = [storyOf('Bence'), storyOf('Réka')]
  await listed(...stories)
  let answer = (): void => {}
  // The resolver is caught when the request reaches the site, which has to happen before answer()
  // is called; until then it does nothing and the load would wait forever.
  site.answer('story_list', () => new Promise((resolve) => (answer = () => resolve({ ok: true, stories }))))
  const loaded = kvdChatStoryLoadList('anna')
  kvdChatStoryHidePeer('bence')
  answer()
  await loaded
  expect(owners()).toEqual(['Réka'])
})

test('another account closes what is open and sees its own stories only', async () => {
  const own = kept('anna', Date.now() - 1000)
  await kvdChatStoryTransaction('put', 'anna', own)
  await kvdChatStoryTransaction('put', 'bence', kept('bence', Date.now()))
  signIn('Anna', { stories_supported: 0 })
  await vi.waitFor(() => expect(kvdChatStoryOwn()?.id).toBe(own.id))
  // Without support on the server the device's own stories still show, and nobody is asked.
  expect(site.asked('story_list')).toEqual([])

  const composer = document.createElement('dialog')
  page.panel.append(composer)
  composer.showModal()
  Object.assign(kvdChatStory, { composer, status: 'A történet mentve.' })
  signIn('Bence', { stories_supported: 0 })
  expect(composer.open).toBe(false)
  expect(kvdChatStory.status).toBe('')
  // Nothing of the first account remains in the same turn; the second one's stories follow once
  // the database has answered.
  expect(owners()).toEqual([])
  await vi.waitFor(() => expect(owners()).toEqual(['bence']))
  kvdChatStory.composer = null
})

test('the state that follows its copy closes nothing, and only then others’ stories come', async () => {
  signIn('Anna', { _offline_cached: 1 })
  const composer = document.createElement('dialog')
  page.panel.append(composer)
  composer.showModal()
  kvdChatStory.composer = composer
  expect(site.asked('story_list')).toEqual([])
  await listed(storyOf('Bence'))
  expect([owners(), composer.open]).toEqual([['Bence'], true])
  composer.close()
  kvdChatStory.composer = null
})

test('the device lists by age, and a deleted story is gone', async () => {
  const ages = [day + 5, 60, day * 3, 5]
  // Stored out of order, so the sorting can't come from the order of writing. Ages of 5 and 60
  // seconds are listed, those of 86405 and 259200 go to the archive, newest first in both.
  const [expired, older, oldest, newest] = ages.map((age) => kept('anna', Date.now() - age * 1000))
  for (const one of [expired, older, oldest, newest]) await kvdChatStoryTransaction('put', 'anna', one)
  const idsOf = async (operation: 'list' | 'archive') =>
    (await kvdChatStoryTransaction(operation, 'anna')).map(({ id }) => id)
  expect(await idsOf('list')).toEqual([newest!.id, older!.id])
  expect(await idsOf('archive')).toEqual([expired!.id, oldest!.id])
  signIn('Anna', { stories_supported: 0 })
  await kvdChatStoryLoadLocal('anna', 'delete', newest)
  expect(kvdChatStoryVisible().map(({ id }) => id)).toEqual([older!.id])
})

test('stories of the first layout move to the new one; a page that holds the old one is told', async () => {
  const opening = indexedDB.open(database, 1)
  opening.onupgradeneeded = () => {
    const old = opening.result.createObjectStore('stories', { keyPath: 'owner' })
    const { file } = kept('anna', 0)
    // Only the first record is whole. The others lack a file or a time, and the move has to get
    // past them.
    old.add({ owner: 'anna', file, created_at: now() - 60 })
    old.add({ owner: 'bence', created_at: now() })
    old.add({ owner: 'dani', file })
  }
  const connection = await finished(opening)
  // The open connection of version 1 blocks the upgrade, which is reported as an error instead of
  // waiting silently.
  await expect(kvdChatStoryTransaction('list', 'anna')).rejects.toThrow('Story storage is busy')
  connection.close()
  const [moved, ...others] = await vi.waitFor(async () => {
    const stories = await kvdChatStoryTransaction('list', 'anna')
    expect(stories).not.toEqual([])
    return stories
  })
  expect(moved!.id).toMatch(/^[0-9a-f]{32}$/)
  expect(others).toEqual([])
  // Opened without a version, so it takes the database as the move has left it.
  const after = await finished(indexedDB.open(database))
  expect([...after.objectStoreNames]).toEqual(['storyItems'])
  after.close()
})
