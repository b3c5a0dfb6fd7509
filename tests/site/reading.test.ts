/*
 * Checks how the site records that messages were delivered and read, and who gets to know of it.
 * Everything happens on one site and mostly in one group of three, whose marks carry over from
 * test to test, so a test that counts unread messages first has them all read. Small helpers
 * write, mark and ask as a given member. Where something must not be announced, a further message
 * is sent: once it has reached a socket, the events before it are complete and can be counted.
 */
import { beforeAll, expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, type Answer, type SignedIn } from './server.ts'

shareSite()

/** Of all three. */
let cid: number

beforeAll(async () => {
  cid = (await anna.api('create_group', { name: 'Hárman', members: ['Bence', 'Réka'] })).conversation_id
})

const write = async (body: string, from = anna): Promise<number> =>
  (await from.api('send', { conversation_id: cid, body })).message.id
/**
 * Asks as Anna unless told otherwise, because only the author of a message learns who has read it.
 */
const status = (ids: number[], member = anna) => member.api('seen_status', { conversation_id: cid, ids: ids.join(',') })
/**
 * It is `consume_all` that marks everything; an empty list of ids alone marks nothing, as a later
 * test shows.
 */
const readAll = (member: SignedIn) =>
  member.api('mark_read_fast', { conversation_id: cid, message_ids: [], consume_all: 1 })
const unreadInList = async (member: SignedIn) =>
  (await member.api('state')).conversations.find(({ id }: Answer) => id === cid).unread

test('the status of a message names everybody, also when that is nobody any more', async () => {
  const id = await write('Jön valaki?')
  // Each asked id has its entry even when it is empty, so a client can tell "nobody" from "not
  // known".
  expect(await status([id])).toMatchObject({ seen: { [id]: [] }, delivered: { [id]: [] }, reactions: { [id]: {} } })

  const receipts = [{ conversation_id: cid, message_id: id }]
  await bence.api('delivery_ack', { recipient: 'bence', receipts })
  // Réka sends no receipt, yet she is listed under `delivered` below: whoever has read a message
  // has also got it.
  await readAll(reka)
  await bence.api('react', { message_id: id, reaction: 'heart', conversation_id: cid })
  const known = await status([id])
  expect(known).toMatchObject({
    delivered: { [id]: [{ name: 'Réka' }, { name: 'Bence' }] },
    reactions: { [id]: { Bence: 'heart' } },
  })
  // Bence is missing here, since neither his receipt nor his reaction counts as reading.
  expect(known.seen[id]).toEqual([{ name: 'Réka', at: expect.any(Number) }])

  await bence.api('react', { message_id: id, reaction: 'heart', conversation_id: cid })
  expect((await status([id])).reactions).toEqual({ [id]: {} })
  // Ids that the member does not have are left out, unlike these.
  expect(Object.keys((await status([id, id + 1000])).seen)).toEqual([String(id)])

  // A lean page leaves the fields out: an empty list would wipe what the client knows.
  const { messages } = await anna.api('messages', { conversation_id: cid, before: id + 1, limit: 1, lean: 1 })
  // Pages end before the given id, so `id + 1` with a limit of 1 yields just this message.
  expect(messages[0]).toMatchObject({ id, body: 'Jön valaki?' })
  for (const field of ['seen', 'delivered', 'reactions']) expect(messages[0]).not.toHaveProperty(field)
  // Nobody is shown who has read the messages of others.
  expect(await status([id], reka)).toMatchObject({ seen: { [id]: [] }, delivered: { [id]: [] } })
  // An opening has what stands under messages, so that nothing moves them later.
  await bence.api('react', { message_id: id, reaction: 'heart', conversation_id: cid })
  const opening = await anna.api('messages', { conversation_id: cid, lean: 1, open_anchor: 1, content_sync: 1 })
  // The reaction was taken back and has just been given again, so what was noted in `known` holds
  // once more.
  expect(opening.messages[0]).toMatchObject({ id, seen: known.seen[id], reactions: known.reactions[id] })
  // So has every other page; only authors are shown who has read a message.
  for (const archive_sync of [0, 1]) {
    // For Bence `seen` has to be missing and not empty, because he did not write the message.
    for (const [member, seen] of [
      [anna, known.seen[id]],
      [bence, undefined],
    ] as const) {
      const page = await member.api('messages', { conversation_id: cid, archive_sync })
      expect(page.messages[0]).toMatchObject({ id, reactions: known.reactions[id] })
      expect(page.messages[0].seen).toEqual(seen)
    }
  }
})

test('without a network a device still knows of hundreds of messages that they were read', async () => {
  const { conversation_id } = await anna.api('create_private', { target: 'Réka' })
  for (let time = 0; time < 100; time++) await anna.api('send', { conversation_id, body: `${time}.` })
  await reka.api('mark_read_fast', { conversation_id, consume_all: 1 })
  for (const archive_sync of [0, 1]) {
    const { messages } = await anna.api('messages', { conversation_id, archive_sync, limit: 320 })
    expect(messages.filter(({ seen }: Answer) => seen?.length === 1)).toHaveLength(100)
  }
})

