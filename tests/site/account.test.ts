/** Members and their accounts: a new face, a lost phone, a last farewell, and what the owner can do for them. */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { arrive, openSite, site, soon, type Member } from './members.ts'

openSite({ env: { CHAT_OWNER: 'Anna' } })

async function openFromMenu({ page }: Member, entry: string): Promise<void> {
  await page.getByRole('button', { name: 'Menü', exact: true }).click()
  await page.getByRole('button', { name: entry }).click()
}

test('others see the new name and face at once, and the login name stays', async () => {
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  const elsewhere = await site.signIn('Bence')
  const { conversation_id } = await elsewhere.api('create_private', { target: 'Anna' })
  await elsewhere.api('send', { conversation_id, body: 'Szia!' })
  await bence.row('Anna').waitFor()

  await openFromMenu(anna, 'Beállítások')
  const choosing = anna.page.waitForEvent('filechooser')
  await anna.page.getByRole('button', { name: 'Profilkép cseréje' }).last().click()
  const buffer = readFileSync('art/pictures/lake-sunset.jpg')
  await (await choosing).setFiles({ name: 'balaton.jpg', mimeType: 'image/jpeg', buffer })
  await anna.page.getByRole('button', { name: 'Kész' }).click()
  await anna.page.getByText('Profilkép frissítve.').waitFor()

  await anna.page.getByLabel('Megjelenített név').fill('Annácska')
  await anna.page.getByRole('button', { name: 'Mentés', exact: true }).click()
  await anna.page.getByRole('button', { name: 'IGEN' }).click()
  await anna.page.getByText('Profil mentve.').waitFor()

  const face = (await elsewhere.api('state')).profiles.Anna.avatar
  expect(face).toMatch(/\.jpg$/)
  await soon(() => bence.row('Annácska').locator('.kvdPelorixAvatar').getAttribute('style')).toContain(face)
  await site.signIn('Anna')
})

test('a lost phone is logged out from the computer', async () => {
  const [phone, computer] = await Promise.all([arrive('Réka'), arrive('Réka', 'desktop')])
  await computer.page.getByRole('button', { name: 'Értesítések' }).click()
  await computer.page.getByRole('button', { name: 'Bejelentkezett eszközök' }).click()
  await computer.page.getByRole('button', { name: 'Kijelentkeztetés' }).click()
  await computer.page.getByRole('button', { name: 'Kijelentkeztetem' }).click()
  await computer.page.getByText('Nincs másik bejelentkezett eszköz.').waitFor()
  await phone.page.waitForURL(/session_expired=1/)
  await phone.page.locator('#password').waitFor()
  // Whoever has it now finds nothing on the way back, with or without a network.
  phone.line.cut()
  await phone.page.goBack().catch(() => {})
  expect(await phone.page.locator('.kvdPelorixPanel').count()).toBe(0)
})

test('who deletes their account is gone; what the other one has said stays theirs', async () => {
  const [bence, reka] = await Promise.all([site.signIn('Bence'), site.signIn('Réka')])
  const { conversation_id } = await bence.api('create_private', { target: 'Réka' })
  await bence.api('send', { conversation_id, body: 'Elköltözöm.' })
  await reka.api('send', { conversation_id, body: 'Hiányozni fogsz!' })
  const [leaving, staying] = await Promise.all([arrive('Bence'), arrive('Réka', 'desktop')])
  await staying.openConversation('Bence')

  await openFromMenu(leaving, 'Beállítások')
  await leaving.page.getByRole('button', { name: 'Profil törlése' }).click()
  await leaving.page.getByRole('button', { name: 'Igen, törlöm' }).click()
  await leaving.page.getByText('Profil törölve.').waitFor()
  await soon(() => staying.reads()).toEqual(['Hiányozni fogsz!'])
  await leaving.page.getByRole('button', { name: 'OK', exact: true }).click()
  await leaving.page.waitForURL(/profile_deleted=1/)
  await leaving.logIn()
  await leaving.page.getByText('Hibás azonosító vagy jelszó.').waitFor()

  await staying.leaveConversation()
  await staying.row('A tag már nem elérhető').waitFor()
})

test('who has lost their password gets in by a code from the owner, who can also send them away', async () => {
  const [{ page }, reka] = await Promise.all([arrive('Anna'), arrive('Réka', 'desktop')])
  await page.getByRole('button', { name: 'Menü', exact: true }).click()
  await page.getByRole('button', { name: 'Belépési kódok' }).click()
  const row = page.locator('[data-member="Réka"]')
  const code = await row.getByLabel('Új 5 jegyű kód').inputValue()
  await row.getByRole('button', { name: 'Kód mentése és kiküldése' }).click()
  await page.getByRole('button', { name: 'KIADOM' }).click()
  await page.getByText(`Add át kézzel ezt a kódot: ${code}.`).waitFor()
  await page.keyboard.press('Escape')

  await reka.page.waitForURL(/session_expired=1/)
  await reka.logIn(code)
  await reka.page.getByLabel('Új jelszó').fill('hosszabb titok')
  await reka.page.getByRole('button', { name: 'Belépés' }).click()
  await reka.page.locator('.kvdPelorixThreadList').waitFor()

  await page.getByRole('button', { name: 'Tag kitiltása' }).click()
  await page.locator('.kvdQxHalvoBanRow', { hasText: 'Réka' }).getByRole('button').click()
  await page.getByRole('button', { name: 'IGEN' }).click()
  await page.getByText('Réka törölve/kilőve.').waitFor()
  await reka.page.waitForURL(/session_expired=1/)
  await reka.page.getByText('A fiókodat az oldal tulajdonosa törölte.').waitFor()
})
