/** Who is told of messages while their chat is closed, and who is left in peace. */
import Libsql from 'libsql'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { claimsIn, decrypt, startPushService, type Browser, type PushService } from './push-service.ts'
import { startSite, until, type SignedIn, type TestSite } from './server.ts'

let service: PushService
let site: TestSite
let anna: SignedIn
let bence: SignedIn
let reka: SignedIn
/** Of Anna and Bence. */
let cid: number
/** Where Bence is told. */
let phone: Browser

// The service has to listen first: its `env` carries the port to which the site's process
// redirects its connections.
beforeAll(async () => {
  service = await startPushService()
  site = await startSite({ env: service.env })
  ;[anna, bence, reka] = await Promise.all([site.signIn('Anna'), site.signIn('Bence'), site.signIn('Réka')])
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

// If the setup fails halfway, one or both are still undefined; the optional calls keep that first
// error from being buried under a second.
afterAll(async () => {
  await site?.stop()
  service?.close()
})

// A fresh browser for each test, so its pushes and its count of requests start at zero and can be
// checked as absolute numbers.
beforeEach(async () => {
  phone = await subscribed(bence)
})

async function subscribed(member: SignedIn): Promise<Browser> {
  const browser = service.subscribe()
  expect(await member.api('push_subscribe', { sub: browser.sub })).toEqual({ ok: true, stored: 1 })
  return browser
}

/**
 * The default is evaluated at each call, so it finds the `cid` that `beforeAll` has set by then.
 * The author is Anna in every case, so Bence is the one to be told.
 */
const send = (body: string, conversation_id = cid) => anna.api('send', { conversation_id, body })
/** The last message of this test: whatever was to come before it has come. */
const sendLast = async (browser = phone) => {
  // A push that should not have been sent cannot be waited for. This message comes after it, so
  // once its own push is there, whatever else was sent stands before it and is returned as "title:
  // body".
  await send('vége')
  await until(() => browser.pushes.at(-1)?.body === 'vége')
  return browser.pushes.slice(0, -1).map(({ title, body }) => `${title}: ${body}`)
}

test('the encryption is the one that browsers know', () => {
  // The example of RFC 8291.
  const body =
    'DGv6ra1nlYgDCS1FRnbzlwAAEABBBP4z9KsN6nGRTbVYI_c7VJSPQTBtkgcy27mlmlMoZIIgDll6e3vCYLocInmYWAmS6TlzAC8wEqKK6PBru3jl7A_yl95bQpu6cVPTpK4Mqgkf1CXztLVBSt2Ks3oZwbuwXPXLWyouBWLVWGNWQexSgSxsj_Qulcy4a-fN'
  // The receiver's private key and, below, the secret of the subscription. Checking `decrypt`
  // against a known example first means that a failure in the other tests points to the site and
  // not to this helper.
  const key = Buffer.from('q1dXpw3UpT5VOmu_cf_v6ih07Aems3njxI-JWgLcM94', 'base64url')
  const text = decrypt(Buffer.from(body, 'base64url'), key, 'BTBZMqHH6r4Tts7J_aSIgg')
  expect(text).toBe('When I grow up, I want to be a watermelon')
})

test('a message reaches the closed chat, encrypted and signed with the key that is kept', async () => {
  const { publicKey } = await bence.api('push_vapid_public')
  // An uncompressed point on P-256: one byte for the form and 32 each for x and y. `claimsIn` cuts
  // it up in the same way.
  expect(Buffer.from(publicKey, 'base64url')).toHaveLength(65)
  // The new name is Bence's own, and the title of the push below shows that he is told under the
  // name he gave. He sets it back afterwards, because later tests expect the title 'Anna'.
  await bence.api('rename_conversation', { conversation_id: cid, name: 'Annus' })
  // The line break arrives as a blank, so the notification stays on one line.
  const { message } = await send('Szia,\n🍕?')
  expect(await phone.got(1)).toEqual([
    {
      kind: 'msg',
      conversation_id: cid,
      message_id: message.id,
      title: 'Annus',
      body: 'Szia, 🍕?',
      icon: '',
      url: `/chat/#c=${cid}`,
      unread: expect.any(Number),
    },
  ])
  await bence.api('rename_conversation', { conversation_id: cid, name: 'Anna' })
  const { authorization, ttl, topic, 'content-encoding': encoding } = phone.headers[0]!
  // A service that still holds an undelivered push replaces it by a newer one with the same topic,
  // so one topic per conversation leaves just the latest message waiting.
  expect([encoding, Number(ttl) > 3600, topic]).toEqual(['aes128gcm', true, `c${cid}`])
  // `claimsIn` gives null for a bad signature or another key, and then the match fails as well.
  const claims = claimsIn(authorization, publicKey)
  expect(claims).toMatchObject({ aud: 'https://push.pelda.hu', sub: expect.stringMatching(/^https:/) })
  // Push services refuse a signature that is valid for more than 24 hours from the request.
  expect(claims!.exp - Date.now() / 1000).toBeLessThan(24 * 3600)

  // Subscriptions are bound to the key with which they were made. A new key after a restart would
  // silence every browser that has subscribed, so the page must hand out the same one too.
  await site.restart()
  expect((await bence.api('push_vapid_public')).publicKey).toBe(publicKey)
  expect(await (await bence.fetch('/chat/')).text()).toContain(publicKey)
})

test('long texts fit, groups name the speaker, and authors hear of reactions until they are taken back', async () => {
  const { conversation_id: group } = await reka.api('create_group', { name: 'Kirándulás', members: ['Anna', 'Bence'] })
  // 1200 of these characters are 4800 bytes, more than the 4096 that a push service has to accept.
  // The `u` flag in the check below makes it count whole characters, so a cut through the middle
  // of one would fail.
  await reka.api('send', { conversation_id: group, body: '🍕'.repeat(1200) })
  // A push that still waits would be replaced by the next.
  await phone.got(1)
  // Otherwise the next one might take its place.
  expect((await phone.got(1))[0]!.body).toMatch(/^Réka: 🍕{200,}$/u)
  await send('[[gift:lemonade]]', group)
  const gift = (await phone.got(2))[1]
  expect([gift!.title, gift!.body]).toEqual(['Kirándulás', 'Anna: 🍋 limonádét küldött neked'])

  const picture = new FormData()
  picture.set('conversation_id', String(group))
  picture.set('file', new File(['GIF89a'], 'tánc.gif'))
  await anna.api('send', picture)
  expect((await phone.got(3))[2]!.body).toBe('Anna GIF-et küldött')

  const { message } = await bence.api('send', { conversation_id: cid, body: 'Jó reggelt!' })
  // Bence reacts to his own message, which must tell nobody: the fourth push below is the one for
  // Anna's reaction.
  await bence.api('react', { message_id: message.id, reaction: 'heart' })
  await anna.api('react', { message_id: message.id, reaction: 'heart' })
  expect((await phone.got(4))[3]).toMatchObject({
    kind: 'reaction',
    title: 'Anna',
    body: 'Reagált az üzenetedre: „Jó reggelt!”',
  })
  // The same reaction a second time takes it back. No push may follow from that, or the fifth one
  // below would not be about the gift.
  await anna.api('react', { message_id: message.id, reaction: 'heart' })
  const given = await bence.api('send', { conversation_id: cid, body: '[[gift:lemonade]]' })
  await anna.api('react', { message_id: given.message.id, reaction: 'heart' })
  expect((await phone.got(5))[4]!.body).toBe('Reagált az ajándékodra')
  // Pizza, gift, GIF and two reactions: nothing came for Bence's own reaction or for the one taken
  // back.
  expect(await sendLast()).toHaveLength(5)
})

test('what was read on one device goes from the others, once', async () => {
  const desk = await site.signIn('Bence')
  const atDesk = await subscribed(desk)
  const { message } = await send('Olvasd el!')
  await Promise.all([phone.got(1), atDesk.got(1)])
  // Both calls are needed to play a client that reads: the first marks the messages, the second
  // asks for the notifications on the other devices to be cleared.
  const read = async () => {
    await desk.api('mark_read_fast', { conversation_id: cid, consume_all: 1 })
    await desk.api('read_clear_notify', { conversation_id: cid })
  }
  await read()
  expect((await phone.got(2))[1]).toMatchObject({ kind: 'read', conversation_id: cid, message_id: message.id })
  // Nothing is unread any more, so this must send nothing: the phone has its message and one
  // `read`, which makes two.
  await read()
  expect(await sendLast()).toHaveLength(2)
  expect(atDesk.pushes.map(({ kind }) => kind)).not.toContain('read')

  // The phone has not seen the release of a new start yet: its worker may take this push for a message.
  await site.restart(() => {
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    // Dates the last use of each subscription back to before the new start, so the site cannot
    // take it for granted that the phone runs the current worker. Subscribing again, further down,
    // renews it.
    db.exec('UPDATE push_subscriptions SET used_at = used_at - 60')
    db.close()
  })
  // Three by now: the message, the `read` and the closing 'vége'. The later counts build on this.
  const heard = phone.pushes.length
  const witness = await subscribed(reka)
  const { conversation_id: aside } = await anna.api('create_private', { target: 'Réka' })
  await send('Új kiadás')
  await phone.got(heard + 1)
  // Sends the phone no `read` push. Had one gone out, the kinds at the end would begin with msg,
  // read instead of msg, msg.
  await read()
  // Pushes go out in their order.
  await send('most', aside)
  await witness.got(1)
  // The same subscription sent again shows the site that the phone is up to date, and from here on
  // it gets `read` pushes again.
  await bence.api('push_subscribe', { sub: phone.sub })
  await send('Már az új')
  await phone.got(heard + 2)
  await read()
  expect((await phone.got(heard + 3)).slice(heard).map(({ kind }) => kind)).toEqual(['msg', 'msg', 'read'])
  await reka.api('push_unsubscribe', { endpoint: witness.sub.endpoint })
})

test('a message that was edited or taken back leaves no old words on any device, and rings nowhere', async () => {
  const { message: first } = await send('Elsőre')
  await phone.got(1)
  const { message: second } = await send('Titok')
  await phone.got(2)
  const change = (action: string, { id }: { id: number }, more = {}) => anna.api(action, { message_id: id, ...more })
  // The notification shows a newer one.
  await change('edit_message', first, { body: 'Első' })
  // This is the third push, so the edit of the older message before it has sent none. `quiet` lets
  // the text be replaced without a sound.
  await change('edit_message', second, { body: 'Tikot' })
  expect((await phone.got(3))[2]).toMatchObject({ message_id: second.id, body: 'Tikot', quiet: 1 })
  await change('delete_message', second)
  // With the newest message gone the notification falls back to the one before, and in its edited
  // wording.
  expect((await phone.got(4))[3]).toMatchObject({ kind: 'msg', message_id: first.id, body: 'Első', quiet: 1 })
  await bence.api('mark_read_fast', { conversation_id: cid, consume_all: 1 })
  // Everything has been read, so there is no older message to fall back to and the notification is
  // cleared instead.
  await change('delete_message', first, { erase: 1 })
  expect((await phone.got(5))[4]).toMatchObject({ kind: 'read', conversation_id: cid, message_id: first.id, body: '' })

  // This phone may still have a worker that shows every push, as iPhones have to.
  await site.restart(() => {
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    db.exec('UPDATE push_subscriptions SET used_at = used_at - 60')
    db.close()
  })
  const { message: third } = await send('Harmadik')
  await phone.got(6)
  await change('delete_message', third)
  // A worker that shows every push would show an empty `read` as well. It therefore gets an
  // ordinary message that replaces the old words and says only that one was taken back.
  expect((await phone.got(7))[6]).toMatchObject({
    kind: 'msg',
    title: 'Anna',
    body: 'Visszavont egy üzenetet',
    quiet: 1,
  })
  // Two messages, an edit, a fallback, a clearing, the third message and its withdrawal.
  expect(await sendLast()).toHaveLength(7)
})

test('a device that is signed out from afar gives back what it shows, and hears no more', async () => {
  const lost = await site.signIn('Bence')
  const atLost = service.subscribe()
  await lost.api('push_subscribe', { sub: atLost.sub, device_id: 'dev:lost' })
  const { message } = await send('Titok')
  await atLost.got(1)
  // This one waits for a service that is busy.
  const { conversation_id: group } = await reka.api('create_group', { name: 'Titkos', members: ['Anna', 'Bence'] })
  // The refused push is counted in `asked` but not in `pushes`. The first request was for 'Titok',
  // so a count above one shows that the group's push has been tried and now waits.
  atLost.status = 503
  await reka.api('send', { conversation_id: group, body: 'Még titkosabb' })
  await until(() => atLost.asked > 1)

  const { devices } = await bence.api('my_login_devices')
  // `find` takes the first device that is not the asking one, so the lost device has to stand
  // before Bence's other sessions in this list.
  const { id } = devices.find(({ current }: { current: number }) => !current)
  await bence.api('logout_login_device', { logout_device_id: id })
  atLost.status = 201
  // The waiting 'Még titkosabb' is not among them: signing out has dropped it. A `read` for its
  // conversation comes all the same, and the notice of the logout comes last.
  expect(await atLost.got(4)).toMatchObject([
    { kind: 'msg' },
    { kind: 'read', conversation_id: cid, message_id: message.id, title: '' },
    { kind: 'read', conversation_id: group },
    { kind: 'signed_out', body: 'Ezt az eszközt kijelentkeztették.' },
  ])
  await sendLast()
  expect(atLost.pushes).toHaveLength(4)
})

test('whoever has muted, blocked or left is not told', async () => {
  const witness = await subscribed(reka)
  const { conversation_id: aside } = await anna.api('create_private', { target: 'Réka' })
  // Switches one kind of silence on, sends, and switches it off again, so that each kind is tried
  // alone. The phone is checked just once, at the end, where its list has to be empty.
  const quiet = async (action: string, on: Record<string, unknown>, off: Record<string, unknown>) => {
    expect((await bence.api(action, on)).ok).toBe(true)
    await send(`csendben: ${action}`)
    // Pushes go out in their order: this one shows that the other has had its turn.
    const before = witness.pushes.length
    // Réka is not in the conversation of the message before, so her count grows only by this one.
    await send('most', aside)
    await witness.got(before + 1)
    expect((await bence.api(action, off)).ok).toBe(true)
  }
  await quiet('push_mute_set', { hours: 12 }, { hours: 0 })
  const mute = { conversation_id: cid }
  await quiet('conversation_push_mute_set', { ...mute, hours: 24 }, { ...mute, hours: 0 })
  await quiet('conversation_list_action', { ...mute, action: 'mute', muted: 1 }, { ...mute, action: 'mute', muted: 0 })
  const { conversation_id: group } = await reka.api('create_group', { name: 'Volt', members: ['Anna', 'Bence'] })
  await bence.api('leave_group', { conversation_id: group })
  // Bence is no longer a member when this is sent; the empty list below covers it too.
  await send('nélküled', group)
  expect(await sendLast()).toEqual([])
  await reka.api('push_unsubscribe', { endpoint: witness.sub.endpoint })

  const { push_mute_until } = await bence.api('push_mute_set', { hours: 12 })
  // With -2 digits the two may differ by up to 50 seconds, enough for a slow run.
  expect(push_mute_until - Date.now() / 1000).toBeCloseTo(12 * 3600, -2)
  expect(await bence.api('state')).toMatchObject({ push_mute_until })
  // The mute belongs to the member and not to the device, so it would silence the tests that
  // follow.
  await bence.api('push_mute_set', { hours: 0 })
})

test('a device that shows the conversation is not told, nor are the others once it has been read there', async () => {
  const desk = await site.signIn('Bence')
  const atDesk = await subscribed(desk)
  // Reports which conversation the desk has on its screen; 0 stands for none.
  const look = (conversation_id: number, visible: number) =>
    desk.api('active_conversation', { conversation_id, visible, ts: Date.now() })
  await look(cid, 1)
  // While a device shows the conversation, the push to the others is held back for a moment. The
  // desk marks the message as read within that time, so the phone never hears of it.
  await send('látom')
  await desk.api('mark_read_fast', { conversation_id: cid, consume_all: 1 })
  // Nobody reads this one, so the phone in the pocket is told after a moment.
  const { message } = await send('nem olvastam')
  expect((await phone.got(1))[0]).toMatchObject({ message_id: message.id })
  expect(atDesk.pushes).toEqual([])

  // The desk is still visible but shows no conversation, so it is told like any other. The empty
  // list also proves that neither earlier message was sent to it late.
  await look(0, 1)
  expect(await sendLast(atDesk)).toEqual([])
})

test('a browser is told for who used it last, and no more after a logout', async () => {
  const shared = await site.signIn('Bence')
  const browser = await subscribed(shared)
  expect(await shared.api('push_status')).toMatchObject({ web_can_subscribe: 1, enabled: 1, count: 1 })
  await shared.api('logout', { web_push_endpoint: browser.sub.endpoint })
  await send('kijelentkezve')
  // The push to the phone shows that the message has gone out; the browser that was logged out
  // must not have got it, which its list further down confirms.
  await phone.got(1)

  await reka.api('push_subscribe', { sub: browser.sub })
  // The browser is Réka's by now. Bence's request is answered with ok but leaves her subscription
  // alone, as the push that follows shows.
  expect(await bence.api('push_unsubscribe', { endpoint: browser.sub.endpoint })).toEqual({ ok: true })
  const { conversation_id: withReka } = await anna.api('create_private', { target: 'Réka' })
  await send('Rékának', withReka)
  expect((await browser.got(1)).map(({ body }) => body)).toEqual(['Rékának'])
  expect(await reka.api('push_unsubscribe', { endpoint: browser.sub.endpoint })).toEqual({ ok: true })
  expect(await reka.api('push_status')).toMatchObject({ enabled: 0, count: 0 })
})

test('a service that is busy is asked again, a dead address never', async () => {
  phone.status = 503
  await send('elsőre nem ment')
  await until(() => phone.asked > 0)
  // Both come while the first still waits. Only the newest is worth delivering, so it is the first
  // push that the phone takes once the service answers 201 again.
  await send('már elavult')
  const { message } = await send('ez érkezik meg')
  phone.status = 201
  expect((await phone.got(1))[0]).toMatchObject({ message_id: message.id })
  const { endpoint } = phone.sub
  expect(await bence.api('push_test', { endpoint, web_only: 1 })).toEqual({ ok: true, sent: 1, web_last_status: 201 })
  expect((await phone.got(2))[1]).toMatchObject({ kind: 'local', conversation_id: 0 })

  phone.status = 410
  // The status 410 means that the subscription is gone for good, so the site forgets it.
  expect(await bence.api('push_test', { endpoint })).toMatchObject({ sent: 0, web_last_status: 410, err: 'not_sent' })
  phone.status = 201
  // The service would take a push again, but the status 0 shows that it was not even asked.
  expect(await bence.api('push_test', { endpoint })).toMatchObject({ sent: 0, web_last_status: 0 })
})

test('only public https addresses and real keys are taken', async () => {
  const { sub } = service.subscribe()
  // Each entry spoils one part of a good subscription. 'AAAA' is 3 bytes instead of 16, and the 65
  // bytes of 4 have the right length and first byte but are no point on the curve.
  const wrong = [
    { endpoint: 'http://push.pelda.hu/1' },
    { endpoint: 'https://a:b@push.pelda.hu/1' },
    { endpoint: `https://push.pelda.hu/${'x'.repeat(1000)}` },
    { keys: { ...sub.keys, auth: 'AAAA' } },
    { keys: { ...sub.keys, p256dh: Buffer.alloc(65, 4).toString('base64url') } },
    { keys: null },
  ]
  for (const part of wrong) {
    expect(await bence.api('push_subscribe', { sub: { ...sub, ...part } })).toEqual({ ok: false, err: 'bad_request' })
  }
  // A name may lead to a neighbour: found out when the first push goes there.
  for (const endpoint of ['https://belso.hu/1', 'https://127.0.0.1/1']) {
    await bence.api('push_subscribe', { sub: { ...sub, endpoint } })
    expect(await bence.api('push_test', { endpoint })).toMatchObject({ sent: 0, web_last_status: 0 })
    expect(await bence.api('push_test', { endpoint })).not.toHaveProperty('web_last_status', 201)
  }
  // The replaced `tls.connect` throws these words for any address but the public one, so finding
  // them would mean that the site had tried to connect.
  expect(site.output()).not.toContain('Not public')
})
