/** What all load by themselves, at each start and all day, stays light however much one member puts into it. */
import { expect, test } from 'vitest'
import { oneEachRound } from '../../site/server/ground/one-each-round.ts'
import { noteChangeForOthers } from '../../site/server/members/changes-for-others.ts'
import { anna, bence, reka, shareSite, type Answer, type SignedIn } from './server.ts'

shareSite()

const kilobytes = (answer: Answer) => Buffer.byteLength(JSON.stringify(answer)) / 1000

/** As the member's client asks. */
const stateOf = (member: SignedIn, fields: Answer = {}) => member.api('state', { brief_last: 1, ...fields })

/** Answers how it ended. */
async function tellStory(text: string, layers = 16): Promise<string> {
  const { stories_csrf } = await anna.api('state')
  const body = new FormData()
  const layer = { kind: 'text', text, x: 0.5, y: 0.5, scale: 1, rotation: 0 }
  body.set('file', new File(['GIF89a'], 'kép.gif'))
  body.set('audience', 'all')
  body.set('overlays', JSON.stringify(Array.from({ length: layers }, () => layer)))
  const headers = { 'X-Chat-Story-CSRF': stories_csrf }
  const answer: Answer = await (await anna.fetch('/chat/?api=story_create', { method: 'POST', body, headers })).json()
  return answer.ok ? 'shared' : answer.err
}

test('stories full of words end before the list of all is long, which comes once', async () => {
  expect(await tellStory('ő'.repeat(240))).toBe('shared')
  let ending = ''
  while (!ending || ending === 'shared') ending = await tellStory('ő'.repeat(240))
  expect(ending).toBe('too_many_layers')
  const list = await bence.api('story_list')
  expect(kilobytes(list)).toBeLessThan(110)

  const { story_fingerprint } = list
  expect(await bence.api('story_list', { story_fingerprint })).toEqual({ ok: true, unchanged: 1, story_fingerprint })
  const { stories_csrf } = await bence.api('state')
  await bence.fetch('/chat/?api=story_mark_viewed', {
    method: 'POST',
    body: JSON.stringify({ id: list.stories[0].id }),
    headers: { 'Content-Type': 'application/json', 'X-Chat-Story-CSRF': stories_csrf },
  })
  expect((await bence.api('story_list', { story_fingerprint })).stories[0]).toMatchObject({ seen: true })
})

test('of a long last message the list brings what a row shows', async () => {
  const { conversation_id } = await anna.api('create_group', { name: 'Csapat', members: ['Bence', 'Réka'] })
  const say = async (body: string, reply_to = 0) => {
    const { message } = await anna.api('send', { conversation_id, body, reply_to })
    const lastFor = async (fields: Answer) =>
      (await bence.api('state', fields)).conversations.find(({ id }: Answer) => id === conversation_id).last
    return { message, whole: await lastFor({}), brief: await lastFor({ brief_last: 1 }) }
  }
  // As long as the composer lets it be, and the answer to such a one.
  const story = await say('ő'.repeat(1200))
  const answer = await say('ű'.repeat(1200), story.message.id)
  for (const { brief, whole } of [story, answer]) expect(brief).toEqual(whole)

  // Each shows the same in its row, and is nothing that it was not.
  const words = 'Szia, 👩‍👩‍👧! '.repeat(200)
  const cases: [body: string, brief: RegExp][] = [
    [words, /^(Szia, 👩‍👩‍👧! ){15,}(Szia, )?…$/],
    ['👩‍👩‍👧'.repeat(500), /^(👩‍👩‍👧){30,}…$/],
    [`${' '.repeat(900)}${words}`, /^Szia, 👩‍👩‍👧! Szia/],
    [`[[gift:beer]]${' '.repeat(3000)}.`, /^\[\[gift:beer\]\]\s*…$/],
  ]
  for (const [body, expected] of cases) {
    const { message, whole, brief } = await say(body)
    expect(whole.body).toBe(message.body)
    expect(brief).toMatchObject({ id: message.id, sender: 'Anna', body: expect.stringMatching(expected), is_cut: 1 })
    expect(brief.body.length).toBeLessThan(310)
    expect(brief.body).not.toMatch(/\p{Cs}/u)
  }
  expect((await say(`${words} https://pelda.hu/`)).brief.link_url).toBe('https://pelda.hu/')

  // Changes of one conversation bring no more of it.
  const { state_fingerprint, state_probe } = await stateOf(bence)
  await say('x'.repeat(10_000))
  const changes = await stateOf(bence, { state_fingerprint, state_probe, state_changes: 1 })
  expect(changes.changed).toEqual([conversation_id])
  expect(kilobytes(changes)).toBeLessThan(3)

  // Nor do many together that are not so long.
  for (let group = 0; group < 40; group++) {
    const { conversation_id: id } = await anna.api('create_group', { members: ['Bence', 'Réka'] })
    await anna.api('send', { conversation_id: id, body: 'x'.repeat(2400) })
  }
  expect(kilobytes(await stateOf(bence))).toBeLessThan(130)
})

