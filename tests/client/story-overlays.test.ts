/** Texts and emoji over a story's picture: what is painted, and how a member puts them there. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { StoryOverlay } from '../../src/stories/lists/story-model.ts'
import { kvdStoryEditor, type StoryOverlayEditor } from '../../src/stories/making/overlay-editor.ts'
import { kvdStoryMediaFrame, kvdStoryOverlayList } from '../../src/stories/making/story-overlays.ts'
import { sampleState, startPage } from './fixtures.ts'
import { surfaceOf } from './story-media.ts'

const emoji: StoryOverlay = { kind: 'emoji', text: '🌊', x: 0.5, y: 0.5, scale: 1, rotation: 0 }
const text: StoryOverlay = { ...emoji, kind: 'text', text: 'Hajnal', font: 'classic', color: '#ffffff', style: 'plain' }

const many = (length: number, layer: StoryOverlay): StoryOverlay[] => Array.from({ length }, () => layer)

let dialog: HTMLDialogElement
let editor: StoryOverlayEditor

beforeEach(() => {
  startPage()
  chat.state = sampleState()
})

afterEach(() => editor?.dispose())

async function picture(): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = surfaceOf(300, 400, 'rgb(100 200 50)').toDataURL()
  await image.decode()
  return image
}

/** An editor over a picture that shows 300 pixels wide and 400 high. */
async function edit(...layers: StoryOverlay[]): Promise<void> {
  dialog = document.createElement('dialog')
  dialog.className = 'kvdChatStoryDialog'
  editor = kvdStoryEditor(dialog, await picture(), layers)
  dialog.append(editor.stage, ...editor.controls)
  page.panel.append(dialog)
  dialog.showModal()
  editor.stage.style.cssText += 'position: fixed; inset: 0 auto auto 0; width: 300px; height: 400px'
  // The browser captures only pointers of its own.
  editor.stage.setPointerCapture = () => {}
  await vi.waitFor(() => expect(plane().clientWidth).toBe(300))
}

const find = <Found extends HTMLElement = HTMLElement>(selector: string): Found =>
  dialog.querySelector<Found>(selector)!
const plane = (): HTMLElement => find('.kvdStoryLayerPlane')
const layer = (index = 0): HTMLElement => find(`.kvdStoryLayer:nth-child(${index + 1})`)
const button = (name: string): HTMLButtonElement => find<HTMLButtonElement>(`button[aria-label="${name}"]`)
const input = (): HTMLTextAreaElement => find<HTMLTextAreaElement>('.kvdStoryTextInput')
const mode = (): string | undefined => dialog.dataset.storyEditMode

function pointer(type: string, x: number, y: number, pointerId = 1, target: Element = editor.stage): void {
  const place = { clientX: x, clientY: y, pointerId }
  target.dispatchEvent(new PointerEvent(`pointer${type}`, { bubbles: true, cancelable: true, ...place }))
}

function tap(target: Element): void {
  pointer('down', 150, 200, 1, target)
  pointer('up', 150, 200)
}

function write(words: string): void {
  input().value = words
  input().dispatchEvent(new Event('input'))
}

test('only whole layers are taken, from the first sixteen entries', () => {
  const list = (...entries: unknown[]) => kvdStoryOverlayList(entries).length
  expect(kvdStoryOverlayList({ 0: text })).toEqual([])
  expect(list(...many(20, text))).toBe(16)
  expect(list({ ...text, text: '' }, ...many(20, text))).toBe(15)
  expect(list(null, { ...text, x: '0.5' }, { ...text, scale: NaN }, { ...text, kind: 'sticker' }, emoji)).toBe(1)
})

