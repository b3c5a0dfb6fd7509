/** Stories over the whole screen: which one follows, what holds them, and what their owner can do. */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { qxDraftKey } from '../../src/composer/box/drafts.ts'
import { chat } from '../../src/core/chat.ts'
import { recall } from '../../src/core/device/device-store.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { showNewAlarms } from '../../src/notify/sos-news.ts'
import { kvdChatStoryLoadList, kvdChatStoryRefresh } from '../../src/stories/lists/story-lists.ts'
import { kvdChatStory, type Story, type StoryArchive } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryCompose } from '../../src/stories/making/story-composer.ts'
import { installStoryViewer, kvdChatStoryOpen } from '../../src/stories/viewer/story-viewer.ts'
import { now, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { showPixels, signIn, storyFrom, storyOf } from './story-fixtures.ts'

beforeAll(installStoryViewer)

/**
 * Kept from before the spy replaces it: calling `this.animate` inside the mock would call the mock
 * again without end.
 */
const { animate } = Element.prototype

beforeEach(() => {
  startPage()
  connectRooms()
  showPixels()
  // No story's time is over before a test says so, however busy the machine is.
  vi.spyOn(Element.prototype, 'animate').mockImplementation(function (this: Element, frames, options) {
    // Every animation gets an hour, not only the progress bars, so whatever a test wants to see
    // ended it must end itself with `finish()`.
    return animate.call(this, frames, { ...(options as KeyframeAnimationOptions), duration: 3_600_000 })
  })
  // The browser refuses to capture a pointer that is not really down, and the events made by these
  // tests have no such pointer behind them.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
  signIn()
})

afterEach(() => {
  kvdChatStory.dialog?.close()
  vi.restoreAllMocks()
  kvdChatStory.items = []
})

/** Newest first, as the server lists them: each is a minute older than the one before. */
function listStories(...stories: (Partial<Story> & { id: string })[]): Story[] {
  // The spread comes last, so a test can set its own `created_at`. Otherwise the first story is
  // made now, the second 60 seconds ago, the third 120.
  kvdChatStory.items = stories.map((story, at) => serverStory({ created_at: now() - 60 * at, ...story }))
  // The answer is a function, so it reads `items` when the request comes and follows later changes
  // to the list.
  site.answer('story_list', () => ({ ok: true, stories: kvdChatStory.items }))
  return kvdChatStory.items
}

/**
 * The tests name stories by one letter; the full id repeats it 32 times, and `shown` takes the
 * first character back out.
 */
const longId = (letter: string) => letter.repeat(32)
const serverStory = ({ id, ...fields }: Partial<Story> & { id: string }): Story =>
  storyOf('Bence', { id: longId(id), ...fields })

const dialog = () => kvdChatStory.dialog!
const shown = () => (kvdChatStory.dialog?.open ? kvdChatStory.dialog.story.id[0] : undefined)
/**
 * The play button is called 'Szünet' or 'Lejátszás' by its state, so finding it under the second
 * name means that the story is not running.
 */
const button = (name: string) => dialog().querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)!
/**
 * Looked up anew at each call, since another story brings another current bar. There may be no
 * animation yet, which is why `running` asks with `?.` and keeps trying.
 */
const time = () => dialog().querySelector('.is-current > i')!.getAnimations()[0]
const status = () => dialog().querySelector('.kvdChatStoryViewerStatus')!.textContent
const running = () => vi.waitFor(() => expect(time()?.playState).toBe('running'))

