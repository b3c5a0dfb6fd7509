/** Personal reminders: each goes out once, by the open chat or by a push, and into the linked calendar. */
import Libsql from 'libsql'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { secretToken, startGoogle, type Google } from './google.ts'
import { startPushService, type PushService } from './push-service.ts'
import { startSite, until, type SignedIn, type TestSite } from './server.ts'

let service: PushService
let google: Google
let site: TestSite
let anna: SignedIn
let bence: SignedIn

beforeAll(async () => {
  service = await startPushService()
  google = await startGoogle()
  // Both helpers pass their settings to the site through NODE_OPTIONS. Spreading google.env alone
  // would lose the push service's, so the joined value stands after it.
  const NODE_OPTIONS = `${service.env.NODE_OPTIONS} ${google.env.NODE_OPTIONS}`
  site = await startSite({ env: { ...google.env, NODE_OPTIONS } })
  anna = await site.signIn('Anna')
  bence = await site.signIn('Bence')
})

afterAll(async () => {
  // The site stops first, while the services it may still be calling are there.
  await site.stop()
  service.close()
  google.close()
})

const now = () => Math.floor(Date.now() / 1000)

/** Whatever was given to a page or a push service has had its time. */
function letGo(changes = 'held_until = 0'): void {
  // Writes straight into the running site's database. There is no WHERE, so the reminders of every
  // member change, and the argument goes into the statement as it is.
  const db = new Libsql(join(site.dataFolder, 'chat.db'))
  db.exec(`UPDATE reminders SET ${changes}`)
  db.close()
}

test('an open chat is handed each reminder once', async () => {
  // A note of blanks is empty, 65 seconds ago is too late, and a date that cannot be read counts
  // as past. One second ago is still accepted below.
  for (const [fields, err] of [
    [{ note: ' ', remind_at: now() + 60 }, 'empty_note'],
    [{ note: 'Sátor', remind_at: now() - 65 }, 'past_time'],
    [{ note: 'Sátor', date: 'holnap', time: '' }, 'past_time'],
  ] as const) {
    expect((await anna.api('save_reminder', fields)).err).toBe(err)
  }
  // Without a time of the member's own, the site's clock counts: in summer two hours ahead.
  const summer = await anna.api('save_reminder', { note: 'Nyár', date: '2099-07-01', time: '09:30' })
  expect(summer.remind_at).toBe(Date.parse('2099-07-01T07:30Z') / 1000)

  const remind_at = now() - 1
  // A moment given outright wins over date and time: the reminder is listed with remind_at, not in
  // 2099.
  await anna.api('save_reminder', { note: 'Sátor', remind_at, date: '2099-01-01', time: '00:00' })
  const listed = async () => (await anna.api('reminders')).reminders
  const [first] = await listed()
  expect(first).toMatchObject({ note: 'Sátor', remind_at, sent_at: 0 })
  // Bence must not be able to delete what is Anna's. The next call still hands it out.
  await bence.api('delete_reminder', { id: first.id })
  const { due, next } = await anna.api('due_reminders')
  expect([due.map(({ id }: { id: number }) => id), next.note]).toEqual([[first.id], 'Nyár'])
  expect((await anna.api('due_reminders')).due).toEqual([])
  // What is still to come stands first.
  expect((await listed()).map(({ note }: { note: string }) => note)).toEqual(['Nyár', 'Sátor'])
  expect((await bence.api('reminders')).reminders).toEqual([])
})

