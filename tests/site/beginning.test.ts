/** A site without any conversation: how members find each other there. */
import { test } from 'vitest'
import { arrive, openSite, site, soon, type Member } from './members.ts'

openSite()

const person = ({ page }: Member, name: string) =>
  page.locator('.kvdChatPersonRow', { has: page.getByText(name, { exact: true }) })

test('the pen leads to a friend, and the first message to an answer', async () => {
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await anna.page.getByRole('button', { name: 'Új beszélgetés' }).click()
  await person(anna, 'Bence').getByText('Bence', { exact: true }).click()
  await anna.write('Szia, itt vagy?')
  await soon(() => bence.lists()).toEqual(['Anna'])
  await bence.openConversation('Anna')
  await bence.write('Itt!')
  await soon(() => anna.reads()).toEqual(['Szia, itt vagy?', 'Itt!'])
})

test('a friendship ends with its conversation, and both come back', async () => {
  const { api } = await site.signIn('Bence')
  const { conversation_id: id } = await api('create_private', { target: 'Anna' })
  await api('send', { conversation_id: id, body: 'Szia!' })
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await anna.openConversation('Bence')
  await bence.page.getByRole('button', { name: 'Emberek' }).click()
  await person(bence, 'Anna').getByRole('button', { name: 'Ismerős' }).click({ button: 'right' })
  await bence.page.getByRole('button', { name: 'Ismerős törlése' }).click()
  const end = anna.page.getByText('Már nem vagytok ismerősök')
  await end.waitFor()
  // A press in the first moment counts as meant for something else.
  await soon(async () => {
    await anna.page.locator('.kvdPelorixDialogOk').dispatchEvent('click')
    return end.isVisible()
  }).toBe(false)
  await soon(() => anna.lists()).toEqual([])

  await person(bence, 'Anna').getByRole('button', { name: 'Ismerősnek jelölés' }).click()
  await anna.page.getByRole('button', { name: 'Emberek' }).click()
  await person(anna, 'Bence').getByRole('button', { name: 'Elfogadás' }).click()
  await person(anna, 'Bence').getByRole('button', { name: 'Ismerős' }).waitFor()
  await anna.page.getByRole('button', { name: 'Beszélgetések' }).click()
  await soon(() => anna.lists()).toEqual(['Bence'])
})

test('a group begins in the menu, and opens', async () => {
  const [anna, reka] = await Promise.all([arrive('Anna'), arrive('Réka')])
  await anna.page.getByRole('button', { name: 'Menü', exact: true }).click()
  await anna.page.getByRole('button', { name: '+ Csoport' }).click()
  await anna.page.getByLabel('Csoport neve').fill('Balaton')
  for (const name of ['Bence', 'Réka']) await anna.page.locator('.kvdQxCheck', { hasText: name }).click()
  await anna.page.getByRole('button', { name: 'LÉTREHOZÁS' }).click()
  await anna.write('Ki hoz sátrat?')
  await reka.openConversation('Balaton')
  await soon(() => reka.reads()).toEqual(['Ki hoz sátrat?'])
})

test('a group changes from its menu, for those who come and go', async () => {
  const { api } = await site.signIn('Anna')
  await api('create_group', { name: 'Kirándulás', members: ['Anna', 'Réka', 'Bence'] })
  const [anna, bence] = await Promise.all([arrive('Anna', 'desktop'), arrive('Bence')])
  await anna.row('Kirándulás').click()
  const choose = async (entry: string, button: string) => {
    await anna.page.locator('#kvdPelorixMenuBtn').click()
    await anna.page.getByRole('button', { name: entry }).click()
    await anna.page.locator('.kvdQxCheck', { hasText: 'Bence' }).click()
    await anna.page.getByRole('button', { name: button }).click()
  }
  await choose('Tag kirakása', 'KIRAKÁS')
  await anna.page.getByRole('button', { name: 'IGEN' }).click()
  await soon(() => bence.lists()).not.toContain('Kirándulás')
  await choose('Új tag felvétele', 'FELVÉTEL')
  await soon(() => bence.lists()).toContain('Kirándulás')
  await bence.row('Kirándulás').click()
  await bence.page.locator('#kvdPelorixMenuBtn').click()
  await bence.page.getByRole('button', { name: 'Kilépés a csoportból' }).click()
  await bence.page.getByRole('button', { name: 'IGEN' }).click()
  await soon(() => bence.lists()).not.toContain('Kirándulás')
})

test('who hides from somebody is gone for them, and comes back', async () => {
  const { api } = await site.signIn('Réka')
  const { conversation_id: id } = await api('create_private', { target: 'Anna' })
  await api('send', { conversation_id: id, body: 'Szia!' })
  const [anna, reka] = await Promise.all([arrive('Anna'), arrive('Réka', 'desktop')])
  const turn = async () => {
    await anna.page.getByRole('button', { name: 'Menü', exact: true }).click()
    await anna.page.getByRole('button', { name: 'Ki láthat engem' }).click()
    await anna.page.getByRole('group', { name: 'Réka' }).getByLabel('Lássa').click()
    await anna.page.getByRole('button', { name: 'MENTÉS' }).click()
  }
  await turn()
  await soon(() => reka.lists()).not.toContain('Anna')
  await turn()
  await soon(() => reka.lists()).toContain('Anna')
})
