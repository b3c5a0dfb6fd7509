/** Every member has a colour, and every row shows it. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kvdQxRenderBubbleColorPicker, kvdQxRgbPickerPreview } from '../../src/appearance/bubble-colour-picker.ts'
import { kvdQxSetOwnBubbleColor, kvdQxSyncBubbleColors } from '../../src/appearance/bubble-colours.ts'
import {
  kvdQxBubbleColorDef,
  kvdQxHexNormalize,
  kvdQxNormalizeBubbleColorKey,
} from '../../src/appearance/colour-keys.ts'
import { colourAt, placeOf } from '../../src/appearance/colour-wheel.ts'
import { kvdQxBubbleColorForName, kvdQxBubbleStyleForName } from '../../src/appearance/member-colours.ts'
import {
  hydration,
  kvdQxHydrateNewMessagesOnly,
  kvdQxScheduleHydrate,
  putOffHydrationWhile,
} from '../../src/appearance/row-colours.ts'
import { chat } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { page } from '../../src/core/page.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { message, sampleState, site, startPage } from './fixtures.ts'
import '../../src/styles.css'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  chat.current = 1
})

afterEach(() => putOffHydrationWhile(() => false))

const colourOf = (name: string) => kvdQxBubbleColorForName(name)[0]
const background = (row: HTMLElement) => row.style.getPropertyValue('--kvd-row-bubble-bg')

test.each([
  ['Blue ', 'blue'],
  ['#1877f2', 'blue'],
  ['sky', 'blue'],
  ['hex_1877F2', 'hex_1877f2'],
  ['teal', 'teal'],
  ['constructor', 'blue'],
])('the key %o counts as %s', (key, clean) => {
  expect(kvdQxNormalizeBubbleColorKey(key)).toBe(clean)
})

test('a colour of the wheel gets its gradient and a readable text', () => {
  expect(kvdQxBubbleColorDef('hex_FF8A00')).toEqual([
    'hex_ff8a00',
    '#ff8a00',
    '#ffffff',
    'linear-gradient(135deg,#ff8a00,#c76c00)',
  ])
  expect(kvdQxBubbleColorDef('hex_f4e2cf')[2]).toBe('#111827')
  expect(kvdQxHexNormalize('red;}')).toBe('#1877f2')
})

test('white words stay readable on bright colours, which are drawn darker', () => {
  chat.state!.bubble_colors = { Bence: 'yellow', Réka: 'hex_000080' }
  const drawn = (id: number, sender: string) =>
    getComputedStyle(addMsg(message(id, { sender }))).getPropertyValue('--drawn')
  expect(drawn(1, 'Bence')).toBe('linear-gradient(135deg,#896700,#9c5d02)')
  expect(drawn(2, 'Réka')).toBe('linear-gradient(135deg,#000080,#000064)')
})

test('the card of a link has its own colours, whatever those of its sender', () => {
  chat.state!.bubble_colors = { Bence: 'white', Réka: 'blue' }
  const titleColour = (id: number, sender: string) => {
    const row = addMsg(message(id, { sender, body: 'https://oldal.hu/cikk' }))
    return getComputedStyle(row.querySelector('.kvdPelorixPreviewTitle')!).color
  }
  expect(titleColour(1, 'Bence')).toBe(titleColour(2, 'Réka'))
})

test('who has which colour', () => {
  localStorage.setItem('kvd_qxchat_bubble_color', 'pink')
  chat.state!.bubble_colors = { ' BENCE ': 'teal' }
  expect(['Bence', 'Réka', 'Anna'].map(colourOf)).toEqual(['teal', 'slate', 'pink'])
})

test('a map of the server that changes a colour restyles the rows, the same map nothing', async () => {
  kvdQxSyncBubbleColors({ Bence: 'teal' })
  const row = addMsg(message(1))
  await vi.waitFor(() => expect(row.dataset.hydrated).toBe('true'))
  expect(kvdQxSyncBubbleColors({ Bence: 'teal' })).toBe(false)
  expect(kvdQxSyncBubbleColors({ Bence: 'red', Anna: 'lime' })).toBe(true)
  await vi.waitFor(() => expect(background(row)).toContain('#ef4444'))
  expect(page.panel.style.getPropertyValue('--kvd-my-bubble-bg')).toContain('#84cc16')
  expect(localStorage.getItem('kvd_qxchat_bubble_color')).toBe('lime')
})

test('a change during a scroll reaches the old rows after it', () => {
  let scrolls = true
  putOffHydrationWhile(() => scrolls)
  const row = addMsg(message(1))
  row.dataset.hydrated = 'true'
  chat.state!.bubble_colors = { Bence: 'gold' }
  kvdQxHydrateNewMessagesOnly(page.log, true)
  expect(hydration.kvdQxDeferredHydrateV737).toBe(true)
  scrolls = false
  kvdQxHydrateNewMessagesOnly(page.log)
  expect(row.getAttribute('style')).toBe(kvdQxBubbleStyleForName('Bence'))
})

test('any number of questions hydrate once, in the next frame', async () => {
  const row = addMsg(message(1))
  const frames = vi.spyOn(window, 'requestAnimationFrame')
  for (let times = 0; times < 5; times++) kvdQxScheduleHydrate(row)
  await vi.waitFor(() => expect(row.dataset.hydrated).toBe('true'))
  expect(frames.mock.calls.length).toBeLessThanOrEqual(1)
  frames.mockRestore()
})

test('the member picks a colour: it shows at once and is sent once', async () => {
  page.panel.insertAdjacentHTML('beforeend', '<div id="kvdPelorixBubbleColorGrid"></div>')
  site.answer('set_bubble_color', ({ body }) => ({ ok: true, color: body.color }))
  chat.state!.bubble_colors = { Anna: 'teal' }
  kvdQxRenderBubbleColorPicker()
  expect(colourOf('Anna'), 'nothing is picked yet').toBe('teal')
  const own = addMsg(message(1, { sender: 'Anna' }))
  kvdQxRgbPickerPreview('#78a8ff', false)
  expect(site.asked('set_bubble_color')).toHaveLength(0)
  const swatch = page.panel.querySelector<HTMLElement>('[data-hex="#ff8a00"]')!
  swatch.click()
  swatch.click()
  await vi.waitFor(() => expect(background(own)).toContain('#ff8a00'))
  expect(site.asked('set_bubble_color').map(({ body }) => body.color)).toEqual(['hex_ff8a00'])
  const chosen = () => [...page.panel.querySelectorAll('.is-active')]
  expect(chosen()).toEqual([swatch])
  expect(page.panel.querySelector('#kvdPelorixBubbleRgbHex')?.textContent).toBe('#FF8A00')
  kvdQxRgbPickerPreview('#123456', false)
  expect(chosen()).toEqual([])
})

test('who tries one colour after the other ends with the last, here and for all', async () => {
  const colours = ['red', 'gold', 'lime', 'teal', 'pink']
  const saved: string[] = []
  site.answer('set_bubble_color', async ({ body }) => {
    // The first one takes longest.
    await wait(saved.length ? 0 : 50)
    saved.push(String(body.color))
    return { ok: true, bubble_colors: { Anna: body.color } }
  })
  await Promise.all(colours.map(kvdQxSetOwnBubbleColor))
  expect([saved.at(-1), colourOf('Anna')]).toEqual(['pink', 'pink'])

  site.answer('set_bubble_color', { ok: false, err: 'too_many_changes', detail: 'Próbáld újra egy óra múlva.' })
  await kvdQxSetOwnBubbleColor('cyan')
  expect(document.querySelector('#kvdPelorixDialogBody')?.textContent).toContain('Próbáld újra egy óra múlva')
  expect(colourOf('Anna')).toBe('cyan')
})

test('a choice that could not be saved stays until the server has other colours', async () => {
  site.answer('set_bubble_color', new Error('no network'))
  const nextState = (colours: Record<string, string>) => {
    chat.state = sampleState({ bubble_colors: colours })
    kvdQxSyncBubbleColors(colours)
  }
  nextState({ Anna: 'teal' })
  await kvdQxSetOwnBubbleColor('pink')
  nextState({ Anna: 'teal' })
  expect(colourOf('Anna')).toBe('pink')
  nextState({ Anna: 'teal', Bence: 'red' })
  expect(colourOf('Anna')).toBe('teal')
})

test.each([
  [{ x: 0, y: -50 }, '#ff0000'],
  [{ x: 80, y: 0 }, '#80ff00'],
  [{ x: 0, y: 0 }, '#ffffff'],
  [{ x: -25, y: 0 }, '#bf80ff'],
])('the wheel at %o is %s', (point, colour) => {
  expect(colourAt(point, 50)).toBe(colour)
  const place = placeOf(colour, 50)
  expect(Math.hypot(place.x - Math.max(-50, Math.min(50, point.x)), place.y - point.y)).toBeLessThan(1)
})
