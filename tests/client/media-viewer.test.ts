/** Pictures and films at the size of the screen. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installConversationPhotos } from '../../src/actions/conversation-photos.ts'
import { closeMediaViewer2, installMediaViewer, openMediaViewer } from '../../src/actions/media-viewer.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { $, page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { installMediaGallery } from '../../src/message-view/media/media-gallery.ts'
import { qxChatGroupMediaMessages } from '../../src/message-view/media/media-grouping.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { installRowGestures } from '../../src/message-view/rows/row-gestures.ts'
import { message, sampleState, site, startPage } from './fixtures.ts'
import { videoFile } from './story-media.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  chat.current = 1
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren()
  installRowGestures()
  installMediaGallery()
  installMediaViewer()
  installConversationPhotos()
})

afterEach(() => {
  isBack = false
  closeMediaViewer2()
})

/** The browser takes an Escape that no script has heard for the Back of a phone. */
let isBack = false
const hideKey = (press: Event) => isBack && press.isTrusted && press.stopImmediatePropagation()
window.addEventListener('keydown', hideKey, true)

const file = (id: number, fields: Partial<Message> = {}): Message =>
  message(id, { body: '', file_url: `/${id}.jpg`, file_name: `${id}.jpg`, file_mime: 'image/jpeg', ...fields })
const film = { file_url: '/film.mp4', file_name: 'film.mp4', file_mime: 'video/mp4' }
const photos = (count: number) => Array.from({ length: count }, (_, at) => file(at + 1))

const viewer = () => $('kvdQxMediaViewer2')!
const counter = () => viewer().querySelector('.kvdQxMediaViewerCounter')!.textContent
const shown = () => viewer().querySelector('img')?.getAttribute('src')
const button = (name: string) => viewer().querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)!
const press = (id: number) => page.log.querySelector<HTMLElement>(`[data-mid="${id}"] .is-image`)!.click()

/** Three photos, words, an album of two and a film, in the log; the site's answer comes when it is told to. */
function openSecondOfLog(): (images: Message[], fields?: Record<string, unknown>) => void {
  const answers: ((reply: Record<string, unknown>) => void)[] = []
  site.answer('conversation_media_list', () => new Promise((resolve) => answers.push(resolve)))
  const apart = [11, 12, 13].map((id) => file(id, { created_at: id * 1000 }))
  const album = qxChatGroupMediaMessages([file(15), file(16)])
  addMessages([...apart, message(14), ...album, file(17, film)])
  press(12)
  return (images, fields) => answers[0]!({ ok: true, conversation_id: 1, images, ...fields })
}

test('a photo opens among those of the log, and soon among those of all times', async () => {
  const answer = openSecondOfLog()
  expect([counter(), shown()]).toEqual(['2 / 5', '/12.jpg'])
  await userEvent.keyboard('{ArrowRight}')
  const element = viewer().querySelector('img')
  const sticker = file(5, { file_name: 'Matrica.png', file_url: `/sticker_7_${'0a'.repeat(12)}.png?v=1` })
  answer([file(16), file(12), sticker, file(4), file(3)])
  await vi.waitFor(() => expect(counter()).toBe('5 / 7'))
  expect(viewer().querySelector('img')).toBe(element)
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  expect(shown()).toBe('/4.jpg')
})

test.each([
  ['of another conversation', () => {}, { conversation_id: 2 }],
  ['that is none', () => {}, { images: null }],
  ['for a photo that was opened before', () => press(12), {}],
  ['after another conversation was opened', () => void (chat.current = 2), {}],
])('an answer %s changes nothing', async (_, meanwhile, fields) => {
  const answer = openSecondOfLog()
  await vi.waitFor(() => expect(site.asked('conversation_media_list')).toHaveLength(1))
  meanwhile()
  answer([file(1)], fields)
  await new Promise(requestAnimationFrame)
  expect(counter()).toBe('2 / 5')
})

