import { beforeAll, describe, expect, test } from 'vitest'
import { anna, bence, reka, shareSite, type Answer } from './server.ts'

shareSite()

/** A conversation of all three, with this many messages of Bence. */
async function conversation(count: number): Promise<{ cid: number; ids: number[] }> {
  const name = crypto.randomUUID().slice(0, 20)
  const { conversation_id: cid } = await anna.api('create_group', { name, members: ['Bence', 'Réka'] })
  const ids: number[] = []
  for (let n = 1; n <= count; n++) ids.push(await write(cid, `${n}.`))
  return { cid, ids }
}

const write = async (cid: number, body: string, from = bence): Promise<number> =>
  (await from.api('send', { conversation_id: cid, body })).message.id
const load = (cid: number, fields: Answer = {}, member = anna) =>
  member.api('messages', { conversation_id: cid, limit: 4, ...fields })
const idsOf = (answer: Answer): number[] => answer.messages.map((message: Answer) => message.id)

describe('which messages a page holds', () => {
  let cid: number
  let ids: number[]
  /** The version of which the client held the first six. */
  let atSix: string

  beforeAll(async () => {
    ;({ cid, ids } = await conversation(6))
    atSix = (await load(cid)).content_change_key
    for (let n = 7; n <= 10; n++) ids.push(await write(cid, `${n}.`))
  })

  interface Case {
    asked: Answer
    from: number
    to: number
    mode?: string
    floor?: number
    before: 0 | 1
    after: 0 | 1
  }
  // Messages by their number, 1 to 10. "base" stands for the version with six.
  const cases: Record<string, Case> = {
    'the newest': { asked: {}, from: 7, to: 10, before: 1, after: 0 },
    'before one': { asked: { before: 5 }, from: 1, to: 4, before: 0, after: 1 },
    'after one': { asked: { after: 3 }, from: 4, to: 7, before: 1, after: 1 },
    'up to a ceiling': {
      asked: { content_sync: 1, after: 3, snapshot_ceiling: 6 },
      from: 4,
      to: 6,
      before: 1,
      after: 0,
    },
    'the rest of a long page': {
      asked: { content_sync: 1, content_tail: 1, after: 8 },
      from: 9,
      to: 10,
      before: 1,
      after: 0,
    },
    'an empty screen': { asked: { content_sync: 1 }, from: 7, to: 10, mode: 'snapshot', before: 1, after: 0 },
    'all that is on screen': {
      asked: { content_sync: 1, content_floor: 3 },
      from: 3,
      to: 10,
      mode: 'snapshot',
      floor: 3,
      before: 1,
      after: 0,
    },
    'what was added since a version': {
      asked: { content_sync: 1, after: 8, content_base: 'base', content_base_id: 6, content_floor: 2 },
      from: 7,
      to: 10,
      mode: 'delta',
      before: 1,
      after: 0,
    },
    'no version to trust': {
      asked: { content_sync: 1, after: 8, content_floor: 5 },
      from: 5,
      to: 10,
      mode: 'reconcile',
      floor: 5,
      before: 1,
      after: 0,
    },
    'a version from before clearing': {
      asked: { content_sync: 1, after: 8, content_base: 'm:6:c:3', content_base_id: 6 },
      from: 7,
      to: 10,
      mode: 'reconcile',
      before: 1,
      after: 0,
    },
    'a version that never was': {
      asked: { content_sync: 1, after: 8, content_base: 'm:999:c:0', content_base_id: 6 },
      from: 7,
      to: 10,
      mode: 'reconcile',
      before: 1,
      after: 0,
    },
  }

  test.each(Object.entries(cases))('%s', async (_, { asked, from, to, mode, floor, before, after }) => {
    const fields = { ...asked }
    for (const name of ['before', 'after', 'snapshot_ceiling', 'content_floor', 'content_base_id']) {
      if (fields[name]) fields[name] = ids[fields[name] - 1]
    }
    if (fields.content_base === 'base') fields.content_base = atSix
    const answer = await load(cid, fields)
    expect(idsOf(answer)).toEqual(ids.slice(from - 1, to))
    expect(answer).toMatchObject({ has_more_before: before, has_more_after: after })
    expect(answer.content_mode).toBe(mode)
    expect(answer.content_floor).toBe(floor && ids[floor - 1])
  })

  test('an edit makes older versions worthless, a read or a reaction does not', async () => {
    const base = (await load(cid)).content_change_key
    const asked = { content_sync: 1, after: ids[9]!, content_base: base, content_base_id: ids[9]! }
    await load(cid, { mark_read: 1 })
    await anna.api('react', { message_id: ids[9], reaction: 'heart', conversation_id: cid })
    expect(await load(cid, asked)).toMatchObject({ content_mode: 'delta', messages: [] })
    await bence.api('edit_message', { message_id: String(ids[1]), body: 'másképp' })
    expect(await load(cid, asked)).toMatchObject({ content_mode: 'reconcile' })
  })
})

