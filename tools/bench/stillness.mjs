// What one reads stays where it is: how far a message moves on the screen while others type, read and write.
import { goBack, open } from './conversation.mjs'

const slowLine = { offline: false, latency: 300, downloadThroughput: 50_000, uploadThroughput: 20_000 }
const messages = '#kvdPelorixLog > .kvdPelorixMsg'

export async function* stillnessRows(site, times) {
  const [conversation] = site.conversations
  const phone = await site.visit()
  const friend = await site.visit({ device: 'desktop', member: site.writer, slow: false })
  await phone.devtools.send('Network.enable')
  await phone.devtools.send('Network.emulateNetworkConditions', slowLine)
  await Promise.all([phone, friend].map((page) => open(page, conversation)))
  await phone.waitForTimeout(2000)

  const travelled = async (what, act) => {
    const row = { what, unit: ' px', needs: [], goal: 0 }
    for (let run = 0; run < times; run++) row.needs.push(await act(run))
    return row
  }
  const isTyping = (on) =>
    phone.waitForFunction((on) => document.querySelector('#kvdPelorixTyping').matches('.is-idle') !== on, on)

  yield await travelled('The friend begins and ends to type: what is read moves by', () =>
    during(phone, async () => {
      await friend.locator('#kvdPelorixIn').fill('Szia')
      await isTyping(true)
      await friend.locator('#kvdPelorixIn').fill('')
      await isTyping(false)
    }),
  )

  yield await travelled('The friend reads the last message', async (run) => {
    await goBack(friend)
    await phone.locator('#kvdPelorixIn').fill(`Olvasd el ${run}`)
    await phone.locator('#kvdPelorixSend').click()
    const status = (text) => phone.locator(messages).last().filter({ hasText: text }).waitFor()
    await status('Kézbesítve')
    return during(phone, async () => {
      await open(friend, conversation)
      await status('Olvasott')
    })
  })

  const up = (px) => phone.evaluate((px) => document.getElementById('kvdPelorixLog').scrollBy(0, -px), px)
  await up(600)
  yield await travelled('… and writes, while one reads further up', (run) =>
    during(phone, async () => {
      await site.say(conversation, `Új üzenet ${run}`)
      await phone.locator(messages, { hasText: `Új üzenet ${run}` }).waitFor({ state: 'attached' })
    }),
  )

  yield await travelled('The keyboard opens there: what stands above it', async (run) => {
    const lower = () =>
      phone.evaluate((messages) => {
        const { bottom } = document.getElementById('kvdPelorixLog').getBoundingClientRect()
        const row = document.querySelectorAll(messages)[20]
        return Math.round(bottom - row.getBoundingClientRect().top)
      }, messages)
    const before = await lower()
    await phone.setViewportSize({ width: 412, height: run % 2 ? 892 : 560 })
    await phone.waitForTimeout(500)
    return Math.abs((await lower()) - before)
  })
  await phone.setViewportSize({ width: 412, height: 892 })

  yield await travelled('20 unread messages: the first, once the log has it', async (run) => {
    await goBack(phone)
    const texts = Array.from(
      { length: 20 },
      (_, at) => `${run}/${at}: olvasatlan, és elég hosszú ahhoz, hogy két sora legyen`,
    )
    for (const text of texts) await site.say(conversation, text)
    await phone.waitForFunction(
      (cid) => document.querySelector(`[data-cid="${cid}"] .kvdPelorixThreadUnread`),
      conversation.id,
    )
    const travelled = phone.evaluate(async (first) => {
      await stopwatch.until(() => document.querySelector(first))
      const travelled = stopwatch.follow(first)
      await new Promise((go) => setTimeout(go, 1500))
      return travelled()
    }, `[data-body="${texts[0]}"]`)
    await phone.locator(`.kvdPelorixThreadBtn[data-cid="${conversation.id}"]`).click()
    return travelled
  })
  const face = '.kvdQxHomeStories > [data-story]'
  await goBack(phone)
  for (const page of [phone, friend]) await page.evaluate(tellStory)
  await phone.reload()
  await phone.locator(face).waitFor()
  yield await travelled('The page begins: the list, and the face of a story above it', async () => {
    await phone.reload({ waitUntil: 'commit' })
    return phone.evaluate(async (face) => {
      await stopwatch.until(() => document.querySelector('.kvdPelorixThreadBtn'))
      const travelled = ['.kvdPelorixThreadBtn', face].map(stopwatch.follow)
      await new Promise((go) => setTimeout(go, 3000))
      return Math.max(...travelled.map((end) => end()))
    }, face)
  })
  await Promise.all([phone.leave(), friend.leave()])
}

/** In the page of its author. */
async function tellStory() {
  const { stories_csrf } = await (await fetch('?api=state')).json()
  const canvas = Object.assign(document.createElement('canvas'), { width: 90, height: 160 })
  const form = new FormData()
  form.set('file', await new Promise((done) => canvas.toBlob(done, 'image/jpeg')), 'tortenet.jpg')
  form.set('audience', 'all')
  form.set('members', '[]')
  await fetch('?api=story_create', { method: 'POST', headers: { 'X-Chat-Story-CSRF': stories_csrf }, body: form })
}

/** How far the first message in view travels while something happens, and in the moment after it. */
async function during(phone, happen) {
  await phone.evaluate((messages) => {
    const { top } = document.getElementById('kvdPelorixLog').getBoundingClientRect()
    const seen = [...document.querySelectorAll(messages)].find((row) => row.getBoundingClientRect().top > top)
    window.travelled = stopwatch.follow(`[data-mid="${seen.dataset.mid}"]`)
  }, messages)
  await happen()
  await phone.waitForTimeout(500)
  return phone.evaluate(() => window.travelled())
}
