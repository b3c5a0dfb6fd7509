// A conversation of 5,000 messages: reading back through it, and writing after 2,000 of them.
import { open, send } from './conversation.mjs'
import { insertAtOnce } from './stopwatch.mjs'

const total = 5000
/** Frames are looked at, and memory is counted, each time that so many more messages have been read. */
const stretch = 250

export async function* historyRows(site, times) {
  const [, conversation] = site.conversations
  yield* await frameRows(site, conversation)

  const app = await site.visit({ device: 'app', slow: false })
  const desktop = await site.visit({ device: 'desktop', slow: false })
  await Promise.all([app, desktop].map((page) => open(page, conversation)))
  const memory = []
  await Promise.all([
    readBack(app, conversation, total, async () => memory.push(await memoryOf(app))),
    readBack(desktop, conversation, 2000),
  ])
  // How many rows are there differs from one moment to the next, so the smallest of several counts.
  const growth = Math.min(...memory.slice(-8)) / Math.min(...memory.slice(3, 11))
  yield { what: 'Memory in the app towards 5,000, by that after 1,000', unit: '', needs: [growth], goal: 1.1 }
  await app.leave()

  await desktop.slowDown()
  yield* writingRows(site, desktop, times)
  await desktop.leave()
}

/** Alone, since all pages share one process that draws them. */
async function frameRows(site, conversation) {
  const client = { what: 'Longest frame while 250 of 5,000 messages are read', needs: [], goal: 50 }
  const phone = await site.visit({ init: [watchFrames] })
  await open(phone, conversation)
  // Not those of the start.
  await phone.evaluate(() => longestFrame())
  await readBack(phone, conversation, total, async () => client.needs.push(await phone.evaluate(() => longestFrame())))
  const markup = await phone.locator('#kvdPelorixLog').innerHTML()
  await phone.leave()

  const browser = { what: '… of the browser alone, given finished rows', needs: [] }
  const bare = await site.visit({ client: false, init: [watchFrames] })
  await insertAtOnce(bare, markup)
  for (const _ of client.needs) browser.needs.push(await bare.evaluate(longestBareFrame))
  await bare.leave()
  return [client, browser]
}

/** Puts some finished rows at a time above those in the log, as the client does. */
async function longestBareFrame() {
  const log = document.getElementById('kvdPelorixLog')
  const rows = [...log.querySelectorAll(':scope > .kvdPelorixMsg')].slice(0, 48)
  const betweenFrames = () =>
    new Promise((go) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(go))))
  log.scrollTo(0, 1000)
  await betweenFrames()
  longestFrame()
  for (let at = 0; at < rows.length; at += 6) {
    await betweenFrames()
    const { scrollHeight, scrollTop } = log
    const markup = rows.slice(at, at + 6).map((row) => row.outerHTML)
    log.insertAdjacentHTML('afterbegin', markup.join(''))
    log.scrollTo(0, scrollTop + log.scrollHeight - scrollHeight)
  }
  await betweenFrames()
  for (const row of rows) row.remove()
  return longestFrame()
}

/** Runs at the start of the page. */
function watchFrames() {
  let longest = 0
  let last = 0
  requestAnimationFrame(function next(now) {
    if (last) longest = Math.max(longest, Math.round(now - last))
    last = now
    requestAnimationFrame(next)
  })
  window.longestFrame = () => {
    const found = longest
    longest = 0
    return found
  }
}

/** Scrolls up until so many messages have been there. */
async function readBack(page, { newest }, most, each) {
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

/** Counted when the log has come to rest, which is when it lets go of what is far away. */
async function memoryOf(page) {
  await page.waitForTimeout(600)
  await page.devtools.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize = 0 } = await page.devtools.send('Runtime.getHeapUsage')
  return usedSize + embedderHeapUsedSize
}

/** Of each letter, from the key until the frame that shows it, without the wait for the screen between them. */
async function typeLetters(page, times) {
  const needs = []
  for (let run = 0; run < times; run++) {
    await page.keyboard.press('a')
    await page.waitForFunction(() => stopwatch.at['done keydown'] > stopwatch.at.keydown)
    const { at } = await page.evaluate(() => stopwatch)
    needs.push(at.input - at.keydown + at['done keydown'] - at['frame keydown'])
  }
  return needs
}

/** In an ordinary box of a page without the client. */
async function typeAlone(site, times) {
  const bare = await site.visit({ device: 'desktop', client: false })
  await bare.evaluate(() => {
    const box = document.createElement('textarea')
    document.body.prepend(box)
    box.focus()
  })
  const needs = await typeLetters(bare, times)
  await bare.leave()
  return { what: '… of the browser alone, in an ordinary text box', needs }
}

async function* writingRows(site, page, times) {
  await page.locator('#kvdPelorixIn').click()
  yield { what: 'A letter typed after 2,000 messages', needs: await typeLetters(page, times), goal: 16 }
  yield await typeAlone(site, times)
  await page.keyboard.press('Control+A')
  await page.keyboard.press('Delete')

  const sent = { what: 'Enter after 2,000 messages until the own one is drawn', needs: [] }
  for (let run = 0; run < times; run++) {
    const { end, at } = await send(page, `Itt vagyok ${run}`)
    sent.needs.push(end - at.keydown)
  }
  yield sent
}
