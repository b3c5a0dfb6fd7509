/** Where stories begin: the creator with the phone’s pictures, the camera’s door, and the gallery after the last story. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { page, pageGlobal, publish } from '../../src/core/page.ts'
import { kvdChatStoryLoadLocal } from '../../src/stories/lists/story-lists.ts'
import { kvdChatStory, type PickedStoryMedia, type Story } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryRecentOutroPhotos, kvdChatStoryRememberOutroPhoto } from '../../src/stories/making/outro-photos.ts'
import { storyCameraFile } from '../../src/stories/making/story-camera-door.ts'
import { installStoryCreator, kvdChatStoryPick } from '../../src/stories/making/story-creator.ts'
import { kvdChatStoryOpen } from '../../src/stories/viewer/story-viewer.ts'
import type { StoryCameraOptions } from '../../src/story-camera/camera/camera-185.ts'
import { chooseFile, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'
import { forgetDeviceStories, showPixels, signIn, storyOf } from './story-fixtures.ts'
import { picture } from './story-media.ts'

const jpeg = '/9j/4AAQSkZJRg=='
/**
 * Kept because one test deletes it from the prototype.
 */
const { showModal } = HTMLDialogElement.prototype
let file: File

/** The camera’s module, as far as the creator knows it. */
beforeAll(() => {
  // A module is loaded once per page, so the stub cannot be exchanged between tests. It looks up
  // window.openTestCamera at each call instead, and each test publishes its own. The import map
  // has to be in the document before the creator first imports the camera.
  const camera = 'data:text/javascript,export const openStoryCamera = (options) => window.openTestCamera(options)'
  const map = document.createElement('script')
  map.type = 'importmap'
  map.textContent = JSON.stringify({ imports: { [storyCameraFile('camera-story')]: camera } })
  document.head.append(map)
})

beforeEach(async () => {
  await forgetDeviceStories()
  startPage()
  connectRooms()
  installStoryCreator()
  // Removes the phone app that an earlier test may have published; without one, the creator works
  // as in a plain browser.
  publish('PelorixNative', undefined)
  file = new File([await picture(60, 80, 'teal')], 'kep.png', { type: 'image/png' })
  signIn()
})

afterEach(() => {
  signIn('')
  vi.restoreAllMocks()
  // restoreAllMocks brings back spies, not a deleted method, so this is put back by hand.
  HTMLDialogElement.prototype.showModal = showModal
})

/**
 * Null also for a creator that is still in the document but closed.
 */
const creator = () => document.querySelector<HTMLDialogElement>('body > .kvdChatStoryCreator[open]')
const find = <T extends HTMLElement>(selector: string) => document.querySelector<T>(selector)!
const tiles = () => [...document.querySelectorAll<HTMLElement>('.kvdChatStoryOutroPhoto')]
const choose = () => find('.kvdChatStoryOutroChoose')
/**
 * Looks inside the open dialog, so it finds the input of the creator or of the gallery after the
 * stories, not the hidden one in the panel.
 */
const input = () => find<HTMLInputElement>('dialog[open] input[type="file"]')

test('the creator is whole when the press returns, takes a file, and gives the Back key back', async () => {
  const pageBack = vi.fn(() => 'of the page')
  publish('kvdPelorixHandleNativeBack', pageBack)
  // Looks the handler up at each press, as it changes while the creator opens and closes.
  const back = () => pageGlobal<() => unknown>('kvdPelorixHandleNativeBack')!()
  kvdChatStoryPick()
  // A second press while the creator is open must not add another.
  kvdChatStoryPick()
  expect(document.querySelectorAll('.kvdChatStoryCreator')).toHaveLength(1)
  expect(creator()!.querySelector('.kvdChatStoryOutroGallery [aria-label="Kamera"]')).not.toBeNull()
  expect(document.activeElement?.ariaLabel).toBe('Vissza')

  // Keeps the creator's own handler. Someone may still hold it after the creator has closed, and
  // then it must pass the press on to the page's handler.
  const hook = pageGlobal<() => unknown>('kvdPelorixHandleNativeBack')!
  expect([back(), creator()]).toEqual(['thread_closed', null])
  expect(hook()).toBe('of the page')
  // The page's handler returns to its place a little later, not within the press itself.
  await vi.waitFor(() => expect(pageGlobal('kvdPelorixHandleNativeBack')).toBe(pageBack))

  kvdChatStoryPick()
  // A file that is no story leaves the creator open, so the next choice goes through the same
  // dialog.
  chooseFile(input(), new File(['words'], 'level.txt', { type: 'text/plain' }))
  expect(kvdChatStory.composer).toBeNull()
  chooseFile(input(), file)
  expect([creator(), kvdChatStory.composer?.open]).toEqual([null, true])
})