test('a reminder whose answer got lost comes again, or by a push', async () => {
  const reka = await site.signIn('Réka')
  const due = async (...shown: number[]) => {
    const answer = await reka.api('due_reminders', { shown })
    return answer.due.map(({ id }: { id: number }) => id)
  }
  for (const note of ['Kenyér', 'Tej']) await reka.api('save_reminder', { note, remind_at: now() - 1 })
  // Both are handed out and held, so asking again at once gives nothing. When the hold has ended,
  // the page reports the bread as shown, and only the milk comes again.
  const [bread, milk] = await due()
  expect(await due()).toEqual([])
  letGo()
  expect(await due(bread)).toEqual([milk])
  const phone = service.subscribe()
  await reka.api('push_subscribe', { sub: phone.sub })
  // No page asks from here on, so the milk has to go out by a push, and the bread, already shown,
  // must not.
  letGo()
  expect(await phone.got(1)).toMatchObject([{ body: 'Tej' }])
  await until(async () => {
    const { reminders } = await reka.api('reminders')
    return reminders.every(({ sent_at }: { sent_at: number }) => sent_at)
  })
})

test('a closed chat is told by a push, muted or not', async () => {
  const phone = service.subscribe()
  await bence.api('push_subscribe', { sub: phone.sub })
  await bence.api('push_mute_set', { hours: 12 })
  await bence.api('save_reminder', { note: 'Anyát felhívni', remind_at: now() - 1 })
  // A page that nobody looks at leaves it to the push.
  const hidden = await bence.fetch('/chat/?api=due_reminders', { method: 'POST' })
  expect((await hidden.json()).due).toEqual([])
  const [push] = await phone.got(1)
  expect(push).toMatchObject({ kind: 'reminder', title: 'Pelorix emlékeztető', body: 'Anyát felhívni' })
  expect((await bence.api('due_reminders')).due).toEqual([])
  await until(async () => (await bence.api('reminders')).reminders[0].sent_at)
  // Otherwise this phone would go on taking Bence's pushes, and the refusal in the next test would
  // not leave his reminder unsent.
  await bence.api('push_unsubscribe', { endpoint: phone.sub.endpoint })
})

test('one that no push service takes is not called sent: it is tried again, and waits for the open chat', async () => {
  const phone = service.subscribe()
  phone.status = 403
  await bence.api('push_subscribe', { sub: phone.sub })
  await bence.api('save_reminder', { note: 'Gyógyszer', remind_at: now() - 1 })
  const hidden = async () => {
    const headers = { 'Content-Type': 'application/json' }
    const answer = await bence.fetch('/chat/?api=due_reminders', { method: 'POST', body: '{"shown":[]}', headers })
    return (await answer.json()).due.map(({ note }: { note: string }) => note)
  }
  expect(await hidden()).toEqual([])
  await until(() => phone.asked === 1)
  const first = async () => (await bence.api('reminders')).reminders[0]
  // The refused push was tried once but leaves sent_at at 0, so the reminder stays open.
  expect(await first()).toMatchObject({ note: 'Gyógyszer', sent_at: 0 })
  letGo()
  // Nor does a page in the background leave it to the push any more.
  expect(await hidden()).toEqual(['Gyógyszer'])

  phone.status = 201
  // The site was down when it was due, and the line came back after the site.
  letGo('held_until = 0, remind_at = remind_at - 86400, pushed_at = pushed_at - 3600')
  expect(await phone.got(1)).toMatchObject([{ body: 'Gyógyszer' }])
  await until(async () => (await first()).sent_at)
  expect((await bence.api('due_reminders')).due).toEqual([])
})

test('a device from which the member signs out between two tries is not told any more', async () => {
  // Each call is a new sign-in with a phone of its own, so Réka has two devices that can sign out
  // separately. The 503 makes the first try fail on both.
  const onDevice = async () => {
    const member = await site.signIn('Réka')
    const phone = Object.assign(service.subscribe(), { status: 503 })
    await member.api('push_subscribe', { sub: phone.sub })
    return { member, phone }
  }
  const [left, kept] = [await onDevice(), await onDevice()]
  await left.member.api('save_reminder', { note: 'Ajándék', remind_at: now() - 5 })
  await until(() => left.phone.asked && kept.phone.asked)
  // From now on either phone would accept, so only the logout can keep the left one silent. Its
  // count staying at 1 proves that no second try was made.
  left.phone.status = kept.phone.status = 201
  await left.member.api('logout')
  expect(await kept.phone.got(1)).toMatchObject([{ body: 'Ajándék' }])
  expect(left.phone.asked).toBe(1)
})