test.each([
  ['#fff', '#ffffff', '#15151a', '#ffffff82'],
  ['#17171b', '#17171b', '#ffffff', '#fbf8ff80'],
  ['#FFD447', '#FFD447', '#15151a', '#FFD44782'],
  ['red;background:url(x)', '#ffffff', '#15151a', '#ffffff82'],
])('the ink %s is painted as %s', async (color, ink, contrast, halo) => {
  const frame = kvdStoryMediaFrame(await picture(), [{ ...text, color, font: 'toString', style: 'x', align: 'x' }])
  const { style, dataset } = frame.layer.firstElementChild as HTMLElement
  const painted = ['ink', 'contrast', 'halo'].map((name) => style.getPropertyValue(`--story-${name}`))
  expect(painted).toEqual([ink, contrast, halo])
  expect([dataset.font, dataset.style, style.textAlign]).toEqual(['classic', 'plain', 'center'])
  frame.dispose()
})

test.each(['classic', 'neon', 'typewriter'])(
  'a long word in %s gets smaller until it fits into a line',
  async (font) => {
    const words = ['WWWWWWWWWWWWW', 'Megszentségte', 'Megszentségteleníthetetlen', 'W'.repeat(60)]
    await edit(...words.map((word) => ({ ...text, text: word, font, style: 'background' })))
    await document.fonts.ready
    const fits = words.map((_, index) => Number(layer(index).style.getPropertyValue('--story-fit')))
    expect([fits[0], fits[1], fits[3]]).toEqual([1, 1, 0.63])
    await vi.waitFor(() => {
      const band = layer(2).firstElementChild!
      expect([band.getClientRects().length, band.textContent]).toEqual([1, words[2]])
    })
  },
)

test('one finger moves a layer within the picture, and a broken gesture puts it back', async () => {
  await edit(emoji, text)
  pointer('down', 150, 200, 1, layer())
  pointer('move', 153, 200)
  expect(editor.overlays()[0]!.x).toBe(0.5)
  pointer('move', 180, 240)
  expect(editor.overlays()[0]).toMatchObject({ x: 0.6, y: 0.6 })
  pointer('move', 900, 240)
  expect(editor.overlays()[0]!.x).toBe(0.975)
  pointer('cancel', 900, 240)
  expect(editor.overlays()[0]).toEqual(emoji)
  pointer('move', 10, 10)
  expect(editor.overlays()[0]).toEqual(emoji)
})

test('two fingers size and turn a layer, wherever the second one lands', async () => {
  await edit({ ...emoji, rotation: 170 })
  pointer('down', 150, 200, 1, layer())
  pointer('down', 250, 200, 2)
  pointer('down', 10, 10, 3)
  // Half a turn and 20 degrees more, at twice the distance.
  const angle = (200 * Math.PI) / 180
  pointer('move', 150 + 200 * Math.cos(angle), 200 + 200 * Math.sin(angle), 2)
  expect(editor.overlays()[0]).toMatchObject({ scale: 2, rotation: 10 })
  pointer('up', 0, 0, 2)
  const { x } = editor.overlays()[0]!
  pointer('move', 153, 200, 1)
  expect(editor.overlays()[0]).toMatchObject({ x: expect.closeTo(x + 0.01, 4), scale: 2 })
})

test('a layer that is dropped into the trash is gone', async () => {
  await edit(emoji, text)
  pointer('down', 150, 200, 1, layer())
  pointer('move', 150, 220)
  const trash = find('.kvdStoryTrash')
  trash.style.cssText = 'position: fixed; left: 120px; top: 300px'
  pointer('move', 140, 320)
  expect([trash.hidden, trash.matches('.is-over')]).toEqual([false, true])
  pointer('up', 140, 320)
  expect(editor.overlays().map((kept) => kept.text)).toEqual(['Hajnal'])
  expect(trash.hidden).toBe(true)
})

test('the second tap on a text opens it for writing, except in the studio', async () => {
  await edit(text)
  tap(layer())
  expect([mode(), layer().matches('.is-selected')]).toEqual(['', true])
  dialog.dataset.storyStudio = '186'
  tap(layer())
  expect(mode()).toBe('')
  delete dialog.dataset.storyStudio
  tap(layer())
  expect([mode(), input().value, document.activeElement]).toEqual(['text', 'Hajnal', input()])
  write('Alkony')
  expect([editor.cancel(), editor.overlays()[0]!.text, editor.cancel()]).toEqual([true, 'Hajnal', false])
})

