/** From a picked file to a shared story: what is taken, what the composer offers, and what it hands on. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { page, publish as publishGlobal } from '../../src/core/page.ts'
import { kvdChatStoryCaptureThumbnail } from '../../src/stories/lists/story-media.ts'
import { kvdChatStory, type ComposedStory, type Story } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryPreferences } from '../../src/stories/lists/story-preferences.ts'
import { kvdChatStoryAcceptFile, kvdChatStorySelectedMedia } from '../../src/stories/making/pick-media.ts'
import { kvdChatStoryCompose } from '../../src/stories/making/story-composer.ts'
import { site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { forgetDeviceStories, signIn, storyFrom, storyOf } from './story-fixtures.ts'
import { picture, surfaceOf, videoFile } from './story-media.ts'

/**
 * One spy lasts for the whole file, so its calls are cleared before each test; otherwise a call
 * from one test would count in the next.
 */
const kvdChatHomeSelect = vi.fn()
/**
 * Its numbers have few decimals and pass through the rounding of positions unchanged, so what was
 * sent can be compared with the layer itself.
 */
const layer = { kind: 'emoji' as const, text: '🌊', x: 0.5, y: 0.5, scale: 1, rotation: 0 }

let file: File

// Anna is signed in last, with an editor on the server. Tests about another server or another
// member sign in again themselves.
beforeEach(async () => {
  await forgetDeviceStories()
  startPage()
  connectRooms({ kvdChatHomeSelect })
  kvdChatHomeSelect.mockClear()
  page.panel.dataset.chatHomePage = 'chats'
  file = new File([await picture(60, 80, 'teal')], 'kep.png', { type: 'image/png' })
  signIn('Anna', { story_editor_supported: 1 })
})

// A save may outlive the test that started it. Waiting for its end before signing out keeps a late
// answer from reaching the next test's composer.
afterEach(async () => {
  await whenSaved()
  signIn('')
})

/**
 * Reads the file when called, not when defined, because the file is made anew before each test.
 */
const composed = (fields?: Partial<ComposedStory>) => storyFrom(file, fields)

/**
 * Despite the exclamation mark this is null while no composer is open, and several tests check for
 * just that. Whoever reads a part of it too early gets an error, which waitFor takes as a reason
 * to try again.
 */
const composer = (): HTMLDialogElement => page.panel.querySelector<HTMLDialogElement>(':scope > .kvdChatStoryComposer')!
const publish = (): HTMLButtonElement => composer().querySelector<HTMLButtonElement>('.kvdChatStoryComposerPublish')!
const audience = (): HTMLElement => composer().querySelector<HTMLElement>('.kvdChatStoryComposerAudience')!
const status = (): string => composer().querySelector('.kvdChatStoryComposerStatus')!.textContent
/**
 * The share button is enabled once the preview has loaded and nothing else forbids sharing, so
 * this stands for both. While no composer is there the lookup throws and is repeated.
 */
const whenReady = () => vi.waitFor(() => expect(publish().disabled).toBe(false))
/**
 * Passes at once when no save is running, so it says that nothing is pending, not that something
 * was stored.
 */
const whenSaved = () => vi.waitFor(() => expect(kvdChatStory.saving).toBe(false))
/**
 * The bodies in the order of the requests, so that a first and a second attempt can be told apart.
 */
const sent = () => site.asked('story_create').map(({ body }) => body)

const stored = (fields?: Partial<Story>) => ({ ok: true, story: storyOf('Anna', fields) })

// A declared picture or video type wins over the ending, so IMG.HEIC declared as image/jpeg stays
// a JPEG. An empty type or application/octet-stream leaves the decision to the ending, in any case
// of letters. A declared audio type is refused even with an ending of .mp4. A name without a dot
// has no ending, and "constructor" must not be found among the properties that every object
// inherits.
test.each([
  ['IMG.HEIC', '', 'image/heic'],
  ['IMG.HEIC', 'image/jpeg', 'image/jpeg'],
  ['film.3gp', 'application/octet-stream', 'video/3gpp'],
  ['film', 'VIDEO/X-MATROSKA', 'video/x-matroska'],
  ['lista.txt', 'application/octet-stream', undefined],
  ['dal.mp4', 'audio/mp4', undefined],
  ['mp4', '', undefined],
  ['x.constructor', '', undefined],
])('%s declared as "%s" is %s', (name, type, taken) => {
  const media = kvdChatStorySelectedMedia(new File(['x'], name, { type }))
  // The kind is the part of the type before the slash: video/3gpp gives video. For a refused file
  // both sides are undefined.
  expect([media?.file.type, media?.kind]).toEqual([taken, taken?.split('/')[0]])
  // An empty file is refused whatever its name and type say, even in the rows that are taken
  // above.
  expect(kvdChatStorySelectedMedia(new File([], name, { type }))).toBeUndefined()
})

