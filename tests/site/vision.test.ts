/** Effects of the story camera that must see the person, with the networks that the site serves. */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { newcomer, openSite } from './members.ts'

openSite()

const portrait = `data:image/webp;base64,${readFileSync('art/portraits/dani.webp', 'base64')}`

/** In fractions of the upright middle of the portrait. */
const points = { corner: [0.05, 0.05], besideTheEye: [0.27, 0.48], chin: [0.5, 0.72] }

/**
 * Answers at which points each effect changes the picture, or one without anybody. As a text, since the test runner would
 * replace the import of a function.
 */
const look = `(async () => {
  const { createRenderer, loadEffects } = await import('/assets/modules/story-camera-v1/effects-185.js')
  const points = Object.entries(${JSON.stringify(points)})
  const effects = await loadEffects(true)
  const source = Object.assign(document.createElement('canvas'), { width: 720, height: 720 })
  const output = Object.assign(document.createElement('canvas'), { width: 360, height: 640 })
  const renderer = createRenderer(output, source)
  const colours = async (id) => {
    renderer.reset(await renderer.prepare(effects.find((effect) => effect.id === id)))
    renderer.draw(1000, false, true)
    const at = ([x, y]) => output.getContext('2d').getImageData(360 * x, 640 * y, 1, 1).data
    return points.map(([, point]) => at(point))
  }
  const changed = async (id) => {
    const plain = await colours('natural')
    const painted = await colours(id)
    const isOther = (_, i) => plain[i].some((value, part) => Math.abs(value - painted[i][part]) > 40)
    return points.filter(isOther).map(([name]) => name)
  }
  const nobody = await changed('shades')
  const picture = Object.assign(new Image(), { src: '${portrait}' })
  await picture.decode()
  source.getContext('2d').drawImage(picture, 0, 0, 720, 720)
  return { nobody, shades: await changed('shades'), studio: await changed('studio') }
})()`

test('glasses sit on the eyes, and a new background stays behind the person', async () => {
  const anna = await newcomer('Anna')
  await anna.visit()
  expect(await anna.page.evaluate(look)).toEqual({ nobody: [], shades: ['besideTheEye'], studio: ['corner'] })
})
