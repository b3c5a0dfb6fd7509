/** Taking members into a group and putting them out of it. */
import { expect, test } from 'vitest'
import { anna, shareSite, site, type SignedIn } from './server.ts'

shareSite({ members: ['Anna', 'Bence', 'Réka', 'Dani'] })

const groupsOf = async (member: SignedIn): Promise<string[][]> =>
  (await member.api('state')).conversations.map(({ members }: { members: string[] }) => members)

test('its creator decides who belongs to a group', async () => {
  const { conversation_id: id } = await anna.api('create_group', { name: 'Balaton', members: ['Bence', 'Réka'] })
  const dani = await site.signIn('Dani')
  const socket = await dani.socket()
  for (const [members, err] of [
    [['Senki'], 'not_found'],
    [[], 'bad_request'],
  ] as const) {
    expect(await anna.api('add_group_members', { conversation_id: id, members })).toMatchObject({ ok: false, err })
  }
  expect(await anna.api('add_group_members', { conversation_id: id, members: ['dani', 'Bence'] })).toMatchObject({
    ok: true,
    conversation_id: id,
  })
  await socket.next('state')
  expect(await groupsOf(dani)).toEqual([['Anna', 'Bence', 'Réka', 'Dani']])

  const asks = (await anna.api('send', { conversation_id: id, body: 'Jössz?' })).message
  const draft = { conversation_id: id, body: 'Megyek', reply_to: asks.id, client_nonce: 'answer.of.dani' }
  const { message } = await dani.api('send', draft)

  const remove = (member: SignedIn, target: string) =>
    member.api('remove_group_member', { conversation_id: id, target })
  expect(await remove(dani, 'Anna')).toMatchObject({ ok: false, err: 'forbidden' })
  expect(await remove(anna, 'Anna')).toMatchObject({ ok: false, err: 'not_found' })
  expect(await remove(anna, 'Dani')).toMatchObject({ ok: true })
  await socket.next('state')
  expect(await groupsOf(dani)).toEqual([])
  expect(await dani.api('messages', { conversation_id: id })).toMatchObject({ ok: false, err: 'forbidden' })

  // A late repeat learns that the text has arrived, and nothing of what the others make of it.
  await anna.api('react', { message_id: message.id, reaction: 'heart' })
  await anna.api('messages', { conversation_id: id, mark_read: 1 })
  const { message: repeated, ...rest } = await dani.api('send', draft)
  expect([repeated.id, repeated.body, rest]).toEqual([message.id, 'Megyek', { ok: true }])
  expect([repeated.seen, repeated.reactions, repeated.reply]).toEqual([undefined, undefined, undefined])
  socket.close()
})
