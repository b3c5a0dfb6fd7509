/** A conversation's background is everybody's who takes part. */
import { expect, test } from 'vitest'
import { arrive, newGroup, openSite, site, soon, type Member } from './members.ts'
import type { SignedIn } from './server.ts'

openSite({ members: ['Anna', 'Bence', 'Réka', 'Tazel', 'Halvo'] })

/**
 * Returns refusals as well: the tests read either the new theme or the err field from it.
 */
const set = (member: SignedIn, conversation_id: number, theme_key: string) =>
  member.api('conversation_theme_set', { conversation_id, theme_key })
const get = (member: SignedIn, conversation_id: number) => member.api('conversation_theme_get', { conversation_id })

test('members choose from the library, and everybody in the conversation learns it', async () => {
  const [anna, bence, tazel] = await Promise.all(['Anna', 'Bence', 'Tazel'].map((name) => site.signIn(name)))
  const cid = await newGroup(anna!, 'Háttér', 'Sziasztok!')
  // Opened before the change, or the notice of it would already be gone when Bence listens.
  const socket = await bence!.socket()
  expect(await get(bence!, cid)).toMatchObject({ conversation_theme: '', conversation_theme_updated_at: 0 })

  const library = await anna!.api('theme_library_list', {}, 'GET')
  // With two kinds for 65 pictures the loop asks 130 times; HEAD spares it the pictures
  // themselves.
  expect([library.albums.length, library.images.length]).toEqual([5, 65])
  for (const { key } of library.images) {
    for (const kind of ['full', 'thumb']) {
      const { headers } = await anna!.fetch(`/?api=theme_library_asset&key=${key}&kind=${kind}`, { method: 'HEAD' })
      expect(headers.get('content-type'), key).toBe('image/webp')
    }
  }
  expect(await set(anna!, cid, 'sky_garden')).toMatchObject({ ok: true, conversation_theme: 'sky_garden' })
  expect(await socket.next('state')).toMatchObject({ cid })
  const { conversations } = await bence!.api('state')
  // The key alone would not tell a device that the library has changed, so the revision goes along
  // in the state and in the probe alike.
  const told = { conversation_theme: 'sky_garden', theme_library_revision: library.revision }
  expect(conversations.find(({ id }: { id: number }) => id === cid)).toMatchObject(told)
  expect(await bence!.api('conversation_probe', { conversation_id: cid })).toMatchObject(told)

  expect(await set(tazel!, cid, 'neon_city')).toMatchObject({ err: 'forbidden' })
  // A name that plain objects inherit, a path out of the folder, an invented key of 24 zeros and
  // the private picture, which Anna may not use: all get the same answer.
  for (const key of ['toString', '../sky_garden', `bg_${'0'.repeat(24)}`, 'qpn_pool_f1d9']) {
    expect(await set(anna!, cid, key), key).toMatchObject({ err: 'bad_theme' })
  }
  // Of changes within a second everybody believes the last.
  const times: number[] = []
  // Sent one after another and faster than a second. The empty key takes the background away and
  // counts as a change like the others.
  for (const key of ['googly', 'vegyes', '']) times.push((await set(anna!, cid, key)).conversation_theme_updated_at)
  // The set drops equal times and sort() puts them in order, so the lists match only if each time
  // is later than the one before. sort() compares as text, which is right for numbers of equal
  // length.
  expect(times).toEqual([...new Set(times)].sort())
  socket.close()
})

test('the private picture is for two accounts only, wherever it hangs', async () => {
  const [anna, tazel] = await Promise.all([site.signIn('Anna'), site.signIn('Tazel')])
  const { conversation_id: cid } = await tazel.api('create_private', { target: 'Anna' })
  await set(tazel, cid, 'qpn_pool_f1d9')
  expect(await get(tazel, cid)).toMatchObject({ conversation_theme: 'qpn_pool_f1d9', conversation_theme_denied: 0 })
  // Anna gets an empty key and a flag, so her page knows that there is a picture but not which.
  expect(await get(anna, cid)).toMatchObject({ conversation_theme: '', conversation_theme_denied: 1 })
  const picture = async (member: SignedIn) => {
    const answer = await member.fetch('/?api=conversation_theme_asset&theme_key=qpn_pool_f1d9&kind=full')
    return answer.headers.get('content-type')
  }
  // A refusal comes as JSON, so the content type is enough to tell the picture from a no.
  expect([await picture(tazel), await picture(anna)]).toEqual(['image/webp', expect.stringContaining('json')])
})

test('whoever may not write there hangs no picture on the wall of the others', async () => {
  const [anna, bence] = await Promise.all([site.signIn('Anna'), site.signIn('Bence')])
  const { conversation_id: cid } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked: 1 })
  expect(await set(bence, cid, 'googly')).toMatchObject({ err: 'blocked' })
  expect(await get(anna, cid)).toMatchObject({ conversation_theme: '' })
  // The other tests use the same site, so the block must not outlive this one.
  await anna.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked: 0 })
})

test('only the owner gets the page of the library', async () => {
  // One address serves both: Halvo gets the library, Tazel the usual page, although the private
  // picture is open to Tazel.
  const pageOf = async (name: string) => (await (await site.signIn(name)).fetch('/chat/?theme_admin=1')).text()
  expect([await pageOf('Halvo'), await pageOf('Tazel')]).toEqual([
    expect.stringContaining('Hegyi tó'),
    expect.stringContaining('id="kvdPelorixPanel"'),
  ])
})

const shownTheme = ({ page }: Member) =>
  page.evaluate(() => {
    // Without an active backdrop the result is null, even if the panel still carries a key; both
    // have to be there for a theme to count as shown.
    const picture = document.querySelector('#kvdQxThemeBackdropV242.is-active')
    return picture && document.querySelector<HTMLElement>('#kvdPelorixPanel')!.dataset.kvdTheme
  })

test('a picture that one chooses hangs behind the conversation of all, also without a network', async () => {
  await newGroup(await site.signIn('Anna'), 'Kirándulás', 'Indulunk?')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna, bence].map((member) => member.openConversation('Kirándulás')))
  await anna.page.getByRole('button', { name: 'Beszélgetés menü' }).click()
  await anna.page.getByRole('menuitem', { name: 'Chat háttértéma' }).click()
  await anna.page.getByRole('button', { name: 'Természet' }).click()
  await anna.page.getByRole('button', { name: 'Hegyi tó' }).click()
  for (const member of [anna, bence]) await soon(() => shownTheme(member)).toBe('nature_mountain_lake')
  await anna.page.getByRole('dialog').waitFor({ state: 'hidden' })

  await anna.leaveConversation()
  // The picture belongs to the conversation and must be gone as soon as it is left.
  expect(await shownTheme(anna)).toBeNull()
  await anna.goOffline()
  // Reloaded without a network, the page can take the key only from what the device has kept.
  await anna.page.reload()
  await anna.openConversation('Kirándulás')
  await soon(() => shownTheme(anna)).toBe('nature_mountain_lake')
})
