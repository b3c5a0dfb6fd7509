/** What the owner may do to members, and nobody else. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPushService, type PushService } from './push-service.ts'
import { startSite, type SignedIn, type TestSite } from './server.ts'

let folder: string
/** Takes mails as `sendmail` does: each lies beside it under the name that it is for. */
let mailProgram: string
let service: PushService
let site: TestSite
let owner: SignedIn

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'chat-mail-'))
  mailProgram = join(folder, 'mail')
  // The third argument is the recipient. For this one address the script complains on its error
  // output and ends with 68; for others the bracket fails and the script goes on to its last line.
  const refuse = '[ "$3" = nobody@pelda.hu ] && echo "Unknown host" >&2 && exit 68'
  // The mail comes on the standard input and lands in a file named after the recipient, where a
  // test can read it. Without the mode the site couldn't run the script.
  writeFileSync(mailProgram, `#!/bin/sh\n${refuse}\ncat > "${folder}/$3"\n`, { mode: 0o755 })
  service = await startPushService()
  site = await startSite({
    members: ['Halvo', 'Anna', 'Bence', 'Réka', 'Éva', 'Zolk'],
    env: { ...service.env, CHAT_MAIL: mailProgram },
  })
  owner = await site.signIn('Halvo')
})

afterAll(async () => {
  await site?.stop()
  service?.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Posts the login form. Answers its status and the page. */
async function enter(
  name: string,
  password: string,
  newPassword = '',
  cookie = '',
  address = '10.0.0.1',
): Promise<[number, string]> {
  // An empty `newPassword` leaves its field out altogether, as on the first form. Redirects aren't
  // followed, so that a successful login shows as 303 and not as the page it leads to. The
  // forwarded address lets a test come from elsewhere.
  const answer = await fetch(`${site.address}/chat/`, {
    method: 'POST',
    headers: { Origin: site.address, Cookie: cookie, 'X-Forwarded-For': address },
    body: new URLSearchParams({ name, password, ...(newPassword && { new_password: newPassword }) }),
    redirect: 'manual',
  })
  return [answer.status, await answer.text()]
}

const named = (members: { name: string }[], name: string) => members.find((member) => member.name === name)

test('every tool asks who is using it', async () => {
  const anna = await site.signIn('Anna')
  // Holds the fields of all these tools at once, so that a refusal can't come from a missing one.
  const target = { target_member: 'Bence', name: 'Bence', target_device_id: '1', temporary_code: '12345' }
  for (const tool of [
    'member_login_devices',
    'logout_member_device',
    'member_access_overview',
    'member_access_issue',
    'ban_members_list',
    'ban_member',
  ]) {
    expect(await anna.api(`halvo_${tool}`, target), tool).toMatchObject({ ok: false, err: 'forbidden' })
  }
})

test("the owner sees everybody's devices and signs out any of them", async () => {
  const anna = await site.signIn('Anna')
  // Reports from the same device each time, so every call builds on what the last one left. City,
  // country and the foreign mark are joined by spaces: with no place known that is two spaces and
  // a 0.
  const placeOf = async (position: Record<string, string>) => {
    await anna.api('active_client_touch', { device_id: 'dev:anna', ...position })
    const { devices } = await anna.api('my_login_devices')
    return `${devices[0].city} ${devices[0].country} ${devices[0].foreign}`
  }
  expect(await placeOf({})).toBe('  0')
  expect(await placeOf({ gps_lat: '47.52', gps_lon: '19.10' })).toBe('Budapest HU 0')
  // Kelebia is nearer to Szabadka than to any town on its own side of the border.
  expect(await placeOf({ gps_lat: '46.19', gps_lon: '19.62' })).toBe('Kiskunhalas HU 0')
  expect(await placeOf({ gps_lat: '46.11', gps_lon: '19.66' })).toBe('Szabadka RS 1')
  // Zero for both counts as no position: the device stays where it was last seen.
  expect(await placeOf({ gps_lat: '0', gps_lon: '0' })).toBe('Szabadka RS 1')
  // A city sent by name is taken as it is, without coordinates, and the country code is put in
  // capitals.
  expect(await placeOf({ gps_city: 'Bécs', gps_country: 'at' })).toBe('Bécs AT 1')
  const { members } = await owner.api('halvo_member_login_devices', { device_id: 'dev:owner' })
  expect(named(members, 'Réka')).toEqual({ name: 'Réka', devices: [], active_count: 0 })
  expect(named(members, 'Halvo')).toMatchObject({ devices: [{ current: 1 }] })
  const [device] = members[0].devices
  expect(device).toMatchObject({ city: 'Bécs', country: 'AT', foreign: 1, current: 0 })

  const kick = (target_member: string) =>
    owner.api('halvo_logout_member_device', { target_member, target_device_id: device.id })
  // The device exists but isn't Bence's, so it isn't found. This has to come before the real
  // sign-out, while the device is still there to be missed.
  expect(await kick('Bence')).toMatchObject({ ok: false, err: 'not_found' })
  const rest = await kick('Anna')
  // The owner's own session wasn't the one ended, hence 0. The answer brings the new list along.
  expect([rest.current_revoked, named(rest.members, 'Anna')]).toMatchObject([0, { active_count: 0 }])
  expect(await anna.api('state')).toMatchObject({ err: 'new_device_session_untrusted' })
})

test('a device that the owner has put out comes back with a code only', async () => {
  const eva = await site.signIn('Éva')
  await eva.api('active_client_touch', { device_id: 'dev:éva' })
  const [{ id }] = (await eva.api('my_login_devices')).devices
  await owner.api('halvo_logout_member_device', { target_member: 'Éva', target_device_id: id })
  // The device's cookie without any session, as a browser has it after its session is gone. The
  // name has an accent, which a cookie can't carry unencoded.
  const device = `kvd_qxchat_login_device_id_v456=${encodeURIComponent('dev:éva')}`
  // The password is right in both cases: the device is refused, whether it shows its old session
  // or only its own id.
  for (const cookie of [eva.cookie, device]) {
    expect(await enter('Éva', 'titok', '', cookie)).toMatchObject([401, expect.stringContaining('belépési kódot')])
  }
  // Without the cookie the same password works, so it is the device that is shut out and not the
  // account.
  expect((await enter('Éva', 'titok'))[0]).toBe(303)
  await owner.api('halvo_member_access_issue', { target_member: 'Éva', temporary_code: '24680' })
  // The code goes in the place of the password, with the new one beside it. After that the device
  // is accepted again with the password alone.
  expect((await enter('Éva', '24680', 'hosszabb', device))[0]).toBe(303)
  expect((await enter('Éva', 'hosszabb', '', device))[0]).toBe(303)
})

test('a code lets a member in once, to choose a password', async () => {
  const bence = await site.signIn('Bence')
  const [browser, signedOut] = [service.subscribe(), service.subscribe()]
  await bence.api('push_subscribe', { sub: browser.sub })
  const other = await site.signIn('Bence')
  await other.api('push_subscribe', { sub: signedOut.sub })
  // This browser subscribed and then signed out, so the code must not reach it: its count stays 0
  // below, and the overview counts one subscription.
  await other.api('logout')
  // The defaults are valid and `fields` comes last, so each refusal below is owed to the one field
  // that was changed.
  const issue = (fields: Record<string, unknown>) =>
    owner.api('halvo_member_access_issue', { target_member: 'Bence', temporary_code: '01234', email: '', ...fields })

  expect(await issue({ temporary_code: '1234' })).toMatchObject({ err: 'bad_code' })
  expect(await issue({ email: 'a@b' })).toMatchObject({ err: 'bad_email' })
  expect(await issue({ target_member: 'Halvo' })).toMatchObject({ err: 'self' })
  // One session is revoked although Bence had signed in twice: the other had already logged out.
  expect(await issue({ send_push: 1, send_email: 1, email: 'bence@pelda.hu' })).toEqual({
    ok: true,
    sent_push: 1,
    sent_email: 1,
    revoked_sessions: 1,
  })
  const [{ body }] = (await browser.got(1)) as [{ body: string }]
  expect(body).toContain('01234')
  expect(signedOut.asked).toBe(0)
  // An empty line parts the headers from the body, which is in base64 and must say the same as the
  // push.
  const mail = readFileSync(join(folder, 'bence@pelda.hu'), 'utf8')
  expect(Buffer.from(mail.split('\n\n')[1]!, 'base64').toString()).toBe(body)
  expect(await bence.api('state')).toMatchObject({ err: 'session_revoked' })
  const { members } = await owner.api('halvo_member_access_overview')
  expect(named(members, 'Halvo')).toBeUndefined()
  expect(named(members, 'Bence')).toEqual({
    name: 'Bence',
    display_name: 'Bence',
    email: 'bence@pelda.hu',
    push_count: 1,
    web_push_count: 1,
    fcm_count: 0,
    session_count: 0,
    temporary_active: 1,
  })

  expect(await enter('Bence', '99999')).toMatchObject([401, expect.stringContaining('Hibás')])
  expect(await enter('Bence', '01234')).toMatchObject([200, expect.stringContaining('name="new_password"')])
  // The word has five characters but six bytes in UTF-8, so its refusal shows that characters are
  // counted. Neither this nor the step before uses up the code.
  expect(await enter('Bence', '01234', 'rövid')).toMatchObject([200, expect.stringContaining('legalább 6 karakter')])
  expect((await enter('Bence', '01234', 'hosszabb'))[0]).toBe(303)
  // The password chosen a line earlier has used up the code, and it has replaced the old password
  // too.
  expect((await enter('Bence', '01234', 'harmadik'))[0]).toBe(401)
  expect((await enter('Bence', 'titok'))[0]).toBe(401)
  expect((await enter('Bence', 'hosszabb'))[0]).toBe(303)
  for (const secret of ['01234', 'hosszabb']) expect(site.output()).not.toContain(secret)
})

test('a code that nobody could be sent is handed over, and guessing ends it only for the guesser', async () => {
  const issue = () =>
    owner.api('halvo_member_access_issue', {
      target_member: 'Réka',
      temporary_code: '55555',
      send_push: 1,
      send_email: 1,
      email: 'nobody@pelda.hu',
    })
  // Réka has no subscription and the mail program refuses this address, so the code comes back for
  // the owner to pass on.
  expect(await issue()).toMatchObject({ sent_push: 0, sent_email: 0, manual_code: '55555' })
  expect(site.output()).toContain('ended with 68: Unknown host')
  // Nine wrong codes, 10000 to 10008, leave the right one working. Trying it without a new
  // password doesn't use it up. After the tenth miss it still works from another address.
  for (let code = 10_000; code < 10_009; code++) await enter('Réka', String(code))
  expect((await enter('Réka', '55555'))[0]).toBe(200)
  await enter('Réka', '10009')
  expect((await enter('Réka', '55555', '', '', '10.0.0.2'))[0]).toBe(200)
})

test('who is sent away is told so, and the core accounts stay', async () => {
  const anna = await site.signIn('Anna')
  const socket = await anna.socket()
  const { members } = await owner.api('halvo_ban_members_list')
  expect(members.map(({ name }: { name: string }) => name)).toEqual(['Anna', 'Bence', 'Éva', 'Réka'])
  const ban = async (name: string) => (await owner.api('halvo_ban_member', { name })).err
  // The owner is recognised in small letters too. Zolk and Halvo are also absent from the list
  // above.
  expect([await ban('Zolk'), await ban('halvo'), await ban('Senki')]).toEqual(['core_locked', 'self', 'not_found'])
  expect(await ban('Anna')).toBeUndefined()
  // Waits for the server to close the open socket; without that the test runs into its time limit.
  await socket.closed
  expect(await anna.api('state')).toEqual({
    ok: false,
    err: 'admin_removed',
    message: 'A fiókodat az oldal tulajdonosa törölte.',
  })
  // The browser still has the old cookie, and by that the login page can tell why the member is
  // out.
  const login = await anna.fetch('/chat/?force_login=1&session_expired=1&_=1')
  expect(await login.text()).toContain('A fiókodat az oldal tulajdonosa törölte.')
  expect((await enter('Anna', 'titok'))[0]).toBe(401)
})
