/** The story camera's effects: which rows of the catalogue count, and what the looks do to a picture. */
import { expect, test, vi } from 'vitest'
import {
  builtInEffects,
  createRenderer,
  loadEffects,
  natural,
  type DrawOptions,
  type EffectRenderer,
  type StoryEffect,
} from '../../src/story-camera/effects/effects-185.ts'

/**
 * The packaged effects stand at the head of what loadEffects returns, so cutting off this many
 * leaves the rows that came with the answer.
 */
const packaged = builtInEffects.length

/**
 * Each call builds a new Response, because a body can be read only once. The second parameter goes
 * straight to loadEffects; with false, rows of the kind "color" are left out.
 */
async function catalogue(rows: unknown, filters = true): Promise<StoryEffect[]> {
  vi.spyOn(window, 'fetch').mockResolvedValue(Response.json(rows))
  return (await loadEffects(filters)).slice(packaged)
}

test('a catalogue row counts only as far as it can be drawn', async () => {
  // These rows sit on the edge of what is accepted: a label of exactly 45 characters, colours with
  // capital letters, a short colour, a label that begins with a space. They must come before the
  // dropped rows, since of two rows with one id the first is kept.
  const usable = [
    { id: 'film', label: 'x'.repeat(45), kind: 'color' },
    { id: 'burst', label: 'Burst', kind: 'glitch', colors: ['#AABBCC', '#000000'] },
    { id: 'blur', label: ' Blur', kind: 'blur', colors: ['#fff', '#000000'] },
    { id: 'shades', label: 'Shades', kind: 'face', image: 'shades.png' },
  ]
  // Each row breaks a rule: a repeated id, the id of a packaged look, a capital letter in the id,
  // 46 characters, a blank label, a contrast of 0.4, a word for a number, an unknown kind, the
  // kind "natural", an image path that climbs out of its folder, a background without an image,
  // and no object at all.
  const dropped = [
    { id: 'film', label: 'The second of its id', kind: 'blur' },
    { id: 'dual-tone', label: 'Packaged', kind: 'blur' },
    { id: 'Film', label: 'Capital', kind: 'blur' },
    { id: 'long', label: 'x'.repeat(46), kind: 'blur' },
    { id: 'blank', label: '  ', kind: 'blur' },
    { id: 'pale', label: 'Pale', kind: 'color', contrast: 0.4 },
    { id: 'odd', label: 'Odd', kind: 'color', sepia: 'much' },
    { id: 'sparkle', label: 'Sparkle', kind: 'sparkle' },
    { id: 'plain', label: 'Plain', kind: 'natural' },
    { id: 'hat', label: 'Hat', kind: 'face', image: '../hat.png' },
    { id: 'room', label: 'Room', kind: 'background' },
    null,
  ]
  const effects = await catalogue([...usable, ...dropped])
  expect(effects.map(({ id }) => id)).toEqual(['film', 'burst', 'blur', 'shades'])
  // The row gives no numbers, so each part of the filter takes the value that changes nothing.
  expect(effects[0]!.filter).toBe('saturate(1) contrast(1) sepia(0)')
  expect(effects[1]!.colors).toEqual(['#AABBCC', '#000000'])
  // One short colour is enough to replace the whole pair with natural's, though the second was
  // well formed. The row itself stays.
  expect(effects[2]).toMatchObject({ label: ' Blur', colors: natural.colors, image: '' })
  expect(effects[3]!.image).toMatch(/\/media\/shades\.png$/)
  expect((await catalogue(usable, false)).map(({ id }) => id)).toEqual(['burst', 'blur', 'shades'])
  const many = Array.from({ length: 200 }, (_, i) => ({ id: `n${i}`, label: 'Many', kind: 'blur' }))
  // The cap is on the rows taken over: 200 good ones come in, 128 remain.
  expect(await catalogue(many)).toHaveLength(128)
  // An answer that is no array is an error for the caller, not an empty catalogue.
  await expect(catalogue({ rows: [] })).rejects.toThrow()
})

/** A picture of two halves: red on the left, blue on the right, unless said otherwise. */
function twoColours(width = 100, height = 200, [left, right] = ['#f00', '#00f']): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  context.fillStyle = left!
  context.fillRect(0, 0, width / 2, height)
  context.fillStyle = right!
  context.fillRect(width / 2, 0, width / 2, height)
  return canvas
}

interface Studio extends EffectRenderer {
  show(effect: StoryEffect, options?: DrawOptions & { mirrored?: boolean }): Promise<void>
  at(x: number, y: number): number[]
  all(): string
}

