/** Hiding from members: what each side still gets to see, and what those who join later are allowed. */
import { expect, test } from 'vitest'
import { anna, bence, shareSite, site, type Answer, type SignedIn } from './server.ts'

/** Who joins later is there after a restart. */
const members = ['Anna', 'Bence', 'Réka']
// The array itself is handed over, not a copy, because a later test pushes names onto it and then
// restarts the site.
shareSite({ members })
const settings = () => anna.api('member_visibility_get', {}, 'GET')

/** What a member sees of another: in the directory, on the People page, and as present. */
async function sees(member: SignedIn, name: string): Promise<boolean[]> {
  const state = await member.api('state')
  const { online } = await member.api('presence_overview')
  return [state.admins.includes(name), state.people_directory.includes(name), name in state.online, name in online]
}

/** The flags of the conversation of Anna and Bence, as the member gets them. */
async function flags(member: SignedIn): Promise<number[]> {
  // Takes the first conversation without checking its id, so this holds while the one of Anna and
  // Bence comes first.
  const row: Answer = (await member.api('state')).conversations[0]
  return ['hidden_by_me', 'hidden_from_me', 'can_write'].map((flag) => row[`member_visibility_${flag}`])
}

test('who hides from a member is gone for them, and can bring them back', async () => {
  const { conversation_id: id } = await anna.api('create_private', { target: 'Bence' })
  await anna.api('send', { conversation_id: id, body: 'Szia!' })
  expect(await sees(bence, 'Anna')).toEqual([true, true, true, true])

  // Bence's client holds a state, which must not pass for the current one.
  const { state_fingerprint, state_probe } = await bence.api('state')
  // Opened before Anna's change, since the state event expected below is the one that her change
  // sets off.
  const socket = await bence.socket()
  // The lists view and write name who is still allowed. Bence is among members but in neither
  // list, so he loses both rights, while Réka keeps hers.
  expect(
    await anna.api('member_visibility_set', { members, view: ['Anna', 'Réka'], write: ['Anna', 'Réka'] }),
  ).toMatchObject({ ok: true, owner: 'Anna' })
  expect(await socket.next('state')).toMatchObject({ cid: 0 })
  socket.close()
  expect(await bence.api('state', { state_fingerprint, state_probe })).not.toHaveProperty('unchanged')

  expect(await sees(bence, 'Anna')).toEqual([false, false, false, false])
  // Hiding is one-sided except in the directory: Anna no longer finds Bence there, yet still has
  // him among the admins and as online.
  expect(await sees(anna, 'Bence')).toEqual([true, false, true, true])
  // In the order hidden_by_me, hidden_from_me, can_write: Anna may still write, while Bence may
  // not, so his message below is refused as readonly.
  expect(await flags(anna)).toEqual([1, 0, 1])
  expect(await flags(bence)).toEqual([0, 1, 0])
  expect((await anna.api('state')).my_hidden_members).toMatchObject([{ name: 'Bence' }])
  expect((await bence.api('state')).my_hidden_members).toEqual([])
  expect(await bence.api('send', { conversation_id: id, body: 'Hahó?' })).toMatchObject({ err: 'readonly' })

  // The first round shows that case does not matter in the name, the second that restoring
  // somebody already restored is answered with ok too.
  for (const target of ['bence', 'Bence']) {
    expect(await anna.api('member_visibility_restore', { target })).toMatchObject({ ok: true })
  }
  expect(await sees(bence, 'Anna')).toEqual([true, true, true, true])
  expect([await flags(anna), await flags(bence)]).toEqual([
    [0, 0, 1],
    [0, 0, 1],
  ])
  expect((await anna.api('state')).my_hidden_members).toEqual([])
  expect(await bence.api('send', { conversation_id: id, body: 'Szia!' })).toMatchObject({ ok: true })
})

test('newcomers are treated as the rule was when they joined', async () => {
  async function join(name: string): Promise<void> {
    members.push(name)
    await site.restart()
  }
  const hidden = async () => (await anna.api('state')).my_hidden_members.map(({ name }: Answer) => name)

  // Without a choice of her own, Anna hides from newcomers while she hides from anybody.
  await anna.api('member_visibility_set', { members: ['Bence'], view: [], write: [] })
  // Here the 1 follows from Bence being hidden, hence explicit 0. Once set by hand below, the 0
  // holds although Bence and Dóra are still hidden.
  expect(await settings()).toMatchObject({ hide_from_new_members: 1, hide_from_new_members_explicit: 0 })
  await join('Dóra')
  expect(await hidden()).toEqual(['Bence', 'Dóra'])
  await anna.api('member_visibility_set', { hide_from_new_members: 0 })
  await join('Emil')
  expect(await hidden()).toEqual(['Bence', 'Dóra'])
  // Dóra keeps the zeros from her joining, as the later choice does not reach back. The names come
  // sorted, although Dóra and Emil were pushed after Réka.
  expect(await settings()).toMatchObject({
    owner: 'Anna',
    members: ['Anna', 'Bence', 'Dóra', 'Emil', 'Réka'],
    access: [
      { name: 'Anna', can_view: 1, can_write: 1 },
      { name: 'Bence', can_view: 0, can_write: 0 },
      { name: 'Dóra', can_view: 0, can_write: 0 },
      { name: 'Emil', can_view: 1, can_write: 1 },
      { name: 'Réka', can_view: 1, can_write: 1 },
    ],
    hide_from_new_members: 0,
    hide_from_new_members_explicit: 1,
  })
})

test('the own row is switched for the account that it was meant for', async () => {
  // The owner is compared with the signed-in account: for Anna's session Bence is refused and the
  // setting stays 0, while anna in lower case is accepted.
  const set = (owner: string) => anna.api('member_visibility_set', { show_self_in_chat_list: 1, owner })
  expect(await set('Bence')).toMatchObject({ ok: false, err: 'account_changed' })
  expect((await anna.api('state')).show_self_in_chat_list).toBe(0)
  expect(await set('anna')).toMatchObject({ ok: true, owner: 'Anna', show_self_in_chat_list: 1 })
  expect((await anna.api('state')).show_self_in_chat_list).toBe(1)
})
