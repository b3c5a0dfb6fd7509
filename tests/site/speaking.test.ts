/** Members say it with their voice, or with a picture. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { root } from '../../tools/setup.mjs'
import { arrive, newGroup, openSite, site, soon } from './members.ts'

openSite()

test('what a member says while holding the button is heard by the others', async () => {
  await newGroup(await site.signIn('Anna'), 'Hangok', 'Sziasztok!')
  // Anna's page is used by touch and Bence's with a mouse, hence `tap` for one and `click` for the
  // other.
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna, bence].map((member) => member.openConversation('Hangok')))
  const { x, y } = (await anna.page.getByRole('button', { name: 'Hangfelvétel', exact: true }).boundingBox())!
  // Playwright's `tap` presses and lets go at once. Holding a button takes raw touch events, which
  // go through a DevTools session and so need Chromium.
  const finger = await anna.page.context().newCDPSession(anna.page)
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 20 }] })
  // The finger stays down until the counter shows a second, which gives the player more than the
  // 0.2 seconds it has to get through below.
  await anna.page.locator('#kvdPelorixVoicePreview', { hasText: '0:01' }).waitFor()
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await anna.page.locator('#kvdPelorixVoicePreview').getByRole('button', { name: 'Küldés' }).tap()

  const card = bence.page.locator('.kvdPelorixVoiceMsg')
  await card.getByRole('button', { name: 'Lejátszás' }).click()
  // A position that moves on shows that the recording has arrived and can be decoded, not just
  // that its card is there.
  await soon(() => card.locator('audio').evaluate((audio: HTMLAudioElement) => audio.currentTime)).toBeGreaterThan(0.2)
  expect(await card.innerText()).toContain('Hangüzenet')
})

test('a picture that a member keeps as a sticker goes out with one tap', async () => {
  await newGroup(await site.signIn('Anna'), 'Matricák', 'Sziasztok!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna, bence].map((member) => member.openConversation('Matricák')))
  await anna.page.getByRole('button', { name: 'Matricák' }).tap()
  // The wait begins before the tap and is awaited after it; begun later, it could miss the event.
  const chooser = anna.page.waitForEvent('filechooser')
  await anna.page.getByRole('button', { name: 'Új matrica' }).tap()
  await (await chooser).setFiles(join(root, 'art/sign/icon-192.png'))
  await anna.page.getByRole('button', { name: '1. matrica' }).tap()
  const sticker = bence.page.locator('.kvdChatStickerImage')
  // `evaluateAll` also runs when nothing matches, so a sticker that has not arrived gives
  // undefined and one still loading gives 0. Both are asked again until the real width of 192 is
  // there.
  await soon(() => sticker.evaluateAll(([image]) => (image as HTMLImageElement)?.naturalWidth)).toBe(192)
})
