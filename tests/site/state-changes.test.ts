import { expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, type Answer } from './server.ts'

shareSite({ members: ['Anna', 'Bence', 'Réka', 'Zsófi'] })

/** As Anna's client does it. */
async function follow(held: Answer): Promise<{ state: Answer; answer: Answer }> {
  const { state_fingerprint, state_probe } = held
  const answer = await anna.api('state', { state_fingerprint, state_probe, state_changes: 1 })
  const { unchanged, partial, changed, ...news } = answer
  if (unchanged) return { state: { ...held, ...news }, answer }
  if (!partial) return { state: answer, answer }
  const state = { ...held, ...news }
  if (changed) {
    const rest = held.conversations.filter(({ id }: Answer) => !changed.includes(id))
    state.conversations = [...rest, ...answer.conversations].sort(
      (a, b) => b.my_is_pinned - a.my_is_pinned || b.active_at - a.active_at || (b.last?.id ?? 0) - (a.last?.id ?? 0),
    )
  }
  return { state, answer }
}

/** Without what has requests of its own, and the tokens. */
function content({ conversations, ...state }: Answer): Answer {
  for (const passing of [
    'server',
    'typing',
    'online',
    'last_seen',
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
  const say = async (conversation_id: number) =>
    (await bence.api('send', { conversation_id, body: 'Szia!' })).message.id as number
  const [first, second] = [await say(cid), await say(pair)]
  const act = (action: string, more = {}) =>
    anna.api('conversation_list_action', { conversation_id: pair, action, ...more })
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
  let state = await anna.api('state')
  for (const [what, isSmall, change] of changes) {
    await change()
    const next = await follow(state)
    expect(next.answer.unchanged, what).toBeUndefined()
    expect(Boolean(next.answer.changed), what).toBe(isSmall)
    if (isSmall) expect(next.answer.conversations.length, what).toBeLessThan(2)
    expect(content(next.state), what).toEqual(content(await anna.api('state')))
    state = next.state
    expect((await follow(state)).answer, what).toMatchObject({ unchanged: 1 })
  }
  // Everybody's names travel only when they are others than before.
  await anna.api('chat_font_size_set', { size: 3 })
  expect((await follow(state)).answer).not.toHaveProperty('profiles')
})
