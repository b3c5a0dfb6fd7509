/** Asking for a friendship, answering and ending one: on the People page, in its dialog, and from a link. */
import { beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { friendGate, kvdChatFriendStatus } from '../../src/core/model/friend-gate.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { onStatePublished } from '../../src/core/model/publish-state.ts'
import { chatAsks, inHomeMode, page } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatFriendOpenFromLink } from '../../src/home/friend-link.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { kvdChatFriendSync } from '../../src/home/leaving.ts'
import { installPeople } from '../../src/home/people-presses.ts'
import { installFriendDialog, kvdChatFriendDialog } from '../../src/home/people/friend-dialog.ts'
import { kvdChatFriendUpdate } from '../../src/home/people/friends.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadState = vi.fn<() => Promise<void>>(async () => {})

onStatePublished(kvdChatFriendSync)

beforeEach(() => {
  startPage()
  installFriendDialog()
  loadState.mockClear()
  connectRooms({ renderHome, loadState })
  homeFolder.open = ''
  friendGate.kvdChatFriendAwaitingState = false
  Object.assign(kvdChatHome, { page: 'people', peopleFilter: 'all' })
})

function show(friendships: Record<string, string>, fields: Partial<State> = {}): void {
  chat.state = sampleState({
    people_directory: Object.keys(friendships),
    friendships,
    friends_csrf: 'jel',
    ...fields,
  })
  renderHome()
}

const find = (selector: string): HTMLElement => page.panel.querySelector<HTMLElement>(selector)!
const texts = (selector: string): string[] =>
  [...page.panel.querySelectorAll(selector)].map((element) => element.textContent!.trim())
const dialog = (): HTMLDialogElement | null => page.panel.querySelector<HTMLDialogElement>('.kvdChatFriendsDialog')
const status = (text: string) => ({ ok: true, status: text })

test('a request goes out with its token, and its answer counts at once', async () => {
  installPeople()
  show({ Bence: 'none', Kata: 'incoming' })
  let answer: (reply: Record<string, unknown>) => void = () => {}
  site.answer('friend_request', () => new Promise((resolve) => (answer = resolve)))
  find('[data-peer="Bence"] [data-friend-step]').click()
  await vi.waitFor(() => expect(site.asked('friend_request')).toHaveLength(1))
  expect(find('[data-peer="Bence"] [data-friend-step]').matches(':disabled')).toBe(true)
  answer(status('outgoing'))
  await vi.waitFor(() => expect(texts('[data-peer="Bence"] [data-friend-step]')).toEqual(['Visszavonás']))
  const [{ body, headers }] = site.asked('friend_request') as [ReturnType<typeof site.asked>[0]]
  expect([body.peer, headers.get('X-Chat-Friends-CSRF')]).toEqual(['Bence', 'jel'])

  site.answer('friend_respond', status('accepted'))
  find('[data-peer="Kata"] [data-friend-step="accept"]').click()
  await vi.waitFor(() => expect(texts('[data-peer="Kata"] .kvdChatFriendManage')).toEqual(['Ismerős']))
  expect(site.asked('friend_respond')[0]!.body).toMatchObject({ peer: 'Kata', accept: true })
  expect(loadState).toHaveBeenCalledTimes(2)
})

test.each([{ ok: false, err: 'forbidden' }, { ok: true }, status('best friends')])(
  'a refused step changes nothing and can be taken again: %j',
  async (refusal) => {
    installPeople()
    show({ Bence: 'none' })
    site.answer('friend_request', refusal)
    find('[data-friend-step]').click()
    await vi.waitFor(() => expect(texts('.kvdChatFriendFeedback')).toEqual(['A művelet sikertelen. Próbáld újra.']))
    expect(find('[data-friend-step]').matches(':enabled')).toBe(true)
    expect(chat.state!.friendships).toEqual({ Bence: 'none' })
  },
)

test('a member has one relation, however the name is written; another account gets no answer', async () => {
  show({ Bence: 'incoming', Réka: 'accepted' })
  site.answer('friend_respond', status('accepted'))
  expect(await kvdChatFriendUpdate('BENCE', 'accept')).toBe('done')
  expect(chat.state!.friendships).toEqual({ Réka: 'accepted', BENCE: 'accepted' })
  site.answer('friend_remove', () => {
    chat.state = sampleState({ me: 'Dani' })
    return status('none')
  })
  expect(await kvdChatFriendUpdate('Bence', 'remove')).toBe('dropped')
  expect(kvdChatFriendStatus('Bence')).toBe('accepted')
})

