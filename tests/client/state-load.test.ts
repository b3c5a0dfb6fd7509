/*
 * Loads states through loadState() with answers scripted on `site`, then checks the model in
 * `chat`, the painted list and the number of requests. Much of what is tested lives in modules and
 * outlasts a test: the open conversation, the load's flags and times, the tokens sent along with a
 * request. So the tokens are forgotten before a test, and a load still under way is invalidated
 * after it, lest its answer reach the next one. A test sets the open conversation and the answer
 * first, because the answer is applied before load() returns.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { installIdentityDisplay } from '../../site/page/modules/identity-display.ts'
import { qxDraftKey, textTypedIn } from '../../src/composer/box/drafts.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { kvdQxMarkConversationReadLocal } from '../../src/conversation/reading/read-marks.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { recall } from '../../src/core/device/device-store.ts'
import { friendGate } from '../../src/core/model/friend-gate.ts'
import { kvdQxNormalizeProfileAvatarsV720 } from '../../src/core/model/profile-avatars.ts'
import { inHomeMode, page, publish } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { forgetStateTokens, kvdQxInvalidateStateLoadV708, stateLoad } from '../../src/core/wire/state-refresh.ts'
import { api } from '../../src/core/wire/transport.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { loadState } from '../../src/live/state-load.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { holdLogUnderMenu } from '../../src/message-view/log/member-scroll.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { kvdQxSetConversationMuteTransportStateV635 } from '../../src/notify/conversation-mutes.ts'
import { group, message, now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/**
 * Loads nothing and only records its calls, so no messages arrive in the open conversation by this
 * way.
 */
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})

beforeEach(() => {
  startPage()
  forgetStateTokens()
  stateLoad.qxLastStateAt = 0
  loadMessages.mockClear()
  connectRooms({ loadState, loadMessages, renderHome })
})

afterEach(() => {
  vi.useRealTimers()
  kvdQxInvalidateStateLoadV708()
})

/**
 * The answer stays in force for later requests too, until another is set; the tests that let
 * repeated questions run rely on it.
 */
async function load(answer: object): Promise<void> {
  site.answer('state', answer as Record<string, unknown>)
  await loadState()
}

/** What has become different on the page since the last question: rows by their conversation, all else by its id. */
function watchPage(): () => string[] {
  const changed = new Set<string>()
  const note = (records: MutationRecord[]): void => {
    for (const { target, addedNodes, attributeName, oldValue } of records) {
      // Setting an attribute to the value it already has is recorded as well; only a real
      // difference may count as touched.
      if (attributeName && (target as Element).getAttribute(attributeName) === oldValue) continue
      // Added nodes stand for themselves. Changed text, attributes and removals are put down to
      // the target, so a removed row shows up as its parent.
      for (const node of addedNodes.length ? addedNodes : [target]) {
        // A text node has no closest(), so its parent element speaks for it.
        const element = node instanceof Element ? node : node.parentElement!
        changed.add(
          element.closest<HTMLElement>('.kvdPelorixThreadBtn')?.dataset.cid ?? (element.id || element.className),
        )
      }
    }
  }
  const observer = new MutationObserver(note)
  // Asking for old attribute values turns on the watching of attributes by itself.
  observer.observe(page.panel, { subtree: true, childList: true, characterData: true, attributeOldValue: true })
  return () => {
    // Observers are called only in a later microtask; records still waiting have to be fetched
    // here, or the latest changes would be missed.
    note(observer.takeRecords())
    const since = [...changed]
    changed.clear()
    return since
  }
}

test('a state paints the list; after that only what differs is touched', async () => {
  const state = sampleState()
  await load(state)
  expect(page.log.querySelectorAll('.kvdPelorixThreadBtn')).toHaveLength(2)

  const changed = watchPage()
  // The second request carries the tokens of the first state, f1 and p1, which is what allows the
  // short answer "unchanged".
  await load({ ok: true, unchanged: 1, state_fingerprint: 'f1', server: state.server })
  expect(Object.fromEntries(site.asked('state')[1]!.query)).toMatchObject({
    state_fingerprint: 'f1',
    state_probe: 'p1',
  })
  expect(changed()).toEqual([])
  // Equal content in entirely new objects: the list must be compared by value, since no object is
  // the same as before.
  await load(structuredClone(state))
  expect(changed()).toEqual([])
  const [bence, réka] = state.conversations
  // Only the last message of conversation 1 differs, so only its row may be touched, neither the
  // other row nor the list around them.
  await load({ ...state, conversations: [{ ...bence, last: message(101, { body: 'Új' }) }, réka] })
  expect(changed()).toEqual(['1'])
})