test('a browser without modal dialogs gets the file chooser alone, for the member who opened it', () => {
  Reflect.deleteProperty(HTMLDialogElement.prototype, 'showModal')
  // Keeps the browser's file chooser from opening, and records which element was clicked.
  const opened = vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
  kvdChatStoryPick()
  const hidden = page.panel.querySelector<HTMLInputElement>(':scope > #kvdChatStoryFile')!
  expect(opened.mock.instances).toEqual([hidden])
  // The member is noted when the chooser opens, since another may be signed in by the time a file
  // comes back. Cancelling forgets the note.
  expect([creator(), kvdChatStory.selectionOwner]).toEqual([null, 'anna'])
  hidden.dispatchEvent(new Event('cancel'))
  expect(kvdChatStory.selectionOwner).toBe('')
})

/** A phone app that answers when the test wants it to. */
function phone() {
  const app = {
    prepareStoryGallery: vi.fn(),
    requestStoryOutroGallery: vi.fn((_token: string, _width: number) => true),
    loadMoreStoryOutroGallery: vi.fn((_token: string) => true),
    chooseStoryOutroPhoto: vi.fn((_token: string, _index: number) => true),
    clearStoryOutroPhotos: vi.fn((_token: string) => {}),
  }
  publish('PelorixNative', app)
  // The token of the latest request, as a reopened or shown page asks with a new one.
  const token = () => app.requestStoryOutroGallery.mock.lastCall![0]
  // The rest comes last, so a test can replace even the token and play an answer to another
  // request.
  const answer = (photos: unknown[], rest: object = {}) =>
    window.dispatchEvent(
      new CustomEvent('kvd:story-outro-photos', { detail: { requestToken: token(), photos, ...rest } }),
    )
  // The spies are the same ones that were published, so changing what one returns also changes the
  // phone app.
  return { ...app, token, answer }
}

const photos = (count: number, from = 0) => Array.from({ length: count }, (_, at) => ({ index: from + at, jpeg }))

test('the phone’s pictures come in pages, and what is not one is left out', () => {
  const app = phone()
  kvdChatStoryPick()
  // The width is a third of 408 in device pixels: 136 on a plain screen, 272 at a ratio of 2.
  expect(app.requestStoryOutroGallery.mock.lastCall).toEqual([
    expect.stringMatching(/^[0-9a-f]{32}$/),
    Math.ceil((408 / 3) * devicePixelRatio),
  ])
  // An answer with another token is dropped, and the button for choosing a file stays.
  app.answer(photos(8), { requestToken: 'another' })
  expect([tiles().length, choose().hidden]).toEqual([0, false])

  // Of the eight pictures six become tiles, and the button gives way to them. More are promised,
  // but nothing further is asked for yet.
  app.answer(photos(8), { complete: false, more: true })
  expect([tiles().length, choose().hidden]).toEqual([6, true])
  expect(app.loadMoreStoryOutroGallery).not.toHaveBeenCalled()
  // One is already shown, one has a negative index, one is empty and no video, one is a character
  // too long, and one has a character that does not belong in base64. None of them adds a tile.
  const odd = [
    { index: 5, jpeg },
    { index: -1, jpeg },
    { index: 20, jpeg: '' },
    { index: 21, jpeg: jpeg.padEnd(87_385, 'A') },
    { index: 22, jpeg: `${jpeg}"` },
  ]
  app.answer(odd, { complete: false })
  expect(tiles()).toHaveLength(6)
  // A video may come without a picture, because its length makes it known as one. Lengths are cut
  // to whole seconds, so 59,900 ms is 00:59, and an hour stays 60:00. Under a second an icon
  // replaces the time. The last picture has 87,384 characters, the longest that is taken.
  app.answer([
    { index: 30, jpeg: '', durationMs: 59_900 },
    { index: 31, jpeg, durationMs: 3_600_000 },
    { index: 32, jpeg, durationMs: 400 },
    { index: 33, jpeg: jpeg.padEnd(87_384, 'A') },
  ])
  const [untold, long, short, largest] = tiles().slice(6)
  expect(untold!.querySelector('.kvdChatStoryOutroVideoPlaceholder')).not.toBeNull()
  expect([untold, long].map((tile) => tile!.textContent.trim())).toEqual(['00:59', '60:00'])
  expect(short!.querySelector('.kvdChatStoryOutroDuration svg')).not.toBeNull()
  expect([short, largest].map((tile) => tile!.ariaLabel)).toEqual(['Videó kiválasztása', 'Fénykép kiválasztása'])
})

