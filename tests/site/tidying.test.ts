/** Members put their own list of conversations in order, which nobody else notices. */
import { expect, test } from 'vitest'
import { arrive, newGroup, openSite, site, soon, type Member } from './members.ts'

openSite()

async function choose(member: Member, title: string, item: string): Promise<void> {
  await member.openMenuOfRow(title)
  await member.page.getByRole('menuitem', { name: item }).click()
}

test('a held row is pinned, put away or left, on all devices of the member and on no others', async () => {
  const bence = await site.signIn('Bence')
  // Created one after another, so the last one stands on top: Kert, Futás, Balaton.
  for (const title of ['Balaton', 'Futás', 'Kert']) await newGroup(bence, title, 'Sziasztok!')
  const [phone, desktop] = await Promise.all([arrive('Anna'), arrive('Anna', 'desktop')])
  const bothList = async (...titles: string[]) => {
    // The page on which nothing was clicked has to follow by itself, so both are waited for.
    for (const member of [phone, desktop]) await soon(() => member.lists()).toEqual(titles)
  }
  await bothList('Kert', 'Futás', 'Balaton')

  await choose(phone, 'Balaton', 'Rögzítés')
  // The pinned row passes the two newer ones, which keep their order.
  await bothList('Balaton', 'Kert', 'Futás')
  await choose(desktop, 'Kert', 'Archiválás')
  await bothList('Balaton', 'Futás')
  await choose(phone, 'Balaton', 'Törlés')
  await phone.page.getByRole('button', { name: 'IGEN' }).click()
  await bothList('Futás')

  const { conversations } = await bence.api('state')
  // Bence's list is still in the order of creation: Anna's pinning, archiving and deleting have
  // changed nothing in it.
  expect(conversations.map(({ name }: { name: string }) => name)).toEqual(['Kert', 'Futás', 'Balaton'])
})