// The large picture shrinks by one factor, 288 / 1000 = 0.288, so its height becomes 750 × 0.288 =
// 216. The small one keeps its size, as a still is not enlarged.
test.each([
  [1000, 750, 288, 216],
  [100, 50, 100, 50],
])('a picture of %i by %i gets a still of %i by %i', async (width, height, ...size) => {
  const image = new Image()
  // An image without a source has no pixels yet. The answer is a plain undefined, not a promise of
  // it, so it is checked without await.
  expect(kvdChatStoryCaptureThumbnail(image, false)).toBeUndefined()
  image.src = surfaceOf(width, height).toDataURL()
  await image.decode()
  const still = await kvdChatStoryCaptureThumbnail(image, false)
  // Decoding the still measures the pixels it really holds, not what the function claims about
  // them.
  const { width: drawn, height: high } = await createImageBitmap(still!)
  expect([still!.type, drawn, high]).toEqual(['image/jpeg', ...size])
})

test('files that are no story are refused, and none is taken for another member or during a save', () => {
  kvdChatStoryAcceptFile(new File(['x'], 'lista.txt'), 'anna')
  expect(kvdChatStory.status).toBe('A kiválasztott fájl nem olvasható képként vagy videóként.')
  // Anna is signed in, so a file picked for Bence must open nothing.
  kvdChatStoryAcceptFile(file, 'bence')
  kvdChatStory.saving = true
  kvdChatStoryAcceptFile(file, 'anna')
  // The flag was set by hand and no save will ever lower it; left raised, it would keep whenSaved
  // waiting after the test.
  kvdChatStory.saving = false
  expect(composer()).toBeNull()
})

test('a picture that the site takes for no story becomes one before the phone app edits it', async () => {
  publishGlobal('KVDPelorixImageUploadRuntime', { version: 2, prepareImageFile: async () => file })
  kvdChatStoryAcceptFile(new File(['x'], 'kep.avif', { type: 'image/avif' }), 'anna')
  // Preparing a picture takes a promise, so the composer comes later here, unlike for a PNG, which
  // opens it in the same turn.
  await vi.waitFor(() => expect(composer()).not.toBeNull())
  const shown = await fetch(composer().querySelector<HTMLImageElement>('.kvdChatStoryMedia')!.src)
  expect(await shown.blob()).toMatchObject({ type: file.type, size: file.size })
  publishGlobal('KVDPelorixImageUploadRuntime', undefined)
})

test('the studio finds what it needs, at once', async () => {
  // Nothing is awaited from here until the media is fetched: the dialog, its parts and their order
  // must be there when the call returns.
  kvdChatStoryAcceptFile(file, 'anna')
  const dialog = composer()
  expect([dialog.open, dialog.ariaLabel, kvdChatStory.composer === dialog, status()]).toEqual([
    true,
    'Új történet',
    true,
    'Előnézet betöltése…',
  ])
  // Parts are named by their first class, or by their tag when they have none, as the footer does.
  expect([...dialog.children].map(({ tagName, classList }) => classList[0] ?? tagName)).toEqual([
    'storyTop',
    'kvdStoryCanvas',
    'kvdChatStoryComposerStatus',
    'FOOTER',
    'kvdStoryEditTools',
    'kvdStorySelection',
    'kvdStoryTrash',
    'kvdStoryTextHud',
    'kvdStoryEmojiPanel',
  ])
  const names = [...dialog.querySelectorAll('header > *, footer > *')].map((part) => part.ariaLabel ?? part.textContent)
  expect(names).toEqual(['Vissza', 'Új történet', 'Másik fájl választása', 'Közönség', 'Azonnali megosztás'])
  const media = dialog.querySelector<HTMLImageElement>('.kvdStoryCanvas > .kvdChatStoryMedia')!
  const shown = await (await fetch(media.src)).blob()
  expect([shown.size, shown.type]).toEqual([file.size, file.type])
  await whenReady()
  expect([status(), audience().title]).toEqual(['', 'Csak én'])
  // Composing while a composer is open must not leave two of them in the panel.
  kvdChatStoryCompose(composed())
  expect(page.panel.querySelectorAll('.kvdChatStoryComposer')).toHaveLength(1)
})