test('whoever is blocked disappears, with the conversation that is open', async () => {
  show({ Bence: 'accepted', Réka: 'accepted' })
  chat.current = 1
  page.panel.classList.remove('home-mode')
  site.answer('friend_block', status('blocked'))
  await kvdChatFriendUpdate('Bence', 'block')
  await vi.waitFor(() => expect([chat.current, inHomeMode()]).toEqual([0, true]))
  expect(texts('.kvdChatPersonName')).toEqual(['Réka'])
  await vi.waitFor(() => {
    document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
    expect(chatAsks()).toBe(false)
  })
})

test('the received requests are answered one after the other', async () => {
  installPeople()
  show({ Kata: 'incoming', Bence: 'accepted', Gergő: 'incoming' })
  find('[data-friend-list="received"]').click()
  expect(texts('.kvdChatFriendRow strong')).toEqual(['Kata', 'Gergő'])
  kvdChatFriendDialog('sent')
  expect(page.panel.querySelectorAll('dialog')).toHaveLength(1)

  site.answer('friend_respond', { ok: false, err: 'server_error' })
  find('.kvdChatFriendRow [data-friend-step="decline"]').click()
  find('.kvdChatFriendRow [data-friend-step="accept"]').click()
  await vi.waitFor(() => expect(texts('.kvdChatFriendDialogStatus')).toEqual(['A művelet sikertelen. Próbáld újra.']))
  expect(site.asked('friend_respond').map(({ body }) => body.accept)).toEqual([false])

  site.answer('friend_respond', status('none'))
  find('.kvdChatFriendRow [data-friend-step="decline"]').click()
  await vi.waitFor(() => expect(texts('.kvdChatFriendRow strong')).toEqual(['Gergő']))
  find('.kvdChatFriendRow [data-friend-step="decline"]').click()
  await vi.waitFor(() => expect(texts('.kvdChatFriendDialogBody')).toEqual(['Nincs függőben lévő jelölés.']))
  find('.kvdChatFriendDialogClose').click()
  await vi.waitFor(() => expect(dialog()).toBeNull())
})

test('whoever tries a refused step again in the same place presses the same button', async () => {
  show({ Bence: 'accepted' })
  kvdChatFriendDialog('friend', { peer: 'Bence' })
  for (const animation of dialog()!.getAnimations({ subtree: true })) animation.finish()
  const button = find('dialog [data-friend-step="remove"]')
  const { x, y, width, height } = button.getBoundingClientRect()
  site.answer('friend_remove', { ok: false, err: 'server_error' })
  button.click()
  await vi.waitFor(() => expect(texts('.kvdChatFriendDialogStatus')).toEqual(['A művelet sikertelen. Próbáld újra.']))
  expect(document.elementFromPoint(x + width / 2, y + height / 2)).toBe(button)
  dialog()!.close()
})

test('a friendship is managed by a key or a held finger, never by a tap', async () => {
  installPeople()
  show({ Bence: 'accepted' })
  const click = (target: Element, detail: number) =>
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }))
  click(find('.kvdChatFriendManage'), 1)
  expect(dialog()).toBeNull()
  click(find('.kvdChatFriendManage'), 0)
  expect(texts('dialog [data-friend-step]')).toEqual(['Ismerős törlése', 'Letiltás'])
  dialog()!.close()
  await vi.waitFor(() => expect(dialog()).toBeNull())

  kvdChatFriendDialog('friend', { peer: 'Bence', held: true })
  site.answer('friend_remove', status('none'))
  const remove = find('dialog [data-friend-step="remove"]')
  click(remove, 1)
  expect(site.asked('friend_remove')).toEqual([])
  click(remove, 1)
  await vi.waitFor(() => expect(dialog()).toBeNull())
  expect(kvdChatFriendStatus('Bence')).toBe('none')
  kvdChatFriendDialog('friend', { peer: 'Bence' })
  expect(dialog()).toBeNull()
})

test.each([
  { relation: 'incoming', title: 'Letiltod ezt a tagot?', steps: ['Letiltás'] },
  { relation: 'accepted', title: 'Ismerősnek jelölések', steps: [] },
])('a link opens the dialog once, when the friendships are known: $relation', ({ relation, title, steps }) => {
  const before = location.href
  history.replaceState({ kvdQxChat: 1 }, '', '?friend_requests=1&friend_block_peer=Kata&x=1')
  installPeople()
  kvdChatFriendOpenFromLink()
  expect(dialog()).toBeNull()
  show({ Kata: relation })
  kvdChatFriendOpenFromLink()
  expect([texts('dialog h2'), texts('dialog [data-friend-step]')]).toEqual([[title], steps])
  expect(location.search).not.toContain('friend')
  dialog()!.remove()
  kvdChatFriendOpenFromLink()
  expect(dialog()).toBeNull()
  history.replaceState(null, '', before)
})