test('the next page is asked for within a row of the end, and a hidden page gives all back', async () => {
  const app = phone()
  kvdChatStoryPick()
  // Five answers of six pictures, of which the last completes the page. Even then nothing more is
  // requested until the member scrolls.
  for (let at = 0; at < 30; at += 6) app.answer(photos(6, at), { complete: at === 24, more: true })
  expect(app.loadMoreStoryOutroGallery).not.toHaveBeenCalled()
  const grid = find('.kvdChatStoryOutroGrid')
  grid.scrollTop = grid.scrollHeight
  // Compares the whole list of calls, so a scroll that asked twice would fail here.
  await vi.waitFor(() => expect(app.loadMoreStoryOutroGallery.mock.calls).toEqual([[app.token()]]))

  const first = app.token()
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  // The hidden page returns the pictures under the token they came with and empties the grid. When
  // it is shown again it starts over with a new request.
  expect(app.clearStoryOutroPhotos.mock.calls).toEqual([[first]])
  expect([tiles().length, choose().hidden]).toEqual([0, false])
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event('visibilitychange'))
  expect(app.token()).not.toBe(first)
})

test('a picture of the phone is the answer to one file chooser, which may end without a word', async () => {
  const app = phone()
  const opened = vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
  kvdChatStoryPick()
  app.answer(photos(2))
  // The second tile is pressed while the first choice is still open, and must not start another.
  tiles()[1]!.click()
  tiles()[0]!.click()
  expect(app.chooseStoryOutroPhoto.mock.calls).toEqual([[app.token(), 1]])
  expect([opened.mock.calls.length, app.prepareStoryGallery.mock.calls.length]).toEqual([1, 0])

  // Losing and regaining the focus is all the page sees when a chooser ends with neither a file
  // nor a cancel event.
  window.dispatchEvent(new Event('blur'))
  window.dispatchEvent(new Event('focus'))
  app.chooseStoryOutroPhoto.mockReturnValue(false)
  // The choice is released some time after the focus returns. Until then a press has no effect, so
  // it is repeated until one opens the second chooser.
  await vi.waitFor(() => {
    tiles()[0]!.click()
    expect(opened).toHaveBeenCalledTimes(2)
  })
  // This time the app did not accept the picture, so the chooser opens as the ordinary gallery,
  // which is prepared first.
  expect(app.prepareStoryGallery).toHaveBeenCalledTimes(1)
})

/** Plays the camera’s module; answers what it was opened with. */
function camera() {
  const close = vi.fn()
  const open = vi.fn((_options: StoryCameraOptions) => ({ close }))
  publish('openTestCamera', open)
  kvdChatStoryPick()
  find('[aria-label="Kamera"]').click()
  // The module loads asynchronously. Until the camera has been called the lookup throws, and
  // waitFor tries again.
  return { open, close, options: () => vi.waitFor(() => open.mock.lastCall![0]) }
}

test('the camera lies over the creator, and hands what it took to the composer at once', async () => {
  const { onClose, onGallery, onCapture, owner } = await camera().options()
  expect(owner).toBe('anna')
  // Neither closing the camera nor asking for the gallery takes away the creator beneath it or
  // opens a second one.
  onClose()
  onGallery()
  expect(document.querySelectorAll('.kvdChatStoryCreator')).toHaveLength(1)
  onCapture(file, null)
  expect([creator(), kvdChatStory.composer?.open]).toEqual([null, true])
})

test('a camera that comes too late stays closed, and one that fails says so', async () => {
  const late = camera()
  // The member changes before the module has loaded, so the camera has nobody left to open for.
  signIn('Bence')
  expect(kvdChatStory.camera).toBeNull()
  await vi.waitFor(() => expect(creator()).toBeNull())

  const { close, options } = camera()
  await options()
  await vi.waitFor(() => signIn('Réka'))
  // Here the camera was already open, and the change of member must close it.
  await vi.waitFor(() => expect(close).toHaveBeenCalled())
  expect(late.open).not.toHaveBeenCalled()

  expectFailures()
  kvdChatStory.camera?.close()
  kvdChatStory.camera = null
  const failing = camera()
  // Set after the press, but in time: an import answers in a later step even when its module is
  // already loaded.
  failing.open.mockImplementation(() => {
    throw new Error('no camera')
  })
  await vi.waitFor(() => expect(kvdChatStory.status).toBe('A történetkamera most nem nyitható meg.'))
  expect([creator()?.open, kvdChatStory.camera]).toEqual([true, null])
  const back = pageGlobal<() => unknown>('kvdPelorixHandleNativeBack')!
  // The message lies over the creator, so the Back key must not close the creator first. It does
  // so once the message is gone.
  expect(back()).not.toBe('thread_closed')
  find('.kvdPelorixDialogOk').click()
  expect(back()).toBe('thread_closed')
})