test('calls during a load lead to one more load, and an invalidated answer to nothing', async () => {
  let answer = (_state: State): void => {}
  // A request replaces `answer` with its own resolver, so answer() always settles the latest
  // request.
  site.answer('state', () => new Promise((resolve) => (answer = (state) => resolve({ ...state }))))
  const first = loadState()
  // These ten resolve while the first request is still unanswered, so a call made during a load
  // does not wait for it. Together they cause one more request, which makes two.
  await Promise.all(Array.from({ length: 10 }, loadState))
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(1))
  answer(sampleState())
  await first
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(2))

  const answeredAt = stateLoad.qxLastStateAt
  // The second request is still open here. Its answer, with an empty list, must be dropped: below
  // the model still has two conversations.
  kvdQxInvalidateStateLoadV708()
  answer(sampleState({ conversations: [] }))
  await load(sampleState({ me_display_name: 'Anna K.' }))
  expect(chat.state).toMatchObject({ me_display_name: 'Anna K.', conversations: { length: 2 } })
  expect(stateLoad.qxLastStateAt).toBeGreaterThanOrEqual(answeredAt)
  // The third request is the one made by load(); the dropped answer has not led to one of its own.
  expect(site.asked('state')).toHaveLength(3)
})

test("it waits for a member's scroll, but not for a menu over a message: alarms come with it", async () => {
  holdLogUnderMenu(true)
  // The hold is shared by the whole module, so it is let go even if the test fails.
  onTestFinished(() => holdLogUnderMenu(false))
  await load(sampleState())
  expect(site.asked('state')).toHaveLength(1)
  logScroll.isByMember = true
  // Resolves without having asked. The load is only put off: once the flag falls, the second
  // request goes out with no further call.
  await loadState()
  expect(site.asked('state')).toHaveLength(1)
  logScroll.isByMember = false
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(2))
})

test.each([
  ['a conversation was read', () => kvdQxMarkConversationReadLocal(1)],
  ['letters were enlarged', () => api('chat_font_size_set', { size: 3 })],
  ['a change that has yet to arrive', () => void api('conversation_list_action', { action: 'archive' })],
])('a state that was asked for before %s never shows', async (_, change) => {
  const old = sampleState({ conversations: [group(1, ['Bence'], { unread: 3 })] })
  await load(old)
  let [answerState, arrive] = [(_state: State): void => {}, (): void => {}]
  site.answer('state', () => new Promise((resolve) => (answerState = (state) => resolve({ ...state }))))
  site.answer('conversation_list_action', () => new Promise((resolve) => (arrive = () => resolve({ ok: true }))))
  const loading = loadState()
  // The question has to be on its way before the change happens, otherwise its answer would not be
  // outdated.
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(2))
  const before = chat.state
  await change()
  answerState(structuredClone(old))
  // The stale answer is followed either by a third request at once or, while a change is still
  // travelling, by rest. The condition accepts both: no longer busy, or three requests.
  await vi.waitFor(() => expect(stateLoad.qxStateBusy && site.asked('state').length < 3).toBe(false))
  // The very same object, so the old answer was not even applied for a moment and replaced again.
  expect(chat.state).toBe(before)
  // Where no conversation_list_action was asked for, this is still the empty function and does
  // nothing.
  arrive()
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(3))
  answerState(sampleState({ me_display_name: 'Új' }))
  // Whoever has waited for the state goes on with the new one.
  await loading
  expect(chat.state!.me_display_name).toBe('Új')
})