test('every change gives the same new version everywhere, and a newest id that the member really has', async () => {
  const { cid, ids } = await conversation(5)
  const changes: Record<string, () => Promise<unknown>> = {
    send: () => write(cid, 'még egy'),
    edit: () => bence.api('edit_message', { message_id: ids[0], body: 'másképp' }),
    'delete the newest': async () =>
      bence.api('delete_message', { message_id: idsOf(await load(cid)).at(-1), marker_delete: 0 }),
    'delete its marker': async () =>
      bence.api('delete_message', { message_id: idsOf(await load(cid)).at(-1), marker_delete: 1 }),
    'hide the newest': async () =>
      anna.api('delete_self', { message_id: idsOf(await load(cid)).at(-1), marker_delete: 0 }),
    clear: () => anna.api('clear_conversation_for_me', { conversation_id: cid, clear_actor: 'anna' }),
    'send after that': () => write(cid, 'és még egy'),
  }
  const keys = new Set<string>()
  for (const [name, change] of Object.entries(changes)) {
    await change()
    for (const member of [anna, bence]) {
      const [state, probe, messages] = await Promise.all([
        member.api('state'),
        member.api('conversation_probe', { conversation_id: cid }),
        load(cid, {}, member),
      ])
      const row = state.conversations.find(({ id }: Answer) => id === cid)
      const key = messages.content_change_key
      expect([row.content_change_key, probe.content_change_key], name).toEqual([key, key])
      const newest = idsOf(messages).at(-1) ?? 0
      expect([messages.content_last_message_id, probe.last_message_id], name).toEqual([newest, newest])
      expect(row.cleared_last_id).toBe(messages.cleared_last_id)
      if (member === anna) keys.add(key)
    }
  }
  expect(keys.size).toBe(Object.keys(changes).length)
})

test('an opening that marks three times learns each time what was unread before', async () => {
  const { cid, ids } = await conversation(5)
  const first = await anna.api('mark_read_fast', { conversation_id: cid, message_ids: [], consume_all: 1 })
  const second = await load(cid, { content_sync: 1, open_anchor: 1, mark_read: 1, limit: 2 })
  const third = await anna.api('mark_read_fast', { conversation_id: cid, message_ids: ids })
  for (const answer of [first, second, third]) expect(answer).toMatchObject({ unread: 0, first_unread_id: ids[0] })
  expect(idsOf(second)).toEqual(ids)
  expect(second.messages.every((message: Answer) => message.was_unread_for_me === 1)).toBe(true)

  // Loading without being there marks nothing, and neither does a copy for the archive.
  expect(await load(cid, {}, reka)).toMatchObject({ unread: 5, marked_read: 0 })
  expect(await load(cid, { mark_read: 1, archive_sync: 1 }, reka)).toMatchObject({ unread: 5, marked_read: 0 })
})

test('hundreds of unread messages open at the first one and follow without a hole', async () => {
  const { cid } = await conversation(0)
  const ids: number[] = []
  for (let n = 0; n < 10; n++) ids.push(await write(cid, 'régi', anna))
  const unread = await Promise.all(Array.from({ length: 430 }, (_, n) => write(cid, `${n}`)))
  ids.push(...unread.toSorted((a, b) => a - b))

  const page = await load(cid, { content_sync: 1, open_anchor: 1, mark_read: 1, limit: 40 })
  const loaded = idsOf(page)
  expect(loaded).toHaveLength(400)
  expect(page).toMatchObject({ has_more_after: 1, unread_snapshot_last_id: ids.at(-1), content_mode: 'snapshot' })
  expect(loaded.indexOf(page.first_unread_id)).toBeGreaterThan(0)

  const late = await write(cid, 'közben jött')
  for (let more = 1; more;) {
    const next = await load(cid, {
      content_sync: 1,
      content_tail: 1,
      after: loaded.at(-1),
      snapshot_ceiling: page.unread_snapshot_last_id,
      limit: 40,
    })
    loaded.push(...idsOf(next))
    more = next.has_more_after
  }
  expect(loaded).toEqual(ids.slice(ids.indexOf(loaded[0]!)))
  expect(loaded).not.toContain(late)
})

test("nobody reads, marks or changes in others' conversations", async () => {
  const { conversation_id: cid } = await anna.api('create_private', { target: 'Bence' })
  const id = await write(cid, 'titok')
  const attempts: [string, Answer][] = [
    ['messages', { conversation_id: cid }],
    ['mark_read_fast', { conversation_id: cid, message_ids: [id] }],
    ['seen_status', { conversation_id: cid, ids: id }],
    ['conversation_media_list', { conversation_id: cid, kind: 'links' }],
    ['clear_conversation_for_me', { conversation_id: cid }],
    ['send', { conversation_id: cid, body: 'itt vagyok' }],
    ['react', { message_id: id, reaction: 'heart' }],
    ['edit_message', { message_id: id, body: 'más' }],
    ['delete_message', { message_id: id, marker_delete: 0 }],
    ['delete_self', { message_id: id, marker_delete: 0 }],
  ]
  for (const [action, fields] of attempts) {
    expect(await reka.api(action, fields), action).toEqual({ ok: false, err: 'forbidden', detail: expect.any(String) })
  }
  // A message cannot be reached through a conversation of one's own either.
  const own = (await reka.api('create_self', {})).conversation.id
  expect((await reka.api('seen_status', { conversation_id: own, ids: id })).seen).toEqual({})
  await reka.api('delivery_ack', { recipient: 'réka', receipts: [{ conversation_id: own, message_id: id }] })
  const { messages } = await bence.api('messages', { conversation_id: cid })
  expect(messages).toMatchObject([{ id, body: 'titok', seen: [], delivered: [], reactions: {} }])
})
