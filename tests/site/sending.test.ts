/*
 * Checks that a message sent over and over is stored once, and that deletions, blocks, crashes and
 * a change of account do not upset this. The key is `client_nonce`: `send` and `photo` hand it in,
 * answers are compared by message id, and `withNonce` finds what Bence can read under it. The
 * tests share the one private conversation `cid`, which the hook below creates before the first of
 * them, so a test must leave both members able to write there. The last tests turn to the texts
 * themselves, to quotations and to the events that devices receive.
 */
import Database from 'libsql'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, type Answer } from './server.ts'

shareSite()

/** Of Anna and Bence. */
let cid: number

// Needs Anna's session, which the hook in `shareSite` makes, so that call has to come first.
beforeAll(async () => {
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

const newNonce = () => `c${crypto.randomUUID()}`
const send = (fields: Answer, from = anna) =>
  from.api('send', { conversation_id: cid, source_device: 'web', ...fields })
const messages = async (member = bence): Promise<Answer[]> =>
  (await member.api('messages', { conversation_id: cid, limit: 320 })).messages
const withNonce = async (nonce: string) => (await messages()).filter(({ client_nonce }) => client_nonce === nonce)

function photo(nonce: string, bytes = pixel): FormData {
  const form = new FormData()
  form.set('conversation_id', String(cid))
  form.set('client_nonce', nonce)
  form.set('file', new File([bytes], 'kép.png', { type: 'image/png' }))
  return form
}
const pixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

test('a message is stored once, however often and from wherever it comes', async () => {
  const [text, file] = [newNonce(), newNonce()]
  const otherTab = await site.signIn('Anna')
  const socket = await bence.socket()
  // Eight requests at once from two sessions of one member: four with the text, four with the
  // photo. All of them must be answered with one of the same two messages.
  const answers = await Promise.all(
    [anna, otherTab, anna, otherTab].flatMap((member) => [
      send({ body: 'Egyszer', client_nonce: text }, member),
      member.api('send', photo(file)),
    ]),
  )
  for (const nonce of [text, file]) {
    const same = answers.filter(({ message }) => message.client_nonce === nonce)
    expect(same).toHaveLength(4)
    expect(new Set(same.map(({ message }) => message.id)).size).toBe(1)
    expect(await withNonce(nonce)).toHaveLength(1)
  }
  // Four photos arrived and one file stays. The count holds because no earlier test in this file
  // uploads anything.
  expect(readdirSync(join(site.dataFolder, 'uploads'))).toHaveLength(1)
  expect(readdirSync(join(site.dataFolder, 'temporary'))).toEqual([])
  await send({ body: 'Utána' })
  await socket.next('message')
  // The text, the photo and 'Utána' make three; a repeat that was announced would add to them.
  expect(socket.events.filter(({ kind }) => kind === 'message')).toHaveLength(3)
})

test('a repeat gets its answer although the sender may no longer write', async () => {
  const nonce = newNonce()
  const { message } = await send({ body: 'Még időben', client_nonce: nonce })
  // The block stops Anna from either side, whether Bence sets it or she does. It is lifted after
  // each round, as later tests write here too.
  for (const blocker of [bence, anna]) {
    const block = (blocked: number) =>
      blocker.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked })
    await block(1)
    expect(await send({ body: 'Későn', client_nonce: newNonce() })).toEqual({ ok: false, err: 'blocked' })
    expect((await send({ body: 'Még időben', client_nonce: nonce })).message.id).toBe(message.id)
    await block(0)
  }
})

test('a nonce belongs to who used it first', async () => {
  const nonce = newNonce()
  await send({ body: 'Az enyém', client_nonce: nonce })
  expect(await send({ body: 'Nem, az enyém', client_nonce: nonce }, bence)).toEqual({ ok: false, err: 'bad_request' })
  expect(await withNonce(nonce)).toMatchObject([{ sender: 'Anna', body: 'Az enyém' }])
})

/**
 * Takes the mark out of the page's HTML; a page without one makes this throw. Sent along as
 * `photo_outbox_scope`, it lets the server compare the member of the page with that of the
 * session.
 */