test('sharing closes the composer at once, shows the list, and remembers for whom', async () => {
  // Starts on another page, so that the switch to the chats is a real change.
  page.panel.dataset.chatHomePage = 'people'
  site.answer('story_create', stored())
  kvdChatStoryCompose(composed({ audience: 'only', members: ['Bence'], overlays: [{ ...layer, x: 0.1234567 }] }))
  await whenReady()
  publish().click()
  // Checked without waiting: the composer goes with the press, before the server has answered.
  expect([composer(), kvdChatStory.composer]).toEqual([null, null])
  expect(kvdChatHomeSelect).toHaveBeenCalledWith('chats')
  await vi.waitFor(() => expect(kvdChatStoryPreferences()).toMatchObject({ audience: 'only', members: ['Bence'] }))
  // Layers travel as JSON text, with positions rounded to five decimals: 0.1234567 becomes
  // 0.12346.
  expect(JSON.parse(String(sent()[0]!.overlays))).toEqual([{ ...layer, x: 0.12346 }])
  expect(composer()).toBeNull()
})

test('after a failure the same story can be shared again', async () => {
  site.answer('story_create', { ok: false, err: 'busy' })
  kvdChatStoryCompose(composed({ overlays: [layer] }))
  await whenReady()
  publish().click()
  await vi.waitFor(() => expect(composer()).not.toBeNull())
  expect(status()).toBe('A feltöltés nem sikerült. Próbáld újra.')
  // Whoever writes a message meanwhile presses nothing with the next space.
  expect(document.activeElement).toBe(composer())
  site.answer('story_create', stored())
  // The reopened composer must load its preview again before the button works. That must not wipe
  // the message about the failure, which is still true.
  await whenReady()
  expect(status()).toBe('A feltöltés nem sikerült. Próbáld újra.')
  publish().click()
  await vi.waitFor(() => expect(kvdChatStory.items).toHaveLength(1))
  const [first, second] = sent()
  expect(second!.overlays).toEqual(first!.overlays)
  // The first may have arrived: the site knows it by this.
  expect([first!.client_nonce, second!.client_nonce]).toEqual([
    expect.stringMatching(/^[\da-f]{32}$/),
    first!.client_nonce,
  ])
})

test('a failure that belongs to another member opens nothing', async () => {
  // Does nothing until the request arrives and puts its own resolve here. That is why the test
  // waits for the request before it answers.
  let answer = (_reply: Record<string, unknown>): void => {}
  site.answer('story_create', () => new Promise((resolve) => (answer = resolve)))
  kvdChatStoryCompose(composed())
  await whenReady()
  publish().click()
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
  signIn('Bence')
  answer({ ok: false })
  // The failure has to be dealt with first; without this wait the missing composer would prove
  // nothing.
  await whenSaved()
  expect(composer()).toBeNull()
})

test('a story is not shared with people who can no longer be chosen', async () => {
  kvdChatStoryCompose(composed({ audience: 'except', members: ['bence', 'Dani'] }))
  await vi.waitFor(() => expect(status()).toBe('Állítsd be újra, kik láthatják a történetet.'))
  expect(publish().disabled).toBe(true)
  audience().click()
  const settings = page.panel.querySelector('.kvdChatStoryAudience')!
  // With everyone chosen there is no list of names left to be wrong, so sharing is possible again
  // as soon as the settings are saved.
  settings.querySelector<HTMLElement>('input[value="all"]')!.click()
  settings.querySelector<HTMLElement>('.kvdChatStoryAudienceSave')!.click()
  expect([publish().disabled, audience().title, status()]).toEqual([false, 'Nyilvános', ''])
})

test('a server without an editor gets the layers that the story brings', async () => {
  signIn()
  kvdChatStoryCompose(composed({ overlays: [layer] }), 'Ez a történet eddig ezen a készüléken volt mentve.')
  // Without an editor the media lies directly in the dialog instead of on the canvas, yet the
  // layers still go up with it.
  expect(composer().querySelector(':scope > .kvdChatStoryMedia')).not.toBeNull()
  await whenReady()
  expect(status()).toBe('Ez a történet eddig ezen a készüléken volt mentve.')
  publish().click()
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
  expect(JSON.parse(String(sent()[0]!.overlays))).toEqual([layer])
})

test('a film that the server would refuse stays here, and says why', async () => {
  const film = new Blob([await videoFile()], { type: 'video/webm' })
  // Covers the real size with one byte more than 50 MB, 52,428,801, while the content stays a
  // small film that can be played.
  Object.defineProperty(film, 'size', { value: 50 * 1024 * 1024 + 1 })
  kvdChatStoryCompose(composed({ kind: 'video', file: film }))
  await vi.waitFor(() => expect(status()).toContain('legfeljebb 50 MB'))
  expect(publish().disabled).toBe(true)
})

test('what cannot be shown cannot be shared', async () => {
  // One letter is no picture in any browser, so the preview fails and the button must stay
  // disabled.
  kvdChatStoryCompose(composed({ file: new Blob(['x'], { type: 'image/heic' }) }))
  await vi.waitFor(() => expect(status()).toBe('A média előnézete nem nyitható meg. Válassz másik fájlt.'))
  expect(publish().disabled).toBe(true)
})

