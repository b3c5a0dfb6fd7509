/** Members send each other pictures and films. */
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { root } from '../../tools/setup.mjs'
import { arrive, newGroup, openSite, send, site, soon } from './members.ts'
import type { SignedIn } from './server.ts'

openSite()

const pictures = ['lake-sunset', 'lights', 'red-hills'].map((name) => join(root, `art/pictures/${name}.jpg`))

async function pick(page: Page, button: string, files: Parameters<Page['setInputFiles']>[1]): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: button }).click()
  await (await chooser).setFiles(files)
}

/** From another device. */
function sendPhoto({ api }: SignedIn, conversation: number, picture: string): Promise<unknown> {
  const form = new FormData()
  form.set('conversation_id', String(conversation))
  form.set('file', new File([new Uint8Array(readFileSync(picture))], 'kép.jpg', { type: 'image/jpeg' }))
  return api('send', form)
}

/** How many pictures of the newest album can be seen, and whether it is still on its way. */
const album = (page: Page) =>
  page
    .locator('.kvdPelorixMediaGroupMsg')
    .last()
    .evaluate((row) => ({
      seen: [...row.querySelectorAll('img')].filter((picture) => picture.complete && picture.naturalWidth).length,
      waits: row.querySelector('.is-sending') !== null,
    }))

