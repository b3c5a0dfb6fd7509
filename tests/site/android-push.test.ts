/** The phone app: whom its pushes are for, and how a member gets them. */
import { once } from 'node:events'
import { test, expect } from 'vitest'
import { WebSocket } from 'ws'
import { newcomer, openSite, site, soon } from './members.ts'
import type { Answer, SignedIn } from './server.ts'

openSite({ members: ['Halvo', 'Anna', 'Bence', 'Réka'] })

/** A phone with this token on which the member has signed in; answers what it is told. */
async function onPhone(member: SignedIn, token: string): Promise<string[]> {
  const socket = new WebSocket(`${site.address.replace('http', 'ws')}/phone/pushes`, {
    headers: { cookie: member.cookie, origin: site.address },
  })
  const told: string[] = []
  socket.on('message', (data) => told.push((JSON.parse(String(data)) as Answer).body))
  await once(socket, 'open')
  socket.send(token)
  expect(await member.api('native_fcm_subscribe', { token, native_fcm_token: token, device_id: token })).toEqual({
    ok: true,
    stored: 1,
  })
  return told
}

test('an app is told for who is signed in there, and its own trial goes to itself alone', async () => {
  const [anna, bence, reka] = await Promise.all(['Anna', 'Bence', 'Réka'].map((name) => site.signIn(name)))
  const token = 'közös'.padEnd(40, 'x')
  const shared = await onPhone(bence!, token)
  const own = await onPhone(await site.signIn('Bence'), 'saját'.padEnd(40, 'x'))
  await soon(() => bence!.api('native_fcm_test')).toEqual({ ok: true, sent: 1 })
  expect([shared.length, own.length]).toEqual([1, 0])
  expect(await bence!.api('native_fcm_diag')).toMatchObject({
    native_count: 2,
    rows: [{ last_http_code: 200, last_error: '' }],
    events: [{ event: 'local', http_code: 200 }],
  })
  // The bell of a browser asks for browsers.
  expect(await bence!.api('push_test')).toMatchObject({ sent: 0 })

  const withReka = await onPhone(reka!, token)
  const { conversation_id } = await anna!.api('create_private', { target: 'Bence' })
  await anna!.api('send', { conversation_id, body: 'Bencének' })
  await soon(() => own).toEqual(['Bencének'])
  expect([shared.length, withReka]).toEqual([1, []])
  expect(await reka!.api('native_fcm_subscribe', { token: 'rövid' })).toMatchObject({ err: 'bad_token' })

  await reka!.api('logout', { device_id: token })
  const again = await site.signIn('Réka')
  expect(await again.api('native_fcm_diag')).toMatchObject({ native_count: 0, rows: [] })
})

test('a phone that may show nothing has told nobody, until it says that it may', async () => {
  const [halvo, anna] = await Promise.all(['Halvo', 'Anna'].map((name) => site.signIn(name)))
  const tokens = new Map([halvo!, anna!].map((member) => [member, `néma ${member.name}`.padEnd(40, 'x')]))
  const allow = (native_fcm_permission: number) =>
    Promise.all(
      [...tokens].map(([member, token]) =>
        member.api('state', { device_id: token, native_fcm_token: token, native_fcm_permission }),
      ),
    )
  for (const [member, token] of tokens) await onPhone(member, token)
  const call = () => anna!.api('sos_start', { no_gps: 1 })
  const access = async () => {
    const { members } = await halvo!.api('halvo_member_access_overview')
    return members.find(({ name }: Answer) => name === 'Anna').push_count
  }
  const remind_at = Math.floor(Date.now() / 1000) - 10

  await allow(0)
  expect(await call()).toMatchObject({ unheard: 1 })
  expect(await access()).toBe(0)
  await anna!.api('save_reminder', { note: 'Gyógyszer', remind_at })
  // It waits for the page, on screen or not.
  const due = await anna!.fetch('/chat/?api=due_reminders', { method: 'POST' })
  expect((await due.json()).due).toMatchObject([{ note: 'Gyógyszer' }])

  await allow(1)
  expect(await call()).not.toHaveProperty('unheard')
  expect(await access()).toBe(1)
  await allow(0)
  const code = { target_member: 'Anna', temporary_code: '12345', send_push: 1 }
  expect(await halvo!.api('halvo_member_access_issue', code)).toMatchObject({ sent_push: 0, manual_code: '12345' })
})

test('a member turns the notifications on, puts the phone away, is told of a message, and opens it', async () => {
  const anna = await site.signIn('Anna')
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('send', { conversation_id, body: 'Itt vagy?' })

  const bence = await newcomer('Bence')
  const { page } = bence
  await bence.visitInApp()
  await bence.logIn()
  await bence.row('Anna').waitFor()
  const phone = (hand: string) => page.evaluate(`__phone.${hand}`)
  await phone('permission(true)')
  await page.getByRole('button', { name: 'Menü' }).click()
  const bell = page.locator('#kvdPelorixAndroidPushBtn')
  await bell.click()
  await page.getByText('FCM próba küldés: sent=1').waitFor()
  await page.getByRole('button', { name: 'OK', exact: true }).click()
  await bell.getByText('Android push: bekapcsolva ✓').waitFor()

  await phone('home()')
  await anna.api('send', { conversation_id, body: 'Hozd a sátrat is!' })
  await soon(() => phone('state().notices[0].body')).toBe('Hozd a sátrat is!')
  await phone(`tap(${conversation_id})`)
  await soon(() => bence.isOnScreen('Hozd a sátrat is!')).toBe(true)

  // What ends the session comes with the code for the next one, and neither takes the other's place.
  bence.failures.expected = true
  const halvo = await site.signIn('Halvo')
  await halvo.api('halvo_member_access_issue', { target_member: 'Bence', temporary_code: '13579', send_push: 1 })
  const shade = `JSON.parse(localStorage.getItem('kvd-simulated-phone')).notices.map(({ body }) => body).join()`
  await soon(() => page.evaluate(shade)).toMatch(/(?=.*13579).*Ezt az eszközt kijelentkeztették/)
})
