/*
 * Drives the story text editor through its own buttons and text field and checks the layer that it
 * hands back. A fresh modal dialog of 360 by 640 pixels and empty results are set up before each
 * test. The usual path is `open`, then `write` or some clicks, then `finish`, which returns the
 * layer that `onDone` put into `done`. Because `finish` waits for exactly one result, a test that
 * opens the editor again has to empty `done` first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import { publish } from '../../src/core/page.ts'
import { build, html } from '../../src/core/text.ts'
import type { StoryLayerSpec, StudioPage } from '../../src/story-camera/story-layer.ts'
import { openTextEditor, type TextEditorOptions } from '../../src/story-camera/text/story-text-182.ts'

let dialog: HTMLDialogElement
let page: StudioPage
let done: StoryLayerSpec[]
let cancelled: number

beforeEach(() => {
  document.body.innerHTML = ''
  dialog = build<HTMLDialogElement>(html`
    <dialog style="position: fixed; inset: 0; width: 360px; height: 640px; margin: 0; padding: 0; border: 0">
      <div class="kvdStoryCanvas" style="position: absolute; inset: 0">
        <div class="studio-plane" style="height: 100%"></div>
      </div>
    </dialog>
  `)
  document.body.append(dialog)
  dialog.showModal()
  done = []
  cancelled = 0
})

function open(options: Partial<TextEditorOptions> = {}): void {
  page = openTextEditor({
    dialog,
    people: ['Eszter', { name: 'Gergő' }, 'eszter'],
    onDone: (layer) => done.push(layer),
    onCancel: () => cancelled++,
    ...options,
  })
}

const editor = () => document.querySelector<HTMLElement>('#kvdStoryType182')
const input = () => editor()!.querySelector('textarea')!
/**
 * The aria-label goes before the text, so a button that has both is found by its label only.
 */
const button = (name: string) =>
  [...editor()!.querySelectorAll('button')].find((each) => (each.ariaLabel || each.textContent.trim()) === name)!
const isShown = (selector: string) => editor()!.querySelector(selector)!.checkVisibility()

/**
 * `setRangeText` fires no event, so the input event is sent by hand. The mode 'end' leaves the
 * caret behind the new text, so that successive calls append.
 */
function write(text: string): void {
  input().setRangeText(text, input().selectionStart, input().selectionEnd, 'end')
  input().dispatchEvent(new Event('input', { bubbles: true }))
}

async function finish(): Promise<StoryLayerSpec> {
  button('Kész').click()
  await vi.waitFor(() => expect(done).toHaveLength(1))
  expect(editor()).toBeNull()
  return done[0]!
}

test('a text becomes a layer of the size and at the place at which it was written', async () => {
  const told: string[] = []
  publish('KVDStoryTextInput', { postMessage: (message: string) => told.push(message) })
  open()
  expect(input().placeholder).toBe('Kezdj el írni vagy @megjelölni')
  write('Ősz van ')
  const layer = await finish()
  expect(layer).toMatchObject({ kind: 'text', label: 'Ősz van ' })
  expect(layer.value).toEqual({
    text: 'Ősz van ',
    font: 'classic',
    style: 'outline',
    color: '#ffffff',
    align: 'right',
  })
  // New texts stand at the right edge, whatever space follows them, and about in the middle.
  expect(layer.x! + layer.width / 2).toBeGreaterThan(0.96)
  // `x` is the middle of the layer and `width` its share of the picture's width, so this sum is
  // the layer's right edge, and 1 is the edge of the picture.
  expect(layer.x! + layer.width / 2).toBeLessThanOrEqual(1)
  expect(layer.y).toBeGreaterThan(0.35)
  expect(layer.y).toBeLessThan(0.6)
  expect(told).toEqual(['open', 'close'])
  publish('KVDStoryTextInput', undefined)
})

test('lines break as in the field, and no text is higher than the picture', async () => {
  open({ value: { text: 'egy\nkettő', font: 'classic', style: 'plain', color: '#489FEA', align: 'center' } })
  const two = await finish()
  expect(two.value).toMatchObject({ style: 'plain', color: '#489fea' })
  expect(two.x).toBe(0.5)
  done = []
  open({ value: 'hosszú sorok egymás alatt '.repeat(9).trim() })
  const many = await finish()
  // The height as a share of the picture's: with a width of 0.5 and art of 300 by 100, 180 pixels
  // of width give 60 of height, and 60 / 640 is about 0.09.
  const heightOf = ({ width, art }: StoryLayerSpec) => (width * 360 * art.height) / art.width / 640
  expect(heightOf(many)).toBeGreaterThan(4 * heightOf(two))
  done = []
  open({ value: 'sor\n'.repeat(40) + 'vége' })
  const tall = await finish()
  expect(heightOf(tall)).toBeCloseTo(0.97, 2)
  expect(tall.y! - heightOf(tall) / 2).toBeGreaterThanOrEqual(0)
})

