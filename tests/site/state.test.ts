/*
 * Checks what the `state` request tells a member about conversations, settings, friends and
 * colours, and that related requests agree with it. Most tests share one site, whose conversations
 * and settings stay from test to test, so they look up rows by id with `rowOf` rather than by
 * place. `talk` brings a conversation with a message into being, after which one member acts and
 * the states of both sides are read. The demo community needs a site of its own, as it answers by
 * itself.
 */
import Libsql from 'libsql'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { anna, bence, shareSite, site, startSite, type Answer, type SignedIn } from './server.ts'

shareSite({ members: ['Anna', 'Bence', 'Réka', 'constructor'] })

/**
 * What a client sends back to say which state it holds.
 */
const tokens = ({ state_fingerprint, state_probe }: Answer) => ({ state_fingerprint, state_probe })
/**
 * Gives undefined for a conversation that is not listed, which several tests expect.
 */
const rowOf = (state: Answer, id: number): Answer => state.conversations.find((row: Answer) => row.id === id)

/**
 * Can be called again for the same pair: `create_private` then returns the conversation they
 * already have. The random nonce keeps two equal texts from passing for one message sent twice.
 */
async function talk(from: SignedIn, target: string, body = 'Szia!'): Promise<number> {
  const { conversation_id } = await from.api('create_private', { target })
  expect(await from.api('send', { conversation_id, body, client_nonce: `n${Math.random()}` })).toMatchObject({
    ok: true,
  })
  return conversation_id
}

test('"unchanged" is only for those who hold this very state', async () => {
  const full = await anna.api('state')
  expect(full).toMatchObject({ me: 'Anna', friends_supported: 1, friendships: { Bence: 'accepted' } })
  // Besides `unchanged`, the tokens have to come back as they were sent.
  expect(await anna.api('state', tokens(full))).toMatchObject({ ok: true, unchanged: 1, ...tokens(full) })
  // Without a fingerprint the client holds nothing, whatever else it sends.
  expect(await anna.api('state', { state_probe: full.state_probe })).toMatchObject({ me: 'Anna' })
  // The page of one member, and then somebody else signs in beside it.
  expect(await bence.api('state', tokens(full))).toMatchObject({ me: 'Bence' })
  // The server has forgotten its counts, the content is the same.
  await site.restart()
  // Tokens from before the restart still count, so the fingerprint can't hang on anything that
  // only the running server knew.
  expect(await anna.api('state', tokens(full))).toMatchObject({ unchanged: 1 })

  await talk(bence, 'Anna')
  const changed = await anna.api('state', tokens(full))
  // A single conversation is right only while nothing else on the shared site has made one for
  // Anna, so this test has to stay the first.
  expect(changed.conversations).toHaveLength(1)
  expect(changed.state_fingerprint).not.toBe(full.state_fingerprint)
})

test('who writes and who is there leaves the fingerprint alone', async () => {
  const id = await talk(anna, 'Bence')
  const before = await anna.api('state')
  await bence.api('typing', { conversation_id: id, typing: 1 })
  // A sign-in and a ping change who is there, while the typing above changes who writes. Neither
  // may make clients fetch the list again.
  await site.signIn('Réka').then((reka) => reka.api('ping'))
  expect(await anna.api('state', tokens(before))).toMatchObject({ unchanged: 1 })
  // Asked without tokens to get the rows: the typing member shows there although the fingerprint
  // is the same.
  const after = await anna.api('state')
  expect(rowOf(after, id).typing).toEqual(['Bence'])
  expect(after.state_fingerprint).toBe(before.state_fingerprint)
  expect(await anna.api('typing_overview')).toMatchObject({ typing: { [id]: ['Bence'] } })
})

