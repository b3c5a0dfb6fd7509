/** Who has set larger letters in the browser sees all of them. */
import { expect, test } from 'vitest'
import { arrive, newGroup, openSite, site } from './members.ts'

openSite()

test('letters of twice the size fit everywhere into what holds them', async () => {
  await newGroup(await site.signIn('Anna'), 'Balaton', 'Szia')
  const { page, openConversation, openMenuOf } = await arrive('Anna')
  // Twice the usual 16px. The next line makes sure that the page follows the root at all; with
  // fixed sizes the checks below would prove nothing.
  await page.evaluate(() => (document.documentElement.style.fontSize = '32px'))
  expect(await page.evaluate(() => getComputedStyle(document.body).fontSize)).toBe('30px')

  /** Texts that are higher than what holds them, by more than what fonts leave free above and below a letter. */
  const cut = () =>
    page.evaluate(() => {
      const holders = [...document.querySelectorAll('button, [role="heading"], [role="textbox"], .kvdPelorixTitle')]
      const text = document.createRange()
      return holders
        .filter((holder) => {
          // The range measures the text itself, even where it sticks out of its holder, whose own
          // box does not grow with it.
          text.selectNodeContents(holder)
          const { height } = holder.getBoundingClientRect()
          // In a holder 40 pixels high, text of 56 still passes and text of 57 is reported. What
          // is hidden is left out, so `cut` has to be asked again after each step that brings
          // something new into view.
          return holder.checkVisibility() && height > 0 && text.getBoundingClientRect().height > height + 16
        })
        .map((holder) => `${holder.id || holder.className}: ${holder.textContent}`)
    })

  expect(await cut()).toEqual([])
  for (const tab of ['Emberek', 'Menü']) {
    await page.getByRole('button', { name: tab }).tap()
    expect(await cut()).toEqual([])
  }
  await page.locator('#kvdPelorixProfileOpenBtn').tap()
  await page.getByRole('dialog', { name: 'Profil' }).waitFor()
  expect(await cut()).toEqual([])
  await page.getByRole('button', { name: 'Bezárás' }).tap()

  await page.getByRole('button', { name: 'Beszélgetések' }).tap()
  await openConversation('Balaton')
  expect(await cut()).toEqual([])
  await openMenuOf('Szia')
  expect(await cut()).toEqual([])
})

test('with a mouse, reactions and actions leave each other and their message in sight', async () => {
  await newGroup(await site.signIn('Bence'), 'Tihany', 'Jössz?')
  const { page, openConversation, openMenuOf } = await arrive('Bence', 'desktop')
  await page.evaluate(() => (document.documentElement.style.fontSize = '32px'))
  await openConversation('Tihany')
  await openMenuOf('Jössz?')
  const parts = ['.kvdPelorixBubble', '#kvdPelorixMsgReactBar', '#kvdPelorixMsgActionSheet']
  const edges = await page.evaluate(
    (selectors) =>
      selectors
        .map((selector) => document.querySelector<HTMLElement>(selector)!.getBoundingClientRect())
        .toSorted((one, other) => one.top - other.top)
        .flatMap(({ top, bottom }) => [top, bottom]),
    parts,
  )
  // The edges are listed part by part from the top down, so they are in order only if each part
  // ends before the next begins: 100, 150, 150, 200 passes, 100, 160, 150, 200 does not.
  expect(edges).toEqual(edges.toSorted((one, other) => one - other))
})