const markOf = async (member: typeof anna): Promise<string> =>
  /"__kvdPhotoOutboxScope":"([^"]+)"/.exec(await (await member.fetch('/chat/')).text())![1]!

test('what was written on a page of one member is never taken for another one, not even as a repeat', async () => {
  const mark = await markOf(anna)
  const written = { body: 'Anna lapján', client_nonce: newNonce(), photo_outbox_scope: mark }
  const refused = { ok: false, err: 'photo_account_changed' }
  expect(await send(written, bence)).toEqual(refused)
  expect(await send(written)).toMatchObject({ ok: true, message: { sender: 'Anna' } })
  // The nonce is taken by now, which earns a `bad_request` in the test of nonces above. The
  // account error shows that the mark is judged first.
  expect(await send(written, bence)).toEqual(refused)
})

test('a page does nothing in the name of whoever has signed in beside it, and learns who that is', async () => {
  const { message } = await send({ body: 'Bence írta' }, bence)
  // Bence's session and Bence's message, but the mark of Anna's page: that is what the actions
  // below must stumble over.
  const about = { conversation_id: cid, message_id: message.id, photo_outbox_scope: await markOf(anna) }
  for (const [action, fields] of [
    ['react', { reaction: 'heart' }],
    ['edit_message', { body: 'Anna írta át' }],
    ['delete_message', {}],
    ['mark_read_fast', { consume_all: 1 }],
    ['typing', { typing: 1 }],
    ['conversation_push_mute_set', { hours: 8 }],
    ['delete_self_account', { confirm_delete: 1 }],
  ] as const) {
    expect([action, await bence.api(action, { ...about, ...fields })]).toEqual([
      action,
      { ok: false, err: 'photo_account_changed' },
    ])
  }
  expect((await messages()).at(-1)).toMatchObject({ body: 'Bence írta', reactions: {} })
  // Asking for the state is let through despite the mark, for its `me` is how the page finds out.
  expect(await bence.api('state', about)).toMatchObject({ ok: true, me: 'Bence' })
})

test('who sees the first photo of an album cannot keep out the next one', async () => {
  // Photos of an album share a stem and are counted up, so whoever sees `_0` can work out `_1`.
  // Bence tries to delete that one and to take it before Anna has sent it.
  const album = `media_batch_${newNonce().replaceAll('-', '')}`
  await anna.api('send', photo(`${album}_0`))
  expect(await bence.api('delete_message', { client_nonce: `${album}_1` })).toMatchObject({ err: 'forbidden' })
  expect(await send({ body: 'Foglalt', client_nonce: `${album}_1` }, bence)).toMatchObject({ err: 'bad_request' })
  expect(await anna.api('send', photo(`${album}_1`))).toMatchObject({ ok: true, message: { sender: 'Anna' } })
})

test('what was deleted does not come back with a late repeat', async () => {
  const nonce = newNonce()
  const repeat = () => send({ body: 'Mégsem', client_nonce: nonce })
  const { message } = await repeat()
  // With 0 a marker stays behind: same id, empty body, `deleted_at` set. With 1 that goes too, and
  // a repeat then gets no message at all, but still counts as a deleted duplicate.
  await anna.api('delete_message', { message_id: message.id, marker_delete: 0 })
  const marker = await repeat()
  expect(marker).toMatchObject({ ok: true, duplicate_deleted: 1, message: { id: message.id, body: '' } })
  expect(marker.message.deleted_at).toBeGreaterThan(0)
  await anna.api('delete_message', { message_id: message.id, marker_delete: 1 })
  expect(await repeat()).toEqual({ ok: true, duplicate_deleted: 1 })

  // Cleared own notes are erased, not hidden.
  const notes = (await anna.api('create_self', {})).conversation.id
  const note = { conversation_id: notes, body: 'Jegyzet', client_nonce: newNonce() }
  await send(note)
  await anna.api('clear_conversation_for_me', { conversation_id: notes })
  expect(await send(note)).toEqual({ ok: true, duplicate_deleted: 1 })
  expect((await anna.api('messages', { conversation_id: notes })).messages).toEqual([])
})