test('an answer of changes becomes a whole state, in which everything else is as it was', async () => {
  // Gives active_at 9, 8 and 7, so the list starts in the order 1, 2, 3.
  const [one, two, three] = [1, 2, 3].map((id) => group(id, ['Bence'], { active_at: 10 - id }))
  await load(sampleState({ conversations: [one!, two!, three!], realtime_channels: { 1: 'a', 2: 'b' } }))
  const before = chat.state!
  const news = { ...three!, active_at: 20, last: message(900, { body: 'Új' }) }
  const tokens = { state_fingerprint: 'f.', state_probe: 'p2' }
  const typing = { 1: ['Bence'] }
  // Conversation 2 is named as changed but not delivered, which means it is gone. Conversation 3
  // arrives with active_at 20 and overtakes 1, which has 9: the order becomes 3, 1.
  await load({ ok: true, partial: 1, changed: [2, 3], conversations: [news], typing, ...tokens, server: now() })
  expect(site.asked('state').at(-1)!.query.get('state_changes')).toBe('1')
  expect(chat.state!.conversations.map(({ id }) => id)).toEqual([3, 1])
  // What was not named as changed keeps its object, not merely equal contents.
  expect(chat.state!.conversations[1]).toBe(before.conversations[0])
  expect(chat.state).toMatchObject({ me: 'Anna', profiles: before.profiles, ...tokens })
  // Typing comes apart from the conversations, as names by id, and is laid over them: 3 has no
  // entry and gets an empty list, the untouched 1 gets its name.
  expect(chat.state!.conversations.map(({ typing: names }) => names)).toEqual([[], ['Bence']])
  expect(page.log.querySelector('.kvdPelorixThreadBtn')?.textContent).toContain('Új')

  // The state to which it belongs is no longer there: only a whole one helps.
  site.answer('state', ({ query }) => {
    if (!query.has('state_fingerprint')) return { ...sampleState() }
    // Happens between question and answer, so the changes have nothing to be applied to. The next
    // request goes without a fingerprint and gets the whole state, recognisable by f1 instead of
    // "f.".
    forgetStateTokens()
    return { ok: true, partial: 1, changed: [], conversations: [], ...tokens }
  })
  await loadState()
  await vi.waitFor(() => expect(chat.state!.state_fingerprint).toBe('f1'))
})

test('an answer that is no state never replaces the model', async () => {
  await load(sampleState())
  const { state } = chat
  // An answer with nothing in it, an "unchanged" without a fingerprint, and a failure: each counts
  // as a failed load, hence the 3 below.
  for (const broken of [{ ok: true }, { ok: true, unchanged: 1 }, { ok: false, err: 'server_error' }])
    await load(broken)
  expect(chat.state).toBe(state)
  expect(stateLoad.qxStateFailCount).toBe(3)
  expect(page.log.querySelectorAll('.kvdPelorixThreadBtn')).toHaveLength(2)
})

test.each([
  ['the tokens were forgotten', forgetStateTokens],
  ['the network was lost', () => (friendGate.kvdChatFriendAwaitingState = true)],
])('"unchanged" is no answer when %s meanwhile: the whole state follows at once', async (_, happens) => {
  await load(sampleState())
  site.answer('state', ({ query }) => {
    if (!query.has('state_fingerprint')) return { ...sampleState() }
    happens()
    return { ok: true, unchanged: 1, state_fingerprint: 'f1' }
  })
  await loadState()
  // The whole state, the "unchanged" that is refused, and the whole state again, this time asked
  // for without a fingerprint.
  await vi.waitFor(() => expect(site.asked('state')).toHaveLength(3))
  await vi.waitFor(() => expect(friendGate.kvdChatFriendAwaitingState).toBe(false))
  expect(site.asked('state')[2]!.query.has('state_fingerprint')).toBe(false)
})

test('without anything to show, a refusal is told, and no markup of a proxy', async () => {
  startPage('Zoltán, aki még nem járt itt')
  await load({ ok: false, detail: 'karbantartás' })
  expect(page.log.textContent).toBe('QX chat hiba: karbantartás')
  // The body is no JSON, so the log shows a fixed text with the code bad_json in place of the
  // earlier refusal, and nothing of the HTML.
  await load(new Response('\n<html><h1>502 Bad Gateway</h1></html>', { status: 502 }))
  expect(page.log.textContent).toBe('QX chat hiba: a szerver most nem érhető el (bad_json)')
})

test('members appear under their current names', async () => {
  // An alias replaces the name itself: in members, typing and senders, and also as the key of
  // `online` and `last_seen`, whose values stay.
  const renamed = { name_aliases: { Bence: 'Benedek' }, online: { Bence: 5 }, last_seen: { Bence: 4 } }
  await load(sampleState({ ...renamed, conversations: [privateWith('Bence', 1, { typing: ['Bence'] })] }))
  const [conversation] = chat.state!.conversations
  expect(conversation).toMatchObject({ members: ['Anna', 'Benedek'], typing: ['Benedek'], last: { sender: 'Benedek' } })
  expect(chat.state).toMatchObject({ online: { Benedek: 5 }, last_seen: { Benedek: 4 } })
})

