/** The archive of stories: what stands in it, and what it says when there is nothing to show. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import '../../src/later.css'
import { kvdChatStoryTransaction } from '../../src/stories/lists/device-stories.ts'
import { kvdChatStoryRefresh } from '../../src/stories/lists/story-lists.ts'
import { kvdChatStory, type Story } from '../../src/stories/lists/story-model.ts'
import { installStoryArchive, kvdChatStoryOpenArchive } from '../../src/stories/viewer/story-archive.ts'
import { breakDatabases, now, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'
import { forgetDeviceStories, showPixels, signIn, storyOf } from './story-fixtures.ts'
import { picture, videoFile } from './story-media.ts'

const day = 86_400
/**
 * The one id that keep() uses, so that the cleanup can delete the record without knowing which
 * test stored it.
 */
const device = 'd'.repeat(32)

installStoryArchive()

beforeEach(async () => {
  await forgetDeviceStories()
  startPage()
  connectRooms()
  signIn()
})

afterEach(async () => {
  // Runs before signing out, and also after tests that stored nothing.
  await kvdChatStoryTransaction('delete', 'anna', { id: device })
  signIn('')
  vi.restoreAllMocks()
})

/**
 * The id is one letter repeated, which lets shown() name a tile by the first letter of its id.
 */
const story = (letter: string, daysAgo: number, fields: Partial<Story> = {}): Story =>
  storyOf('Anna', { id: letter.repeat(32), created_at: now() - daysAgo * day, ...fields })

async function keep(daysAgo: number, file: Blob, kind: Story['kind'] = 'image'): Promise<void> {
  const createdAt = Date.now() - daysAgo * day * 1000
  // The server's time in seconds is blanked, so the age of a device record comes from createdAt in
  // milliseconds alone.
  const record = { ...story('d', 0), created_at: undefined, owner: 'anna', kind, createdAt, file, name: 'kep.png' }
  await kvdChatStoryTransaction('put', 'anna', record)
}

/**
 * Matches an open dialog only. A test that looks at the archive after it has closed must hold on
 * to the element.
 */
const archive = () => document.querySelector<HTMLElement>('.kvdChatStoryArchive[open]')!
const tiles = () => [...archive().querySelectorAll<HTMLElement>('.kvdChatStoryArchiveTile')]
const shown = () => tiles().map(({ dataset }) => dataset.storyId![0])
const status = () => archive().querySelector('[role="status"]')!.textContent
const whenLoaded = () => vi.waitFor(() => expect(status()).not.toBe('Betöltés…'))

test('own stories of server and device whose day is over, newest first, open in the viewer', async () => {
  showPixels()
  await keep(3, await videoFile(), 'video')
  site.answer('story_archive', {
    ok: true,
    stories: [
      story('a', 9),
      story('b', 2),
      story('c', 0.9),
      story('e', 4, { owner: 'Bence' }),
      story('f', 0, { created_at: 0 }),
      { id: 'x' },
    ],
  })
  kvdChatStoryOpenArchive()
  // A second opening while the first stands must not add another dialog.
  kvdChatStoryOpenArchive()
  expect(document.querySelectorAll('.kvdChatStoryArchive')).toHaveLength(1)
  await whenLoaded()
  // Ages of 2, 3 and 9 days give b, d, a, with the device's film sorted in between the server's.
  // Left out are c, whose day is not over at 0.9, e of another owner, f without a usable time, and
  // the entry that is only an id.
  expect([shown().join(''), status()]).toEqual(['bda', ''])
  const [newest, film] = tiles()
  expect(newest!.ariaLabel).toMatch(/^Történet · 20\d\d\. .+ \d?\d\. \d\d:\d\d$/)
  expect(film!.textContent).toContain('▶')
  // The film comes from the file on the device, so its source is a blob address that is set a
  // little later.
  await vi.waitFor(() => expect(film!.querySelector('video')!.src).toMatch(/^blob:/))

  newest!.click()
  expect(kvdChatStory.dialog!.archived).toBe(true)
  // As the viewer does after a deletion.
  kvdChatStory.archive!.items = []
  // The refresh draws the archive again from its items, and an emptied list gets the text for
  // having no expired stories.
  kvdChatStoryRefresh()
  expect([shown().length, status()]).toEqual([0, 'Még nincs lejárt történeted.'])
  kvdChatStory.dialog!.close()
})

test('one side is enough, and without any the archive says that it can’t be loaded', async () => {
  // The server fails and the device has nothing, so an empty archive would claim too much: the
  // message speaks of failure.
  site.answer('story_archive', { ok: false })
  kvdChatStoryOpenArchive()
  await whenLoaded()
  expect([status(), archive().querySelector('.kvdChatStoryArchiveGrid')!.childElementCount]).toEqual([
    'A történetarchívum nem tölthető be.',
    0,
  ])
  archive().querySelector('button')!.click()
  await vi.waitFor(() => expect(kvdChatStory.archive).toBeNull())

  // What the device has may be all there is.
  expectFailures()
  site.answer('story_archive', { ok: true, stories: [] })
  // Now the other way round: the server has answered with an empty list, but the device can't be
  // read.
  const broken = breakDatabases()
  kvdChatStoryOpenArchive()
  await whenLoaded()
  expect(status()).toBe('A történetarchívum nem tölthető be.')
  broken.mend()
  archive().querySelector('button')!.click()

  site.answer('story_archive', { ok: false })
  await keep(2, await picture(9, 16, 'teal'))
  await vi.waitFor(() => expect(kvdChatStory.archive).toBeNull())
  kvdChatStoryOpenArchive()
  await whenLoaded()
  // With one story to show, the server's failure is not mentioned.
  expect([shown(), status()]).toEqual([['d'], ''])
})

test('another account closes it, and the late answer is dropped; without a server nobody is asked', async () => {
  let answer: (reply: object) => void = () => {}
  site.answer('story_archive', () => new Promise((resolve) => (answer = resolve as typeof answer)))
  kvdChatStoryOpenArchive()
  const dialog = archive()
  // The request must have arrived before the state changes, or there would be no answer to hold
  // back.
  await vi.waitFor(() => expect(site.asked('story_archive')).toHaveLength(1))
  // The state loses its story support while the answer is still on its way.
  signIn('Anna', { stories_supported: 0 })
  answer({ ok: true, stories: [story('a', 2)] })
  await vi.waitFor(() => expect(kvdChatStory.archive).toBeNull())
  expect(dialog.querySelector('.kvdChatStoryArchiveTile')).toBeNull()

  await keep(2, await picture(9, 16, 'teal'))
  kvdChatStoryOpenArchive()
  await whenLoaded()
  // Still the one request from before: the second opening took everything from the device.
  expect([shown(), site.asked('story_archive').length]).toEqual([['d'], 1])
})
