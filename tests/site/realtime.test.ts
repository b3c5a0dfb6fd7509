/*
 * Makes members act through the API and checks what other members' sockets hear of it. A test
 * opens its sockets first, acts as one member, waits on a socket for the event, and then reads an
 * overview or the state to see that the server's own record agrees. All tests use one shared site,
 * so those about conversations make their own groups and match events by conversation id.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { anna, bence, shareSite, site, until, type Answer } from './server.ts'

shareSite()

const group = async (name: string): Promise<number> =>
  (await anna.api('create_group', { name, members: ['Bence', 'Réka'] })).conversation_id

test('a message is there before anybody hears of it, and every device of its members does', async () => {
  const id = await group('Hírek')
  // A second sign-in of the sender stands for her other device, so the last line shows that she is
  // told of her own message there, too.
  const other = await (await site.signIn('Anna')).socket()
  const socket = await bence.socket()
  const { message } = await anna.api('send', { conversation_id: id, body: 'Hahó!', client_nonce: 'first' })
  const event = await socket.next('message')
  expect(event).toMatchObject({ type: 'event', cid: id, mid: message.id })
  // Read once, without retrying: the message has to be stored before its event goes out, or this
  // fails now and then.
  const state = await bence.api('state')
  expect(state.conversations.find((row: Answer) => row.id === id).last.body).toBe('Hahó!')
  expect(await other.next('message')).toMatchObject({ mid: message.id })
})

test('typing is told when it changes, and ends by itself', async () => {
  const id = await group('Írás')
  const socket = await anna.socket()
  // Three reports of the same state may cause one event only. The count of two at the end is one
  // typing_on and one typing_off.
  for (let i = 0; i < 3; i++) await bence.api('typing', { conversation_id: id, typing: 1 })
  expect(await socket.next('typing_on')).toMatchObject({ cid: id })
  expect((await anna.api('conversation_probe', { conversation_id: id })).typing).toEqual(['Bence'])
  expect((await bence.api('conversation_probe', { conversation_id: id })).typing).toEqual([])
  // The "off" got lost with the network.
  await socket.next('typing_off')
  expect((await anna.api('typing_overview')).typing).toEqual({})
  expect(socket.events.filter(({ kind }) => kind.startsWith('typing'))).toHaveLength(2)
})

test('whoever has sent the message no longer types', async () => {
  const id = await group('Gyors')
  const socket = await anna.socket()
  await bence.api('typing', { conversation_id: id, typing: 1 })
  await socket.next('typing_on')
  await bence.api('send', { conversation_id: id, body: 'Kész.', client_nonce: 'quick' })
  await socket.next('typing_off')
  await socket.next('message')
  expect((await anna.api('typing_overview')).typing).toEqual({})
})

test('hints go to those in the conversation who subscribed, by its token alone', async () => {
  const id = await group('Jelzések')
  const other = await group('Másik')
  const sender = await anna.socket()
  const receiver = await bence.socket()
  const { realtime_channels: own } = await anna.api('state')
  const { realtime_channels: foreign } = await bence.api('state')
  const hint = (kind: string, more: Answer) => sender.send({ type: 'event', kind, ts: Date.now(), ...more })

  await until(async () => {
    // The server has just told of the new group itself and passes on nothing of the same kind for two seconds.
    hint('state', { cid: other, channel: own[id] })
    await new Promise((resolve) => setTimeout(resolve, 100))
    return receiver.events.length
  })
  expect(receiver.events[0]).toMatchObject({ kind: 'state', cid: id })
  const heard = receiver.events.length

  // The valid hint goes last over the same socket, so once it is heard, those before it have had
  // their turn. Dropped are another member's token, an invented one, none at all, and a call. The
  // count leaves out state and presence, which the server may tell by itself.
  hint('reaction', { channel: foreign[id] })
  hint('reaction', { channel: `${id}-${'x'.repeat(43)}` })
  hint('reaction', { cid: id })
  hint('presence', {})
  hint('call', { channel: own[id] })
  hint('reaction', { channel: own[id], mid: 7 })
  expect(await receiver.next('reaction')).toMatchObject({ cid: id, mid: 7 })
  expect(receiver.events.slice(heard).filter(({ kind }) => kind !== 'state' && kind !== 'presence')).toHaveLength(1)

  // A token dies with the membership.
  await anna.api('leave_group', { conversation_id: id })
  // Were the first hint still passed on, the next seen event would carry the id of the group she
  // left.
  hint('seen', { channel: own[id] })
  hint('seen', { channel: own[other] })
  expect(await receiver.next('seen')).toMatchObject({ cid: other })
})

test('leaving ends the presence, whatever was still on its way', async () => {
  const socket = await anna.socket()
  const online = async () => (await anna.api('presence_overview')).online
  const now = Date.now()
  const report = (fields: Answer, sentAt: number) =>
    bence.fetch(`/chat/?api=active_conversation&_=${sentAt}`, { method: 'POST', body: JSON.stringify(fields) })

  await report({ conversation_id: 0, visible: 1 }, now)
  expect(await online()).toHaveProperty('Bence')
  await report({ conversation_id: 0, visible: 0, reason: 'pagehide', ts: now + 50 }, now + 50)
  expect(await online()).not.toHaveProperty('Bence')
  // This report arrives third but was sent at 20, before the leaving at 50, so it must not bring
  // Bence back. The one sent at 100 does.
  await report({ conversation_id: 0, visible: 1 }, now + 20)
  expect(await online()).not.toHaveProperty('Bence')
  await socket.next('presence')

  await report({ conversation_id: 0, visible: 1 }, now + 100)
  expect(await online()).toHaveProperty('Bence')
  const { server, last_seen } = await anna.api('presence_overview')
  expect(server - last_seen.Bence).toBeLessThan(5)
})

test('a page of another site gets no socket, and neither does a stranger', async () => {
  // The right member with a foreign origin, the right member with no origin, and the right origin
  // without a member: both must fit.
  const tries = [
    { cookie: anna.cookie, origin: 'https://elsewhere.example' },
    { cookie: anna.cookie },
    { origin: site.address },
  ]
  for (const headers of tries) {
    const socket = new WebSocket(`${site.address.replace('http', 'ws')}/chat/realtime`, { headers })
    const [failure] = await once(socket, 'error')
    expect(String(failure)).toContain('403')
  }
})
