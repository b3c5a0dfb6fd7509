/** Members tell stories in the browser: from a picked photo to the gallery that invites the next one to begin. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { root } from '../../tools/setup.mjs'
import { arrive, openSite, site, soon } from './members.ts'

openSite()

test('a photo becomes a story for everybody, and who has seen it is asked for their own', async () => {
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await anna.page.getByRole('button', { name: 'Új történet hozzáadása' }).click()
  // The wait has to begin before the click and is awaited after it: begun later, it could miss the
  // chooser, and awaited here, it would block the click.
  const chooser = anna.page.waitForEvent('filechooser')
  await anna.page.getByRole('button', { name: 'Fotó vagy videó választása' }).click()
  await (await chooser).setFiles(join(root, 'art/pictures/lights.jpg'))
  await anna.page.getByRole('button', { name: 'Közönség' }).click()
  await anna.page.locator('.kvdChatStoryChoice', { has: anna.page.locator('[value=all]') }).click()
  await anna.page.locator('.kvdChatStoryAudienceSave').click()
  await anna.page.getByRole('button', { name: 'Azonnali megosztás' }).click()
  await anna.page.getByText('Megosztva a történetedben.').waitFor()

  // Bence's page was open before the story existed, so it is loaded anew.
  await bence.page.reload()
  await bence.page.getByRole('button', { name: 'Anna története' }).click()
  const viewer = bence.page.getByRole('dialog')
  const time = viewer.locator('.kvdChatStoryProgress.is-current > i')
  // Only a running bar may be finished below; before the picture is ready there may be no
  // animation at all.
  await soon(() => time.evaluate((bar) => bar.getAnimations().map(({ playState }) => playState))).toEqual(['running'])
  // Jumps to the end of the story's time instead of waiting for it.
  await time.evaluate((bar) => bar.getAnimations()[0]!.finish())
  await viewer.getByRole('heading', { name: 'Bence, történetet hozhatsz létre.' }).waitFor()
  // The invitation closes without a click.
  await soon(() => viewer.count()).toBe(0)
  expect(await bence.page.locator('.kvdQxHomeStories .is-story-blue').count()).toBe(0)
})

test('a story is answered while it is watched, and its author finds the answer under it', async () => {
  const reka = await site.signIn('Réka')
  const form = new FormData()
  form.set('file', new File([readFileSync(join(root, 'art/pictures/red-hills.jpg'))], 'kép.jpg'))
  form.set('audience', 'friends')
  // Stories want a token of their own in the header, which the member's state supplies.
  const headers = { 'X-Chat-Story-CSRF': (await reka.api('state')).stories_csrf }
  await reka.fetch('/chat/?api=story_create', { method: 'POST', headers, body: form })

  // Both arrive after the story was made, so no reload is needed here.
  const [bence, author] = await Promise.all([arrive('Bence'), arrive('Réka', 'desktop')])
  await bence.page.getByRole('button', { name: 'Réka története' }).tap()
  const viewer = bence.page.getByRole('dialog', { name: 'Réka' })
  await viewer.getByRole('button', { name: 'Szív' }).tap()
  await viewer.getByText('Reakció elküldve.').waitFor()
  const field = viewer.getByRole('textbox', { name: 'Válasz a történetre' })
  await field.fill('Hol van ez?')
  await field.press('Enter')
  await viewer.getByText('Válasz elküldve.').waitFor()
  await viewer.getByRole('button', { name: 'Bezárás' }).tap()

  await author.openConversation('Bence')
  // The heart and the words arrive as two messages, each beginning with a line that names the
  // story.
  await soon(() => author.reads()).toEqual(['Történet\n❤️', 'Történet\nHol van ez?'])
  const stories = author.page.locator('.kvdChatStoryReplyPreview > img')
  // A picture that failed to load has a natural width of 0, so this proves that both previews
  // really loaded.
  await soon(() => stories.evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth > 0))).toEqual([
    true,
    true,
  ])
})