test('a member’s stories follow one another from the oldest on, then comes the gallery', async () => {
  const [, , , , older] = listStories(
    { id: 'a', owner: 'Anna' },
    { id: 'b' },
    { id: 'c', owner: 'Réka' },
    { id: 'd', owner: 'anna' },
    { id: 'e' },
  )
  kvdChatStoryOpen(older)
  const order: (string | undefined)[] = []
  // From 'e' these go to 'a', to 'd', and then nowhere, as 'd' is the very first. 'Anna' and
  // 'anna' count as one owner, otherwise 'd' and 'a' would not stand together.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  // The loop only counts: five stories, five looks. Each member's stories run from old to new, 'd'
  // and 'a', then 'e' and 'b', then 'c', although the list itself is newest first.
  for (const _ of kvdChatStory.items) {
    order.push(shown())
    await userEvent.keyboard('{ArrowRight}')
  }
  expect(order.join('')).toBe('daebc')

  dialog().close()
  await vi.waitFor(() => expect(document.querySelector('.kvdChatStoryViewer')).toBeNull())
  kvdChatStoryOpen(older)
  await running()
  time()!.finish()
  await vi.waitFor(() => expect(shown()).toBe('b'))
  expect(dialog().querySelectorAll('.kvdChatStoryProgress.is-over')).toHaveLength(1)
  await running()
  // Unlike the arrow key above, which went on from 'b' to 'c', time running out on a member's last
  // story opens the closing page.
  time()!.finish()
  await vi.waitFor(() => expect(dialog().classList).toContain('kvdChatStoryOutroOpen'))
  expect(site.asked('story_mark_viewed').map(({ body }) => (body.id as string)[0])).toContain('b')
})

// The columns are the place as a share of the window's width, the movement in pixels, the
// milliseconds held and the story shown afterwards. The rows sit on the limits: 11 pixels and 349
// ms still make a tap, 12 pixels or 350 ms do not. A swipe of 32 sideways and 31 down counts even
// after 2000 ms, while 40 sideways and 50 down changes nothing.
test.each([
  ['a tap at the right', 0.8, 11, 0, 349, 'c'],
  ['a tap at the left', 0.2, 0, 0, 100, 'a'],
  ['a tap in the middle', 0.5, 0, 0, 100, 'b'],
  ['a press that moves', 0.8, 12, 0, 100, 'b'],
  ['a long press', 0.8, 0, 0, 350, 'b'],
  ['a slow swipe to the left', 0.5, -32, 31, 2000, 'c'],
  ['a swipe to the right', 0.5, 40, 0, 100, 'a'],
  ['a swipe downwards', 0.5, 40, 50, 100, 'b'],
])('%s', async (_, place, dx, dy, ms, expected) => {
  const [, middle] = listStories({ id: 'c' }, { id: 'b' }, { id: 'a' })
  kvdChatStoryOpen(middle)
  await running()
  // A fixed clock makes the press last exactly `ms`; with real time, 349 and 350 could not be told
  // apart. It is given back before the wait for the running story.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  const media = dialog().querySelector('.kvdChatStoryMedia')!
  const touch = (type: string, clientX: number, clientY: number) =>
    media.dispatchEvent(new PointerEvent(type, { pointerId: 5, isPrimary: true, clientX, clientY, bubbles: true }))
  const x = window.innerWidth * place
  touch('pointerdown', x, 400)
  // The press holds the story at once, before it is known whether it becomes a tap, a swipe or a
  // long press.
  expect(time()!.playState).toBe('paused')
  clock.mockReturnValue(1000 + ms)
  touch('pointerup', x + dx, 400 + dy)
  clock.mockRestore()
  expect(shown()).toBe(expected)
  await running()
})

test('beside the reply field a tap only ends the writing', async () => {
  chat.state!.story_replies_supported = 1
  const [, older] = listStories({ id: 'b' }, { id: 'a' })
  kvdChatStoryOpen(older)
  await running()
  const field = button('Válasz a történetre')
  // 40 pixels from the right edge is where a tap otherwise leads to the next story, so staying on
  // 'a' shows that the first tap was used up by leaving the field.
  const tap = () => userEvent.click(dialog(), { position: { x: innerWidth - 40, y: 200 } })
  field.focus()
  await tap()
  expect([shown(), document.activeElement === field]).toEqual(['a', false])
  await tap()
  expect(shown()).toBe('b')
})

test('the end of a story waits for the reactions that are still flying', async () => {
  chat.state!.story_replies_supported = 1
  listStories({ id: 'c' }, { id: 'b' })
  kvdChatStoryOpen(kvdChatStory.items[1])
  await running()
  button('Szív').click()
  time()!.finish()
  await vi.waitFor(() => expect(button('Lejátszás')).toBeTruthy())
  expect(shown()).toBe('b')
  // The flights also last an hour under the mocked `animate`. Ending them by hand releases the
  // story, whose own time is already over.
  for (const flight of dialog().querySelectorAll('.kvdStoryFlight187')) flight.getAnimations()[0]!.finish()
  await vi.waitFor(() => expect(shown()).toBe('c'))
})

