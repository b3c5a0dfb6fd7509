/** How friendships begin and end on the server, seen from both sides. */
import { expect, test } from 'vitest'
import { anna, bence, shareSite, site, type Answer, type SignedIn } from './server.ts'

shareSite()

/** One step of a member, with the token that the member's state carries. */
async function take(member: SignedIn, action: string, peer: string, fields: object = {}): Promise<Answer> {
  const { friends_csrf: token } = await member.api('state')
  const response = await member.fetch(`/chat/?api=friend_${action}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Chat-Friends-CSRF': token },
    body: JSON.stringify({ peer, ...fields }),
  })
  return response.json()
}

/** How Anna and Bence see each other. */
async function relations(): Promise<[string, string]> {
  const [one, other] = await Promise.all([anna.api('state'), bence.api('state')])
  return [one.friendships.Bence ?? 'none', other.friendships.Anna ?? 'none']
}

test('friends part, ask, think better of it and find each other again', async () => {
  const { conversation_id: id } = await anna.api('create_private', { target: 'Bence' })
  const socket = await bence.socket()
  const steps: [SignedIn, string, object, string, [string, string]][] = [
    [anna, 'remove', {}, 'none', ['none', 'none']],
    [anna, 'request', {}, 'outgoing', ['outgoing', 'incoming']],
    [anna, 'request', {}, 'outgoing', ['outgoing', 'incoming']],
    [anna, 'respond', { accept: true }, 'outgoing', ['outgoing', 'incoming']],
    [anna, 'cancel', {}, 'none', ['none', 'none']],
    [bence, 'respond', { accept: true }, 'none', ['none', 'none']],
    [anna, 'request', {}, 'outgoing', ['outgoing', 'incoming']],
    [bence, 'respond', { accept: false }, 'none', ['none', 'none']],
    [anna, 'request', {}, 'outgoing', ['outgoing', 'incoming']],
    [bence, 'request', {}, 'accepted', ['accepted', 'accepted']],
    // The request that Anna withdraws has been accepted meanwhile.
    [anna, 'cancel', {}, 'accepted', ['accepted', 'accepted']],
  ]
  for (const [member, action, fields, status, after] of steps) {
    const peer = member === anna ? 'BENCE' : 'Anna'
    expect(await take(member, action, peer, fields), action).toMatchObject({ ok: true, status })
    expect(await relations(), action).toEqual(after)
    if (action === 'remove') {
      expect(await anna.api('send', { conversation_id: id, message: 'Szia' })).toMatchObject({ err: 'readonly' })
    }
  }
  await socket.next('state')
  socket.close()
})

test('whom one has blocked can neither see nor ask one, until the block is taken back', async () => {
  expect(await take(anna, 'block', 'Bence')).toMatchObject({ ok: true, status: 'blocked' })
  expect(await relations()).toEqual(['blocked', 'none'])
  const lists = await Promise.all([anna.api('state'), bence.api('state')])
  expect(lists.map((state) => state.people_directory)).toEqual([['Réka'], ['Réka']])
  expect(await take(bence, 'request', 'Anna')).toMatchObject({ ok: false, err: 'not_found' })
  expect(await take(anna, 'request', 'Bence')).toMatchObject({ status: 'outgoing' })
  expect(await relations()).toEqual(['outgoing', 'incoming'])

  await take(anna, 'block', 'Bence')
  // A block on the other side, too, outlives the first one's end.
  expect(await take(bence, 'block', 'Anna')).toMatchObject({ status: 'blocked' })
  expect(await take(anna, 'request', 'Bence')).toMatchObject({ ok: false })
  expect(await relations()).toEqual(['blocked', 'blocked'])

  // Among the members whom one has sent away each finds the other, and brings only their own block back.
  for (const [member, peer, after] of [
    [anna, 'Bence', ['none', 'blocked']],
    [bence, 'Anna', ['none', 'none']],
  ] as const) {
    expect((await member.api('state')).my_hidden_members).toMatchObject([{ name: peer }])
    await member.api('member_visibility_restore', { target: peer })
    expect(await relations()).toEqual(after)
    expect((await member.api('state')).my_hidden_members).toEqual([])
  }
  expect(await take(anna, 'request', 'Bence')).toMatchObject({ status: 'outgoing' })
})

test('nobody asks a member who hides from them', async () => {
  await take(anna, 'remove', 'Réka')
  const reka = await site.signIn('Réka')
  await reka.api('member_visibility_set', { members: ['Anna'], view: [], write: [] })
  expect(await take(anna, 'request', 'Réka')).toMatchObject({ ok: false, err: 'not_found' })
  await reka.api('member_visibility_restore', { target: 'Anna' })
  expect(await take(reka, 'request', 'Anna')).toMatchObject({ status: 'outgoing' })
  expect(await take(anna, 'request', 'Réka')).toMatchObject({ status: 'accepted' })
})

test('a step needs the token of the session, and another member', async () => {
  expect(await anna.api('friend_remove', { peer: 'Réka' })).toMatchObject({ ok: false, err: 'forbidden' })
  for (const peer of ['Anna', 'Senki', '']) {
    expect(await take(anna, 'request', peer)).toMatchObject({ ok: false, err: 'not_found' })
  }
  expect((await anna.api('state')).friendships.Réka).toBe('accepted')
})
