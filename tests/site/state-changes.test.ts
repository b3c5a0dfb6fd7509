/*
 * Checks that a client which only takes in changes ends up with the same state as one that asks
 * for everything. `follow` sends the tokens of a held state and merges the answer into it, and
 * `content` strips what may differ between two requests before the result is compared with a
 * freshly asked state. One test goes through a fixed list of changes and also checks how much each
 * answer carries, the other lets members act at random while their held states grow old. In both,
 * the merged state is held on to for the next round, so a mistake in merging is not wiped out by a
 * full answer.
 */
import { expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, type Answer, type SignedIn } from './server.ts'

shareSite({ members: ['Anna', 'Bence', 'Réka', 'Zsófi'] })

/** As the member's client does it. */
async function follow(held: Answer, member = anna): Promise<{ state: Answer; answer: Answer }> {
  const { state_fingerprint, state_probe } = held
  // `state_changes` asks for an answer in parts. The plain `state` requests that the tests compare
  // with send neither this nor tokens, and so get everything.
  const answer = await member.api('state', { state_fingerprint, state_probe, state_changes: 1 })
  // The three flags describe the answer and must not end up in the held state; all the rest is
  // news.
  const { unchanged, partial, changed, ...news } = answer
  // Even an unchanged answer can bring fields, which replace those held.
  if (unchanged) return { state: { ...held, ...news }, answer }
  // A full answer takes the place of everything held, so nothing outdated can survive it.
  if (!partial) return { state: answer, answer }
  const state = { ...held, ...news }
  // `changed` names the conversations to replace, whether or not a row comes for them. With 1, 2
  // and 3 held, `changed` [2] and no rows, 1 and 3 remain: that is how a conversation leaves the
  // list. Without `changed`, the list is the held one or the one in the news.
  if (changed) {
    const rest = held.conversations.filter(({ id }: Answer) => !changed.includes(id))
    // Pinned ones come first, then the latest active, then the higher last message, where none
    // counts as 0. The first test compares the order too, so this has to agree with the server's.
    state.conversations = [...rest, ...answer.conversations].sort(
      (a, b) => b.my_is_pinned - a.my_is_pinned || b.active_at - a.active_at || (b.last?.id ?? 0) - (a.last?.id ?? 0),
    )
  }
  return { state, answer }
}

/** Without what has requests of its own, and the tokens. */
function content({ conversations, ...state }: Answer): Answer {
  // The rest pattern has made a new object, so deleting here leaves the caller's state its tokens,
  // which the next `follow` needs.
  for (const passing of [
    'server',
    'typing',
    'online',
    'last_seen',
    'presence_probe',
    'state_fingerprint',
    'state_probe',
    'realtime_channels',
  ])
    delete state[passing]
  return { ...state, conversations: conversations.map((row: Answer) => ({ ...row, typing: [] })) }
}