test.each([
  ['another member’s that is shared no longer', 'Bence', 0, true],
  ['one’s own that has left the list', 'Anna', 0, false],
  ['one whose day is over', 'Anna', 86_400, true],
])('on screen, %s', (_, owner, age, closes) => {
  const [story] = listStories({ id: 'a', owner })
  kvdChatStoryOpen(story)
  kvdChatStory.items = []
  // A day in seconds, the unit of `created_at`. One's own story outlives its absence from the
  // list, but not its day; another member's closes as soon as the list lacks it.
  story!.created_at! -= age
  kvdChatStoryRefresh()
  expect(shown()).toBe(closes ? undefined : 'a')
})

test('what was being written when the story went waits in the conversation with its author', async () => {
  chat.state!.story_replies_supported = 1
  const [story] = listStories({ id: 'a' })
  kvdChatStoryOpen(story)
  await userEvent.fill(button('Válasz a történetre'), 'Hol ez?')
  kvdChatStory.items = []
  kvdChatStoryRefresh()
  expect(kvdChatStory.status).toBe('Ez a történet már nem érhető el.')
  // The unsent reply is moved to the draft of the conversation, so that closing the viewer does
  // not lose it.
  await vi.waitFor(() => expect(recall(qxDraftKey(1))).toBe('Hol ez?'))
  const says = () => document.getElementById('kvdPelorixDialogBody')?.textContent
  await vi.waitFor(() => expect(says()).toContain('az üzenetmezőben'))
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
})

test('a list that fails says nothing about the stories in it', async () => {
  const [story] = listStories({ id: 'a' })
  kvdChatStoryOpen(story)
  // A failed request closes the viewer too, but the message must speak of all stories being out of
  // reach, not of this one being gone.
  site.answer('story_list', { ok: false, err: 'server_timeout' })
  await kvdChatStoryLoadList('anna')
  expect([shown(), kvdChatStory.status]).toEqual([undefined, 'A történetek most nem érhetők el.'])
  site.answer('story_list', { ok: true, stories: [story] })
  await kvdChatStoryLoadList('anna')
  kvdChatStoryOpen(story)
  // This time the server does answer, and without the story, so now the message may say that it is
  // no longer available.
  site.answer('story_list', { ok: true, stories: [] })
  await kvdChatStoryLoadList('anna')
  expect([shown(), kvdChatStory.status]).toEqual([undefined, 'Ez a történet már nem érhető el.'])
})

test('a conversation that opens from a notification is not covered', () => {
  const [story] = listStories({ id: 'a' })
  kvdChatStoryOpen(story)
  kvdQxConversationIntentBeginV753('push')
  expect(shown()).toBeUndefined()
})

test('an alarm over a story is neither passed over nor lost with it, and the next one follows', async () => {
  const [, older] = listStories({ id: 'b' }, { id: 'a' })
  const title = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogTitle')?.textContent
  // Without a return value the spy lets the real time through; it is first set inside the loop
  // below.
  const clock = vi.spyOn(Date, 'now')
  const alarms = [12, 11, 10].map((id) => ({ id, sender: `Bence ${id}` }))
  kvdChatStoryOpen(older)
  await running()
  chat.state!.sos_active = alarms
  // Not awaited, because the rest of the test has to act while the alarms are on screen.
  void showNewAlarms()
  await vi.waitFor(() => expect([title(), time()!.playState]).toEqual(['🚨 SOS: Bence 10', 'paused']))
  await vi.waitFor(() => expect(document.activeElement!.className).toContain('kvdPelorixDialogOk'))
  // The arrow key must stop at the alarm: the story below may not change while it is covered.
  await userEvent.keyboard('{ArrowRight}')
  expect(shown()).toBe('a')

  // The author deletes it, and the member's next one comes.
  for (const [at, { sender }] of alarms.toReversed().entries()) {
    await vi.waitFor(() => expect(title()).toBe(`🚨 SOS: ${sender}`))
    if (at === 1) {
      // The oldest story stands last in the list, so this removes 'a', the one on screen. The
      // viewer closes under the second alarm, and 'b' is opened while that alarm still waits for
      // its answer.
      kvdChatStory.items.pop()
      kvdChatStoryRefresh()
      await vi.waitFor(() => expect(document.querySelector('.kvdChatStoryViewer')).toBeNull())
      kvdChatStoryOpen(kvdChatStory.items[0])
    }
    // From the second round on, `Date.now()` already returns the mocked value, so each alarm is
    // answered another five seconds later than the one before.
    clock.mockReturnValue(Date.now() + 5000)
    await userEvent.keyboard('{Enter}')
  }
  await running()
  expect([title(), shown()]).toEqual([undefined, 'b'])
})

