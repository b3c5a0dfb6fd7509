/** The SOS alarm on its way: to the site's owner, at once, and with the position that the device goes on telling. */
import Libsql from 'libsql'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPushService, type PushService } from './push-service.ts'
import { startSite, until, type SignedIn, type TestSite } from './server.ts'

/**
 * All tests but the last share this site and its database and run in order, so the earlier ones
 * end their alarms and unsubscribe their phones; what they left behind would change the counts of
 * the test with twelve calls.
 */
let service: PushService
let site: TestSite
let halvo: SignedIn
let anna: SignedIn
let bence: SignedIn

beforeAll(async () => {
  service = await startPushService()
  // The environment of the push service leads the site's pushes to it, so that tests can set how a
  // phone's endpoint answers.
  site = await startSite({ members: ['Halvo', 'Anna', 'Bence', 'Réka'], env: service.env })
  halvo = await site.signIn('Halvo')
  anna = await site.signIn('Anna')
  bence = await site.signIn('Bence')
})

afterAll(async () => {
  await site.stop()
  service.close()
})

const place = { lat: 47.5, lon: 19.04, accuracy: 12.6 }
/**
 * Asked anew at each call. With no alarm the owner gets an empty list, while for other members the
 * field is missing altogether.
 */
const alarms = async () => (await halvo.api('state')).sos_active

test('the owner hears of it although they want their peace, and ends it', async () => {
  const phone = service.subscribe()
  await halvo.api('push_subscribe', { sub: phone.sub })
  // The mute comes before the alarm, so the push further down proves that an SOS gets through it.
  // It also outlasts this test, until a later one sets the hours to 0.
  await halvo.api('push_mute_set', { hours: 12 })
  const socket = await halvo.socket()
  const device = { device_id: 'dev:anna' }

  // The comparison below allows no further field, so an `unheard` in the answer would fail it.
  const answer = await anna.api('sos_start', { ...device, ...place })
  // It has arrived: nobody has to call.
  expect(answer).toEqual({ ok: true, id: expect.any(Number) })
  const { id } = answer
  const [push] = await phone.got(1)
  expect(push).toMatchObject({
    kind: 'sos',
    title: '🚨 SOS: Anna',
    url: expect.stringMatching(/^https:.*47\.5,19\.04$/),
  })
  await socket.next('state')
  // The list links to the same map as the push, so the owner finds one place by either way.
  expect(await alarms()).toMatchObject([{ id, sender: 'Anna', accuracy: 12.6, map_url: push!.url }])
  const { can_manage_sos, sos_active } = await bence.api('state')
  expect([can_manage_sos, sos_active]).toEqual([0, undefined])

  // Only the latitude differs: the link goes from 47.5,19.04 to 47.6,19.04. The pings after it are
  // refused, one for coming from another member, the other for a latitude that is no number.
  await anna.api('sos_ping', { id, ...place, lat: 47.6 })
  expect((await alarms())[0].map_url).toMatch(/47\.6,19\.04$/)
  expect((await bence.api('sos_ping', { id, ...place })).err).toBe('not_found')
  expect((await anna.api('sos_ping', { id, ...place, lat: 'x' })).err).toBe('bad_request')

  // The newest of a device takes the place of the one before it; here without a position.
  const second = await anna.api('sos_start', { ...device, no_gps: 1, gps_denied: 1, lat: 0, lon: 0, note: 'Nincs GPS' })
  // Both alarms came from `dev:anna`, so one is left. The zeros sent with `no_gps` must not become
  // a place on the map.
  expect(await alarms()).toMatchObject([{ id: second.id, map_url: '' }])
  expect((await phone.got(2))[1]).toMatchObject({
    body: 'Azonnali segítséget kér. Nem tudjuk, hol van: hívd fel!',
    url: '/chat/',
  })
  // The replaced alarm is known but over, hence an error other than the `not_found` that Bence
  // got.
  expect((await anna.api('sos_ping', { id, ...place })).err).toBe('sos_stopped')

  // Not even the member who raised it may end it. The owner may, and a repeated stop is answered
  // with ok as well.
  expect((await anna.api('sos_stop', { id: second.id })).err).toBe('forbidden')
  for (let times = 0; times < 2; times++) expect((await halvo.api('sos_stop', { id: second.id })).ok).toBe(true)
  expect(await alarms()).toEqual([])
  await halvo.api('push_unsubscribe', { endpoint: phone.sub.endpoint })
  socket.close()
})