/**
 * The output is always 100 by 200, whatever the source measures, so the coordinates given to at()
 * and the expected pixels are those of the output.
 */
function studio(source: HTMLCanvasElement | HTMLVideoElement = twoColours()): Studio {
  const output = Object.assign(document.createElement('canvas'), { width: 100, height: 200 })
  const renderer = createRenderer(output, source)
  return {
    ...renderer,
    // The order matters: prepare loads what the effect needs, reset makes its result the current
    // look and restarts the clock, and the draw at 1000 becomes that clock's zero. A later
    // draw(1499) is therefore 499 ms into the look.
    async show(effect, { mirrored = false, ...options } = {}) {
      renderer.reset(await renderer.prepare(effect))
      renderer.draw(1000, mirrored, false, options)
    },
    // Only red, green and blue are returned. A transparent pixel that nobody painted reads [0, 0,
    // 0], just like a black one.
    at: (x, y) => Array.from(output.getContext('2d')!.getImageData(x, y, 1, 1).data.subarray(0, 3)),
    all: () => output.toDataURL(),
  }
}

const packagedOf = (kind: string): StoryEffect => builtInEffects.find((effect) => effect.kind === kind)!

test('a frame fills the output, mirrored for the front camera; without a frame nothing is painted', async () => {
  const { show, at } = studio(twoColours(400, 200))
  await show(natural)
  expect([at(10, 100), at(90, 100)]).toEqual([
    [255, 0, 0],
    [0, 0, 255],
  ])
  await show(natural, { mirrored: true })
  expect(at(10, 100)).toEqual([0, 0, 255])
  // A video element without a source has no frame, so draw has to say false and leave the output
  // untouched.
  const empty = studio(document.createElement('video'))
  expect(empty.draw(0, false)).toBe(false)
  expect(empty.at(50, 50)).toEqual([0, 0, 0])
})

test('animated looks follow their own clock, or the time that the caller holds', async () => {
  const { show, at, all, draw } = studio()
  const duotone = packagedOf('duotone')
  // The two colours change places at 500 ms: at 499 the left edge has almost no red, one
  // millisecond later it has a lot.
  await show(duotone, { elapsed: 499 })
  const [red] = at(2, 100)
  await show(duotone, { elapsed: 500 })
  expect(red).toBeLessThan(20)
  expect(at(2, 100)[0]).toBeGreaterThan(200)
  // Without elapsed the look counts from its first draw at 1000, so 1499 and 1500 must give the
  // same two pictures as 499 and 500 above.
  await show(duotone)
  draw(1499, false)
  expect(at(2, 100)[0]).toBe(red)
  draw(1500, false)
  expect(at(2, 100)[0]).toBeGreaterThan(200)

  await show(natural)
  const plain = all()
  // A burst is recognised by the whole picture differing from the natural one, so plain has to be
  // taken from the same studio and the same source first.
  const isBurst = async (elapsed: number) => (await show(packagedOf('glitch'), { elapsed }), all() !== plain)
  const bursts = []
  // The times lie around the edges of the bursts: the first is still there at 119 and over at 120,
  // the second begins at 550 and is over by 690. They run one after another because all of them
  // paint the same output.
  for (const elapsed of [0, 119, 120, 549, 550, 690, 2170, 2300, 2470]) bursts.push(await isBurst(elapsed))
  expect(bursts).toEqual([true, true, false, false, true, false, true, false, true])
})

test('the fisheye is round and enlarges its middle', async () => {
  const { show, at } = studio()
  await show(packagedOf('fisheye'))
  expect([at(0, 0), at(99, 199)]).toEqual([
    [0, 0, 0],
    [0, 0, 0],
  ])
  expect(at(40, 100)[0]).toBeGreaterThan(230)
  const ruler = twoColours()
  const context = ruler.getContext('2d')!
  context.fillStyle = '#0f0'
  // A green band of 20 pixels lies across the middle. Seen through the lens it should be 23 to 26
  // pixels wide, an enlargement of about 1.15 to 1.3.
  context.fillRect(40, 0, 20, 200)
  const lens = studio(ruler)
  await lens.show(packagedOf('fisheye'))
  // Pixels on the band's edge are blended, so one counts as green only from about half strength.
  const green = Array.from({ length: 100 }, (_, x) => lens.at(x, 100)[1]!).filter((value) => value > 125).length
  expect(green).toBeGreaterThanOrEqual(23)
  expect(green).toBeLessThanOrEqual(26)
})

