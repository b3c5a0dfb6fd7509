import { beforeAll, expect, test } from 'vitest'
import { anna, bence, shareSite, type Answer, type SignedIn } from './server.ts'

shareSite()

/** Of Anna and Bence. */
let cid: number

beforeAll(async () => {
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

const write = async (body: string, from = anna, fields: Answer = {}): Promise<number> =>
  (await from.api('send', { conversation_id: cid, body, ...fields })).message.id
const seenBy = async (member: SignedIn, id: number): Promise<Answer | undefined> =>
  (await member.api('messages', { conversation_id: cid, before: id + 1, limit: 1 })).messages.find(
    (message: Answer) => message.id === id,
  )

test('reactions: the same again takes back, another replaces, everybody hears of it', async () => {
  const id = await write('Jó?')
  const socket = await bence.socket()
  const react = (reaction: string, from = anna, wish = {}) =>
    from.api('react', { message_id: id, reaction, conversation_id: 0, ...wish })
  await react('heart', bence)
  expect(await react('haha')).toEqual({
    ok: true,
    conversation_id: cid,
    message_id: id,
    reactions: { Anna: 'haha', Bence: 'heart' },
  })
  expect((await react('wow')).reactions).toEqual({ Anna: 'wow', Bence: 'heart' })
  expect((await react('wow')).reactions).toEqual({ Bence: 'heart' })
  expect((await react('heart', bence)).reactions).toEqual({})
  expect(await socket.next('reaction')).toMatchObject({ cid, mid: id })
  expect(await react('<b>')).toEqual({ ok: false, err: 'bad_request' })
  // Who says what is wanted may say it twice, as browsers do when a line breaks.
  for (const given of [1, 1]) expect((await react('wow', anna, { given })).reactions).toEqual({ Anna: 'wow' })
  for (const given of [0, 0]) expect((await react('wow', anna, { given })).reactions).toEqual({})
})

test('an edit is for the author, and a repeat changes nothing', async () => {
  const id = await write('Elírás')
  const edit = (from: SignedIn, body = 'Javítás', message_id = id) =>
    from.api('edit_message', { message_id: String(message_id), body })
  expect(await edit(bence)).toMatchObject({ ok: false, err: 'forbidden' })
  expect(await edit(anna, ' ')).toEqual({ ok: false, err: 'bad_request' })
  const socket = await bence.socket()
  expect(await edit(anna)).toEqual({ ok: true, conversation_id: cid, message_id: id })
  expect(await socket.next('message_edit')).toMatchObject({ cid, mid: id })
  const key = async () => (await bence.api('messages', { conversation_id: cid })).content_change_key
  const edited = await key()
  await edit(anna)
  expect(await key()).toBe(edited)
  expect(await seenBy(bence, id)).toMatchObject({ body: 'Javítás', edited_at: expect.any(Number) })

  // Whoever is blocked cannot write by way of an old message.
  const block = (blocked: number) =>
    bence.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked })
  await block(1)
  expect(await edit(anna, 'Hallod?')).toEqual({ ok: false, err: 'blocked' })
  await block(0)
})

test('taking back leaves a marker, and then nothing; only the author can do it', async () => {
  const id = await write('Ne olvasd el')
  const answer = await write('Mit?', bence, { reply_to: id })
  const remove = (marker_delete: number, from = anna) => from.api('delete_message', { message_id: id, marker_delete })
  await bence.api('react', { message_id: id, reaction: 'heart' })
  expect(await remove(0, bence)).toMatchObject({ ok: false, err: 'forbidden' })
  expect(await remove(1)).toEqual({ ok: false, err: 'bad_request' })

  const socket = await bence.socket()
  for (const _ of ['once', 'and again']) expect(await remove(0)).toMatchObject({ ok: true, message_id: id })
  expect(await socket.next('message_delete')).toMatchObject({ cid, mid: id })
  const marker = await seenBy(bence, id)
  expect(marker).toMatchObject({ body: '', reactions: {}, sender: 'Anna' })
  expect(marker?.deleted_at).toBeGreaterThan(0)
  expect((await seenBy(anna, answer))?.reply).toMatchObject({ id, body: '' })
  expect(await anna.api('edit_message', { message_id: id, body: 'Mégis' })).toEqual({ ok: false, err: 'not_found' })

  for (const _ of ['once', 'and again']) expect(await remove(1)).toMatchObject({ ok: true })
  expect(await seenBy(bence, id)).toBeUndefined()
  expect(await seenBy(anna, answer)).toMatchObject({ body: 'Mit?', reply: null })
})