test('whoever calls for help learns at once, and as long as it is so, that no phone of the owner has rung', async () => {
  // A push service that has given up the phone of before, and one that can't take anything just now.
  const [gone, busy] = [service.subscribe(), service.subscribe()]
  // The status changes only after the subscription, so the site holds an endpoint that refuses the
  // push when the alarm comes.
  await halvo.api('push_subscribe', { sub: gone.sub })
  gone.status = 410
  const { id, unheard } = await bence.api('sos_start', place)
  expect([id > 0, unheard]).toEqual([true, 1])
  expect(await alarms()).toMatchObject([{ id, sender: 'Bence' }])
  // Each ping can repeat `unheard`, so the caller's device goes on knowing that nobody has been
  // reached.
  expect(await bence.api('sos_ping', { id, ...place })).toEqual({ ok: true, unheard: 1 })

  await halvo.api('push_subscribe', { sub: busy.sub })
  busy.status = 503
  const second = await bence.api('sos_start', place)
  expect(second.unheard).toBe(1)
  // From here the service accepts, and `got` waits for a push that no new alarm has set off: the
  // site has to try again by itself.
  busy.status = 201
  await busy.got(1)
  // The push may arrive before the site has noted its success, so this asks until the field is
  // gone.
  await until(async () => !('unheard' in (await bence.api('sos_ping', { id: second.id, ...place }))))
  await halvo.api('sos_stop', { id: second.id })
  await halvo.api('push_unsubscribe', { endpoint: busy.sub.endpoint })
})

test('one that no push service has taken in its first minute rings once it can, also after the site was down', async () => {
  const phone = service.subscribe()
  await halvo.api('push_subscribe', { sub: phone.sub })
  phone.status = 403
  const [ended, running] = [await anna.api('sos_start', place), await bence.api('sos_start', place)]
  expect([ended.unheard, running.unheard]).toEqual([1, 1])
  // Ended before any phone could take it, this alarm must not ring later.
  await halvo.api('sos_stop', { id: ended.id })
  phone.status = 201
  await site.restart(() => {
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    // Makes both alarms older by 100, past the minute in the test's name, without waiting for it.
    db.exec('UPDATE sos_alarms SET created_at = created_at - 100, pushed_at = pushed_at - 100')
    db.close()
  })
  // An array has to match in length too, so a late push for Anna's ended alarm would fail here.
  expect(await phone.got(1)).toMatchObject([{ title: '🚨 SOS: Bence' }])
  await until(async () => !('unheard' in (await bence.api('sos_ping', { id: running.id, ...place }))))
  await halvo.api('sos_stop', { id: running.id })
  await halvo.api('push_unsubscribe', { endpoint: phone.sub.endpoint })
})

test('no message that nobody could take holds it up', async () => {
  const phone = service.subscribe()
  await halvo.api('push_subscribe', { sub: phone.sub })
  // Lifts the mute left by the first test, which could keep an ordinary message from being pushed
  // at all.
  await halvo.api('push_mute_set', { hours: 0 })
  phone.status = 503
  const { conversation_id } = await bence.api('create_private', { target: 'Halvo' })
  await bence.api('send', { conversation_id, body: 'Itt vagy?' })
  // The alarm must not start before the message has been tried and refused, or nothing would be
  // there to hold it up.
  await until(() => phone.asked > 0)
  phone.status = 201
  const answer = await bence.api('sos_start', place)
  expect(answer).not.toHaveProperty('unheard')
  await halvo.api('sos_stop', { id: answer.id })
  await halvo.api('push_unsubscribe', { endpoint: phone.sub.endpoint })
})

test('one member has five alarms, and rings no more often', async () => {
  const phone = service.subscribe()
  await halvo.api('push_subscribe', { sub: phone.sub })
  const reka = await site.signIn('Réka')
  // Twelve different devices, so that no alarm merely replaces the one before it. All twelve are
  // answered with ok, yet five stay listed and five pushes arrive.
  for (let n = 0; n < 12; n++) {
    const answer = await reka.api('sos_start', { device_id: `dev:${n}`, ...place })
    expect(answer).toEqual({ ok: true, id: expect.any(Number) })
  }
  expect(await alarms()).toHaveLength(5)
  expect(await phone.got(5)).toHaveLength(5)
})

test('nobody is told that help is on its way where there is nobody to send it', async () => {
  // A site of its own, because the shared one has an owner. The call is refused, so the caller
  // doesn't wait for help in vain.
  const ownerless = await startSite({ members: ['Anna'] })
  const { ok, err } = await (await ownerless.signIn('Anna')).api('sos_start', place)
  expect([ok, err]).toEqual([false, 'nincs, aki megkapja'])
  await ownerless.stop()
})