test('the way through the list ends at both ends', async () => {
  openMediaViewer(photos(2), 7.5)
  expect([counter(), button('Előző').disabled, button('Következő').disabled]).toEqual(['2 / 2', false, true])
  await userEvent.keyboard('{ArrowRight}')
  expect(counter()).toBe('2 / 2')
  button('Előző').click()
  expect([counter(), button('Előző').disabled]).toEqual(['1 / 2', true])
  openMediaViewer(photos(1))
  expect([counter(), button('Előző').hidden, button('Következő').hidden]).toEqual(['1 / 1', true, true])
  expect(openMediaViewer([])).toBeUndefined()
})

test.each([
  ['left', -60, 40, '3 / 3'],
  ['right', 60, 40, '1 / 3'],
  ['a short way', -40, 0, '2 / 3'],
  ['downwards too', -60, 50, '2 / 3'],
])('a swipe %s', (_, dx, dy, place) => {
  openMediaViewer(photos(3), 1)
  const touch = (type: string, clientX: number, clientY: number) =>
    viewer()
      .querySelector('img')!
      .dispatchEvent(
        new PointerEvent(type, {
          pointerId: 9,
          pointerType: 'touch',
          isPrimary: true,
          clientX,
          clientY,
          bubbles: true,
        }),
      )
  touch('pointerdown', 200, 200)
  touch('pointermove', 200 + dx, 200 + dy)
  touch('pointerup', 200 + dx, 200 + dy)
  expect(counter()).toBe(place)
})

test.each(['Escape', 'Back'])('%s closes one layer after the other, and the focus goes the same way', async (key) => {
  addMessages(qxChatGroupMediaMessages([file(15), file(16)]))
  const tile = page.log.querySelectorAll<HTMLElement>('[data-media-index]')[1]!
  tile.focus()
  await userEvent.keyboard('{Enter}')
  const slide = document.activeElement!
  expect(slide.className).toBe('kvdQxMediaGallerySlide')
  await userEvent.keyboard('{Enter}')
  expect([viewer().hidden, counter()]).toEqual([false, '2 / 2'])
  await userEvent.tab()
  expect(viewer().contains(document.activeElement)).toBe(true)
  isBack = key === 'Back'
  await userEvent.keyboard('{Escape}')
  expect([viewer().hidden, $('kvdQxMediaGallery')!.hidden]).toEqual([true, false])
  expect(document.activeElement).toBe(slide)
  await userEvent.keyboard('{Escape}')
  expect($('kvdQxMediaGallery')!.hidden).toBe(true)
  expect(document.activeElement).toBe(tile)
})

test('a film lets go of its file, and the log stands at its end afterwards', async () => {
  addMessages(Array.from({ length: 40 }, (_, at) => message(at + 1)))
  const end = () => page.log.scrollHeight - page.log.clientHeight
  openMediaViewer([film, file(2)])
  const video = viewer().querySelector('video')!
  expect([video.controls, video.autoplay, viewer().classList.contains('has-photo-navigation')]).toEqual([
    true,
    true,
    false,
  ])
  page.log.scrollTop = end() - 100
  kvdQxConversationIntentBeginV753()
  expect([viewer().hidden, video.hasAttribute('src')]).toEqual([true, false])
  await vi.waitFor(() => expect(page.log.scrollTop).toBeCloseTo(end(), -1))
})

test('a film that no device can bear is taken away, and the member is told', async () => {
  openMediaViewer([{ ...film, file_url: URL.createObjectURL(await videoFile(8200, 16)) }, file(2)])
  const video = viewer().querySelector('video')!
  await vi.waitFor(() =>
    expect(viewer().querySelector('[role="alert"]')?.textContent).toBe(
      'Ez a videó túl nagy felbontású, ezért nem játszható le.',
    ),
  )
  expect([video.isConnected, video.hasAttribute('src')]).toEqual([false, false])
  await userEvent.keyboard('{ArrowRight}')
  expect(shown()).toBe('/2.jpg')
})