test('a story waits below an own one that could not be shared', async () => {
  const [, older] = listStories({ id: 'b' }, { id: 'a' })
  kvdChatStoryOpen(older)
  await running()
  kvdChatStoryCompose(storyFrom(new File(['kép'], 'kep.png', { type: 'image/png' })), 'A feltöltés nem sikerült.')
  await vi.waitFor(() => expect(time()!.playState).toBe('paused'))
  // The story's time ends while the composer covers it. That end may not lead on to 'b' yet, nor
  // take the focus; it takes effect once the composer has been left.
  time()!.finish()
  await time()!.finished
  expect([shown(), kvdChatStory.composer!.contains(document.activeElement)]).toEqual(['a', true])
  kvdChatStory.composer!.querySelector<HTMLElement>('[aria-label="Vissza"]')!.click()
  // The question before leaving is optional here, hence the `?.`: without one there is nothing to
  // accept.
  document.querySelector<HTMLElement>('.kvdChatStoryConfirm [value="accept"]')?.click()
  await vi.waitFor(() => expect(shown()).toBe('b'))
})

test('the sheet of an own story holds it, and Escape leaves one layer after the other', async () => {
  const [own] = listStories({ id: 'a', owner: 'Anna', view_count: 3 })
  kvdChatStoryOpen()
  expect(dialog().story).toBe(own)
  await running()
  button('Történet műveletei').click()
  expect([time()!.playState, dialog().querySelector('.kvdChatStoryViewerSheet')!.textContent]).toEqual([
    'paused',
    expect.stringMatching(/Nyilvános.*Fénykép törlése/s),
  ])
  await userEvent.keyboard('{Escape}')
  await running()
  button('Történet műveletei').click()
  // Pausing by hand outlasts the sheet: the button is no longer visible, yet the story stays
  // paused. With no sheet left on top, the single Escape below closes the viewer itself.
  button('Szünet').click()
  expect([time()!.playState, button('Lejátszás').checkVisibility()]).toEqual(['paused', false])
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(document.querySelector('.kvdChatStoryViewer')).toBeNull())
})

test('a film that may not start by itself waits for its button, and is seen when it has ended', async () => {
  // Nothing is loaded, so the video sends no events of its own, and the test decides when its
  // metadata is there and when it has ended.
  vi.spyOn(HTMLMediaElement.prototype, 'src', 'set').mockReturnValue()
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValue(new DOMException('', 'NotAllowedError'))
  const [film] = listStories({ id: 'b', kind: 'video' })
  kvdChatStoryOpen(film)
  const video = dialog().querySelector('video')!
  expect([video.muted, video.getAttribute('poster')]).toEqual([false, `?api=story_media&id=${longId('b')}&poster=1`])
  video.dispatchEvent(new Event('loadedmetadata'))
  // The refusal comes with a promise.
  await new Promise((done) => setTimeout(done))
  // Coming back to the page must not try again by itself after a refusal, so the count stays at 1
  // until the button is pressed.
  document.dispatchEvent(new Event('visibilitychange'))
  expect(play).toHaveBeenCalledTimes(1)
  button('Lejátszás').click()
  expect(play).toHaveBeenCalledTimes(2)
  expect(site.asked('story_mark_viewed')).toHaveLength(0)
  video.dispatchEvent(new Event('ended'))
  await vi.waitFor(() => expect(site.asked('story_mark_viewed')).toHaveLength(1))
})