test('photos stand at once, and arrive although the page that sent them has ended', async () => {
  await newGroup(await site.signIn('Anna'), 'Képek', 'Sziasztok!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna, bence].map((member) => member.openConversation('Képek')))
  anna.line.cut()
  await pick(anna.page, 'Képek küldése', pictures)
  await soon(() => album(anna.page)).toEqual({ seen: 3, waits: true })
  const later = await anna.newTab()
  await anna.page.close()
  anna.line.mend()
  await later.visit()
  await soon(() => album(bence.page)).toEqual({ seen: 3, waits: false })
  await soon(() => album(later.page)).toEqual({ seen: 3, waits: false })
})

test('words go past the photos that a slow line holds up, and so does the photo that is looked at', async () => {
  const bence = await site.signIn('Bence')
  const conversation = await newGroup(bence, 'Nyaralás', 'Itt vannak')
  for (const at of Array(12).keys()) {
    await sendPhoto(bence, conversation, pictures[at % 3]!)
    await send(bence, conversation, `${at}. nap`)
  }
  const { page, line, openConversation, write, message } = await arrive('Anna')
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  line.stallPhotos()
  await openConversation('Nyaralás')
  await write('De szépek!')
  const newest = async () => (await bence.api('messages', { conversation_id: conversation })).messages.at(-1).body
  await soon(newest).toBe('De szépek!')
  await send(bence, conversation, 'Ugye?')
  await message('Ugye?').waitFor()

  const photos = page.locator('.kvdPelorixFileImage')
  await photos.nth(9).tap()
  await page.locator('#kvdQxMediaViewer2 img').waitFor()
  line.mend()
  const arrived = () =>
    photos.evaluateAll((all) => (all as HTMLImageElement[]).filter(({ naturalWidth }) => naturalWidth).length)
  await soon(arrived).toBe(12)
  const addresses = await photos.evaluateAll((all) =>
    (all as HTMLImageElement[]).map(({ src }) => new URL(src).pathname),
  )
  const [next, lookedAt] = [4, 9].map((photo) => line.photos.indexOf(addresses[photo]!))
  expect(lookedAt).toBeLessThan(next!)

  // Photos that are under way leave their turns when their page is gone.
  await (await page.context().newCDPSession(page)).send('Network.clearBrowserCache')
  line.photos.length = 0
  line.stallPhotos()
  await page.reload({ waitUntil: 'commit' })
  await soon(() => line.photos.length).toBe(4)
  await page.reload({ waitUntil: 'commit' })
  await soon(() => line.photos.length).toBeGreaterThan(4)
})

test('a file that is gone from the phone before it is read says so, and holds up nothing', async () => {
  await newGroup(await site.signIn('Anna'), 'Elveszett', 'Sziasztok!')
  const anna = await arrive('Anna')
  const { page, failures } = anna
  failures.expected = true
  await anna.openConversation('Elveszett')
  for (const [button, news] of [
    ['Képek küldése', 'Nem ment el: a fájl nem olvasható'],
    ['Videó küldése', 'a fájl már nincs meg ezen az eszközön'],
  ] as const) {
    const folder = mkdtempSync(join(tmpdir(), 'gone-'))
    const path = join(folder, button === 'Képek küldése' ? 'kép.jpg' : 'film.webm')
    copyFileSync(pictures[0]!, path)
    // The page hears of the choice when the file has gone.
    const choice = await page.evaluateHandle(() => {
      const held: { input?: EventTarget | null } = {}
      const hold = (change: Event) => {
        change.stopImmediatePropagation()
        held.input = change.target
      }
      addEventListener('change', hold, { capture: true, once: true })
      return held
    })
    await pick(page, button, path)
    await page.waitForFunction(({ input }) => input, choice)
    rmSync(folder, { recursive: true })
    await choice.evaluate(({ input }) => input!.dispatchEvent(new Event('change', { bubbles: true })))
    await page.getByText(news).waitFor()
  }
  await page.getByRole('button', { name: 'OK' }).click()
  await anna.write('Ez elment')
  await pick(page, 'Képek küldése', pictures[1]!)
  await soon(() => page.locator('.kvdPelorixMsg img[src*="uploads"]').count()).toBe(1)
  expect(await anna.sends()).toBe(0)
})

test('a film shows what it is about before anybody plays it', async () => {
  await newGroup(await site.signIn('Anna'), 'Filmek', 'Sziasztok!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna, bence].map((member) => member.openConversation('Filmek')))
  await pick(anna.page, 'Videó küldése', { name: 'film.webm', mimeType: 'video/webm', buffer: await film(anna.page) })
  const still = bence.page.locator('img.kvdPelorixVideoThumb')
  await soon(() => still.evaluateAll(([image]) => (image as HTMLImageElement)?.naturalWidth)).toBe(64)
  expect(await anna.sends()).toBe(0)
})

test('a photo is looked at large, and a swipe leads to the one of long ago', async () => {
  const bence = await site.signIn('Bence')
  const conversation = await newGroup(bence, 'Régi képek')
  for (const [at, picture] of pictures.slice(0, 2).entries()) {
    await sendPhoto(bence, conversation, picture)
    await send(bence, conversation, ...Array.from({ length: at ? 1 : 120 }, (_, text) => `${text}.`))
  }
  const { page, openConversation } = await arrive('Anna')
  await openConversation('Régi képek')
  const place = () => page.locator('.kvdQxMediaViewerCounter').textContent()
  await page.locator('.kvdPelorixFileCard.is-image').last().tap()
  await soon(place).toBe('2 / 2')
  const touch = await page.context().newCDPSession(page)
  for (const [type, ...x] of [['touchStart', 100], ['touchMove', 180], ['touchMove', 260], ['touchEnd']] as const) {
    await touch.send('Input.dispatchTouchEvent', { type, touchPoints: x.map((at) => ({ x: at, y: 400 })) })
  }
  await soon(place).toBe('1 / 2')
  await page.evaluate('kvdPelorixHandleNativeBack()')
  expect(await page.locator('#kvdQxMediaViewer2').isVisible()).toBe(false)
  expect(await page.locator('#kvdPelorixPanel.home-mode').count()).toBe(0)
})

test('who has looked at a photo goes on writing where they were', async () => {
  const bence = await site.signIn('Bence')
  await sendPhoto(bence, await newGroup(bence, 'Kilátás', 'Ez itt az'), pictures[0]!)
  const anna = await arrive('Anna', 'desktop')
  await anna.openConversation('Kilátás')
  await anna.types('Gyönyörű')
  await anna.page.locator('.kvdPelorixFileCard.is-image').click()
  const viewer = anna.page.locator('#kvdQxMediaViewer2')
  await viewer.waitFor()
  await anna.page.keyboard.press('Escape')
  await viewer.waitFor({ state: 'hidden' })
  await anna.page.keyboard.type('!')
  await anna.page.keyboard.press('Enter')
  await anna.message('Gyönyörű!').waitFor()
  expect(await viewer.isVisible()).toBe(false)
})

test('first words under a story that the line has swallowed are there when the two begin to talk', async () => {
  const reka = await site.signIn('Réka')
  const form = new FormData()
  form.set('file', new File([new Uint8Array(readFileSync(pictures[0]!))], 'to.jpg', { type: 'image/jpeg' }))
  form.set('audience', 'all')
  const { stories_csrf } = await reka.api('state')
  await reka.fetch('/chat/?api=story_create', {
    method: 'POST',
    headers: { 'X-Chat-Story-CSRF': stories_csrf },
    body: form,
  })
  const { page, line, composerText } = await arrive('Bence')
  await page
    .getByRole('button', { name: /Réka.*történet/i })
    .first()
    .click()
  await page.getByPlaceholder('Üzenet küldése…').fill('Hol van ez a tó?')
  line.cut()
  await page.getByRole('button', { name: 'Válasz küldése' }).click()
  await page.keyboard.press('Escape')
  await page.getByText('A válaszod megmaradt').waitFor()
  line.mend()
  await page.reload()
  await page.getByRole('button', { name: 'Emberek' }).click()
  await page.locator('.kvdChatPersonRow[data-peer="Réka"] .kvdChatPersonContact').click()
  await soon(composerText).toBe('Hol van ez a tó?')
})

/** Records a short one. */
async function film(page: Page): Promise<Buffer> {
  const bytes = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 })
    const drawing = canvas.getContext('2d')!
    const timer = setInterval(() => drawing.fillRect(0, 0, Math.random() * 64, 48), 20)
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' })
    const recorded = new Promise<Blob>((done) => (recorder.ondataavailable = ({ data }) => done(data)))
    recorder.start()
    setTimeout(() => recorder.stop(), 800)
    const content = await (await recorded).arrayBuffer()
    clearInterval(timer)
    return [...new Uint8Array(content)]
  })
  return Buffer.from(bytes)
}