test('one or all messages are marked, and nothing happens twice', async () => {
  // Sets the count to zero, so that the three messages below give exactly 3.
  await readAll(bence)
  const ids = [await write('egy'), await write('kettő'), await write('három')]
  const mark = (fields: Answer) => bence.api('mark_read_fast', { conversation_id: cid, ...fields })
  expect(await mark({ message_ids: [] })).toMatchObject({ unread: 3 })
  // The id is sent twice but counts once: 3 becomes 2, not 1.
  expect(await mark({ message_ids: [ids[1], ids[1]] })).toMatchObject({ unread: 2 })
  expect(await unreadInList(bence)).toBe(2)

  const [own, author, outsider] = [await bence.socket(), await anna.socket(), await reka.socket()]
  await readAll(bence)
  // Finds nothing left to mark, so it must not announce anything; the author's single `seen` event
  // below depends on that.
  await readAll(bence)
  await write('vége')
  for (const socket of [own, author, outsider]) await socket.next('message')
  expect(author.events.filter(({ kind }) => kind === 'seen')).toHaveLength(1)
  // Réka wrote none of these messages, so she is not told that Bence has read them.
  expect(outsider.events.filter(({ kind }) => kind === 'seen')).toEqual([])
  expect(await unreadInList(bence)).toBe(1)
})

test("a reader's other devices hear of it, the reading one does not have to", async () => {
  // Two sessions of the same member, since the site treats the session that reads differently from
  // the others.
  const [laptop, phone] = [await site.signIn('Bence'), await site.signIn('Bence')]
  const [reading, other] = [await laptop.socket(), await phone.socket()]
  await write('Olvasd el')
  await readAll(laptop)
  expect(await other.next('state')).toMatchObject({ cid })
  await write('Még egy')
  // Waits for both messages of this test; a `state` event caused by the reading between them would
  // have arrived before the second.
  await reading.next('message')
  await reading.next('message')
  expect(reading.events.filter(({ kind }) => kind !== 'message')).toEqual([])

  // A second socket of the reading session. This tab did not do the reading itself, so it has to
  // be told.
  const secondTab = await laptop.socket()
  await readAll(laptop)
  expect(await secondTab.next('state')).toMatchObject({ cid })
})

test('who shows no read marks reads unseen', async () => {
  const receipts = (read_receipts: number) =>
    reka.api('conversation_list_action', { conversation_id: cid, action: 'read_receipts', read_receipts })
  await receipts(0)
  const id = await write('Látod?')
  // Her own count drops to 0 as usual; only the mark for others is withheld.
  expect(await reka.api('messages', { conversation_id: cid, mark_read: 1 })).toMatchObject({
    unread: 0,
    read_mark_allowed: 0,
  })
  // That her device has got it is no secret.
  await reka.api('delivery_ack', { recipient: 'réka', receipts: [{ conversation_id: cid, message_id: id }] })
  expect(await status([id])).toMatchObject({ seen: { [id]: [] }, delivered: { [id]: [{ name: 'Réka' }] } })
  // Allowing the marks again does not reveal what was read while they were off.
  await receipts(1)
  expect((await status([id])).seen).toEqual({ [id]: [] })
})

test('a conversation that was marked unread by hand is read when it is opened', async () => {
  await readAll(bence)
  await bence.api('conversation_list_action', { conversation_id: cid, action: 'unread' })
  // No new message has come: the 1 stands for the mark set by hand, and reading has to clear that
  // as well.
  expect(await unreadInList(bence)).toBe(1)
  expect(await readAll(bence)).toMatchObject({ unread: 0 })
  expect(await unreadInList(bence)).toBe(0)
})

test('deliveries are noted once, for messages of others, and told to their senders', async () => {
  const [mine, hers] = [await write('tőlem', bence), await write('tőle', anna)]
  const [author, outsider] = [await anna.socket(), await reka.socket()]
  // Bence's own message, Anna's twice, and an id that does not exist. The request still succeeds,
  // and only Anna's message is noted, once.
  const receipts = [mine, hers, hers, 999_999].map((message_id) => ({ conversation_id: cid, message_id }))
  // A device may repeat its receipts when an answer got lost. The second round has to be accepted
  // but must not send Anna another `seen` event.
  for (const _ of [1, 2])
    expect(await bence.api('delivery_ack', { recipient: 'bence', receipts })).toEqual({ ok: true })
  expect((await status([mine], bence)).delivered).toEqual({ [mine]: [] })
  expect((await status([hers])).delivered).toEqual({ [hers]: [{ name: 'Bence' }] })
  await write('vége')
  for (const socket of [author, outsider]) await socket.next('message')
  expect(author.events.filter(({ kind }) => kind === 'seen')).toHaveLength(1)
  expect(outsider.events.filter(({ kind }) => kind === 'seen')).toEqual([])
  // Whoever joins later has their device load what was said before.
  await anna.api('remove_group_member', { conversation_id: cid, target: 'Réka' })
  await anna.api('add_group_members', { conversation_id: cid, members: ['Réka'] })
  // Réka's membership is newer than these messages, so her receipts for them are passed over.
  await reka.api('delivery_ack', { recipient: 'réka', receipts })
  expect((await status([hers])).delivered).toEqual({ [hers]: [{ name: 'Bence' }] })
  // `recipient` names the account for which the device collected the receipts. If another one is
  // signed in by now, they are refused instead of being noted under the wrong name.
  expect(await bence.api('delivery_ack', { recipient: 'anna', receipts })).toMatchObject({
    ok: false,
    err: 'account_changed',
  })
})