test('a film that no device can bear is taken away, and the member is told', () => {
  const [film] = listStories({ id: 'b', kind: 'video' })
  kvdChatStoryOpen(film)
  const video = dialog().querySelector('video')!
  // The size is known only with the metadata, so the getter is replaced before that event. The
  // source is then removed and the play button disabled in the same turn.
  vi.spyOn(video, 'videoWidth', 'get').mockReturnValue(12_288)
  video.dispatchEvent(new Event('loadedmetadata'))
  expect([video.hasAttribute('src'), button('Lejátszás').disabled]).toEqual([false, true])
  expect(status()).toBe('Ez a videó túl nagy felbontású, ezért nem játszható le.')
})

test.each([
  ['the next story', 'b', 'c'],
  ['the one before the last', 'c', 'b'],
  ['the chat after the only one', 'a', undefined],
])('a deleted story leads to %s', async (_, deleted, next) => {
  // 'c' is the newer one. After 'b' comes 'c'; after 'c' there is nothing, so the viewer steps
  // back to 'b'; with a single story it closes.
  const all = next ? ['c', 'b'] : ['a']
  listStories(...all.map((id) => ({ id, owner: 'Anna' })))
  site.answer('story_delete', { ok: true })
  kvdChatStoryOpen(kvdChatStory.items.find(({ id }) => id === longId(deleted)))
  button('Fénykép törlése').click()
  const answer = () => document.querySelector<HTMLElement>('.kvdChatStoryConfirm [value="accept"]')!
  // Until the question is on the page, `answer()` is null and the click throws, which makes
  // `waitFor` try again.
  await vi.waitFor(() => answer().click())
  await vi.waitFor(() => expect(shown()).toBe(next))
})

test('a story that could not be deleted stays', async () => {
  listStories({ id: 'a', owner: 'Anna' })
  site.answer('story_delete', { ok: false })
  kvdChatStoryOpen()
  button('Fénykép törlése').click()
  await vi.waitFor(() => document.querySelector<HTMLElement>('.kvdChatStoryConfirm [value="accept"]')!.click())
  await vi.waitFor(() => expect(status()).toBe('A történet eltávolítása sikertelen.'))
  expect(button('Fénykép törlése').disabled).toBe(false)
})

test('what is over opens from the archive only, and nothing follows by itself there', async () => {
  // 90,000 seconds are 25 hours, one more than the day that a story lasts.
  const over = now() - 90_000
  const items = [serverStory({ id: 'a', created_at: over }), serverStory({ id: 'b', created_at: over })]
  for (const item of items) item.owner = 'Anna'
  const list = document.body.appendChild(document.createElement('dialog'))
  const archive: StoryArchive = { owner: 'anna', server: true, dialog: list, items }
  kvdChatStoryOpen(items[0])
  // The archive's list is not open yet, so this is refused just like the call without an archive.
  // Only after `list.show()` does the same call succeed.
  kvdChatStoryOpen(items[0], archive)
  expect(shown()).toBeUndefined()
  list.show()
  kvdChatStoryOpen(items[0], archive)
  await running()
  time()!.finish()
  await vi.waitFor(() => expect(button('Lejátszás')).toBeTruthy())
  expect([shown(), status()]).toEqual(['a', 'Archivált történet'])
  // Moving on by hand still works in the archive and keeps the viewer in its archived state;
  // looking at stories there is not reported as a view.
  button('Következő történet').click()
  expect([shown(), dialog().archived]).toEqual(['b', true])
  expect(site.asked('story_mark_viewed')).toHaveLength(0)
})

test('a device story is published only while no other one is being sent', () => {
  const file = new Blob(['kép'], { type: 'image/gif' })
  const local = { ...serverStory({ id: 'a', owner: 'anna' }), createdAt: Date.now(), file, name: 'kep.gif' }
  kvdChatStory.localItems = [local]
  kvdChatStoryOpen(local)
  // While another story is being sent the button does nothing, and the viewer stays. Afterwards
  // the same click closes it and opens the composer.
  kvdChatStory.saving = true
  button('Közzététel').click()
  expect(shown()).toBe('a')
  kvdChatStory.saving = false
  button('Közzététel').click()
  expect([shown(), kvdChatStory.composer?.open]).toEqual([undefined, true])
  // `afterEach` closes only the viewer, so the composer has to be closed here.
  kvdChatStory.composer?.close()
})