test('leaving takes one step after the other, what the chat says above it first', async () => {
  kvdChatStoryCompose(composed())
  // The event a dialog gets when Escape is pressed. Sent by a script it closes nothing on its own,
  // so whatever closes is the composer's doing.
  const leave = () => composer().dispatchEvent(new Event('cancel', { cancelable: true }))
  composer().querySelector<HTMLElement>('[aria-label="Szöveg hozzáadása"]')!.click()
  const told = kvdAlert('SOS')
  // A real click reaches the button only if the message lies on top of the composer. Answering it
  // must leave the text mode as it was.
  await userEvent.click(composer().querySelector('.kvdPelorixDialogOk')!)
  expect([await told, composer().dataset.storyEditMode]).toEqual([true, 'text'])
  // The first step leaves the text mode and keeps the dialog; the second closes it, without a
  // question as nothing was made.
  leave()
  expect(composer().open).toBe(true)
  leave()
  expect([composer(), kvdChatStory.composer]).toEqual([null, null])
})

test('what a member has made goes neither with the composer nor with the page before they agree', async () => {
  // Answers false when a listener has called preventDefault, that is, when the page asks before it
  // goes.
  const endsPage = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const press = (selector: string) => vi.waitFor(() => page.panel.querySelector<HTMLElement>(selector)!.click())
  let answer = (_reply: Record<string, unknown>): void => {}
  site.answer('story_create', () => new Promise((resolve) => (answer = resolve)))
  kvdChatStoryAcceptFile(file, 'anna')
  expect(endsPage()).toBe(true)
  // Marks the picture as taken with the camera. The same picture, chosen from a file, let the page
  // go one line earlier.
  composer().dataset.storyCameraSource = 'camera'
  await whenReady()
  publish().click()
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
  // The composer is gone but the upload is not finished, so the page still must not go unasked.
  expect([composer(), endsPage()]).toEqual([null, false])
  answer({ ok: false })
  await vi.waitFor(() => expect(composer()).not.toBeNull())
  await press('.kvdChatStoryComposer [aria-label="Vissza"]')
  // The button without a value is the refusal: the composer stays open and the page stays guarded.
  await press('.kvdChatStoryConfirm button:not([value])')
  await vi.waitFor(() => expect(page.panel.querySelector('.kvdChatStoryConfirm')).toBeNull())
  expect([composer().open, endsPage()]).toEqual([true, false])
  // As a browser does that was asked to again and again.
  composer().close()
  await press('.kvdChatStoryConfirm [value="accept"]')
  await vi.waitFor(() => expect(composer()).toBeNull())
  expect(endsPage()).toBe(true)
})

test('a video goes up with a still: the one that came with it, or its own', async () => {
  const video = new File([await videoFile()], 'film.webm', { type: 'video/webm' })
  const own = new Blob(['a felvétel képe'], { type: 'image/jpeg' })
  site.answer('story_create', stored({ kind: 'video' }))
  // First with a still that came along, then without one.
  for (const given of [own, null]) {
    kvdChatStoryAcceptFile(video, 'anna', given)
    await whenReady()
    await vi.waitFor(() => expect(composer().querySelector('video')!.poster).toMatch(/^blob:/))
    publish().click()
    // The next round would be refused while this save is running.
    await whenSaved()
  }
  const [first, second] = sent().map(({ poster }) => poster as File)
  // The given still is no real JPEG and could not be decoded, so its size is compared. The one
  // made from the film can be decoded and has 90 by 160 pixels.
  expect(first!.size).toBe(own.size)
  const { width, height } = await createImageBitmap(second!)
  expect([second!.type, width, height]).toEqual(['image/jpeg', 90, 160])
})

test('on a device alone the story stays there, with a still', async () => {
  signIn('Anna', { stories_supported: 0 })
  kvdChatStoryCompose(composed())
  await whenReady()
  // The button and the status must tell the member that this saves on the device and does not
  // share.
  expect([publish().ariaLabel, status()]).toEqual(['Mentés a történethez', 'Próbamentés ezen a telefonon'])
  publish().click()
  await whenSaved()
  const [story] = kvdChatStory.localItems
  expect([story!.file.size, story!.thumbnail!.type]).toEqual([file.size, 'image/jpeg'])

  // Later the server knows stories, too: what it takes leaves the device.
  signIn()
  // Signing in again loads the device's stories anew, which takes a while.
  await vi.waitFor(() => expect(kvdChatStory.localItems).toHaveLength(1))
  site.answer('story_create', stored())
  // The third argument names the device story that this one replaces. Once the server has taken
  // it, the copy on the device goes.
  kvdChatStoryCompose({ ...story!, owner: 'anna' }, '', story!.id)
  await whenReady()
  publish().click()
  await vi.waitFor(() => expect(kvdChatStory.localItems).toHaveLength(0))
})
