/** Where members meet stories: the rail above the list, rings round faces, and the mark on the page of people. */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page as browser } from 'vitest/browser'
import '../../src/styles.css'
import { renderHeader } from '../../src/conversation/frame/header.ts'
import { chat } from '../../src/core/chat.ts'
import { doors } from '../../src/core/later.ts'
import { page } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { installStoryPresses } from '../../src/home/story-presses.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { kvdQxSyncDateSeparatorsV1 } from '../../src/message-view/times/date-separators.ts'
import { kvdChatStoryLoadList, kvdChatStoryRefresh } from '../../src/stories/lists/story-lists.ts'
import { kvdChatStory, type Story } from '../../src/stories/lists/story-model.ts'
import { installStoryAvatars } from '../../src/stories/rail/story-avatars.ts'
import { kvdChatStoryPruneThumbnailUrls, kvdChatStoryThumbnail } from '../../src/stories/viewer/story-covers.ts'
import { group, loseNetwork, message, now, openFirstConversation, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'
import { storyOf } from './story-fixtures.ts'

const open = vi.fn()
const pick = vi.fn()

beforeEach(() => {
  startPage()
  connectRooms({ renderHome })
  kvdChatHome.page = 'chats'
  // As a new page begins.
  Object.assign(kvdChatStory, { owner: '', items: [], loaded: false, uploadingOwner: '', status: '' })
  installStoryPresses()
  installStoryAvatars()
  Object.assign(doors, { kvdChatStoryOpen: open, kvdChatStoryPick: pick })
  vi.clearAllMocks()
})

const idOf = (letter: string): string => letter.repeat(32)

/** The newest first; each is a minute older than the one before. */
const listOf = (...stories: [id: string, owner: string, fields?: Partial<Story>][]): Story[] =>
  stories.map(([id, owner, fields], at) =>
    storyOf(owner, { id: idOf(id), created_at: now() - 60 * at - 60, ...fields }),
  )

const stateWith = (fields: Partial<State> = {}): State =>
  sampleState({ stories_supported: 1, admins: ['Anna', 'Bence', 'Réka', 'Kata'], ...fields })

/** Shows the list, and waits for the stories that the site tells. */
async function show(stories: Story[], fields: Partial<State> = {}): Promise<void> {
  site.answer('story_list', { ok: true, stories })
  chat.state = stateWith(fields)
  renderHome()
  await vi.waitFor(() => expect(kvdChatStory.loaded).toBe(true))
}

const find = (selector: string): HTMLElement => page.panel.querySelector<HTMLElement>(selector)!
const rail = (): string[] =>
  [...page.log.querySelectorAll('.kvdQxHomeStories > *')].map((part) => part.textContent!.replace(/\s+/g, ' ').trim())
const person = (name: string): HTMLElement => find(`.kvdQxHomeStories [data-kvd-presence-name="${name}"]`)
const opened = (): string[] => open.mock.calls.map(([{ id }]) => id[0])

test('members with stories stand first, and a press shows the oldest that is new, else the newest', async () => {
  const stories = listOf(['d', 'Réka', { seen: true }], ['c', 'Bence'], ['b', 'Bence'], ['a', 'Réka', { seen: true }])
  await show(stories, {
    online: { Bence: now(), Kata: now() },
    friendships: { Kata: 'accepted', Bence: 'accepted', Réka: 'accepted' },
  })
  expect(rail().slice(1)).toEqual(['RRéka', 'BBence', 'KKata'])
  expect(person('Bence').ariaLabel).toBe('Bence története')
  expect([...page.log.querySelectorAll('.kvdQxHomeStories .is-story-blue')]).toEqual([person('Bence')])
  person('Bence').click()
  person('Réka').click()
  expect(opened()).toEqual(['b', 'd'])

  person('Kata').click()
  await vi.waitFor(() => expect(site.asked('create_private')[0]?.body.target).toBe('Kata'))
  const hide = (name: string) => (kvdChatStory.items = stories.filter(({ owner }) => owner !== name))
  hide('Bence')
  kvdChatStoryRefresh()
  person('Bence').click()
  await vi.waitFor(() => expect(site.asked('create_private')[1]?.body.target).toBe('Bence'))
  hide('')
  kvdChatStoryRefresh()

  // The site of the tests has no pictures: what doesn't load leaves the face.
  await vi.waitFor(() => expect(find('.kvdQxHomeStories .kvdChatStoryThumbnail')).toBeNull())

  const faces = [...page.log.querySelectorAll('.kvdPelorixThreadBtn')].map(
    (row) => row.className.match(/is-story-\w+/)?.[0],
  )
  expect(faces).toEqual(['is-story-blue', 'is-story-seen'])
  const people = find('[data-chat-tab="people"]')
  expect([people.ariaLabel, people.classList.contains('has-new-story')]).toEqual(['Emberek, új történet', true])
  people.click()
  expect(rail()).toEqual(['A++ Történet', 'RRéka', 'BBence'])
  find('.kvdChatStoryCreate').click()
  expect(pick).toHaveBeenCalledOnce()

  for (const story of kvdChatStory.items) story.seen = true
  kvdChatStoryRefresh()
  expect([people.ariaLabel, people.classList.contains('has-new-story')]).toEqual(['Emberek', false])
})

test('a cover that could not load without a network is asked for again with it', async () => {
  await show(listOf(['a', 'Bence']), { friendships: { Bence: 'accepted' } })
  const cover = () => person('Bence').querySelector('.kvdChatStoryThumbnail')
  await vi.waitFor(() => expect(cover()).toBeNull())
  await loseNetwork()
  kvdQxNetMark(true)
  expect(cover()).not.toBeNull()
})

test('of hundreds who are here only the faces in view are fetched', async () => {
  const names = Array.from({ length: 300 }, (_, at) => `Tag ${at}`)
  await show([], { admins: names, online: Object.fromEntries(names.map((name) => [name, now()])) })
  const isShown = (name: string) => person(name).firstElementChild!.checkVisibility({ contentVisibilityAuto: true })
  await vi.waitFor(() => expect([isShown('Tag 0'), isShown('Tag 299')]).toEqual([true, false]))
})

test('the own story has a card, which shows the first that its owner has not seen, or that has new views', async () => {
  await show([])
  expect(rail()[0]).toContain('Történet létrehozása')
  find('.kvdChatStoryCaption').click()
  expect(pick).toHaveBeenCalledOnce()

  kvdChatStory.items = listOf(['c', 'Anna'], ['b', 'Anna'], ['a', 'Anna', { owner_ack_count: 2, view_count: 2 }])
  kvdChatStoryRefresh()
  expect(rail()[0]).toBe('AA törté\u00ADneted')
  const openCard = () => find('.kvdStoryCardOpen187').click()
  openCard()
  const [newest, middle] = kvdChatStory.items as [Story, Story, Story]
  Object.assign(middle, { owner_ack_count: 1, view_count: 3 })
  Object.assign(newest, { owner_ack_count: 0 })
  kvdChatStoryRefresh()
  openCard()
  Object.assign(middle, { owner_ack_count: 3 })
  kvdChatStoryRefresh()
  openCard()
  expect(opened()).toEqual(['b', 'b', 'a'])

  const changes = new MutationObserver(() => {})
  changes.observe(page.log, { subtree: true, childList: true, attributes: true, characterData: true })
  kvdChatStoryRefresh()
  expect(changes.takeRecords()).toEqual([])
  // Its owner is somebody else by now.
  kvdChatStory.owner = 'bence'
  openCard()
  expect(open).toHaveBeenCalledTimes(3)
})

test('on a phone on its side the faces leave room for conversations', async () => {
  await browser.viewport(740, 360)
  onTestFinished(() => browser.viewport(412, 892))
  await show(listOf(['a', 'Anna'], ['b', 'Bence'], ['c', 'Réka']), { online: { Kata: now() } })
  expect(find('.kvdStoryOwnCard187')).not.toBeNull()
  expect(find('.kvdQxHomeStories').offsetHeight).toBeLessThan(100)
})

test('while a story is being saved its place says so and takes no press', async () => {
  await show([])
  kvdChatStory.uploadingOwner = 'anna'
  kvdChatStory.status = 'Feltöltés a szerverre.'
  kvdChatStoryRefresh()
  const shortcut = [...page.log.querySelectorAll<HTMLButtonElement>('.kvdChatStoryShortcut button')]
  expect(shortcut.map(({ disabled }) => disabled)).toEqual([true, true, true])
  expect(find('.kvdChatStoryCaption').innerText).toBe('Feltöltés…')
  expect(find('.kvdChatStoryStatus').innerText).toBe('Feltöltés a szerverre.')
})

test('stories that come after the list move neither rows nor faces', async () => {
  const top = () => find('.kvdPelorixThreadBtn').getBoundingClientRect().top
  const places = () =>
    [...page.log.querySelectorAll<HTMLElement>('[data-kvd-presence-name]')].map(
      (face) => `${face.dataset.kvdPresenceName} ${face.getBoundingClientRect().left}`,
    )
  const names = () => places().map((place) => place.split(' ')[0])
  const online = { Kata: now() }
  let answer: ((list: object) => void) | undefined
  const later = () => new Promise<Record<string, unknown>>((resolve) => (answer = resolve as typeof answer))

  // Nobody has ever told this device: two rows stay free until the answer, whatever it is.
  localStorage.clear()
  site.answer('story_list', later)
  chat.state = stateWith({ online })
  renderHome()
  const before = top()
  expect(places()).toEqual([])
  await vi.waitFor(() => answer!({ ok: true, stories: [] }))
  await vi.waitFor(() => expect(places()).toHaveLength(1))
  expect([rail()[0], top()]).toEqual([expect.stringContaining('Történet létrehozása'), before])

  // Where the answer takes longer, those who are here stand there first, and then behind the stories.
  page.log.replaceChildren()
  Object.assign(kvdChatStory, { owner: '', items: [], loaded: false })
  localStorage.clear()
  answer = undefined
  renderHome()
  await vi.waitFor(() => expect(names()).toEqual(['Kata']))
  await vi.waitFor(() => answer!({ ok: true, stories: listOf(['d', 'Dani'], ['b', 'Réka']) }))
  await vi.waitFor(() => expect(names()).toEqual(['Dani', 'Réka', 'Kata']))

  // The next page knows them.
  site.answer('story_list', { ok: true, stories: listOf(['c', 'Anna'], ['b', 'Réka'], ['a', 'Bence', { seen: true }]) })
  await kvdChatStoryLoadList('anna')
  page.log.replaceChildren()
  Object.assign(kvdChatStory, { owner: '', items: [], loaded: false })
  answer = undefined
  site.answer('story_list', later)
  chat.state = stateWith({ online })
  renderHome()
  const faces = places()
  const [card] = rail()
  expect([faces.length, card]).toEqual([2, 'AA törté\u00ADneted'])
  // Who has gone meanwhile stays, and who has come stands behind.
  await vi.waitFor(() => answer!({ ok: true, stories: listOf(['d', 'Dani'], ['c', 'Anna'], ['b', 'Réka']) }))
  await vi.waitFor(() => expect(places()).toHaveLength(4))
  expect([places().slice(0, 2), top()]).toEqual([faces, before])
  expect(names()).toEqual(['Réka', 'Bence', 'Dani', 'Kata'])
  expect(person('Bence').dataset.story).toBeUndefined()

  // After a longer absence the news puts them in order, and a press in that moment opens nobody.
  followPage()
  const [hidden, clock] = [vi.spyOn(document, 'hidden', 'get'), vi.spyOn(Date, 'now')]
  for (const [isHidden, time] of [
    [true, Date.now()],
    [false, Date.now() + 120_000],
  ] as const) {
    hidden.mockReturnValue(isHidden)
    clock.mockReturnValue(time)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  kvdChatStoryRefresh()
  expect(names()).toEqual(['Dani', 'Réka', 'Kata'])
  person('Réka').click()
  expect(open).not.toHaveBeenCalled()
  clock.mockRestore()
  hidden.mockRestore()

  // Nobody expected its end, but who has scrolled doesn't notice.
  page.log.style.flex = '0 0 150px'
  page.log.scrollTop = 120
  const scrolled = top()
  kvdChatStory.items = []
  kvdChatStoryRefresh()
  expect(find('.kvdChatStoryShortcut')).not.toBeNull()
  expect(top()).toBeCloseTo(scrolled, 0)
})

test('in a conversation the faces of its members open their stories', async () => {
  await show(listOf(['c', 'Bence'], ['b', 'Bence'], ['a', 'Bence', { seen: true }]))
  openFirstConversation()
  chat.state = stateWith()
  renderHeader(true)
  for (const id of [1, 2, 3]) addMsg(message(id, { sender: id === 2 ? 'Anna' : 'Bence', was_unread_for_me: 1 }))
  addMsg(message(4, { was_unread_for_me: 1 }))
  kvdQxSyncDateSeparatorsV1(page.log)
  const faces = [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsgInner > .kvdPelorixAvatar')]
  expect(faces.map(({ role, ariaLabel }) => role && ariaLabel)).toEqual(['Bence története', null, 'Bence története'])

  faces[0]!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  const header = find('.kvdChatConversationAvatar')
  expect(header.className).toContain('is-story-blue')
  header.click()
  expect(opened()).toEqual(['b', 'b'])
  for (const story of kvdChatStory.items) story.seen = true
  kvdChatStoryRefresh()
  expect(header.className).not.toContain('is-story-blue')
  faces[2]!.click()
  expect(opened().at(-1)).toBe('a')

  kvdChatStory.items = []
  kvdChatStoryRefresh()
  expect([header.role, faces[2]!.role, faces[2]!.getAttribute('tabindex')]).toEqual([null, null, null])
  chat.currentConv = group(3, ['Bence'])
  renderHeader()
  expect(find('.kvdChatConversationAvatar')).toBeNull()
})

test('a cover that moves stands still on the home page', async () => {
  const still = vi.spyOn(URL, 'createObjectURL')
  const draw = vi.spyOn(CanvasRenderingContext2D.prototype, 'drawImage')
  const gif = await (await fetch('data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs=')).blob()
  await show([])
  kvdChatStory.items = listOf(['a', 'Anna', { file: gif, createdAt: Date.now(), name: 'a.gif' }])
  kvdChatStoryRefresh()
  const cover = find('.kvdChatStoryThumbnail')
  expect(getComputedStyle(cover).visibility).toBe('hidden')
  await vi.waitFor(() => expect(getComputedStyle(cover).visibility).toBe('visible'))
  expect(still.mock.calls.map(([file]) => (file as Blob).type)).toEqual(['image/gif', 'image/jpeg'])
  // From the element, the page would have to wait until it is decoded.
  expect(draw.mock.calls[0]![0]).toBeInstanceOf(ImageBitmap)
  still.mockRestore()
  draw.mockRestore()
})

test('a film without a still is shown by itself, silently, and addresses on the device are given back', () => {
  const [server, device] = listOf(
    ['b', 'Bence', { kind: 'video' }],
    ['a', 'Anna', { kind: 'video', file: new Blob(['film']) }],
  )
  const urls = new Map<string, string>()
  const waiting = kvdChatStoryThumbnail(device!, urls, true) as HTMLVideoElement
  expect([waiting.muted, waiting.src, waiting.dataset.storyPreviewSrc]).toEqual([
    true,
    '',
    `${urls.get(idOf('a'))}#t=0.15`,
  ])

  const tile = document.createElement('div')
  tile.append(kvdChatStoryThumbnail(server!, urls))
  tile.firstChild!.dispatchEvent(new Event('error'))
  expect((tile.firstChild as HTMLVideoElement).src).toMatch(/api=story_media&id=b+#t=0.15$/)
  tile.firstChild!.dispatchEvent(new Event('error'))
  expect(tile.firstChild).toBeNull()

  const giveBack = vi.spyOn(URL, 'revokeObjectURL')
  kvdChatStoryPruneThumbnailUrls(urls, new Set([idOf('a')]))
  expect([urls.size, giveBack.mock.calls.length]).toEqual([1, 0])
  kvdChatStoryPruneThumbnailUrls(urls)
  expect([urls.size, giveBack.mock.calls.length]).toEqual([0, 1])
  giveBack.mockRestore()
})
