// A conversation of 5,000 messages: reading back through it, and writing in the middle of it.
import { open, send } from './conversation.mjs'

/** A frame is looked at, and memory is counted, each time that so many more messages have been read. */
const stretch = 500

export async function* historyRows(site, times) {
  const [, conversation] = site.conversations
  const phone = await site.visit({ init: [watchFrames] })
  const app = await site.visit({ device: 'app', slow: false })
  await Promise.all([phone, app].map((page) => open(page, conversation)))

  const frames = { what: 'Longest frame while 500 more of 5,000 messages are read', needs: [], goal: 50 }
  const memory = []
  const readInApp = readBack(app, conversation, async () => memory.push(await memoryOf(app)))
  await readBack(phone, conversation, async () => frames.needs.push(await phone.evaluate(() => longestFrame())))
  await readInApp
  yield frames
  const [, afterThousand] = memory
  yield {
    what: 'Memory in the app after 5,000, by that after 1,000',
    unit: '',
    needs: [memory.at(-1) / afterThousand],
    goal: 1.1,
  }
  await Promise.all([phone.leave(), app.leave()])
  yield* writingRows(site, times)
}

/** Runs at the start of the page. */
function watchFrames() {
  let longest = 0
  let last = 0
  requestAnimationFrame(function next(now) {
    if (last) longest = Math.max(longest, now - last)
    last = now
    requestAnimationFrame(next)
  })
  window.longestFrame = () => {
    const found = longest
    longest = 0
    return found
  }
}

/** Scrolls up until the first message, or the given number of them, has been there. */
async function readBack(page, { newest }, each, most = 5000) {
  const oldest = () => page.evaluate(() => Number(document.querySelector('.kvdPelorixMsg').dataset.mid))
  await page.mouse.move(200, 400)
  for (let read = 0, told = 0; read < most - 1;) {
    await page.mouse.wheel(0, -5000)
    await page.waitForTimeout(400)
    read = newest - (await oldest())
    if (read - told < stretch) continue
    told += stretch
    await each?.()
  }
}

/** Counted when the log has come to rest, which is when the app lets go of what is far away. */
async function memoryOf(page) {
  await page.waitForTimeout(600)
  await page.devtools.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize = 0 } = await page.devtools.send('Runtime.getHeapUsage')
  return usedSize + embedderHeapUsedSize
}

async function* writingRows(site, times) {
  const [, conversation] = site.conversations
  const page = await site.visit({ device: 'desktop' })
  await open(page, conversation)
  await readBack(page, conversation, undefined, 2000)
  await page.locator('#kvdPelorixIn').click()

  const letter = { what: 'A letter typed after 2,000 messages', needs: [], goal: 16 }
  for (let run = 0; run < times; run++) {
    const typed = page.evaluate(() => stopwatch.next('done keydown').then(() => ({ ...stopwatch.at })))
    await page.keyboard.press('a')
    const at = await typed
    letter.needs.push(at['done keydown'] - at.keydown)
  }
  yield letter
  await page.keyboard.press('Control+A')
  await page.keyboard.press('Delete')

  const sent = {
    what: 'Enter after 2,000 messages until the own one can be read',
    needs: [],
    goal: 48,
    elsewhere: true,
  }
  for (let run = 0; run < times; run++) {
    const { end, at } = await send(page, `Itt vagyok ${run}`)
    sent.needs.push(end - at.keydown)
  }
  yield sent
  await page.leave()
}