test('a private conversation is one for each pair and is listed once it has a message', async () => {
  // The small letter still finds Réka. The answer repeats the target as it was asked and gives the
  // real name among the members.
  const made = await anna.api('create_private', { target: 'réka' })
  expect(made).toMatchObject({ ok: true, target: 'réka', members: ['Anna', 'Réka'], my_can_write: 1 })
  const reka = await site.signIn('Réka')
  // Asked from the other side, the pair leads to the same conversation and not to a second one.
  expect((await reka.api('create_private', { target: 'Anna' })).conversation_id).toBe(made.conversation_id)
  const state = await reka.api('state')
  expect(rowOf(state, made.conversation_id)).toBeUndefined()
  // The channel is there before the conversation is listed, so its first message can already be
  // heard.
  expect(state.realtime_channels[made.conversation_id]).toMatch(/^[\w-]{40,64}$/)

  await talk(reka, 'Anna', 'Itt vagyok')
  const row = rowOf(await anna.api('state'), made.conversation_id)
  expect(row).toMatchObject({
    type: 'private',
    unread: 1,
    my_can_write: 1,
    last: { sender: 'Réka', body: 'Itt vagyok' },
  })
  expect(row.last.conversation_id).toBe(made.conversation_id)
  expect(await anna.api('create_private', { target: 'Senki' })).toMatchObject({ ok: false, err: 'not_found' })

  // What was taken back has left a marker, which both still see.
  await reka.api('delete_message', { message_id: row.last.id })
  const emptied = rowOf(await anna.api('state'), made.conversation_id)
  // The row itself must still be there: without it the first value would be undefined and not 0.
  expect([emptied?.unread, emptied?.last]).toEqual([0, undefined])
  // Clearing is what takes the row with the marker out of Anna's list.
  await anna.api('clear_conversation_for_me', { conversation_id: made.conversation_id })
  expect(rowOf(await anna.api('state'), made.conversation_id)).toBeUndefined()
})

test('state, probe and messages tell the same version', async () => {
  const id = await talk(anna, 'Bence', 'Melyik változat?')
  const row = rowOf(await bence.api('state'), id)
  // All three answers are asked by Bence with nothing written in between, so any difference comes
  // from how they are made.
  const probe = await bence.api('conversation_probe', { conversation_id: id })
  const page = await bence.api('messages', { conversation_id: id, limit: 40 })
  // Pins the form of the key; the two checks after it compare the whole text, as clients can tell
  // a new version only by a key that differs.
  expect(row.content_change_key).toMatch(/^m:\d+:c:0$/)
  expect(probe.content_change_key).toBe(row.content_change_key)
  expect(page.content_change_key).toBe(row.content_change_key)
  expect(probe.message_change_key).toBe(row.message_change_key)
  expect(probe.last_message_id).toBe(row.last.id)
  expect(page.content_last_message_id).toBe(row.last.id)
})

test('a group begins with a title, passes its rights on and outlives its maker', async () => {
  const wanted = { name: '', members: ['Bence', 'Réka'] }
  const { conversation_id: id } = await anna.api('create_group', wanted)
  // The same again after a time-out is the same group.
  expect((await anna.api('create_group', wanted)).conversation_id).toBe(id)
  // Only the maker may delete the group at first. The title expected below has Anna's name in it
  // too, though `wanted` lists just the other two.
  expect(rowOf(await anna.api('state'), id)).toMatchObject({ can_delete_group: 1, can_manage_group_members: 1 })
  expect(rowOf(await bence.api('state'), id)).toMatchObject({ name: 'Anna, Bence, Réka', can_delete_group: 0 })

  expect(await anna.api('leave_group', { conversation_id: id })).toMatchObject({ ok: true })
  expect(rowOf(await anna.api('state'), id)).toBeUndefined()
  // Managing the members has passed to somebody who stayed; with nobody holding that right, the
  // group could no longer change.
  expect(rowOf(await bence.api('state'), id)).toMatchObject({ members: ['Bence', 'Réka'], can_manage_group_members: 1 })
  // The maker counts once, in whatever case the name is written, so this would be a group of two.
  expect(await anna.api('create_group', { name: 'Ketten', members: ['Bence', 'anna'] })).toMatchObject({ ok: false })
})