test('an open conversation that the states lack stays on screen and is asked for six times more', async () => {
  // Only the timeouts are faked; dates and promises go on as usual, so answers can still arrive
  // between the rounds.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  chat.current = 9
  await load(sampleState())
  expect(inHomeMode()).toBe(false)
  for (let round = 0; round < 9; round++) {
    vi.advanceTimersByTime(1300)
    // With fake timers vi.waitFor moves the clock on by its interval at each check, so an interval
    // of 1 keeps the waiting from adding much to the 1300 ms.
    await vi.waitFor(() => expect(stateLoad.qxStateBusy).toBe(false), { interval: 1 })
  }
  // The first load and six repeats. Nine rounds leave time for more, which must not come.
  expect(site.asked('state')).toHaveLength(7)
  expect(chat.current).toBe(9)
})

test('a group that has ended is left with a word and the own text, but not for one state that lacks it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  chat.current = 3
  // The conversation has to be known as a group first; the test above shows that an open one which
  // no state has ever listed stays on screen.
  await load(sampleState({ conversations: [group(3, ['Bence'])] }))
  textTypedIn(3)
  composerInput()!.value = 'Ezt még el akartam mondani'
  await load(sampleState({ conversations: [] }))
  // One state without it proves nothing yet. Only when the repeated questions of the next rounds
  // lack it too is the group left.
  expect(chat.current).toBe(3)
  for (let round = 0; round < 4; round++) {
    vi.advanceTimersByTime(1300)
    await vi.waitFor(() => expect(stateLoad.qxStateBusy).toBe(false), { interval: 1 })
  }
  expect([chat.current, inHomeMode()]).toEqual([0, true])
  const told = document.querySelector('.kvdPelorixDialogBody')!.textContent
  // The flag s lets the dot cross line breaks, as the group's name and the unsent text stand in
  // different lines of the dialog.
  expect(told).toMatch(/már nem vagy a tagja:\s+Csoport 3\s.*Ezt még el akartam mondani/s)
  expect(composerInput()!.value).toBe('')
  // The text leaves the box but stays on the device under the group's draft key.
  expect(recall(qxDraftKey(3))).toBe('Ezt még el akartam mondani')
})

test('a private conversation stays open without messages, which the states then lack', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  chat.current = 9
  await load(sampleState({ conversations: [privateWith('Bence', 9)] }))
  // Six states in a row lack it, and unlike the group above it stays open.
  for (let round = 0; round < 6; round++) await load(sampleState({ conversations: [] }))
  expect(chat.current).toBe(9)
})

test('the open conversation loads what a state says it has missed', async () => {
  const open = group(3, ['Bence'], { message_change_key: 'k1' })
  chat.current = 3
  await load(sampleState({ conversations: [open] }))
  // The first state may already have asked for messages. The one call expected below must come
  // from the second, although its message_change_key is still k1.
  loadMessages.mockClear()
  await load(sampleState({ conversations: [open], name_aliases: { Bence: 'Benedek' } }))
  expect(loadMessages).toHaveBeenCalledExactlyOnceWith(false, true)
  expect(chat.currentConv?.members).toEqual(['Anna', 'Benedek'])
})