test('a message whose answer a crash has swallowed is there, and its repeat finds it', async () => {
  const nonces = [newNonce(), newNonce()]
  const socket = await bence.socket()
  const unanswered = [send({ body: 'Utolsó szavak', client_nonce: nonces[0] }), anna.api('send', photo(nonces[1]!))]
  // Attached before the kill, since requests that it breaks off would otherwise be rejections that
  // nobody handles.
  const settled = Promise.allSettled(unanswered)
  // The events go out once a message is stored.
  await socket.next('message')
  await socket.next('message')
  await site.kill()
  await settled
  await site.restart()
  const again = [
    await send({ body: 'Utolsó szavak', client_nonce: nonces[0] }),
    await anna.api('send', photo(nonces[1]!)),
  ]
  for (const [index, nonce] of nonces.entries()) {
    expect(await withNonce(nonce)).toMatchObject([{ id: again[index]!.message.id }])
  }
  const picture = await bence.fetch(again[1]!.message.file_url)
  expect(Buffer.from(await picture.arrayBuffer())).toEqual(pixel)
})

test('trouble that passes asks for another try', async () => {
  const nonce = newNonce()
  const otherProgram = new Database(join(site.dataFolder, 'chat.db'))
  otherProgram.exec('BEGIN IMMEDIATE')
  // The lock makes this write fail. The count at the end shows that the failed try left nothing
  // behind and the nonce still usable.
  const attempt = await send({ body: 'Türelem', client_nonce: nonce })
  otherProgram.exec('ROLLBACK')
  otherProgram.close()
  expect(attempt).toMatchObject({ ok: false, err: 'db_busy', retry: 1 })
  expect(await send({ body: 'Türelem', client_nonce: nonce })).toMatchObject({ ok: true })
  expect(await withNonce(nonce)).toHaveLength(1)
})

test('texts arrive as written, without what cannot be shown', async () => {
  const cases = [
    ['Két\r\nsor\tés <b>jel</b>', 'Két\nsor\tés <b>jel</b>'],
    ['Fél szív \ud83d', 'Fél szív '],
    ['Csengő\u0007 és nulla\u0000', 'Csengő és nulla'],
    ['Árvíztűrő tükörfúrógép. '.repeat(60), 'Árvíztűrő tükörfúrógép. '.repeat(60)],
  ]
  for (const [written, stored] of cases) expect((await send({ body: written })).message.body).toBe(stored)
  // Blanks, control characters and zero-width ones leave nothing to see; a number or null is no
  // text at all.
  for (const body of ['', ' \n ', '\u0000', '\u200b \u2060', 5, null]) {
    expect(await send({ body })).toEqual({ ok: false, err: 'bad_request' })
  }
  expect((await send({ body: 'ő'.repeat(10_001) })).err).toBe('too_long')
})

test('a quotation comes along only from the same conversation', async () => {
  const { message: quoted } = await send({ body: 'Kérdés' })
  const notes = (await anna.api('create_self', {})).conversation.id
  const { message: secret } = await send({ conversation_id: notes, body: 'Titok' })
  expect((await send({ body: 'Válasz', reply_to: quoted.id }, bence)).message).toMatchObject({
    reply_to: quoted.id,
    reply: { id: quoted.id, sender: 'Anna', body: 'Kérdés', reactions: {} },
  })
  // The id comes from Anna's own notes. Bence's answer is still sent, but without a link to that
  // message.
  expect((await send({ body: 'Válasz', reply_to: secret.id }, bence)).message).toMatchObject({ reply_to: 0 })
})

test("all devices hear of a message, the sender's others too, and find it", async () => {
  const sockets = await Promise.all([anna, bence].map((member) => member.socket()))
  const outsider = await reka.socket()
  const { message } = await send({ body: 'Halló' })
  for (const socket of sockets) expect(await socket.next('message')).toMatchObject({ cid, mid: message.id })
  expect((await messages()).at(-1)).toMatchObject({ id: message.id })
  // Réka listens on her own channels but is not in this conversation. Her events are looked at
  // after both others have heard.
  expect(outsider.events.filter(({ kind }) => kind === 'message')).toEqual([])
})