/**
 * The size in bytes lets two pictures share a name and still differ.
 */
const photo = (name: string, size = 1, kind: Story['kind'] = 'image'): PickedStoryMedia => ({
  kind,
  name,
  file: new Blob(['x'.repeat(size)]),
})

test('recent pictures: each once, the newest 24, and no videos', () => {
  for (let at = 0; at < 25; at++) kvdChatStoryRememberOutroPhoto('anna', photo(`${at}.jpg`))
  kvdChatStoryRememberOutroPhoto('anna', photo('film.mp4', 1, 'video'))
  // The same name and size is the same picture: it moves to the front and the count stays 24. With
  // another size it is a new one and pushes out the oldest, which by then is 1.jpg, as 0.jpg went
  // when the 25th came.
  kvdChatStoryRememberOutroPhoto('anna', photo('3.jpg'))
  kvdChatStoryRememberOutroPhoto('anna', photo('3.jpg', 2))
  const names = kvdChatStoryRecentOutroPhotos('anna').map(({ name, file: { size } }) => `${name} ${size}`)
  expect(names.slice(0, 3)).toEqual(['3.jpg 2', '3.jpg 1', '24.jpg 1'])
  expect([names.length, names.includes('1.jpg 1')]).toEqual([24, false])
  expect(kvdChatStoryRecentOutroPhotos('bence')).toEqual([])
})

/** After the only story of Bence. */
async function openOutro(): Promise<Animation> {
  const story = storyOf('Bence')
  // The server names the same story, so that loading the list again does not take it away.
  site.answer('story_list', { ok: true, stories: [story] })
  kvdChatStory.items = [story]
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
  showPixels()
  kvdChatStoryOpen(kvdChatStory.items[0])
  const time = () => find('.is-current > i')?.getAnimations()[0]
  await vi.waitFor(() => expect(time()?.playState).toBe('running'))
  // Jumps to the end of the story's time instead of waiting for it; the gallery follows as it
  // would by itself.
  time()!.finish()
  return vi.waitFor(() => find('.kvdChatStoryOutroProgress > i').getAnimations()[0]!)
}

test('the gallery after the last story leaves by itself, but not while the member looks for a picture', async () => {
  kvdChatStoryRememberOutroPhoto('anna', photo('kep.jpg'))
  const countdown = await openOutro()
  const { dialog } = kvdChatStory
  expect(dialog!.ariaLabel).toBe('Anna, történetet hozhatsz létre.')
  expect(countdown.effect!.getComputedTiming().duration).toBe(6000)
  const state = () => countdown.playState

  await userEvent.keyboard('{Tab}')
  // A picture in focus holds the countdown, so it cannot close the gallery under someone who moves
  // by keyboard. Leaving the pictures lets it run on.
  expect([document.activeElement, state()]).toEqual([tiles()[0], 'paused'])
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await vi.waitFor(() => expect(state()).toBe('running'))
  // Scrolling pauses at once, and the countdown resumes by itself when no more scrolling follows.
  find('.kvdChatStoryOutroGrid').dispatchEvent(new Event('scroll'))
  expect(state()).toBe('paused')
  await vi.waitFor(() => expect(state()).toBe('running'))
  vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
  choose().click()
  expect(state()).toBe('paused')
  // A file input's own cancel event bubbles, so the played one does too. The countdown goes on and
  // the gallery stays open.
  input().dispatchEvent(new Event('cancel', { bubbles: true }))
  expect([state(), dialog!.open]).toEqual(['running', true])
  countdown.finish()
  await vi.waitFor(() => expect(dialog!.open).toBe(false))
})

test('a story of this device begins a new one, with its layers', async () => {
  const overlays = [{ kind: 'emoji' as const, text: '🌊', x: 0.5, y: 0.5, scale: 1, rotation: 0 }]
  const id = 'c'.repeat(32)
  const kept = { ...photo('regi.png'), file, id, audience: 'all' as const, members: [], overlays }
  await kvdChatStoryLoadLocal('anna', 'put', { ...kept, owner: 'anna', createdAt: Date.now() })
  // Set on the state directly, as the member signed in without an editor and the layers should
  // appear in one.
  chat.state!.story_editor_supported = 1
  await openOutro()
  tiles()[0]!.click()
  expect(kvdChatStory.composer!.textContent).toContain('🌊')
  // The new story is a copy to work on; the one on the device keeps its id and its place.
  expect(kvdChatStory.localItems[0]!.id).toBe(id)
  await kvdChatStoryLoadLocal('anna', 'delete', { id })
})
