import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, pageGlobal, publish } from '../../src/core/page.ts'
import { kvdChatStoryCompose } from '../../src/stories/making/story-composer.ts'
import { buildCameraDialog } from '../../src/story-camera/camera/camera-dialog.ts'
import { addEffectCaption } from '../../src/story-camera/camera/effect-caption.ts'
import type { StoryLayer } from '../../src/story-camera/story-layer.ts'
import { createStoryStage } from '../../src/story-camera/studio/story-stage-186.ts'
import { attachStoryStudio } from '../../src/story-camera/studio/story-studio-186.ts'
import { site, startPage } from './fixtures.ts'
import { signIn, storyFrom } from './story-fixtures.ts'
import { picture, surfaceOf } from './story-media.ts'

beforeEach(() => {
  startPage()
  page.panel.dataset.chatHomePage = 'chats'
  signIn()
  publish('kvdChatStickerBridge', { owner: () => 'anna' })
  // Made-up pointers can't be captured.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
})

afterEach(async () => {
  const dialog = composer()
  dialog?.close()
  await vi.waitFor(() => expect(pageGlobal('kvdStoryStudioBack')).toBeUndefined())
  vi.restoreAllMocks()
})

const composer = () => document.querySelector<HTMLDialogElement>('.kvdChatStoryComposer[open]')
const button = (name: string) => composer()!.querySelector<HTMLButtonElement>(`button[aria-label="${name}"]`)!
const openPage = () => composer()!.dataset.studioPage
const ready = () => vi.waitFor(() => expect(button('Azonnali megosztás').disabled).toBe(false))

const newStory = async () => storyFrom(new File([await picture(90, 160, '#0000ff')], 'kép.png', { type: 'image/png' }))

async function openStudio(): Promise<void> {
  kvdChatStoryCompose(await newStory())
  attachStoryStudio(composer()!)
  await ready()
}

test('one way back leads through everything that is open', async () => {
  await openStudio()
  const back = () => pageGlobal<() => boolean>('kvdStoryStudioBack')!()
  const escape = () =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }),
    )

  button('Vissza').click()
  expect([openPage(), composer()!.textContent]).toEqual(['discard', expect.stringContaining('Elveted a történetet?')])
  expect([back(), openPage()]).toEqual([true, undefined])
  button('Hatások').click()
  expect(openPage()).toBe('effects')
  expect([escape(), openPage()]).toEqual([false, undefined])
  button('További lehetőségek').click()
  button('Történet elvetése').click()
  expect(openPage()).toBe('discard')
  composer()!.dispatchEvent(new Event('cancel', { cancelable: true }))
  expect([openPage(), composer()!.open]).toEqual([undefined, true])

  button('Közönség').title = 'Csak ismerősök'
  await vi.waitFor(() => expect(button('Közönség').textContent).toContain('Csak ismerősök'))
})

test('an editor that comes late leaves a text that is being written alone', async () => {
  signIn('Anna', { story_editor_supported: 1 })
  kvdChatStoryCompose(await newStory())
  composer()!.querySelector<HTMLElement>('.kvdStoryEditTools button')!.click()
  attachStoryStudio(composer()!)
  expect(composer()!.querySelector('.studio-tools')).toBeNull()
})

test('an edit survives the failure of its upload', async () => {
  const uploads: File[] = []
  site.answer('story_create', ({ body }) => {
    uploads.push(body.file as File)
    return uploads.length === 1 ? new Error('no network') : { ok: false, error: 'later' }
  })
  await openStudio()
  button('Hatások').click()
  button('natural').click()
  await vi.waitFor(() => expect(composer()!.querySelector('.studio-effect-preview:not([hidden])')).toBeTruthy())
  button('Kész').click()
  button('Azonnali megosztás').click()
  expect(openPage()).toBe('export')

  const first = composer()
  await vi.waitFor(() => expect(composer() && composer() !== first).toBe(true))
  expect(uploads[0]!.name).toBe('tortenet.jpg')
  attachStoryStudio(composer()!)
  expect(button('Azonnali megosztás').inert).toBe(true)
  await vi.waitFor(() => expect(button('Azonnali megosztás').inert).toBe(false))
  await ready()
  button('Hatások').click()
  expect(button('natural').ariaPressed).toBe('true')
  button('Nincs hatás').click()
  await vi.waitFor(() => expect(button('Kész').disabled).toBe(false))
  button('Kész').click()

  // Nothing is edited any more: the picked file goes as it is.
  button('Azonnali megosztás').click()
  await vi.waitFor(() => expect(uploads[1]?.name).toBe('kép.png'))
  expect(new Set(site.asked('story_create').map(({ body }) => body.client_nonce)).size).toBe(1)
  await vi.waitFor(() => expect(composer()).toBeTruthy())
})

