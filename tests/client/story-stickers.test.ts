import { beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import { publish } from '../../src/core/page.ts'
import { build, html } from '../../src/core/text.ts'
import { makeMusicSticker } from '../../src/story-camera/sound/story-music-sticker-186.ts'
import { openStickerPicker, type StickerPickerOptions } from '../../src/story-camera/stickers/story-stickers-182.ts'
import type { StoryLayerSpec, StudioPage } from '../../src/story-camera/story-layer.ts'
import { chooseFile, site, startPage } from './fixtures.ts'
import { blobOf, picture, surfaceOf } from './story-media.ts'

let dialog: HTMLDialogElement
let picker: StudioPage
let picked: StoryLayerSpec[]
let calls: string[]

beforeEach(() => {
  startPage()
  dialog = build<HTMLDialogElement>(html`<dialog></dialog>`)
  document.body.append(dialog)
  dialog.showModal()
  // Made-up pointers can't be captured.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
})

function open(options: Partial<StickerPickerOptions> = {}): void {
  picked = []
  calls = []
  picker = openStickerPicker({
    dialog,
    people: ['Eszter', 'Eszter', { name: 'Gergő' }],
    onPick: (sticker) => picked.push(sticker),
    onCancel: () => calls.push('cancel'),
    ...options,
  })
}

const sheet = () => document.querySelector<HTMLElement>('#kvdStoryStickerSheet182')
const button = (name: string) =>
  [...sheet()!.querySelectorAll('button')].find(
    (each) => (each.ariaLabel || each.textContent.trim()) === name && each.checkVisibility(),
  )!
const title = () => {
  const label = sheet()!.querySelector('[role="tabpanel"]')!.getAttribute('aria-labelledby')!
  const element = document.getElementById(label)!
  return element.ariaLabel || element.textContent
}
const status = () => sheet()!.querySelector('[role="status"]')!.textContent
const says = (words: string) => vi.waitFor(() => expect(status()).toBe(words))

async function pick(name: string): Promise<StoryLayerSpec> {
  await vi.waitFor(() => {
    // A drawing takes a moment until it can be picked.
    if (sheet()) button(name)?.click()
    expect(picked).toHaveLength(1)
  })
  expect(sheet()).toBeNull()
  return picked[0]!
}

test('every kind of sticker is one layer, cut to what can be seen', async () => {
  open()
  const drawn = await pick('Láng')
  expect(drawn).toMatchObject({ kind: 'sticker', label: 'Láng', width: 0.26 })
  expect(drawn.art.width).toBeLessThan(drawn.art.height)
  expect(drawn.art.isConnected).toBe(false)

  open()
  button('GIF-ek').click()
  const moving = await pick('Dobogó szív')
  expect(moving).toMatchObject({ label: 'Dobogó szív', width: 0.31, animated: true })
  const frameAt = (time: number) => {
    const canvas = surfaceOf(64, 64)
    moving.draw!(canvas.getContext('2d')!, 0, 0, 64, 64, time)
    return canvas.toDataURL()
  }
  expect(frameAt(200)).not.toBe(frameAt(600))

  open()
  button('Hangulatjelek').click()
  expect(await pick('Tűz')).toMatchObject({ label: 'Tűz', width: 0.26 })
})

test('labels take their words as one line, a hashtag as one word', async () => {
  const write = (text: string) => {
    const input = sheet()!.querySelector<HTMLInputElement>('input:not([type])')!
    input.value = text
    input.dispatchEvent(new Event('input', { bubbles: true }))
  }
  open()
  button('Hashtag').click()
  expect(document.activeElement?.ariaLabel).toBe('Címke')
  write(' ### ')
  expect(button('Hozzáadás').disabled).toBe(true)
  write(' ##nyári  este')
  expect((await pick('Hozzáadás')).label).toBe('#nyárieste')

  open()
  button('Felirat').click()
  write('  sok   szép \t szó, amely sehogy sem fér el egyetlen sorban ')
  const long = await pick('Hozzáadás')
  expect(long.label).toBe('sok szép szó, amely sehogy sem fér el egyetlen sorban')
  expect(long.art.height).toBeGreaterThanOrEqual(140)
})

test('one way back leads through the views, and callbacks come after the sheet has gone', () => {
  open({ onMusic: () => calls.push(`music ${sheet()}`) })
  button('Megjelölés').click()
  expect(title()).toBe('Megjelölés')
  expect([...sheet()!.querySelectorAll('.stickers-person')].map((row) => row.textContent)).toEqual(['Eszter', 'Gergő'])
  picker.back()
  expect(title()).toBe('Ajánlott')
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  press('ArrowLeft')
  expect([title(), document.activeElement!.ariaLabel]).toEqual(['Hangulatjelek', 'Hangulatjelek'])

  // The finger that pulls the sheet down also clicks: that is one step, not two.
  const handle = button('Vissza')
  const point = (type: string, clientY: number) =>
    handle.dispatchEvent(new PointerEvent(type, { clientY, pointerId: 1, bubbles: true }))
  point('pointerdown', 100)
  point('pointermove', 170)
  point('pointerup', 170)
  handle.click()
  expect(title()).toBe('Ajánlott')
  button('Zene').click()
  expect(calls).toEqual(['music null'])

  open()
  expect(button('Zene')).toBeUndefined()
  expect([picker.back(), picker.back(), calls]).toEqual([true, false, ['cancel']])
  open()
  picker.close()
  expect([sheet(), calls]).toEqual([null, []])
})

test("the member's own stickers leave the screen with the member", async () => {
  let owner = 'anna'
  const ids = ['a'.repeat(64), 'b'.repeat(64)]
  const answer = { ok: true, stickers: [{ id: 'x' }, ...ids.map((id) => ({ id }))] }
  publish('kvdChatStickerBridge', { owner: () => owner, list: async () => answer })
  let type = 'image/jpeg'
  const image = await picture(40, 20, '#ff0000')
  site.answer('chat_sticker_asset', () => new Response(image, { headers: { 'Content-Type': type } }))
  const openMine = () => {
    open()
    button('Saját matricák').click()
  }

  openMine()
  await vi.waitFor(() => expect(button('Mentett matrica 2')).toBeTruthy())
  expect(button('Mentett matrica 3')).toBeUndefined()
  button('Mentett matrica 2').click()
  await says('A matricát most nem sikerült megnyitni.')
  type = 'image/png'
  expect(await pick('Mentett matrica 2')).toMatchObject({ label: 'Mentett matrica 2', width: 0.4 })
  expect(Object.fromEntries(site.asked('chat_sticker_asset').at(-1)!.query)).toEqual({
    api: 'chat_sticker_asset',
    id: ids[1],
  })

  openMine()
  await vi.waitFor(() => expect(button('Mentett matrica 1')).toBeTruthy())
  owner = 'bence'
  window.dispatchEvent(new Event('focus'))
  expect([button('Mentett matrica 1'), status()]).toEqual([undefined, 'A mentett matricák új profillal nyithatók meg.'])
  picker.close()
  owner = ''
  openMine()
  await says('A mentett matricák jelenleg nem érhetők el.')
  picker.close()
  publish('kvdChatStickerBridge', undefined)
})

const choose = (file: Blob) =>
  chooseFile(sheet()!.querySelector('input[type="file"]')!, new File([file], 'fotó.png', { type: file.type }))

/** A red disc before a wall that gets darker. */
function photo(): Promise<Blob> {
  const canvas = surfaceOf(600, 400)
  const surface = canvas.getContext('2d')!
  const wall = surface.createLinearGradient(0, 0, 600, 400)
  wall.addColorStop(0, '#dde4ea')
  wall.addColorStop(1, '#8a949c')
  surface.fillStyle = wall
  surface.fillRect(0, 0, 600, 400)
  surface.fillStyle = '#c33'
  surface.arc(300, 210, 100, 0, 7)
  surface.fill()
  return blobOf(canvas)
}

test('a worker cuts the subject out, or says that it can’t', async () => {
  const RealWorker = Worker
  const asked: string[] = []
  vi.stubGlobal('Worker', function cutOutWorker(address: string) {
    asked.push(address)
    return new RealWorker(new URL('../../src/story-camera/stickers/cut-out-worker.ts', import.meta.url), {
      type: 'module',
    })
  })
  open()
  choose(await photo())
  await vi.waitFor(() => expect(button('Téma kivágása')).toBeTruthy())
  button('Téma kivágása').click()
  expect([status(), button('Hozzáadás').disabled]).toEqual(['A téma kivágása…', true])
  await vi.waitFor(() => expect(button('Hozzáadás').disabled).toBe(false))
  button('Kör').click()
  button('Téma kivágása').click()
  const { art, width } = await pick('Hozzáadás')
  expect(asked).toEqual([expect.stringMatching(/\/sticker-model-4\/worker$/)])
  expect([Math.abs(art.width - 200) < 8, Math.abs(art.height - 200) < 8]).toEqual([true, true])
  expect(width).toBeCloseTo(0.43, 1)

  open()
  choose(await picture(300, 200, '#456'))
  await vi.waitFor(() => expect(button('Téma kivágása')).toBeTruthy())
  button('Téma kivágása').click()
  await says('A témát kézzel is körberajzolhatod.')
  choose(new Blob(['no picture'], { type: 'image/png' }))
  await says('Ezt a képet nem sikerült megnyitni. Válassz másik fotót.')
  picker.close()
  vi.unstubAllGlobals()
})

test('what a finger draws around is cut out; a slip changes nothing', async () => {
  open()
  choose(await photo())
  await vi.waitFor(() => expect(button('Körberajzolás')).toBeTruthy())
  button('Körberajzolás').click()
  expect([status(), button('Hozzáadás').disabled]).toEqual(['Rajzold körbe a fotón, amit kivágnál.', true])
  const preview = sheet()!.querySelector<HTMLElement>('[data-sticker-photo-preview]')!
  Object.assign(preview.style, { width: '300px', height: '300px' })
  const box = preview.getBoundingClientRect()
  const draw = (points: [number, number][]) => {
    // The photo lies 50 px below the upper edge, at half its size.
    const event = (type: string, [x, y]: [number, number]) =>
      preview.dispatchEvent(
        new PointerEvent(type, { isPrimary: true, clientX: box.left + x / 2, clientY: box.top + 50 + y / 2 }),
      )
    event('pointerdown', points[0]!)
    for (const point of points) event('pointermove', point)
    // Another finger touches the photo meanwhile.
    for (const type of ['pointermove', 'pointerup', 'lostpointercapture']) {
      preview.dispatchEvent(new PointerEvent(type, { clientX: box.left, clientY: box.top }))
    }
    event('pointerup', points.at(-1)!)
    event('lostpointercapture', points.at(-1)!)
  }
  draw([
    [100, 100],
    [300, 100],
  ])
  expect(button('Hozzáadás').disabled).toBe(true)
  draw([
    [100, 100],
    [300, 100],
    [300, 260],
    [100, 260],
  ])
  expect(status()).toBe('Új kijelöléshez rajzold körbe ismét a témát.')
  draw([[10, 10]])
  const { art } = await pick('Hozzáadás')
  expect([Math.round(art.width / 10), Math.round(art.height / 10)]).toEqual([20, 16])
})

test('music shows as the sticker of its style', async () => {
  expect([await makeMusicSticker(null), await makeMusicSticker({ style: 'none' })]).toEqual([null, null])
  const placement = { x: 0.2, y: 'low', scale: 2, angle: NaN } as never
  const card = await makeMusicSticker({ name: 'Őszi dal', style: 'neon', cover: new Blob(['no picture']), placement })
  expect(card).toMatchObject({
    kind: 'music',
    label: 'Őszi dal · Ismeretlen előadó',
    width: 0.535,
    x: 0.2,
    y: 0.36,
    scale: 2,
    angle: 0,
  })
  const pixel = (spec: StoryLayerSpec | null, x: number, y: number) =>
    [...(spec!.art as HTMLCanvasElement).getContext('2d')!.getImageData(x, y, 1, 1).data].join()
  expect(pixel(card, 780, 20)).toBe('247,250,252,255')
  const blue = surfaceOf(40, 20, '#0000ff')
  const record = await makeMusicSticker({ style: 'vinyl', cover: blue })
  expect([record!.width, pixel(record, 200, 150)]).toEqual([0.39, '0,0,255,255'])
  // However long a title is, it ends inside its card.
  const long = await makeMusicSticker({ style: 'card-clear', name: 'hosszú '.repeat(20), cover: blue })
  expect(pixel(long, 795, 72)).toBe('0,0,0,0')
})
