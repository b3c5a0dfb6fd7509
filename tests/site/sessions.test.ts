import Libsql from 'libsql'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startSite, type TestSite } from './server.ts'

let site: TestSite

beforeAll(async () => {
  site = await startSite({ members: ['Anna', 'Bence', 'Éva'] })
})
afterAll(() => site.stop())

/** Posts the login form as a browser does; `address` is what a proxy would say of the asker. */
function login(name: string, password: string, address = '10.0.0.1', headers: Record<string, string> = {}) {
  return fetch(`${site.address}/chat/?force_login=1&_=1&open_chat=1`, {
    method: 'POST',
    headers: { Origin: site.address, 'X-Forwarded-For': address, ...headers },
    body: new URLSearchParams({ name, password }),
    redirect: 'manual',
  })
}

test('the right password opens the chat, in any letter case of the name', async () => {
  const answer = await login('éva', 'titok')
  expect(answer.status).toBe(303)
  // What belonged to the way to the login is gone from the address, the rest stays.
  expect(answer.headers.get('location')).toBe('/chat/?open_chat=1')
  const cookie = answer.headers.getSetCookie()[0] ?? ''
  expect(cookie).toMatch(/HttpOnly; SameSite=Lax/)
  expect(cookie).not.toMatch(/Secure/)

  const page = await fetch(`${site.address}/chat/`, { headers: { Cookie: cookie.split(';')[0]! } })
  expect(page.headers.get('x-kvd-signed-in')).toBe('1')
  expect(page.headers.get('cache-control')).toBe('private, no-store')
  expect(await page.text()).toContain('data-admin-name="Éva"')
})

test('behind a proxy that speaks https nothing travels without it', async () => {
  const headers = { 'X-Forwarded-Proto': 'https' }
  const answer = await login('Anna', 'titok', '10.0.0.1', { ...headers, Origin: site.address.replace('http', 'https') })
  expect(answer.headers.getSetCookie()[0]).toMatch(/Secure/)
  expect(answer.headers.get('strict-transport-security')).toMatch(/^max-age=\d{8}$/)
  // A page that came without https may be anybody's.
  expect((await login('Anna', 'titok', '10.0.0.1', headers)).status).toBe(403)
})

test('a wrong name and a wrong password look the same', async () => {
  const answers = await Promise.all([login('Anna', 'rossz'), login('Senki', 'titok')])
  const pages = await Promise.all(answers.map((answer) => answer.text()))
  expect(answers.map(({ status }) => status)).toEqual([401, 401])
  expect(pages[0]).toContain('Hibás azonosító vagy jelszó.')
  expect(pages[0]!.replaceAll('Anna', 'X')).toBe(pages[1]!.replaceAll('Senki', 'X'))
})

/** Some at once, so that none of them can slip through while another is being checked. Answers their statuses. */
async function guess(count: number, addressOf: (i: number) => string): Promise<number[]> {
  const statuses: number[] = []
  while (statuses.length < count) {
    const next = Array.from({ length: Math.min(4, count - statuses.length) }, (_, i) => statuses.length + i)
    const tries = await Promise.all(next.map((i) => login('Bence', `talán${i}`, addressOf(i))))
    statuses.push(...tries.map(({ status }) => status))
  }
  return statuses
}

test('guessing pauses the one who guesses and nobody else', async () => {
  const statuses = await guess(14, () => '10.0.0.66')
  expect(statuses.filter((status) => status === 401)).toHaveLength(10)
  expect(statuses.filter((status) => status === 429)).toHaveLength(4)
  expect((await login('Bence', 'titok', '10.0.0.66')).status).toBe(429)
  expect((await login('Bence', 'titok', '10.0.0.2')).status).toBe(303)
  expect((await login('Anna', 'titok', '10.0.0.66')).status).toBe(303)
})

test('guessing from ever new addresses of one connection is paused too', async () => {
  const from = (i: number) => (i % 2 ? `2001:db8:0:7:${i}::1` : `2001:db8::7:0:0:${i}:1`)
  expect((await guess(14, from)).filter((status) => status === 429)).toHaveLength(4)
  expect((await login('Bence', 'titok', '2001:db8:0:8::1')).status).toBe(303)
})