test('a text that is written on keeps the side that it is aligned to', async () => {
  await openStudio()
  const write = async (text: string) => {
    const field = composer()!.querySelector('textarea')!
    field.value = text
    field.dispatchEvent(new Event('input', { bubbles: true }))
    composer()!.querySelector<HTMLElement>('.type-done')!.click()
    await vi.waitFor(() => expect(openPage()).toBeUndefined())
    const { left, width } = layer().style
    return { width: parseFloat(width), right: parseFloat(left) + parseFloat(width) / 2 }
  }
  const layer = () => composer()!.querySelector<HTMLElement>('.studio-layer')!
  button('Szöveg').click()
  const short = await write('Nyár')
  layer().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  const long = await write('Nyár végén')
  expect(long.width).toBeGreaterThan(1.5 * short.width)
  expect(long.right).toBeCloseTo(short.right)
  // However long it gets, it stays on the picture.
  for (const text of ['Nyár végén a Balatonnál', 'Nyár végén a tónál '.repeat(12)]) {
    layer().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    await write(text)
    const [lies, picture] = [layer(), layer().parentElement!].map((element) => element.getBoundingClientRect())
    expect(lies!.left).toBeGreaterThanOrEqual(picture!.left - 1)
    expect(lies!.right).toBeLessThanOrEqual(picture!.right + 1)
    expect(lies!.top).toBeGreaterThanOrEqual(picture!.top - 1)
    expect(lies!.bottom).toBeLessThanOrEqual(picture!.bottom + 1)
  }
})

