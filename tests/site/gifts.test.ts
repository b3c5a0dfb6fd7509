/** Gifts: who may send which, and how one gets from one screen to the other. */
import { expect, test } from 'vitest'
import { arrive, openSite, send, site, soon } from './members.ts'

openSite({ members: ['Anna', 'Bence', 'Halvo'] })

const plain = ['beer', 'like', 'whiskey', 'lemonade', 'vimo', 'vodkaorange', 'fries', 'frontin', 'xanax', 'sackshit']

test('members send what the owner allows, also when they type it', async () => {
  const [anna, halvo] = await Promise.all([site.signIn('Anna'), site.signIn('Halvo')])
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  const { gift_allowed_ids: allowed, gift_catalog_version: version, gift_catalog: catalogue } = await anna.api('state')
  expect(allowed).toEqual([...plain, 'diaper', 'fuck', 'virag', 'langos'])
  const files = [catalogue.virag.preview, catalogue.virag.sprite.file, catalogue.langos.sound.file]
  for (const file of files) {
    const { status, headers } = await anna.fetch(`/chat/assets/gifts/${file}?v=${version}`)
    expect([status, headers.get('cache-control')]).toEqual([200, expect.stringContaining('immutable')])
  }
  const known = await anna.api('messages', { conversation_id, gift_catalog_version: version })
  expect([known.gift_catalog_version, known.gift_catalog]).toEqual([version, undefined])

  const give = (body: string, from = anna) => from.api('send', { conversation_id, body })
  expect(await give('[[gift:retek]]')).toMatchObject({ err: 'forbidden_gift', gift_allowed_ids: allowed })
  const change = { target: 'Anna', gift_id: 'csaj', allowed: 1 }
  expect(await anna.api('gift_permissions_set', change)).toMatchObject({ err: 'forbidden' })
  expect(await halvo.api('gift_permissions_set', { ...change, gift_id: 'constructor' })).toMatchObject({ ok: false })
  expect((await halvo.api('gift_permissions_set', change)).gift_allowed_ids).toContain('csaj')
  expect(await give('[[gift:retek]]')).toMatchObject({ ok: true })

  await halvo.api('gift_permissions_set', { target: 'Anna', gift_id: 'beer', allowed: 0 })
  expect(await give(' 🍻 ')).toMatchObject({ err: 'forbidden_gift' })
  const { message } = await give('🍻 egészség!')
  const edit = { conversation_id, message_id: message.id, body: '🍺' }
  expect(await anna.api('edit_message', edit)).toMatchObject({ err: 'forbidden_gift' })
  expect((await anna.api('state')).gift_allowed_ids).not.toContain('beer')
})

test('a gift flies on both screens, once, and a change of rights reaches the button', async () => {
  const bencesOther = await site.signIn('Bence')
  const { conversation_id: cid } = await bencesOther.api('create_private', { target: 'Anna' })
  await send(bencesOther, cid, 'Szia!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await Promise.all([anna.openConversation('Bence'), bence.openConversation('Anna')])
  const flights = [anna, bence].map(({ page }) => page.locator('[data-kvd-beer-flyer]'))

  await anna.page.click('#kvdPelorixMenuBtn')
  await anna.page.click('#kvdPelorixGiftBtn')
  await anna.page.click('[data-gift-id="virag"]')
  await anna.page.click('#kvdPelorixSend[title="Virág küldése"]')
  await Promise.all(flights.map((flight) => flight.locator('.giftSprite').waitFor()))
  await bence.message('virágot küldött neked').waitFor()
  await Promise.all(flights.map((flight) => flight.waitFor({ state: 'detached' })))

  // Opened again, it is an old one.
  await bence.leaveConversation()
  await bence.openConversation('Anna')
  await bence.message('virágot küldött neked').waitFor()
  const halvo = await site.signIn('Halvo')
  await halvo.api('gift_permissions_set', { target: 'Anna', gift_id: 'virag', allowed: 0 })
  await soon(() => anna.page.getAttribute('#kvdPelorixSend', 'title')).toBe('Like küldése')
  expect(await flights[1]!.count()).toBe(0)
})