test('what a member sets for a conversation is their own; only a block reaches the other side', async () => {
  const id = await talk(anna, 'Bence')
  const act = (action: string, more = {}) =>
    anna.api('conversation_list_action', { conversation_id: id, action, ...more })
  expect(await act('archive', { archived: 1 })).toMatchObject({ ok: true, my_archived: 1 })
  expect(await act('mute', { muted: 1 })).toMatchObject({ muted: 1, conversation_push_mute_until: 4102444800 })
  expect(await act('mute', { muted: 0 })).toMatchObject({ muted: 0, conversation_push_mute_until: 0 })
  // Anna wrote the last message herself, so this 1 comes from the mark alone.
  expect(await act('unread')).toMatchObject({ unread: 1 })
  expect(await act('pin')).toMatchObject({ my_is_pinned: 1 })
  // The pin has put it at the head of the whole list.
  expect((await anna.api('state')).conversations[0].id).toBe(id)
  // Read from the other side after all four settings: none of them shows there.
  expect(rowOf(await bence.api('state'), id)).toMatchObject({ my_archived: 0, my_is_pinned: 0, my_can_write: 1 })

  // A repeat with the wanted value changes nothing, without one it would undo the first.
  for (let i = 0; i < 2; i++)
    expect(await act('block', { blocked: 1 })).toMatchObject({ my_blocked: 1, my_can_write: 0 })
  // Neither side can write now, and each state tells whose block it is.
  expect(rowOf(await bence.api('state'), id)).toMatchObject({ my_blocked: 0, my_blocked_by_other: 1, my_can_write: 0 })
  expect(await bence.api('send', { conversation_id: id, body: 'Hahó' })).toMatchObject({ ok: false, err: 'blocked' })
  // Without a value the action turns the setting round, here from blocked to open.
  expect(await act('block')).toMatchObject({ my_blocked: 0, my_can_write: 1 })
  // Every plain object inherits a `constructor`, so a careless lookup of the action by name would
  // find a function.
  expect(await act('constructor')).toMatchObject({ ok: false, err: 'bad_request' })
})

test('own settings come back in the state', async () => {
  expect(await anna.api('chat_font_size_set', { size: 3 })).toMatchObject({ ok: true })
  expect(await anna.api('toggle_incoming_calls', { enabled: 0 })).toMatchObject({ incoming_calls_enabled: 0 })
  expect(await anna.api('toggle_availability', { visible: 0 })).toMatchObject({ availability_hidden: 1 })
  // The state has to confirm what the three answers said, under its own field names.
  expect(await anna.api('state')).toMatchObject({
    chat_font_size: 3,
    my_incoming_calls_enabled: 0,
    my_availability_hidden: 1,
  })
  const seen = await bence.api('presence_overview')
  // Both lists are joined, because a hidden member must not be given away by a last visit either.
  expect(Object.keys({ ...seen.online, ...seen.last_seen })).not.toContain('Anna')
  // As with the block, a request without a value turns it round: hidden before, visible now.
  expect(await anna.api('toggle_availability')).toMatchObject({ visible: 1 })
  expect((await bence.api('presence_overview')).online).toHaveProperty('Anna')
})

test("everybody sees a member's new colour", async () => {
  const color = 'hex_ff8a00'
  const answer = await anna.api('set_bubble_color', { color })
  expect(answer).toMatchObject({ ok: true, color, bubble_colors: { Anna: color } })
  // Characters that could end a rule in a style sheet are refused, as every member's page gets
  // these colours.
  expect(await anna.api('set_bubble_color', { color: 'red;}' })).toMatchObject({ ok: false, err: 'bad_request' })
  // Bence gets the whole table, equal to the one Anna was answered with.
  expect((await bence.api('state')).bubble_colors).toEqual(answer.bubble_colors)
  // Who has chosen none has one all the same, which is not the neighbour's.
  expect(new Set(Object.values(answer.bubble_colors)).size).toBeGreaterThan(1)
})

