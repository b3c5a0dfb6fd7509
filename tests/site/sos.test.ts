/** The SOS alarm on its way: to the site's owner, at once, and with the position that the device goes on telling. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPushService, type PushService } from './push-service.ts'
import { startSite, type SignedIn, type TestSite } from './server.ts'

let service: PushService
let site: TestSite
let halvo: SignedIn
let anna: SignedIn
let bence: SignedIn

beforeAll(async () => {
  service = await startPushService()
  site = await startSite({ members: ['Halvo', 'Anna', 'Bence'], env: service.env })
  halvo = await site.signIn('Halvo')
  anna = await site.signIn('Anna')
  bence = await site.signIn('Bence')
})

afterAll(async () => {
  await site.stop()
  service.close()
})

const place = { lat: 47.5, lon: 19.04, accuracy: 12.6 }
const alarms = async () => (await halvo.api('state')).sos_active

test('the owner hears of it although they want their peace, and ends it', async () => {
  const phone = service.subscribe()
  await halvo.api('push_subscribe', { sub: phone.sub })
  await halvo.api('push_mute_set', { hours: 12 })
  const socket = await halvo.socket()
  const device = { device_id: 'dev:anna' }

  const { id } = await anna.api('sos_start', { ...device, ...place })
  const [push] = await phone.got(1)
  expect(push).toMatchObject({
    kind: 'sos',
    title: '🚨 SOS: Anna',
    url: expect.stringMatching(/^https:.*47\.5,19\.04$/),
  })
  await socket.next('state')
  expect(await alarms()).toMatchObject([{ id, sender: 'Anna', accuracy: 12.6, map_url: push!.url }])
  const { can_manage_sos, sos_active } = await bence.api('state')
  expect([can_manage_sos, sos_active]).toEqual([0, undefined])

  await anna.api('sos_ping', { id, ...place, lat: 47.6 })
  expect((await alarms())[0].map_url).toMatch(/47\.6,19\.04$/)
  expect((await bence.api('sos_ping', { id, ...place })).err).toBe('not_found')
  expect((await anna.api('sos_ping', { id, ...place, lat: 'x' })).err).toBe('bad_request')

  // The newest of a device takes the place of the one before it; here without a position.
  const second = await anna.api('sos_start', { ...device, no_gps: 1, gps_denied: 1, lat: 0, lon: 0, note: 'Nincs GPS' })
  expect(await alarms()).toMatchObject([{ id: second.id, map_url: '' }])
  expect((await phone.got(2))[1]).toMatchObject({
    body: 'Azonnali segítséget kér. Nem tudjuk, hol van: hívd fel!',
    url: '/chat/',
  })
  expect((await anna.api('sos_ping', { id, ...place })).err).toBe('sos_stopped')

  expect((await anna.api('sos_stop', { id: second.id })).err).toBe('forbidden')
  for (let times = 0; times < 2; times++) expect((await halvo.api('sos_stop', { id: second.id })).ok).toBe(true)
  expect(await alarms()).toEqual([])
  socket.close()
})

test('nobody is told that help is on its way where there is nobody to send it', async () => {
  const ownerless = await startSite({ members: ['Anna'] })
  const { ok, err } = await (await ownerless.signIn('Anna')).api('sos_start', place)
  expect([ok, err]).toEqual([false, 'nincs, aki megkapja'])
  await ownerless.stop()
})
