/** What becomes of conversations that are there: new names, other members, their end, and calls from one friend. */
import { expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, type Answer, type SignedIn } from './server.ts'

shareSite()

const newGroup = async (name: string): Promise<number> =>
  (await anna.api('create_group', { name, members: ['Bence', 'Réka'] })).conversation_id

/** The conversation as the member's list shows it. */
const listed = async (member: SignedIn, id: number): Promise<Answer | undefined> =>
  (await member.api('state')).conversations.find((conversation: Answer) => conversation.id === id)

test('a group learns its new name from an account that nobody meets anywhere else', async () => {
  const id = await newGroup('Kirándulás')
  const socket = await reka.socket()
  const rename = (name: string) => bence.api('rename_conversation', { conversation_id: id, name })
  expect(await rename(' Nagy\n\tkirándulás ')).toMatchObject({ ok: true })
  expect(await socket.next('message')).toMatchObject({ cid: id })
  expect(await socket.next('state')).toMatchObject({ cid: id })
  socket.close()
  await rename('Nagy kirándulás')

  const { messages } = await reka.api('messages', { conversation_id: id, limit: 10 })
  const notice = { sender: 'Pelorix', body: 'Bence elnevezte a chatet: „Nagy kirándulás”' }
  expect(messages).toMatchObject([notice])
  expect(await listed(anna, id)).toMatchObject({ name: 'Nagy kirándulás', unread: 1, last: notice })
  expect(await listed(bence, id)).toMatchObject({ unread: 0 })

  const { admins, people_directory } = await anna.api('state')
  expect([admins, people_directory]).toEqual([
    ['Anna', 'Bence', 'Réka'],
    ['Bence', 'Réka'],
  ])
  await expect(site.signIn('Pelorix')).rejects.toThrow()
  expect(await anna.api('add_group_members', { conversation_id: id, members: ['Pelorix'] })).toMatchObject({
    ok: false,
  })
  const roomName = 'Weboldal értesítések'
  const lookalikes = [
    roomName.normalize('NFD'),
    'Weboldal\u200b értesitések',
    'Wеbоldal értesítések 🔔',
    'Weboldal értesítéseᴋ',
  ]
  for (const name of ['', ' \n', '\u200b', 'x'.repeat(61), roomName, ...lookalikes]) {
    expect(await rename(name), name).toMatchObject({ ok: false, err: 'bad_name' })
  }
  expect(await rename('Nyári út: Ελλάδα – Србија')).toMatchObject({ ok: true })
})

test('a nickname is for the one who gives it, until the peer gets their own name back', async () => {
  const { conversation_id: id } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('send', { conversation_id: id, body: 'Szia!' })
  const before = await bence.api('state')
  expect(await anna.api('rename_conversation', { conversation_id: id, name: 'Bencus' })).toMatchObject({ ok: true })
  expect((await anna.api('state')).display_names).toEqual({ ...before.display_names, Bence: 'Bencus' })

  const after = await bence.api('state')
  expect([after.display_names, after.conversations]).toEqual([before.display_names, before.conversations])
  await anna.api('rename_conversation', { conversation_id: id, name: 'Bence' })
  expect((await anna.api('state')).display_names).toEqual(before.display_names)
})

test('only the creator changes who is in a group, and ends it for everybody', async () => {
  const id = await newGroup('Vacsora')
  await anna.api('send', { conversation_id: id, body: 'Sziasztok!' })
  const changes: [string, object][] = [
    ['remove_group_member', { target: 'Réka' }],
    ['add_group_members', { members: ['Réka'] }],
    ['delete_group', {}],
  ]
  for (const [action, fields] of changes) {
    expect(await bence.api(action, { conversation_id: id, ...fields }), action).toMatchObject({ err: 'forbidden' })
  }

  const seesGroup: boolean[] = []
  const socket = await reka.socket()
  for (const [action, fields] of changes) {
    expect(await anna.api(action, { conversation_id: id, ...fields }), action).toMatchObject({ ok: true })
    expect(await socket.next('state'), action).toMatchObject({ cid: id })
    seesGroup.push(Boolean(await listed(reka, id)))
  }
  socket.close()
  expect(seesGroup).toEqual([false, true, false])
  expect(await bence.api('messages', { conversation_id: id })).toMatchObject({ ok: false, err: 'forbidden' })
})

test('one friend can be kept from calling', async () => {
  const { conversation_id: id } = await anna.api('create_private', { target: 'Réka' })
  await anna.api('send', { conversation_id: id, body: 'Szia!' })
  await anna.api('conversation_incoming_calls_set', { conversation_id: id, enabled: 0 })
  const flags = ['my_incoming_calls_from_peer_enabled', 'peer_incoming_calls_enabled']
  const rows = await Promise.all([anna, reka].map((member) => listed(member, id)))
  expect(rows.map((row) => flags.map((name) => row?.[name]))).toEqual([
    [0, 1],
    [1, 0],
  ])
})