test('a flood of passwords from many networks keeps no member out', async () => {
  const anna = await site.signIn('Anna')
  const hex = (i: number) => i.toString(16)
  const networks = [
    (i: number) => `2001:db8:9:${hex(i)}::1`,
    (i: number) => `2001:db8:a:${hex(i)}::1`,
    () => '10.0.0.99',
  ]
  const flooding = new AbortController()
  const flood = Array.from({ length: 300 }, async (_, i) => {
    const statuses: number[] = []
    while (!flooding.signal.aborted) statuses.push((await login(`Senki${i}`, 'talán', networks[i % 3]!(i))).status)
    return statuses
  })
  expect((await login('Bence', 'titok', '10.0.0.3')).status).toBe(303)
  expect(await anna.api('state')).toMatchObject({ ok: true })
  flooding.abort()
  const statuses = (await Promise.all(flood)).flat()
  // So many wait for their turn, and few have had it.
  expect(statuses.filter((status) => status === 429).length).toBeGreaterThan(200)
})

test('the login page wins over a valid session, which lives on', async () => {
  const anna = await site.signIn('Anna')
  for (const mark of ['force_login=1&session_expired=1', 'logout=1', 'profile_deleted=1']) {
    const page = await anna.fetch(`/chat/?${mark}&_=1`)
    expect(await page.text()).toContain('kvdQxLoginCard')
    expect(page.headers.get('cache-control')).toBe('no-store')
    expect(page.headers.get('x-kvd-signed-in')).toBeNull()
  }
  expect(await anna.api('state')).toMatchObject({ ok: true, me: 'Anna' })
})

test('a session ends here or from another device, and survives a restart', async () => {
  const phone = await site.signIn('Anna')
  const computer = await site.signIn('Anna')
  await phone.api('state', { device_id: 'dev:phone', device_label: 'Telefon' })
  const { devices } = await computer.api('my_login_devices', { device_id: 'dev:computer', device_label: 'Gép' })
  expect(devices).toMatchObject([
    { label: 'Gép', current: 1 },
    { label: 'Telefon', current: 0, session_count: 1 },
  ])

  const socket = await phone.socket()
  const ended = await computer.api('logout_login_device', { logout_device_id: devices[1].id })
  expect(ended).toMatchObject({ ok: true, current_revoked: 0, devices: [{ label: 'Gép' }] })
  expect(await phone.api('state')).toEqual({ ok: false, err: 'session_revoked' })
  await socket.closed

  await site.restart()
  expect(await computer.api('state')).toMatchObject({ me: 'Anna' })
  const logout = await computer.fetch('/chat/?api=logout', { method: 'POST' })
  // The browser kept pictures and films.
  expect([await logout.json(), logout.headers.get('clear-site-data')]).toEqual([{ ok: true }, '"cache"'])
  expect(await computer.api('state')).toMatchObject({ ok: false, err: 'session_expired' })
  expect(await (await computer.fetch('/chat/')).text()).toContain('kvdQxLoginCard')
})

test('of more than 200 sessions the one unused for longest ends', async () => {
  const phone = await site.signIn('Éva')
  await site.restart(() => {
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    db.exec(`WITH RECURSIVE many (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM many WHERE n < 199)
      INSERT INTO sessions (token_hash, member_id, created_at, used_at)
      SELECT n, id, 0, unixepoch() + 60 FROM many, members WHERE name = 'Éva'`)
    db.close()
  })
  const socket = await phone.socket()
  await site.signIn('Éva')
  await socket.closed
  expect(await phone.api('state')).toEqual({ ok: false, err: 'session_expired' })
})

test("a member's devices are their own", async () => {
  const anna = await site.signIn('Anna')
  const bence = await site.signIn('Bence')
  const { devices } = await anna.api('my_login_devices', { device_id: 'dev:own' })
  expect(await bence.api('logout_login_device', { logout_device_id: devices[0].id })).toMatchObject({
    err: 'not_found',
  })
  expect(await anna.api('state')).toMatchObject({ ok: true })
})