test('names and pictures that have changed are shown where the members are on screen', async () => {
  installIdentityDisplay()
  const state = sampleState({ conversations: [group(3, ['Bence', 'Réka'])] })
  // Set directly, not loaded, so that the rows below are built with the old names and pictures.
  chat.state = state
  chat.current = 3
  const seen = [{ name: 'Bence', at: now() }]
  const quoted = { id: 1, sender: 'Bence', body: 'Szia' }
  // Three rows for the places where a name appears: the sender with a picture, the sender of a
  // quoted message, and those who have received or seen one.
  const messages = [
    message(1),
    message(2, { sender: 'Réka', reply_to: 1, reply: quoted }),
    message(3, { sender: 'Anna', seen, delivered: [{ name: 'Bence' }] }),
  ]
  for (const each of messages) chat.msgStore.set(String(each.id), each)
  const rows = addMessages(messages.map((each) => ({ ...each, conversation_id: 3 })))
  const bubbles = rows.map((row) => row.querySelector('.kvdPelorixBubble'))

  // The account name stays the key in both maps and only what is shown changes, unlike an alias,
  // which renames the member in the model.
  await load({ ...state, display_names: { Bence: 'Benő' }, profiles: { Bence: { avatar: '/új.png' } } })
  const [first, second, third] = rows
  expect(first!.querySelector('.kvdPelorixMeta')?.textContent).toBe('Benő')
  expect(first!.querySelector<HTMLElement>('.kvdPelorixAvatar')?.style.backgroundImage).toContain('.png')
  expect(second!.querySelector('.kvdPelorixReplyInfo')?.textContent).toBe('↩\uFE0E Réka válaszolt neki: Benő')
  expect(third!.querySelector<HTMLElement>('.kvdPelorixSeenAvatar')?.title).toBe('Benő')
  expect(third!.querySelector<HTMLElement>('.kvdQxDeliverySent')?.title).toBe('Megérkezett: Benő')
  expect(page.privateNotice?.textContent).toBe('Anna, Benő, Réka')
  expect(rows.map((row) => row.querySelector('.kvdPelorixBubble'))).toEqual(bubbles)
})

test('the app learns of mutes once, and of their end', async () => {
  const told = vi.fn()
  publish('PelorixNative', {
    syncMutedConversations: (pairs: string) => told('all', pairs),
    setConversationMuteUntil: (id: string, end: string) => told(id, end),
  })
  const muted = sampleState({ conversations: [privateWith('Bence', 7, { conversation_push_mute_until: 4e9 })] })
  await load(muted)
  // The state differs but its mutes do not, so the app is not called again.
  await load({ ...muted, server: 1 })
  // A single change goes to the app by itself; the end 0 is passed on as 4102444800.
  kvdQxSetConversationMuteTransportStateV635(7, true, 0)
  // The same mutes as at the start, yet they are told again, because the single change has
  // meanwhile given the app something else.
  await load(muted)
  await load(sampleState())
  publish('PelorixNative', undefined)
  expect(told.mock.calls).toEqual([
    ['all', '7:4000000000'],
    ['7', '4102444800'],
    ['all', '7:4000000000'],
    ['all', ''],
  ])
})

test("members' pictures get one address each", () => {
  // Slashes, backslashes and a missing /chat come to one path, and an old kvdav value is replaced
  // while the part after # is kept. Another host or another folder is left as it is.
  const addresses: Record<string, string> = {
    '/pelorix_avatars/a.png': '/chat/pelorix_avatars/a.png?kvdav=v721-offline-r1',
    '/chat/pelorix_avatars//a.png?kvdav=old#x': '/chat/pelorix_avatars/a.png?kvdav=v721-offline-r1#x',
    '\\pelorix_avatars\\a.png': '/chat/pelorix_avatars/a.png?kvdav=v721-offline-r1',
    'https://elsewhere.test/pelorix_avatars/a.png': 'https://elsewhere.test/pelorix_avatars/a.png',
    '/img/a.png': '/img/a.png',
  }
  publish('__kvdPelorixPwaScope', 'chat')
  for (const [given, wanted] of Object.entries(addresses)) {
    expect(kvdQxNormalizeProfileAvatarsV720({ Bence: { avatar: given } })).toEqual({ Bence: { avatar: wanted } })
  }
})

test('of what was read elsewhere the worker is told, which alone may look at the notifications', async () => {
  const worker = { postMessage: vi.fn() }
  vi.spyOn(navigator.serviceWorker, 'controller', 'get').mockReturnValue(worker as never)
  const getNotifications = vi.spyOn(ServiceWorkerRegistration.prototype, 'getNotifications')
  vi.stubGlobal('Notification', { permission: 'granted' })
  const read = { ...group(1, ['Bence']), unread: 0, last: message(30) }
  const unread = { ...group(2, ['Réka']), unread: 1, last: message(20) }
  await load(sampleState({ conversations: [read, unread] }))
  // Only the unread conversation is listed, but `newest` is the highest message over both: 30
  // comes from the one already read.
  expect(worker.postMessage).toHaveBeenCalledWith({ type: 'KVD_QXCHAT_UNREAD', conversation_ids: [2], newest: 30 })
  expect(getNotifications).not.toHaveBeenCalled()
  vi.unstubAllGlobals()
})
