/** The room of the website's notices: who sees it, who writes there, and whom it may disturb. */
import Libsql from 'libsql'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPushService, type PushService } from './push-service.ts'
import { startSite, type SignedIn, type TestSite } from './server.ts'

let service: PushService
let site: TestSite
let halvo: SignedIn
let anna: SignedIn
let bence: SignedIn

beforeAll(async () => {
  // The push service comes first, because its `env` is handed to the site at the start.
  service = await startPushService()
  site = await startSite({ env: service.env, members: ['Anna', 'Bence', 'Halvo'] })
  ;[halvo, anna, bence] = await Promise.all([site.signIn('Halvo'), site.signIn('Anna'), site.signIn('Bence')])
})

afterAll(async () => {
  // Either may be unset if the setup failed, hence the question marks: a second error here would
  // only cover up the first.
  await site?.stop()
  service?.close()
})

/**
 * Asks for a fresh state at each call, so a change of rights shows at once. For a member whose
 * state doesn't list the room it gives undefined, which the tests read as not seeing it.
 */
const roomOf = async (member: SignedIn) =>
  (await member.api('state')).conversations.find(({ name }: { name: string }) => name === 'Weboldal értesítések')

test('everybody reads there; its owner keeps members out, or lets them write', async () => {
  const room = await roomOf(halvo)
  expect(room).toMatchObject({ type: 'common', created_by: 'system:web_notifications', my_can_write: 1 })
  // It is in nobody's way before the first notice.
  expect(await roomOf(anna)).toBeUndefined()
  const of = { conversation_id: room.id }
  expect(await halvo.api('conversation_visibility_get', of)).toEqual({
    ok: true,
    members: ['Anna', 'Bence', 'Halvo'],
    access: ['Anna', 'Bence', 'Halvo'].map((name) => ({ name, can_view: 1, can_write: name === 'Halvo' ? 1 : 0 })),
  })
  await halvo.api('send', { ...of, body: 'Megnyitottunk!' })
  expect(await roomOf(anna)).toMatchObject({ unread: 1, my_can_write: 0 })

  const lists = { ...of, view: ['Halvo', 'Anna', 'Bence'], write: ['Halvo', 'Anna'] }
  expect(await halvo.api('conversation_visibility_set', lists)).toEqual({ ok: true })
  expect([(await roomOf(anna)).my_can_write, (await roomOf(bence)).my_can_write]).toEqual([1, 0])
  expect(await bence.api('send', { ...of, body: 'Én is!' })).toMatchObject({ ok: false, err: 'readonly' })
  // Anna may write by now, but that gives her no say over the room itself: renaming it and
  // touching its lists are refused.
  expect(await anna.api('rename_conversation', { ...of, name: 'Enyém' })).toMatchObject({ err: 'forbidden' })
  for (const action of ['get', 'set']) {
    expect(await anna.api(`conversation_visibility_${action}`, lists)).toMatchObject({ ok: false, err: 'forbidden' })
  }

  // The notices have a mute of their own.
  const phone = service.subscribe()
  await bence.api('push_subscribe', { sub: phone.sub })
  const { web_notify_mute_until } = await bence.api('web_notify_mute_set', { mute: 1 })
  expect((await bence.api('state')).web_notify_mute_until).toBe(web_notify_mute_until)
  // Sent during the mute and before the one that may be heard: had it been pushed, it would stand
  // first in the list below.
  await anna.api('send', { ...of, body: 'csendben' })
  expect(await bence.api('web_notify_mute_set', { mute: 0 })).toEqual({ ok: true, web_notify_mute_until: 0 })
  await anna.api('send', { ...of, body: 'Új album' })
  expect(await phone.got(1)).toMatchObject([
    { kind: 'web_notify', title: 'Weboldal értesítések', body: 'Anna: Új album' },
  ])

  // Everybody sees who has read them.
  const device = await halvo.socket()
  // Bence reads only once Halvo's socket stands, so that the event has somewhere to arrive.
  await bence.api('mark_read_fast', { ...of, consume_all: 1 })
  expect(await device.next('seen')).toMatchObject({ cid: room.id })

  // Each has very many readers: an opening brings those of what it shows first, the newest and the first unread one.
  for (let n = 0; n < 60; n++) await halvo.api('send', { ...of, body: `${n}.` })
  // Gives all sixty a reader. Otherwise `seen` could be missing below merely because nobody had
  // read them.
  await bence.api('mark_read_fast', { ...of, consume_all: 1 })
  const opening = { ...of, lean: 1, open_anchor: 1, content_sync: 1 }
  const { messages, first_unread_id } = await anna.api('messages', opening)
  const withReaders = messages.filter(({ seen }: { seen?: unknown }) => seen)
  expect(withReaders.map(({ id }: { id: number }) => id)).toEqual(
    expect.arrayContaining([first_unread_id, messages.at(-1).id]),
  )
  // The check above would also pass if every message brought its readers. This one sets the limit:
  // of 40 messages 19 may have them, 20 may not.
  expect(withReaders.length).toBeLessThan(messages.length / 2)

  // What an editor sends that never loaded.
  expect(await halvo.api('conversation_visibility_set', { ...of, view: [], write: [] })).toMatchObject({ ok: false })
  // An empty `write` is accepted as long as `view` names somebody. Halvo can write even so, and
  // Bence, left out of `view`, loses the room.
  await halvo.api('conversation_visibility_set', { ...of, view: ['Halvo', 'Anna'], write: [] })
  expect([(await roomOf(halvo)).my_can_write, await roomOf(bence)]).toEqual([1, undefined])
  // A start may add readers, as the next test shows, so the owner's choice has to outlive one:
  // Bence must not come back.
  await site.restart()
  expect([(await roomOf(anna)).my_can_write, await roomOf(bence)]).toEqual([0, undefined])
})