test('every packaged look paints, and none is the same as another', async () => {
  const { show, all } = studio(twoColours(100, 200, ['#a0523d', '#3d6ea0']))
  const pictures = new Map<string, string>()
  for (const effect of builtInEffects) {
    // At 50 ms the glitch is within its first burst; between bursts it would equal the natural
    // picture and the count below would be one short.
    await show(effect, { elapsed: 50 })
    // The picture is the key, so two looks that paint the same share one entry and lower the size.
    pictures.set(all(), effect.id)
  }
  // Natural and "No Filter" both leave the picture as it is.
  expect(pictures.size).toBe(packaged - 1)
})

/** The runtime that a site may have: eyes where a test says, and a mask of the upper half. */
const standIn = `
  export const loadFiles = async () => ({})
  export const makeFaceDetector = async () => ({
    detect: () => [{ keyPoints: window.eyes }],
    close: () => window.closedModels.push('face'),
  })
  export const makePersonSegmenter = async () => ({
    segment: (picture, ms, done) => (window.answerMask = () => done([
      { width: 1, height: 2, data: new Float32Array([0, 1]) },
      { width: 1, height: 2, data: new Float32Array([1, 0]) },
    ])),
    close: () => window.closedModels.push('person'),
  })`

/**
 * The imported runtime is a module of its own and cannot see this test's variables, so the two
 * talk through these fields of window.
 */
interface StandIn {
  eyes: { x: number; y: number }[]
  closedModels: string[]
  answerMask?: () => void
}

test('effects that must see the person fail without the vision runtime, and work with it', async () => {
  const page = window as unknown as StandIn
  page.closedModels = []
  const { show, at, draw, prepare, dispose } = studio()
  const picture = twoColours(20, 20).toDataURL()
  const glasses: StoryEffect = { ...natural, id: 'shades', kind: 'face', image: picture }
  // This has to come before the import map is added, while there is no runtime to load.
  await expect(prepare(glasses)).rejects.toThrow()

  // An import map matches the exact address, query included. This is the one asked for after the
  // failed attempt above.
  const address = new URL('../../src/story-camera/vision/vision_bundle.js?again=2', import.meta.url).href
  const map = Object.assign(document.createElement('script'), { type: 'importmap' })
  map.textContent = JSON.stringify({ imports: { [address]: `data:text/javascript,${encodeURIComponent(standIn)}` } })
  document.head.append(map)

  // Eyes 20 pixels apart: the picture is 46 wide, its middle line a little above its half.
  page.eyes = [
    { x: 0.8, y: 0.5 },
    { x: 0.6, y: 0.5 },
  ]
  await show(glasses)
  // The scene is blue from x = 50 on, so the red at 50 and 68 belongs to the glasses, which reach
  // from 47 to 93 around their middle at 70. The eye with the larger x is listed first; glasses
  // turned by that order would show blue on the left.
  expect([at(50, 100), at(68, 100), at(75, 100)]).toEqual([
    [255, 0, 0],
    [255, 0, 0],
    [0, 0, 255],
  ])
  page.eyes = [
    { x: 0.7, y: 0.5 },
    { x: 0.72, y: 0.5 },
  ]
  // With the eyes only 2 pixels apart, x = 60 shows the scene again, where the glasses were red
  // before.
  draw(2000, false)
  expect(at(60, 100)).toEqual([0, 0, 255])

  await show(
    { ...natural, id: 'studio', kind: 'background', image: twoColours(20, 40).toDataURL() },
    { mirrored: true },
  )
  // The mask has not been answered yet, so the mirrored scene is still seen in the lower half as
  // well.
  expect(at(10, 190)).toEqual([0, 0, 255])
  // The draw inside show has asked for a mask and thereby set this function; calling it delivers
  // the answer, which the next draw uses.
  page.answerMask!()
  draw(1010, true)
  // Above, the person stays, mirrored and so blue on the left. Below, the background shows red on
  // the left: it is not mirrored with the camera.
  expect([at(10, 20), at(10, 190)]).toEqual([
    [0, 0, 255],
    [255, 0, 0],
  ])
  dispose()
  // Sorted, because the order in which the models are closed does not matter.
  expect(page.closedModels.sort()).toEqual(['face', 'person'])
  // After dispose even the natural look, which needs no model, can no longer be prepared.
  await expect(prepare(natural)).rejects.toThrow()
})
