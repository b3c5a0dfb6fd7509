/** The phone app's way to a story: its gallery and its camera lead into the editor. */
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
  await anna.visit('?app=android')
  await anna.logIn()

  await openCreator()
  await page.locator('.kvdChatStoryOutroPhoto').first().click()
  await press('Hatások')
  await press('natural')
  await page.locator('.studio-effect-preview').waitFor()
  await press('Kész')
  await press('Azonnali megosztás')
  await composer.waitFor({ state: 'detached' })
  await soon(async () => (await onServer.api('story_list')).stories?.length).toBe(1)

  await openCreator()
  await press('Kamera')
  // The button of the current effect is the shutter. What stands beside it may still move.
  await page.locator('.kvd-story-camera [data-role=capture]:enabled').click()
  await composer.locator('.studio-tools').waitFor()
  expect(await page.evaluate('__phone.back()')).toBeUndefined()
  await press('Történet elvetése')
  await page.locator('.kvd-story-camera [data-role=capture]:enabled').waitFor()
  expect(await composer.count()).toBe(0)
})