test('layers follow fingers, keys and the trash', async () => {
  document.body.innerHTML = '<dialog open><div style="position: relative; width: 200px; height: 400px"></div></dialog>'
  const frame = document.querySelector('div')!
  const media = new Image()
  media.src = URL.createObjectURL(await picture(100, 200, '#0000ff'))
  await media.decode()
  frame.append(media)
  const edited = vi.fn()
  const removed = vi.fn()
  const stage = createStoryStage(frame, media, edited, undefined, removed)
  const art = surfaceOf(20, 10, '#ff0000')
  const text = stage.add({ kind: 'text', label: 'Szia', art, width: 0.5 })!
  const sticker = stage.add({ kind: 'sticker', label: 'Szív', art, width: 0.5 })!

  const pointer = (type: string, layer: StoryLayer, clientX: number, clientY: number, pointerId = 1) =>
    layer.node!.dispatchEvent(new PointerEvent(type, { pointerId, clientX, clientY, bubbles: true, cancelable: true }))
  const tap = (layer: StoryLayer) => {
    pointer('pointerdown', layer, 50, 50)
    pointer('pointermove', layer, 52, 52)
    pointer('pointerup', layer, 52, 52)
  }
  tap(sticker)
  expect(edited).not.toHaveBeenCalled()
  tap(text)
  expect(edited).toHaveBeenCalledExactlyOnceWith(text)
  // The finger clicks only now, on whatever has opened under it.
  const pressed = vi.fn()
  document.body.addEventListener('click', pressed, { once: true })
  document.body.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
  expect(pressed).not.toHaveBeenCalled()

  // A second finger pinches and turns; lifting one goes on without a jump, and the centre stays on the picture.
  pointer('pointerdown', sticker, 50, 50)
  const beside = new PointerEvent('pointerdown', { pointerId: 2, clientX: 60, clientY: 50, bubbles: true })
  frame.dispatchEvent(beside)
  pointer('pointermove', sticker, 50, 70, 2)
  expect(sticker).toMatchObject({ scale: 2, angle: Math.PI / 2 })
  const { x, y } = sticker
  pointer('pointerup', sticker, 50, 70, 2)
  pointer('pointermove', sticker, 50, 50)
  expect([sticker.x, sticker.y]).toEqual([x, y])
  pointer('pointermove', sticker, 900, 50)
  expect(sticker.x).toBe(1)
  pointer('pointercancel', sticker, 900, 50)
  expect([sticker.x, frame.classList.contains('is-moving')]).toEqual([1, false])

  for (let times = 0; times < 30; times++)
    sticker.node!.dispatchEvent(new KeyboardEvent('keydown', { key: '+', bubbles: true }))
  expect(sticker.scale).toBe(6)

  // Replaced in its place, size and turn.
  stage.add({ kind: 'text', label: 'Szervusz', art, width: 0.4, scale: undefined }, text)
  expect(stage.layers.map(({ label }) => label)).toEqual(['Szervusz', 'Szív'])
  const [, again] = stage.detach().map((layer) => stage.add(layer)!)
  expect(again).toMatchObject({ label: 'Szív', x: 1, scale: 6 })

  pointer('pointerdown', again!, 50, 50)
  pointer('pointermove', again!, 80, 80)
  const bin = frame.querySelector('.studio-trash')!.getBoundingClientRect()
  pointer('pointermove', again!, bin.left, bin.bottom + 10)
  pointer('pointerup', again!, bin.left, bin.bottom + 10)
  expect(removed).toHaveBeenCalledExactlyOnceWith(again)
  expect(stage.layers).toHaveLength(1)
  stage.dispose()
})

test('the camera names the maker of an effect, and swipes change its mode', async () => {
  const { dialog, part } = buildCameraDialog()
  document.body.append(dialog)
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation((address, options) =>
    String(address).endsWith('assets/app.php?component=story-camera-effects')
      ? Promise.resolve(
          Response.json([
            { id: 'blur', creator: ' ' },
            { id: 'rain', creator: ' Réka ' },
          ]),
        )
      : fetch(address, options),
  )
  addEffectCaption(dialog)
  expect(dialog.dataset.storyEffect).toBeUndefined()
  const byline = dialog.querySelector<HTMLElement>('.kvdStoryEffectByline')!
  const choose = (id: string) => {
    part.effects.innerHTML = `<button aria-current="true" data-effect-id="${id}"></button>`
    part['effect-label'].textContent = id
    part.selection.hidden = false
  }
  for (const [id, text] of [
    ['light-leak-ii', 'Készítő: Talvenor'],
    ['rain', 'Készítő: Réka'],
    ['blur', 'Készítő: Talvenor'],
    ['unknown', ''],
  ] as const) {
    choose(id)
    await vi.waitFor(() => expect([byline.textContent, byline.hidden]).toEqual([text, !text]))
  }
  expect(dialog.dataset.storyEffect).toBe('')

  const modes = [...part.modes.querySelectorAll('button')]
  const pressed = vi.fn()
  modes.forEach((mode, at) => {
    mode.ariaPressed = String(at === 1)
    mode.addEventListener('click', () => pressed(mode.dataset.mode))
  })
  const swipe = (across: number, down: number) => {
    const at = (type: string, clientX: number, clientY: number) =>
      part.output.dispatchEvent(new PointerEvent(type, { clientX, clientY, isPrimary: true, bubbles: true }))
    at('pointerdown', 100, 100)
    at('pointermove', 100 + across, 100 + down)
    at('pointerup', 100 + across, 100 + down)
  }
  swipe(20, 60)
  swipe(-20, 0)
  expect(pressed).not.toHaveBeenCalled()
  swipe(-30, 0)
  swipe(30, 0)
  expect(pressed.mock.calls).toEqual([['video'], ['loop']])
})
