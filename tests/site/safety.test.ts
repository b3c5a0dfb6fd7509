/*
 * Puts malformed, oversized, forged and broken-off requests to one running server and checks what
 * it answers, what it stores and what it leaves on disk. Requests go through the sessions that
 * `shareSite` opens; plain `fetch` stands for a stranger, and raw sockets are used where a request
 * has to stop halfway. The tests share their data and depend on their order: the font size must
 * still be 0 when the foreign posts are tried, and the uploads folder still empty after the large
 * file. Tests that lock the database, kill the server or rename a table undo that before they end.
 */
import Database from 'libsql'
import { readdirSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { anna, bence, shareSite, site, until } from './server.ts'

// Zsófi has an account but no session here. With her and Réka, Anna can form a group that leaves
// Bence out.
shareSite({ members: ['Anna', 'Bence', 'Réka', 'Zsófi'] })

/**
 * Sends the body as it stands, so it can be broken JSON, which `api` could not produce. Headers
 * given here replace the member's own, such as Origin.
 */
const post = (path: string, body: BodyInit, headers: Record<string, string> = {}) =>
  anna.fetch(path, { method: 'POST', body, headers })

test('every question to the api gets a record, whatever it is', async () => {
  const long = 'x'.repeat(3_000_000)
  const cases: [string, Promise<Response>, string][] = [
    ['unknown', anna.fetch('/chat/?api=nincs_ilyen'), 'unknown_action'],
    ['no name of an action', anna.fetch('/chat/?api=../../etc'), 'unknown_action'],
    ['inherited', anna.fetch('/chat/?api=constructor'), 'unknown_action'],
    ['twice', anna.fetch('/chat/?api=state&api=ping'), 'unknown_action'],
    ['not JSON', post('/chat/?api=create_private', '{"target":'), 'bad_request'],
    ['no record', post('/chat/?api=create_private', '[1]'), 'bad_request'],
    ['a list that is none', post('/chat/?api=create_group', '{"members":"[1"}'), 'bad_request'],
    ['too long', post('/chat/?api=create_private', JSON.stringify({ long })), 'too_big'],
    [
      'a broken form',
      post('/chat/?api=send', 'x', { 'Content-Type': 'multipart/form-data; boundary=y' }),
      'bad_request',
    ],
    ['a write by a mere link', anna.fetch('/chat/?api=logout'), 'bad_request'],
    ['an address without a page', anna.fetch('/nincs/?api=state'), 'not_found'],
    [
      'too long for a stranger',
      fetch(`${site.address}/?api=state`, { method: 'POST', body: 'x'.repeat(70_000) }),
      'too_big',
    ],
    ['the root', fetch(`${site.address}/?api=state`), 'login_required'],
  ]
  for (const [name, asked, err] of cases) {
    const answer = await asked
    expect(answer.headers.get('content-type'), name).toBe('application/json; charset=utf-8')
    expect(answer.headers.get('cache-control'), name).toBe('no-store')
    expect(await answer.json(), name).toMatchObject({ ok: false, err })
  }
  expect(await (await fetch(`${site.address}/?api=ping`)).json()).toEqual({ ok: true })
  // An empty action is not an unknown one: the answer tells who is signed in. GET has to be given,
  // since `api` posts whatever its list of reads lacks.
  expect(await anna.api('', {}, 'GET')).toMatchObject({ me: 'Anna' })
})

/** A million accents on one letter: bringing them into their order takes minutes. */
const accents = `a${'\u0301\u0323'.repeat(200_000)}`

// Nothing here measures time. A server that put the accents in order would hold its answer back
// until the test runs out of time.
test('no single request keeps the site busy', async () => {
  const login = (name: string, password: string) =>
    fetch(`${site.address}/chat/`, {
      method: 'POST',
      headers: { Origin: site.address },
      body: new URLSearchParams({ name, password }),
    })
  // Six letters for each accent; strangers can't send much at all.
  for (const [length, status] of [
    [10_000, 401],
    [150_000, 403],
  ] as const) {
    // An accent is two bytes, or `%CC%81` in a form. 10,000 of them make some 60,000 bytes, still
    // judged as a failed login; 150,000 make some 900,000 and are turned away.
    expect((await login(accents.slice(0, length), 'titok')).status).toBe(status)
    expect((await login('Anna', accents.slice(0, length))).status).toBe(status)
  }
  const longest = accents.slice(0, 120_000)
  expect(await anna.api('create_group', { members: [longest, 'Bence'] })).toMatchObject({ err: 'not_found' })
  expect(await anna.api('save_profile', { name: longest })).toMatchObject({ err: 'bad_display_name' })
  expect(await anna.api('create_group', { name: longest, members: ['Bence', 'Réka'] })).toMatchObject({ ok: true })
})

test('no text keeps the pages of its readers busy', async () => {
  const { conversation } = await anna.api('create_self')
  const { message } = await anna.api('send', { conversation_id: conversation.id, body: accents.slice(0, 9000) })
  // The letter and its first 30 accents stay, 31 code units in all; the rest of the pile is
  // dropped.
  expect(message.body).toBe(accents.slice(0, 31))
})

test('a form of long fields is refused before it fills the memory', async () => {
  for (const [count, length] of [
    [1, 70_000],
    [20, 60_000],
  ] as const) {
    const form = new FormData()
    for (let n = 0; n < count; n++) form.set(`mező${n}`, 'x'.repeat(length))
    // One field of 70,000 is too much, and so are twenty of 60,000, which come to 1,200,000
    // together.
    expect(await anna.api('send', form)).toMatchObject({ ok: false, err: 'too_big' })
  }
})

test('what another site makes a browser post does nothing', async () => {
  for (const origin of ['https://elsewhere.example', 'null', '']) {
    // Anna's valid cookie goes along, so the refusal rests on Origin alone. Browsers send `null`
    // for pages without an origin of their own, such as sandboxed frames.
    const answer = await post('/chat/?api=chat_font_size_set', '{"size":2}', { Origin: origin })
    expect(await answer.json()).toMatchObject({ ok: false, err: 'forbidden' })
  }
  expect((await anna.api('state')).chat_font_size).toBe(0)
  const login = await fetch(`${site.address}/chat/`, {
    method: 'POST',
    headers: { Origin: 'https://elsewhere.example' },
    body: new URLSearchParams({ name: 'Anna', password: 'titok' }),
  })
  expect(login.headers.getSetCookie()).toEqual([])
})

test('a link that describes a device sends no pushes there', async () => {
  await anna.fetch(`/chat/?api=state&device_id=dev:mallory&device_label=Mallory&native_fcm_token=${'m'.repeat(60)}`)
  const { devices } = await anna.api('my_login_devices')
  expect(devices.map(({ label }: { label: string }) => label)).not.toContain('Mallory')
})

test('a link to a conversation reads nothing and types nothing for whoever follows it', async () => {
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('send', { conversation_id, body: 'Hahó' })
  const link = (action: string) => bence.fetch(`/chat/?api=${action}&conversation_id=${conversation_id}`)
  expect(await (await link('messages&mark_read=1')).json()).toMatchObject({ unread: 1, marked_read: 0 })
  expect(await (await link('typing&typing=1')).json()).toMatchObject({ err: 'forbidden' })
  // `api` asks for messages by GET as well, but adds the X-KVD-Client-Visible header, which a
  // followed link cannot carry. Here the message does get marked.
  expect(await bence.api('messages', { conversation_id, mark_read: 1 })).toMatchObject({ unread: 0, marked_read: 1 })
})

test('a conversation of others is closed in every way', async () => {
  const { conversation_id } = await anna.api('create_group', { name: 'Titkos', members: ['Réka', 'Zsófi'] })
  const asked = [
    bence.api('conversation_probe', { conversation_id }),
    bence.api('typing', { conversation_id, typing: 1 }),
    bence.api('messages', { conversation_id }),
    bence.api('send', { conversation_id, body: 'Hahó' }),
    bence.api('leave_group', { conversation_id }),
    bence.api('conversation_list_action', { conversation_id, action: 'pin' }),
    bence.api('conversation_probe', { conversation_id: 99_999 }),
  ]
  // The last request names a conversation that does not exist. It gets the same error as the
  // closed ones, so the error does not tell which ids are taken.
  for (const answer of await Promise.all(asked))
    expect(answer).toEqual({ ok: false, err: 'forbidden', detail: expect.any(String) })
})

test('a file that is too large is read to its end, then refused, and leaves nothing behind', async () => {
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  const form = new FormData()
  form.set('conversation_id', String(conversation_id))
  // 50 MiB are 52,428,800 bytes; this is one more.
  form.set('file', new Blob([new Uint8Array(52_428_801)]), 'film.mp4')
  expect(await anna.api('send', form)).toMatchObject({ ok: false, err: 'file_too_big' })

  // Without a session the sender gets an answer too, no broken connection.
  form.set('file', new Blob([new Uint8Array(5_000_000)]), 'film.mp4')
  const answer = await fetch(`${site.address}/chat/?api=send`, {
    method: 'POST',
    headers: { Origin: site.address },
    body: form,
  })
  expect(await answer.json()).toMatchObject({ err: 'login_required' })
  // Polled, as the temporary file may go later than the answer. The uploads folder can be expected
  // empty because no test before this one stores a file.
  await until(() => readdirSync(join(site.dataFolder, 'temporary')).length === 0)
  expect(readdirSync(join(site.dataFolder, 'uploads'))).toEqual([])
})

test('an upload that breaks off leaves nothing behind', async () => {
  const { port, hostname, host } = new URL(site.address)
  const socket = connect(Number(port), hostname)
  const part = 'Content-Disposition: form-data; name="file"; filename="a.jpg"\r\nContent-Type: image/jpeg'
  // Announces 5,000,000 bytes and sends about 100,000, so the server goes on waiting for the rest.
  socket.write(
    `POST /chat/?api=send HTTP/1.1\r\nHost: ${host}\r\nOrigin: ${site.address}\r\nCookie: ${anna.cookie}\r\n` +
      `Content-Type: multipart/form-data; boundary=b\r\nContent-Length: 5000000\r\n\r\n--b\r\n${part}\r\n\r\n${'x'.repeat(100_000)}`,
  )
  const temporary = join(site.dataFolder, 'temporary')
  // Without this wait the connection could end before anything was written, and the empty folder
  // would prove nothing.
  await until(() => readdirSync(temporary).length > 0)
  socket.destroy()
  await until(() => readdirSync(temporary).length === 0)
  expect(await anna.api('state')).toMatchObject({ ok: true })
})

test('whoever is signed out while their upload comes in sends nothing', async () => {
  const phone = await site.signIn('Bence')
  const { conversation_id } = await phone.api('create_private', { target: 'Anna' })
  const part = (name: string, value: string) =>
    `--b\r\nContent-Disposition: form-data; name="${name}"\r\n\r\n${value}\r\n`
  // The second name closes its own quote and adds a file name, which makes that part a file. The
  // last nine bytes of the form are the line break, the closing boundary and its line break; held
  // back, they leave the upload one step from complete.
  const form = `${part('conversation_id', conversation_id)}${part('file"; filename="a.txt', 'Hosszú levél')}--b--\r\n`
  const { port, hostname, host } = new URL(site.address)
  const socket = connect(Number(port), hostname)
  let answer = ''
  socket.on('data', (text) => (answer += text))
  socket.write(
    `POST /chat/?api=send HTTP/1.1\r\nHost: ${host}\r\nOrigin: ${site.address}\r\nCookie: ${phone.cookie}\r\n` +
      `Content-Type: multipart/form-data; boundary=b\r\nContent-Length: ${Buffer.byteLength(form)}\r\n\r\n${form.slice(0, -9)}`,
  )
  await until(() => readdirSync(join(site.dataFolder, 'temporary')).length > 0)
  await phone.api('logout')
  socket.write(form.slice(-9))
  await until(() => answer.includes('}'))
  expect(answer).toContain('"err":"session_expired"')
  socket.destroy()
})

test('while something else holds the database, writes ask for a repeat', async () => {
  const other = new Database(join(site.dataFolder, 'chat.db'))
  // IMMEDIATE takes the write lock at once; a plain BEGIN would put that off until the first write
  // and block nobody.
  other.exec('BEGIN IMMEDIATE')
  expect(await anna.api('chat_font_size_set', { size: 3 })).toMatchObject({ ok: false, err: 'db_busy', retry: 1 })
  other.exec('ROLLBACK')
  other.close()
  expect(await anna.api('chat_font_size_set', { size: 3 })).toMatchObject({ ok: true })
})

test('a crash loses nothing that was answered', async () => {
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  const answered: number[] = []
  const server = { crashed: false }
  const sending = Array.from({ length: 4 }, async (_, lane) => {
    for (let i = 0; !server.crashed; i++) {
      const draft = { conversation_id, body: `${lane}/${i}`, client_nonce: `crash.${lane}.${i}` }
      // Requests cut off by the kill count as unanswered. Ids that came back with `ok` are what
      // the database is held to later.
      const answer = await anna.api('send', draft).catch(() => null)
      if (answer?.ok) answered.push(answer.message.id)
    }
  })
  await until(() => answered.length > 50)
  await site.kill()
  server.crashed = true
  await Promise.all(sending)

  await site.restart()
  const { messages } = await bence.api('messages', { conversation_id, limit: 320 })
  const stored = new Set(messages.map(({ id }: { id: number }) => id))
  // A message may be stored without its answer getting out, at most one per lane. The 20 places
  // between 300 and 320 leave room for those four.
  expect(answered.slice(-300).filter((id) => !stored.has(id))).toEqual([])
})

test('addresses, passwords and cookies are in no output', async () => {
  const secret = 'sesame'.repeat(8)
  await anna.api('state', { device_id: `dev:${secret}`, native_fcm_token: secret })
  await anna.fetch(`/chat/?api=nincs&native_fcm_token=${secret}`)
  await anna.fetch(`/chat/%zz?native_fcm_token=${secret}`)
  await post('/chat/?api=create_private', `{"${secret}`)
  // A failure of ours, with all of it at hand.
  const other = new Database(join(site.dataFolder, 'chat.db'))
  // With the table gone under this name, the request fails inside the server while the secret is
  // in its body.
  other.exec('ALTER TABLE friendships RENAME TO elsewhere')
  const failed = await anna.api('create_private', { target: 'Bence', native_fcm_token: secret })
  expect(failed).toMatchObject({ ok: false, err: 'server_error', retry: 1 })
  other.exec('ALTER TABLE elsewhere RENAME TO friendships')
  other.close()

  // Output comes through a pipe, maybe later than the answer; checked too early, it would lack the
  // failure and pass.
  await until(() => site.output().includes('?api=create_private'))
  for (const hidden of [secret, 'titok', anna.cookie.split('=')[1]!]) expect(site.output()).not.toContain(hidden)
})