test('each face remembers its style, and damaged looks fall back', async () => {
  // `toString` is inherited by every plain object, so a face looked up by name alone would seem to
  // exist.
  open({ value: { text: 'x', font: 'toString', style: 'bold', color: 'red', align: 'top' } as never })
  const pressed = (group: string) =>
    editor()!.querySelector<HTMLElement>(`[aria-label="${group}"] [aria-pressed="true"]`)!.dataset.value
  const style = () => editor()!.querySelector<HTMLElement>('.type-style')!.dataset.style
  expect([pressed('Betűtípusok'), style()]).toEqual(['classic', 'outline'])
  button('Szövegstílus').click()
  expect(style()).toBe('plain')
  button('Írógép').click()
  expect([pressed('Betűtípusok'), style()]).toEqual(['typewriter', 'background'])
  button('Klasszikus').click()
  expect(style()).toBe('plain')

  // What a finger brings to the middle of the rail is chosen.
  const rail = editor()!.querySelector<HTMLElement>('.type-faces')!
  const middleOf = ({ offsetLeft, offsetWidth }: HTMLElement) => offsetLeft + offsetWidth / 2
  // Scroll events arrive only after the script has yielded, so the first look may come too early;
  // each new try presses and scrolls again.
  await vi.waitFor(() => {
    rail.dispatchEvent(new PointerEvent('pointerdown'))
    rail.scrollTo({ left: middleOf(button('Erős')) - rail.clientWidth / 2, behavior: 'instant' })
    expect(pressed('Betűtípusok')).toBe('strong')
  })
  button('Klasszikus').click()

  button('Színválasztó').click()
  button('Zöld').click()
  expect(editor()!.querySelector('output')!.textContent).toBe('Zöld')
  // Back leaves only the colours here: the editor stays open and can still be finished below.
  page.back()
  expect([isShown('.type-colours'), isShown('.type-faces')]).toEqual([false, true])
  expect((await finish()).value).toMatchObject({ font: 'classic', style: 'plain', color: '#80ce50', align: 'right' })
})

test('people are found by what follows the @', async () => {
  open()
  const offered = () => [...editor()!.querySelectorAll('.type-name')].map((name) => name.textContent)
  write('levél@')
  expect(isShown('.type-people')).toBe(false)
  write(' és @')
  // 'Eszter' and 'eszter' count as one person, and the later spelling is the one offered.
  expect(offered()).toEqual(['eszter', 'Gergő'])
  write('ger')
  expect(offered()).toEqual(['Gergő'])
  button('Gergő').click()
  expect([input().value, isShown('.type-people')]).toEqual(['levél@ és @Gergő ', false])
  write('meg')
  button('Személy megjelölése').click()
  button('eszter').click()
  expect(input().value).toBe('levél@ és @Gergő meg @eszter ')
  input().value = 'a'.repeat(238)
  button('Személy megjelölése').click()
  button('eszter').click()
  expect(input().value).toHaveLength(238)
  page.close()
})

test('without words nothing changes, and a closed page calls nobody', async () => {
  open({ mention: true })
  expect(isShown('.type-people')).toBe(true)
  write(' \n ')
  page.back()
  await vi.waitFor(() => expect(cancelled).toBe(1))
  expect([editor(), page.back()]).toEqual([null, false])

  const width = dialog.style.getPropertyValue('--studio-w')
  open({ value: { text: 'neon', font: 'neon', style: 'plain', color: '#000000', align: 'left' } })
  expect(dialog.style.getPropertyValue('--studio-w')).toBe('360px')
  button('Kész').click()
  // The layer is handed over some time after the click, which is why `finish` waits. Closing at
  // once falls into that gap: neither callback may run any more, and the dialog gets its earlier
  // `--studio-w` back.
  page.close()
  await document.fonts.ready
  expect([done.length, cancelled, dialog.style.getPropertyValue('--studio-w')]).toEqual([0, 1, width])
})