test('pictures of an album go without markers, and so does what the list of sent ones deletes', async () => {
  const [picture, link] = [await write('Kép az albumból'), await write('https://pelda.hu/')]
  const erase = (from: SignedIn) => from.api('delete_message', { message_id: picture, marker_delete: 0, erase: 1 })
  expect(await erase(bence)).toMatchObject({ ok: false, err: 'forbidden' })
  for (const _ of ['once', 'and again']) expect(await erase(anna)).toMatchObject({ ok: true })
  await anna.api('conversation_media_delete_own', { conversation_id: cid, message_id: link })
  expect([await seenBy(bence, picture), await seenBy(bence, link)]).toEqual([undefined, undefined])
})

test('a picture that was taken back on its way is never shown, whenever it comes', async () => {
  const send = (client_nonce: string) => anna.api('send', { conversation_id: cid, body: 'Kép', client_nonce })
  const forget = (client_nonce: string, from = anna) => from.api('delete_message', { client_nonce })
  const { message } = await send('media_batch_x_0')
  expect(await forget('media_batch_x_0', bence)).toMatchObject({ err: 'forbidden' })
  for (const nonce of ['media_batch_x_0', 'media_batch_x_1']) expect(await forget(nonce)).toEqual({ ok: true })
  expect(await seenBy(bence, message.id)).toBeUndefined()
  for (const nonce of ['media_batch_x_0', 'media_batch_x_1']) {
    expect(await send(nonce)).toEqual({ ok: true, duplicate_deleted: 1 })
  }
})

test('deleted for oneself means gone from all that is ones own, and only there', async () => {
  await anna.api('mark_read_fast', { conversation_id: cid, consume_all: 1 })
  const before = await write('Marad')
  const id = await write('Unalmas', bence)
  for (const _ of ['once', 'and again'])
    expect(await anna.api('delete_self', { message_id: id })).toMatchObject({ ok: true })
  expect(await seenBy(anna, id)).toBeUndefined()
  expect(await seenBy(bence, id)).toMatchObject({ body: 'Unalmas' })
  const row = (await anna.api('state')).conversations.find((conversation: Answer) => conversation.id === cid)
  expect(row).toMatchObject({ unread: 0, last: { id: before } })
})

test('clearing empties one side; what both have cleared is erased', async () => {
  const id = await write('Régi')
  const clear = (from: SignedIn, clear_actor = from.name) =>
    from.api('clear_conversation_for_me', { conversation_id: cid, clear_actor })
  expect(await clear(anna, 'Bence')).toMatchObject({ ok: false, err: 'account_changed' })
  expect(await clear(anna, 'anna')).toMatchObject({ ok: true, cleared_last_id: id })
  expect((await anna.api('messages', { conversation_id: cid })).messages).toEqual([])
  expect((await anna.api('state')).conversations.map((row: Answer) => row.id)).not.toContain(cid)
  expect(await seenBy(bence, id)).toMatchObject({ body: 'Régi' })
  await clear(bence)
  const next = await write('Új', bence)
  expect(next).toBeGreaterThan(id)
  expect((await anna.api('messages', { conversation_id: cid })).messages).toMatchObject([{ id: next, body: 'Új' }])
})