test('a name that every object knows is a name like others', async () => {
  const member = await site.signIn('constructor')
  const state = await member.api('state')
  expect(state.me).toBe('constructor')
  // `hasOwn` is needed, since `in` would find the inherited property even if the member were
  // missing.
  expect(Object.hasOwn(state.display_names, 'constructor')).toBe(true)
  // Were the entry missing, this would read the inherited function, not undefined, and still fail.
  expect((await anna.api('state')).friendships.constructor).toBe('accepted')
})

test('the newest conversations have channels, however many there are', async () => {
  // Made before the 520 others, so it would be among the first to drop out if channels went by age
  // alone.
  const { conversation_id: oldest } = await anna.api('create_group', { name: 'Régi', members: ['Bence', 'Réka'] })
  // Nobody makes so many in a day.
  await site.restart(() => {
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    // `json_each` gives one row for each element, so an array of 520 makes 520 groups in one
    // statement; what the elements hold doesn't matter.
    db.prepare(
      `INSERT INTO conversations (type, name, created_at) SELECT 'group', 'Új', unixepoch() FROM json_each(?)`,
    ).run(JSON.stringify(Array(520).fill(0)))
    // Every new group gets the three members of the old one, which makes 1560 rows and puts all
    // the groups into Bence's list.
    db.prepare(
      `INSERT INTO participants (conversation_id, member_id) SELECT c.id, p.member_id
       FROM conversations c JOIN participants p ON p.conversation_id = ? WHERE c.name = 'Új'`,
    ).run(oldest)
    db.close()
  })
  // The message makes the oldest group the latest active one. It has to lead the list and keep its
  // channel, although there are more groups than the 500 channels handed out.
  await anna.api('send', { conversation_id: oldest, body: 'Élünk még?', client_nonce: 'late' })
  const { realtime_channels: channels, conversations } = await bence.api('state')
  expect(conversations[0].id).toBe(oldest)
  expect(Object.keys(channels)).toHaveLength(500)
  expect(channels).toHaveProperty(String(oldest))
})

test('the demo community talks from the first start on', async () => {
  const demo = await startSite({ demo: true, members: ['Próba'] })
  // The demo prints its password when it starts. If that line were missing, `exec` would give null
  // and the test would stop here.
  const [, password] = /A közös jelszavuk: (\w{4}-\w{4}-\w{4})/.exec(demo.output())!
  const guest = await demo.signIn('Próba')
  const state = await guest.api('state')
  expect(Object.values(state.friendships)).toHaveLength(12)
  // The address comes from the state, so this shows that the picture it names can really be
  // fetched.
  const avatar = await guest.fetch(state.profiles.Anna.avatar)
  expect(avatar.headers.get('content-type')).toBe('image/webp')

  // Bence is a friend of the guest's, who has put the phone away: nobody reads or answers for him.
  await fetch(`${demo.address}/chat/`, {
    method: 'POST',
    headers: { Origin: demo.address },
    body: new URLSearchParams({ name: 'Bence', password: password! }),
  })
  const toFriend = await talk(guest, 'Bence', 'Szia! Itt vagyok.')

  // Somebody is there: whoever writes gets an answer.
  const socket = await guest.socket()
  // The open socket is what shows that the guest is there. It tells first that somebody is typing
  // and then brings the answer.
  const id = await talk(guest, 'Réka', 'Szia! Hogy vagy?')
  await socket.next('typing_on')
  await socket.next('message')
  expect(rowOf(await guest.api('state'), id).last.sender).toBe('Réka')
  // Looked at only after Réka's answer, so the demo has had its time to act and has still left
  // Bence's messages unread.
  expect(rowOf(await guest.api('state'), toFriend).seen).toEqual([])
  await demo.stop()
})