test('changes put into the state that a client has are the whole state, whatever has happened', async () => {
  const group = { name: 'Csapat', members: ['Anna', 'Réka'] }
  const { conversation_id: cid } = await bence.api('create_group', group)
  const { conversation_id: pair } = await bence.api('create_private', { target: 'Anna' })
  // Bence is always the sender, so Anna has something unread when the list comes to reading.
  const say = async (conversation_id: number) =>
    (await bence.api('send', { conversation_id, body: 'Szia!' })).message.id as number
  const [first, second] = [await say(cid), await say(pair)]
  const act = (action: string, more = {}) =>
    anna.api('conversation_list_action', { conversation_id: pair, action, ...more })
  // The friend requests want this token in a header, hence the bare `fetch` instead of `api`.
  const { friends_csrf } = await bence.api('state')
  const friend = (action: string, fields = {}) =>
    bence.fetch(`/chat/?api=${action}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Chat-Friends-CSRF': friends_csrf },
      body: JSON.stringify({ peer: 'Anna', ...fields }),
    })

  // Those that touch a conversation bring no other one.
  const changes: [what: string, isSmall: boolean, change: () => Promise<unknown>][] = [
    ['a message', true, () => say(cid)],
    ['an edit', true, () => bence.api('edit_message', { message_id: first, body: 'Sziasztok!' })],
    ['a reaction', true, () => reka.api('react', { message_id: first, reaction: 'heart', conversation_id: cid })],
    ['reading', true, () => anna.api('mark_read_fast', { conversation_id: pair, consume_all: 1 })],
    ['a pin', true, () => act('pin')],
    ['unread by hand', true, () => act('unread')],
    ['the archive', true, () => act('archive', { archived: 1 })],
    ['a new name', true, () => bence.api('rename_conversation', { conversation_id: cid, name: 'Más csapat' })],
    ['a picture', true, () => reka.api('conversation_theme_set', { conversation_id: cid, theme_key: 'neon_city' })],
    ['a new member', true, () => bence.api('add_group_members', { conversation_id: cid, members: ['Zsófi'] })],
    ['one taken back', true, () => bence.api('delete_message', { message_id: second })],
    ['a group that is left', true, () => anna.api('leave_group', { conversation_id: cid })],
    ['a return', true, () => bence.api('add_group_members', { conversation_id: cid, members: ['Anna'] })],
    ['an emptied one', true, () => anna.api('clear_conversation_for_me', { conversation_id: pair })],
    ['letters', false, () => anna.api('chat_font_size_set', { size: 2 })],
    ['an ended friendship', false, () => friend('friend_remove')],
    ['a wish for another', false, () => friend('friend_request')],
    ['a nickname', false, () => anna.api('rename_conversation', { conversation_id: pair, name: 'Bencus' })],
    ['a colour', false, () => reka.api('set_bubble_color', { color: 'teal' })],
    ['a new start', false, () => say(cid).then(() => site.restart())],
  ]
  // The changes build on each other: the edit needs the first message, and the return needs the
  // group that was left. Each round goes on from the state merged in the round before.
  let state = await anna.api('state')
  for (const [what, isSmall, change] of changes) {
    await change()
    const next = await follow(state)
    expect(next.answer.unchanged, what).toBeUndefined()
    expect(Boolean(next.answer.changed), what).toBe(isSmall)
    // Less than two, not exactly one, because a group that was left is named in `changed` but has
    // no row to send.
    if (isSmall) expect(next.answer.conversations.length, what).toBeLessThan(2)
    expect(content(next.state), what).toEqual(content(await anna.api('state')))
    state = next.state
    // Asking again at once must find nothing new, which shows that the merged state took over the
    // new tokens as well.
    expect((await follow(state)).answer, what).toMatchObject({ unchanged: 1 })
  }
  // Everybody's names travel only when they are others than before.
  await anna.api('chat_font_size_set', { size: 3 })
  // Letters bring a larger answer without `changed`, but even that leaves out the profiles while
  // they are the same.
  expect((await follow(state)).answer).not.toHaveProperty('profiles')
})

/** Its sender alone hears who has seen a message. Of the order of the list the first test knows. */
function toldToAll(state: Answer): Answer {
  const { conversations, ...rest } = content(state)
  const rows = conversations.map((row: Answer) => ({ ...row, message_change_key: '' }))
  return { ...rest, conversations: rows.sort((a: Answer, b: Answer) => a.id - b.id) }
}

test('whatever members do, in any order and with new starts between, comes to the same state', async () => {
  const members = [anna, bence, reka]
  const names = members.map(({ name }) => name)
  const pick = <T>(list: T[]): T => list[Math.floor(Math.random() * list.length)]!
  const coin = () => pick([0, 1])
  const { conversation_id: pair } = await anna.api('create_private', { target: 'Réka' })
  const { conversation_id: group } = await anna.api('create_group', { members: names })
  // The 0 is no message of anybody's. It gives `pick` something to choose before the first one is
  // sent, as an empty list would give undefined.
  const messages = [0]

  /** Some are refused, as members' are. */
  const deeds: [action: string, fields?: () => Answer][] = [
    ...Array.from({ length: 6 }, (): [string, () => Answer] => ['send', () => ({ body: 'Szia!' })]),
    ['edit_message', () => ({ body: `Szia ${Math.random()}` })],
    ['delete_message', () => ({ erase: coin() })],
    ['react', () => ({ reaction: 'heart' })],
    ['mark_read_fast', () => ({ consume_all: 1 })],
    ['delivery_ack', () => ({ receipts: messages.map((message_id) => ({ message_id })) })],
    ['conversation_list_action', () => ({ action: pick(['pin', 'archive', 'mute', 'unread', 'read_receipts']) })],
    ['conversation_list_action', () => ({ action: 'block', blocked: pick([0, 0, 1]) })],
    ['rename_conversation', () => ({ name: `Név ${Math.random()}` })],
    ['conversation_theme_set', () => ({ theme_key: pick(['', 'neon_city']) })],
    ['conversation_push_mute_set', () => ({ hours: coin() })],
    ['conversation_incoming_calls_set', () => ({ enabled: coin() })],
    ['clear_conversation_for_me'],
    ['leave_group'],
    ['add_group_members', () => ({ members: names })],
    ['remove_group_member', () => ({ target: pick(names) })],
    ['create_self'],
    ['chat_font_size_set', () => ({ size: pick([1, 2, 3]) })],
    ['toggle_availability'],
    ['toggle_incoming_calls', () => ({ enabled: coin() })],
    ['set_bubble_color', () => ({ color: pick(['teal', 'blue']) })],
    ['member_visibility_set', () => ({ members: names, view: pick([names, names, []]), write: names })],
  ]
  // Each member holds a state of their own, which grows old until they are picked as the reader.
  const states = new Map<SignedIn, Answer>()
  for (const member of members) states.set(member, await member.api('state'))
  const done: string[] = []
  for (let step = 1; step <= 240; step++) {
    // Each entry is equally likely, so `send`, six of the 27, comes up more often than any other
    // action.
    const [member, [action, fieldsOf]] = [pick(members), pick(deeds)]
    // A deed's own fields come last and so win over the common ones. One without a function adds
    // nothing, since spreading undefined is allowed.
    const fields = { conversation_id: pick([pair, group]), message_id: pick(messages), ...fieldsOf?.() }
    const { ok, message } = await member.api(action, fields)
    if (message) messages.push(message.id)
    // Only what was accepted is noted. The last nine of these are printed when the states differ,
    // as the choices are random and a failure can't simply be repeated.
    if (ok) done.push(`${member.name}: ${action} ${JSON.stringify(fields)}`)
    // With 240 steps this comes at 80, 160 and 240, so held tokens also have to stand a new start.
    if (step % 80 === 0) await site.restart()
    // The others hear of several changes at once.
    const reader = pick(members)
    const { state } = await follow(states.get(reader)!, reader)
    expect(toldToAll(state), done.slice(-9).join('\n')).toEqual(toldToAll(await reader.api('state')))
    // Keeps the merged state rather than the full one just compared with, or mistakes could not
    // add up.
    states.set(reader, state)
  }
})
