/** What one reads stays where it is, whatever the others do. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { root } from '../../tools/setup.mjs'
import { arrive, newcomer, newGroup, openSite, send, site, soon, type Member } from './members.ts'

openSite()

/** Notes where a message stands in each frame from now on. The answer tells all its places. */
async function follow({ message }: Member, text: string): Promise<() => Promise<number[]>> {
  const places = await message(text).evaluateHandle((row) => {
    const places = new Set<number>()
    const look = () => {
      places.add(Math.round(row.getBoundingClientRect().top))
      requestAnimationFrame(look)
    }
    look()
    return places
  })
  return () => places.evaluate((all) => [...all])
}

test('nothing moves when somebody types or reads', async () => {
  const bencesOther = await site.signIn('Bence')
  await newGroup(bencesOther, 'Túra', ...Array.from({ length: 30 }, (_, at) => `Üzenet ${at}`))
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await anna.openConversation('Túra')
  await anna.write('Mikor indulunk?')
  await anna.message('Mikor indulunk?').filter({ hasText: 'Kézbesítve' }).waitFor()

  const places = await follow(anna, 'Üzenet 29')
  await bence.openConversation('Túra')
  await anna.message('Mikor indulunk?').filter({ hasText: 'Olvasott' }).waitFor()
  await anna.message('Mikor indulunk?').locator('[data-reader="Bence"]').waitFor()
  await bence.types('Hatkor')
  await anna.page.locator('#kvdPelorixTyping', { hasText: 'Bence ír' }).waitFor()
  await bence.page.locator('#kvdPelorixIn').fill('')
  await anna.page.locator('#kvdPelorixTyping').waitFor({ state: 'hidden' })
  expect(await places()).toHaveLength(1)
})

test('a photo that takes long to load has its height before', async () => {
  const bencesOther = await site.signIn('Bence')
  const cid = await newGroup(bencesOther, 'Képek', ...Array.from({ length: 30 }, (_, at) => `Üzenet ${at}`))
  const anna = await arrive('Anna')
  await anna.openConversation('Képek')
  let letLoad = () => {}
  const mayLoad = new Promise<void>((go) => (letLoad = go))
  await anna.page.route(/msg_\w+\.jpg/, async (route) => {
    await mayLoad
    await route.continue()
  })
  const form = new FormData()
  form.set('conversation_id', String(cid))
  const photo = new Uint8Array(readFileSync(join(root, 'art/pictures/lights.jpg')))
  form.set('file', new File([photo], 'kép.jpg', { type: 'image/jpeg' }))
  await bencesOther.api('send', form)
  const picture = anna.page.locator('.kvdPelorixFileImage')
  await picture.waitFor()
  const height = () => picture.evaluate((image: HTMLImageElement) => [image.offsetHeight, image.naturalHeight > 0])
  const [before] = await height()
  letLoad()
  await soon(height).toEqual([before, true])
})

test('a short conversation stands at the message box, also where the browser aligns no blocks', async () => {
  await newGroup(await site.signIn('Bence'), 'Rövid', 'Szia', 'Itt vagyok')
  const anna = await arrive('Anna')
  const lastBottom = () =>
    anna.page.locator('#kvdPelorixLog').evaluate((log) => log.lastElementChild!.getBoundingClientRect().bottom)
  await anna.openConversation('Rövid')
  const bottom = await lastBottom()
  expect(bottom).toBeGreaterThan(700)
  await anna.leaveConversation()
  await anna.page.addStyleTag({ content: '#kvdPelorixLog { align-content: normal !important }' })
  await anna.openConversation('Rövid')
  await soon(lastBottom).toBe(bottom)
})

test('a conversation opens where the unread messages begin, and stays there', async () => {
  const bencesOther = await site.signIn('Bence')
  const cid = await newGroup(bencesOther, 'Fotók', ...Array.from({ length: 30 }, (_, at) => `Régi ${at}`))
  const anna = await arrive('Anna')
  await anna.openConversation('Fotók')
  await anna.leaveConversation()
  await send(bencesOther, cid, ...Array.from({ length: 30 }, (_, at) => `Új ${at}`))
  await anna.row('Fotók').getByText('30', { exact: true }).waitFor()

  await anna.page.evaluate(() => {
    const places = new Set<number>()
    const look = () => {
      const first = document.querySelector('.kvdPelorixMsg[data-body="Új 0"]')
      if (first) places.add(Math.round(first.getBoundingClientRect().top))
      // Once the frame has placed the log.
      requestAnimationFrame(() => setTimeout(look))
    }
    look()
    Object.assign(window, { places })
  })
  const isRead = anna.page.waitForResponse(/mark_read_fast/)
  await anna.openConversation('Fotók')
  await isRead
  await soon(() => anna.isOnScreen('Új 0')).toBe(true)
  expect(await anna.page.evaluate(() => (window as unknown as { places: Set<number> }).places.size)).toBe(1)
})

test('who waits for the client sees meanwhile where the list will stand', async () => {
  const anna = await newcomer('Anna')
  await anna.visit()
  let letLoad = () => {}
  const mayLoad = new Promise<void>((go) => (letLoad = go))
  await anna.page.route('**/assets/app.js*', async (route) => {
    await mayLoad
    await route.continue()
  })
  await anna.logIn()
  await anna.page.locator('.kvdQxThreadNotice.is-loading').waitFor()
  // Frames are drawn.
  await anna.page.evaluate(() => new Promise(requestAnimationFrame))
  letLoad()
  await anna.page.locator('.kvdPelorixThreadList').waitFor()
})