test('a conversation full of texts beyond the length of the message box opens with its newest', async () => {
  const { conversation_id } = await bence.api('create_private', { target: 'Réka' })
  const ask = { conversation_id, content_sync: 1, limit: 60 }
  const say = async ({ api }: SignedIn, body: string) => (await api('send', { conversation_id, body })).message.id
  for (let time = 0; time < 60; time++) await say(bence, 'ő'.repeat(1200))
  expect((await reka.api('messages', ask)).messages).toHaveLength(60)
  let newest
  for (let time = 0; time < 60; time++) newest = await say(time % 2 ? bence : reka, 'ő'.repeat(10_000))
  const { messages, has_more_before } = await reka.api('messages', ask)
  expect([messages.length, messages.at(-1).id, has_more_before]).toEqual([20, newest, 1])
  // Neither the device's copy nor what comes further up is longer, and both go on from there.
  const before = messages[0].id
  const older = await reka.api('messages', { conversation_id, before, limit: 320, archive_sync: 1 })
  expect([older.messages.length, older.messages.at(-1).id, older.has_more_before]).toEqual([20, before - 1, 1])
})

test('nobody waits behind all that one member asks for', async () => {
  const nextOwnRound = oneEachRound()
  const served: string[] = []
  const ask = (id: number, name: string) => nextOwnRound(id).then(() => served.push(name))
  await Promise.all([...Array.from({ length: 20 }, () => ask(1, 'Anna')), ask(2, 'Bence'), ask(3, 'Réka')])
  expect(served.slice(0, 4).toSorted()).toEqual(['Anna', 'Anna', 'Bence', 'Réka'])
  expect(served).toHaveLength(22)
})

test('changes after which everybody loads anew have an end for each member, which leaves the last one in place', async () => {
  const colours = ['hex_ff8a00', 'hex_008aff']
  const choose = (time: number) => anna.api('set_bubble_color', { color: colours[time % 2] })
  let chosen = 0
  while ((await choose(chosen)).ok) chosen++
  expect(chosen).toBe(200)
  expect((await bence.api('state')).bubble_colors.Anna).toBe(colours[1])

  const others: [action: string, fields: Answer][] = [
    ['save_profile', { name: 'Annus' }],
    ['toggle_availability', { visible: 0 }],
    ['toggle_incoming_calls', { enabled: 0 }],
    ['member_visibility_set', { members: ['Bence', 'Réka'], view: [], write: [] }],
  ]
  for (const [action, fields] of others) {
    const refused = { ok: false, err: 'too_many_changes', detail: expect.stringContaining('egy óra múlva') }
    expect(await anna.api(action, fields), action).toMatchObject(refused)
    expect(await reka.api(action, fields), action).toMatchObject({ ok: true })
  }
  expect(await anna.api('state')).toMatchObject({ me_display_name: 'Anna', my_availability_hidden: 0 })
})

test('changes for one member after the other end, too', () => {
  const anybody = 7
  for (let peerId = 1; peerId <= 2000; peerId++) noteChangeForOthers(anybody, { peerId })
  expect(() => noteChangeForOthers(anybody, { peerId: 1 })).toThrow('too_many_changes')
  noteChangeForOthers(anybody)
})

test('a week has an end of those whom one member brings into groups', async () => {
  const invite = async () => (await reka.api('create_group', { members: ['Anna', 'Bence'] })).conversation_id
  const conversation_id = await invite()
  const add = () => reka.api('add_group_members', { conversation_id, members: Array(1000).fill('Anna') })
  let added = 0
  while ((await add()).ok) added++
  expect(added).toBe(10)
  expect(await add()).toMatchObject({ err: 'forbidden', detail: expect.stringContaining('Ezen a héten') })
})

test('an answer to what everybody has liked brings the kinds of reactions, not all names', async () => {
  const { conversation_id } = await anna.api('create_group', { members: ['Bence', 'Réka'] })
  const { message } = await anna.api('send', { conversation_id, body: 'Megvan a vizsgám!' })
  const chosen = [
    [anna, 'heart'],
    [bence, 'like'],
    [reka, 'heart'],
  ] as const
  for (const [member, reaction] of chosen) await member.api('react', { message_id: message.id, reaction })
  await bence.api('send', { conversation_id, body: 'Gratulálok!', reply_to: message.id })
  for (const member of [anna, reka]) {
    const { messages } = await member.api('messages', { conversation_id })
    expect(messages[0].reactions).toEqual({ Anna: 'heart', Bence: 'like', Réka: 'heart' })
    // Their own is among them: a press on the quote shows it, and takes it back.
    expect(messages[1].reply.reactions).toEqual({ [member.name]: 'heart', Bence: 'like' })
  }
})

test('a reaction is one of those that members can choose', async () => {
  const { conversation_id } = await anna.api('create_private', { target: 'Réka' })
  const { message } = await anna.api('send', { conversation_id, body: 'Szia!' })
  const react = (reaction: unknown) => reka.api('react', { message_id: message.id, reaction })
  for (const unknown of ['a'.repeat(60), 'constructor', 'hea rt', '', ' heart'])
    expect(await react(unknown), String(unknown)).toMatchObject({ ok: false, err: 'bad_request' })
  expect(await react('heart_on_fire')).toMatchObject({ ok: true, reactions: { Réka: 'heart_on_fire' } })
})