test('some hundred can wait for a member, no more', async () => {
  const reka = await site.signIn('Réka')
  // The index makes the notes differ, so none can pass for a repeat of another. Of 310 sent at
  // once ten are refused, so the limit of 300 holds for overlapping requests, too.
  const save = (_: unknown, at: number) => reka.api('save_reminder', { note: `${at}`, remind_at: now() + 3600 })
  const answers = await Promise.all(Array.from({ length: 310 }, save))
  expect(answers.filter(({ err }) => err === 'too_many_reminders')).toHaveLength(10)
})

test('a linked calendar has the reminders, too, and its key stays secret', async () => {
  const { url } = await anna.api('gcal_auth_url')
  const asked = new URL(url).searchParams
  const state = asked.get('state')!
  expect(asked.get('redirect_uri')).toBe(`${site.address}/google-calendar`)
  // Plays the browser's return from the consent page. The state was issued to Anna, whoever brings
  // it back.
  const comeBack = (member: SignedIn, code: string) =>
    member.fetch(`/google-calendar?${new URLSearchParams({ code, state })}`)
  const isLinked = async (member: SignedIn) => (await member.api('gcal_status')).connected
  // Somebody else's link would give them this calendar's reminders.
  await comeBack(bence, 'jo-kod')
  await comeBack(anna, 'rossz-kod')
  expect([await isLinked(anna), await isLinked(bence)]).toEqual([0, 0])
  expect((await anna.api('gcal_events')).err).toBe('not_connected')
  // The same state still works after the two failed attempts, so neither of them has used it up.
  expect((await comeBack(anna, 'jo-kod')).headers.get('location')).toBe('/chat/')
  expect(await anna.api('gcal_status')).toMatchObject({ configured: 1, connected: 1, google_email: 'anna@example.hu' })

  const remind_at = now() + 3600
  const save = () => anna.api('save_reminder', { note: 'Sátor', remind_at, gcal: 1 })
  // Browsers send again by themselves when a line breaks, and so do members.
  for (const { gcal } of [...(await Promise.all([save(), save()])), await save()]) expect(gcal).toEqual({ ok: true })
  expect((await anna.api('gcal_events', { days: 7, max: 30 })).events).toEqual([
    { summary: 'Sátor', start_at: remind_at, htmlLink: '' },
  ])
  // The soonest stands first, so this is the tent and not the summer of 2099.
  const [{ id }] = (await anna.api('reminders')).reminders
  await anna.api('delete_reminder', { id })
  expect(google.events).toEqual([])

  const files = readdirSync(site.dataFolder, { withFileTypes: true }).filter((entry) => entry.isFile())
  // Read as latin1, each byte becomes one character, so plain text inside a binary database can be
  // found. Finding the mail address proves that the search works before the key is looked for.
  const stored = files.map(({ name }) => readFileSync(join(site.dataFolder, name), 'latin1')).join()
  expect(stored).toContain('anna@example.hu')
  expect(stored + site.output()).not.toContain(secretToken)

  const answers = await Promise.all(Array.from({ length: 70 }, () => anna.api('gcal_events')))
  // Of seventy requests at once some must succeed, which leaves err undefined, and some must be
  // turned away as busy. If either kind were missing, the sets would differ.
  expect(new Set(answers.map(({ err }) => err))).toEqual(new Set([undefined, 'db_busy']))

  await anna.api('gcal_disconnect')
  // The disconnecting may answer before the key has been revoked, hence the waiting.
  await until(() => google.revoked.includes(secretToken))
  expect(await isLinked(anna)).toBe(0)
  expect((await save()).gcal).toEqual({ ok: false })
})