test('who comes later reads there, and who was on a site of before, unless the owner had chosen', async () => {
  // Kept in a variable because a member is added to it further down, before a restart that has to
  // know of her.
  const env = { CHAT_MEMBERS: ['Halvo', 'Anna', 'Bence'].map((name) => `${name}:titok`).join(',') }
  const old = await startSite({ env })
  const owner = await old.signIn('Halvo')
  const { id } = await roomOf(owner)
  const readers = async () => {
    const { access } = await owner.api('conversation_visibility_get', { conversation_id: id })
    return access.map(({ name }: { name: string }) => name).sort()
  }
  /** As an older release has left it. */
  const leaveOnly = (...names: string[]) => {
    const db = new Libsql(join(old.dataFolder, 'chat.db'))
    // The table and its migration records go together, so that the next start takes the subject
    // for one not yet migrated.
    db.exec(`DROP TABLE kept_from_notices; DELETE FROM migrations WHERE subject = 'notices'`)
    // For Halvo and Anna this ends in `name IN ('Halvo', 'Anna')`, so the deletion spares these
    // two and takes everybody else out of the room.
    const others = `member_id NOT IN (SELECT id FROM members WHERE name IN ('${names.join("', '")}'))`
    db.exec(`DELETE FROM participants WHERE conversation_id = ${id} AND ${others}`)
    db.close()
  }
  // With the owner alone in the room nothing tells of a choice, so the start lets everybody in.
  await old.restart(() => leaveOnly('Halvo'))
  expect(await readers()).toEqual(['Anna', 'Bence', 'Halvo'])
  env.CHAT_MEMBERS += ',Zsófi:titok'
  // Anna beside the owner counts as a choice: Bence, who was left out, stays out, while Zsófi, who
  // is new, gets in.
  await old.restart(() => leaveOnly('Halvo', 'Anna'))
  expect(await readers()).toEqual(['Anna', 'Halvo', 'Zsófi'])
  await old.stop()
})