test('a text is written with its look, and one without words is none', async () => {
  await edit()
  button('Szöveg hozzáadása').click()
  write(Array.from({ length: 11 }, (_, line) => line).join('\n'))
  expect(input().value.split('\n')).toHaveLength(10)
  write('  Jó reggelt  ')
  button('Szövegháttér').click()
  button('Szöveg igazítása').click()
  find('[data-font="neon"]').click()
  button('Színválasztó').click()
  expect(button('Javasolt szín').dataset.color).toBe('#4c9826')
  button('Javasolt szín').click()
  find('.kvdStoryTextDone').click()
  const look = { font: 'neon', color: '#4c9826', style: 'background', align: 'right' }
  expect(editor.overlays()).toEqual([{ ...text, ...look, text: 'Jó reggelt' }])

  button('Szöveg szerkesztése').click()
  write(' \n ')
  find('.kvdStoryTextDone').click()
  expect(editor.overlays()).toEqual([])
  button('Szöveg hozzáadása').click()
  find('.kvdStoryTextDone').click()
  expect([editor.overlays(), mode()]).toEqual([[], ''])
})

test('what belongs to writing stays above the keyboard', async () => {
  await edit()
  button('Szöveg hozzáadása').click()
  const bottom = () => Math.round(find('.kvdStoryTextHud').getBoundingClientRect().bottom)
  expect(bottom()).toBe(innerHeight)
  Object.defineProperty(visualViewport, 'height', { value: innerHeight - 300, configurable: true })
  visualViewport!.dispatchEvent(new Event('resize'))
  Reflect.deleteProperty(visualViewport!, 'height')
  expect(bottom()).toBe(innerHeight - 300)
})

test('people are named where the caret stands, as long as there is room', async () => {
  chat.state = sampleState({ admins: ['Anna', 'Zsófi', 'Ádám', 'Bence'] })
  await edit()
  button('Szöveg hozzáadása').click()
  write('Szia !')
  input().setSelectionRange(5, 5)
  const toggle = button('Személy megjelölése')
  toggle.click()
  expect([...dialog.querySelectorAll('.kvdStoryMentionName')].map((name) => name.textContent)).toEqual([
    'Ádám',
    'Bence',
    'Zsófi',
  ])
  button('Megjelölés: Bence').click()
  expect([input().value, input().selectionStart, toggle.ariaExpanded]).toEqual(['Szia @Bence !', 12, 'false'])
  write('a'.repeat(235))
  toggle.click()
  button('Megjelölés: Bence').click()
  expect([input().value, toggle.ariaExpanded]).toEqual(['a'.repeat(235), 'false'])
})

test('an emoji lands as large as on its button, beside the others, until there are sixteen', async () => {
  await edit(...many(3, emoji))
  const put = () => {
    button('Emoji hozzáadása').click()
    button('🔥').click()
  }
  put()
  const size = parseFloat(getComputedStyle(button('🔥')).fontSize)
  expect(editor.overlays()[3]).toMatchObject({ x: 0.635, y: 0.255, scale: expect.closeTo(size / 54, 3) })
  for (let count = 4; count < 16; count++) put()
  expect(editor.overlays()[15]).toMatchObject({ x: 0.68, y: 0.21 })
  expect([button('Emoji hozzáadása').disabled, button('Szöveg hozzáadása').disabled]).toEqual([true, true])
})

test('buttons and keys do what fingers do', async () => {
  await edit({ ...emoji, scale: 0.16 }, text)
  const press = (target: Element, key: string, shiftKey = false) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }))
  press(layer(), 'ArrowRight')
  press(layer(), 'ArrowUp', true)
  expect(editor.overlays()[0]).toMatchObject({ x: 0.515, y: 0.44 })
  button('Kicsinyítés').click()
  expect([editor.overlays()[0]!.scale, button('Kicsinyítés').disabled]).toEqual([0.15, true])
  press(layer(), 'Delete')
  press(layer(), 'Enter')
  expect([editor.overlays().length, mode()]).toEqual([1, 'text'])
})
