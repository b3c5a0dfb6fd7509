/** The phone app's way to a story: its gallery and its camera lead into the editor. */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { newcomer, openSite, site, soon } from './members.ts'

openSite()

test('a picture of the phone gets an effect and becomes a story; one from the camera is thrown away', async () => {
  const onServer = await site.signIn('Anna')
  const anna = await newcomer('Anna')
  const { page } = anna
  const press = (name: string) => page.locator(`dialog[open] button[aria-label="${name}"]`).click()
  const openCreator = () => page.locator('#kvdPelorixPanel button[aria-label="Új történet hozzáadása"]').first().click()
  const composer = page.locator('.kvdChatStoryComposer')
  // The button of the current effect is the shutter. What stands beside it may still move.
  const shutter = page.locator('.kvd-story-camera [data-role=capture]:enabled')
  await anna.visitInApp()
  await anna.logIn()

  await openCreator()
  await page.locator('.kvdChatStoryOutroPhoto').first().click()
  await press('Hatások')
  await page.keyboard.press('ArrowRight')
  // Enter goes to whatever has the focus, so the arrow key must have moved it to this tile first.
  await page.locator('.studio-effect-tile[aria-label=natural]:focus').waitFor()
  await page.keyboard.press('Enter')
  await page.locator('.studio-effect-preview').waitFor()
  // Below it lies the button that shares.
  await page.locator('dialog[open] button[aria-label="Kész"]').dblclick({ delay: 40 })
  await press('Azonnali megosztás')
  await composer.waitFor({ state: 'detached' })
  // Asked through Anna's other sign-in, so the story counts once the site itself lists it. A
  // second share out of the double click would make it two.
  await soon(async () => (await onServer.api('story_list')).stories?.length).toBe(1)

  await openCreator()
  await press('Kamera')
  await shutter.waitFor()
  await swipe(page, 300, 200)
  await page.locator('.kvd-story-camera[data-mode=video]').waitFor()
  await swipe(page, 200, 300)
  await page.locator('.kvd-story-camera[data-mode=photo]').waitFor()
  await shutter.click()
  await composer.locator('.studio-tools').waitFor()
  // The call has to return undefined, and the button that discards the story has to be at hand
  // after it, or the next press finds nothing.
  expect(await page.evaluate('__phone.back()')).toBeUndefined()
  await press('Történet elvetése')
  await shutter.waitFor()
  // count() does not wait, so the shutter has to be back before it is asked.
  expect(await composer.count()).toBe(0)
})

/** A finger's way across the screen. */
async function swipe(page: Page, from: number, to: number): Promise<void> {
  // Playwright's own touchscreen only taps, so a moving finger has to go through Chromium's
  // DevTools protocol.
  const touch = await page.context().newCDPSession(page)
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...across: number[]) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: across.map((x) => ({ x, y: 400 })) })
  await send('touchStart', from)
  // From 300 to 200 the moves arrive at 280, 260, 240, 220 and 200.
  for (let step = 1; step <= 5; step++) await send('touchMove', from + ((to - from) * step) / 5)
  // Without a number the list of points is empty, which the protocol demands for the end of a
  // touch.
  await send('touchEnd')
}
