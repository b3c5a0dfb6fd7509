/*
 * Drives the repeated questions about presence, typing and new messages with scripted answers, and
 * checks what reaches the header, the typing line, the rows of the list and the model. A case
 * opens a conversation or draws the list, sets the next answer, calls a loader and then reads the
 * page and the requests that went out. The loaders hold back questions that follow too closely, so
 * the cases move one shared fake clock, which runs on from case to case. An answer has to be set
 * before the loader is called, since the question may go out at once.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { kvdQxChatSoundsV1 } from '../../src/composer/sound/sound-cues.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import {
  loadConversationProbeV695,
  loadPresenceFastVRoot,
  loadTypingFast,
  loadTypingHomeFast,
} from '../../src/live/probes.ts'
import { updateTypingIndicator } from '../../src/live/typing-line.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { group, message, now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/**
 * Passed in through connectRooms, so that a probe's wish for messages is counted without loading
 * any.
 */
const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})
/**
 * The spy only records; the real cue still runs.
 */
const typingSound = vi.spyOn(kvdQxChatSoundsV1, 'typing')

beforeAll(() => vi.useFakeTimers())
afterAll(() => vi.useRealTimers())

beforeEach(async () => {
  // Past every pause that the case before has begun.
  await vi.advanceTimersByTimeAsync(20_000)
  startPage()
  // Calls made by timers that ran out during the 20 seconds above are forgotten here, so a case
  // counts only its own.
  vi.clearAllMocks()
  connectRooms({ loadMessages })
  chat.state = sampleState()
})

/**
 * Needs chat.state to be set. The same object goes into the list and into currentConv, so a change
 * made through one is seen through the other. The header is drawn right away, before any probe has
 * answered.
 */
function open(conversation = group(3, ['Bence', 'Réka'])): void {
  chat.state!.conversations.push(conversation)
  chat.current = conversation.id
  chat.currentConv = conversation
  page.panel.classList.remove('home-mode')
  updateTypingIndicator()
}

const header = (): string => page.roomStatus!.textContent
const row = (id: number): HTMLElement => page.log.querySelector(`.kvdPelorixThreadBtn[data-cid="${id}"]`)!
const subtitle = (id: number): string => row(id).querySelector('.kvdPelorixThreadSub')!.textContent

function answerProbe(fields: object): Promise<void> {
  // The given fields come last, so a case can override the defaults, which describe an open
  // conversation where nobody types.
  site.answer('conversation_probe', { ok: true, conversation_id: chat.current, typing: [], ...fields })
  return loadConversationProbeV695()
}

test('presence is asked for in measure, and shows in the header as text', async () => {
  open(privateWith('<i>Zoé</i>', 4))
  // textContent would lack the tags if the name had been parsed as markup.
  expect(header()).toBe('<i>Zoé</i>')
  // last_seen is an empty list here and an object elsewhere; both must do when there is nobody to
  // tell of.
  site.answer('presence_overview', { ok: true, online: { '<i>Zoé</i>': now() }, last_seen: [], server: now() })
  expect(await loadPresenceFastVRoot(true)).toBe(true)
  expect(header()).toBe('<i>Zoé</i> · online')
  expect(page.roomStatus!.querySelector<HTMLElement>('.kvdPelorixHeaderLastSeen')!.title).toBe('<i>Zoé</i> · online')

  await vi.advanceTimersByTimeAsync(1000)
  expect(await loadPresenceFastVRoot(true)).toBe(false)
  await vi.advanceTimersByTimeAsync(1000)
  expect(await loadPresenceFastVRoot()).toBe(false)
  site.answer('presence_overview', new TypeError('no network'))
  expect(await loadPresenceFastVRoot(true)).toBe(false)
  // Four calls made only two questions, and the header below still shows what the last good answer
  // said.
  expect(site.asked('presence_overview')).toHaveLength(2)
  expect(header()).toBe('<i>Zoé</i> · online')
})

test('who goes right after a look at who is there is missed once more, and soon', async () => {
  open(privateWith('Kati · anya', 4))
  site.answer('presence_overview', { ok: true, online: { 'Kati · anya': now() }, last_seen: {}, server: now() })
  await loadPresenceFastVRoot(true)
  // The name contains the same separator that the header puts before the presence, so cutting at
  // the first dot would split the name.
  expect(page.roomStatus!.querySelector('.kvdPelorixHeaderLastSeen > span')!.textContent).toBe('Kati · anya · ')
  site.answer('presence_overview', { ok: true, online: {}, last_seen: {}, server: now() })
  // These calls fall into the pause after the first question. They are not dropped but merge into
  // one later question, which makes two in all; otherwise the header would go on showing as online
  // someone who has left.
  for (let event = 0; event < 3; event++) await loadPresenceFastVRoot(true)
  await vi.advanceTimersByTimeAsync(1300)
  expect(site.asked('presence_overview')).toHaveLength(2)
  await vi.waitFor(() => expect(header()).toBe('Kati · anya'))
})

test('who was here since the last answer joins those of whom it told', async () => {
  open(privateWith('Bence', 4))
  const overview = (fields: object) =>
    site.answer('presence_overview', { ok: true, online: {}, server: now(), ...fields })
  overview({ last_seen: { Bence: 5, Réka: 6 }, presence_probe: 'a.1' })
  await loadPresenceFastVRoot(true)
  await vi.advanceTimersByTimeAsync(1300)
  overview({ last_seen: { Bence: 9 }, presence_probe: 'a.2', partial: 1 })
  await loadPresenceFastVRoot(true)
  // The partial answer tells only of Bence, so Réka's 6 has to survive from the full one before
  // it.
  expect(chat.state!.last_seen).toEqual({ Bence: 9, Réka: 6 })

  // A new state has its own maps and their probe: nobody loads everybody twice.
  chat.state = { ...chat.state!, last_seen: { Bence: 9, Réka: 6 }, presence_probe: 'b.1' }
  await vi.advanceTimersByTimeAsync(1300)
  overview({ last_seen: { Réka: 7 }, partial: 1 })
  await loadPresenceFastVRoot(true)
  // Each of the three questions carries the mark that the state held at that moment: none at
  // first, then a.1. The a.2 of the second answer is never sent, because the new state brought
  // b.1.
  expect(site.asked('presence_overview').map(({ query }) => query.get('presence_probe'))).toEqual([null, 'a.1', 'b.1'])
  expect(chat.state.last_seen).toEqual({ Bence: 9, Réka: 7 })
})

test('the typing line outlasts a pause, and never follows the member into another conversation', async () => {
  open()
  await answerProbe({ typing: ['Bence'] })
  const line = page.typingBox!
  expect([header(), line.textContent!.trim(), getComputedStyle(line).display]).toEqual([
    'Bence ír…',
    'Bence ír…',
    'flex',
  ])
  await answerProbe({})
  // An empty answer hides the line only after 3 seconds. Bence types again at 2.9, which must call
  // that end off: another 2.9 seconds later, 5.8 after the empty answer, the line still stands.
  await vi.advanceTimersByTimeAsync(2900)
  await answerProbe({ typing: ['Bence'] })
  await vi.advanceTimersByTimeAsync(2900)
  expect(header()).toBe('Bence ír…')
  await answerProbe({})
  await vi.advanceTimersByTimeAsync(3000)
  expect([header(), getComputedStyle(line).display]).toEqual(['online', 'none'])

  await answerProbe({ typing: ['Réka'] })
  // Réka was typing a moment ago, but a change of conversation does not wait for the 3 seconds.
  open(privateWith('Bence', 5))
  expect([header(), getComputedStyle(line).display]).toEqual(['Bence · online', 'none'])
})

test('a probe loads what has changed, and no more', async () => {
  open(group(3, ['Bence'], { message_change_key: '' }))
  chat.lastId = 300
  addMsg(message(300, { conversation_id: 3 }))
  // The conversation had an empty key, so there is nothing to compare k1 with and it is only taken
  // over.
  await answerProbe({ message_change_key: 'k1', last_message_id: 300 })
  expect(site.asked('seen_status')).toEqual([])
  // A new key with the same last message means that something about known messages has changed, so
  // only their seen status is fetched.
  await answerProbe({ message_change_key: 'k2', last_message_id: 300 })
  expect(site.asked('seen_status')).toHaveLength(1)
  expect(loadMessages).not.toHaveBeenCalled()
  // 301 is above chat.lastId, so the messages are loaded, and the seen status is not asked for a
  // second time.
  await answerProbe({ message_change_key: 'k3', last_message_id: 301 })
  expect(loadMessages).toHaveBeenCalledExactlyOnceWith(false, false, { historySync: true })
  expect(site.asked('seen_status')).toHaveLength(1)
})

test('an answer that is late, foreign or broken changes nothing but ends the typing sound', async () => {
  open()
  const answers = [
    { ok: true, conversation_id: 9, typing: ['Bence'] },
    { ok: false, conversation_id: 3, typing: ['Bence'] },
    new Response('<html>502</html>', { status: 502 }),
    new TypeError('no network'),
  ]
  for (const answer of answers) {
    site.answer('conversation_probe', answer)
    await loadConversationProbeV695()
    // Even an answer that is thrown away must switch the sound off, or it could outlast the
    // typing.
    expect(typingSound).toHaveBeenLastCalledWith(false, expect.anything())
  }
  expect(typingSound).toHaveBeenCalledTimes(answers.length)

  // The server is silent: after six seconds the next question may go out.
  site.answer('conversation_probe', () => new Promise(() => {}))
  const silent = loadConversationProbeV695()
  // Returns without asking while the first question is open. The count below shows it: four
  // answers, the silent question and the last one make six.
  await loadConversationProbeV695()
  await vi.advanceTimersByTimeAsync(6000)
  await silent
  expect(header()).toBe('online')
  await answerProbe({ typing: ['Bence'] })
  expect(site.asked('conversation_probe')).toHaveLength(answers.length + 2)
  expect(header()).toBe('Bence ír…')
})

test('an end of typing that is told while the site is still being asked is not missed', async () => {
  open()
  // Does nothing until the site is asked; then it becomes the function that releases the held
  // answer.
  let answer = (_answer: object): void => {}
  site.answer('conversation_probe', () => new Promise((resolve) => (answer = resolve as typeof answer)))
  const asked = loadTypingFast()
  // This call comes while the first is still waiting, so it can not ask, but it must be
  // remembered: a second question follows by itself within a second and brings the empty list.
  await loadTypingFast()
  answer({ ok: true, conversation_id: 3, typing: ['Bence'] })
  await asked
  expect(header()).toBe('Bence ír…')
  site.answer('conversation_probe', { ok: true, conversation_id: 3, typing: [] })
  await vi.advanceTimersByTimeAsync(1000)
  await vi.waitFor(() => expect(chat.currentConv!.typing).toEqual([]))
  await vi.advanceTimersByTimeAsync(3000)
  expect(header()).not.toContain('ír')
})

async function answerOverview(typing: object): Promise<void> {
  site.answer('typing_overview', { ok: true, typing })
  // Long enough to get past the pause between two questions about the list; a call made sooner
  // does not ask.
  await vi.advanceTimersByTimeAsync(3800)
  await loadTypingHomeFast()
}

test('the list shows who types, also when a new state has changed the model meanwhile', async () => {
  site.answer('presence_overview', { ok: false })
  renderHome()
  const quiet = subtitle(1)
  // Conversation 77 is not in the list and must be passed over without disturbing the rows that
  // are.
  await answerOverview({ 1: ['Bence'], 77: ['Zoé'] })
  expect([subtitle(1), row(1).classList.contains('is-typing'), subtitle(2)]).toEqual(['Bence ír', true, 'Üzenet 200'])
  site.answer('typing_overview', { ok: true, typing: {} })
  await loadTypingHomeFast()
  // The second call came too soon and sent nothing, yet its question is made up for later without
  // a further call, which brings the row back to its quiet text.
  expect(site.asked('typing_overview')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(3800)
  await vi.waitFor(() => expect(subtitle(1), 'told too soon after the last question').toBe(quiet))

  await answerOverview({ 1: ['Bence'] })
  chat.state = sampleState()
  renderHome()
  // The new state already has nobody typing, so comparing the answer with the model alone would
  // find no change; the row has to end up quiet all the same.
  await answerOverview([])
  expect([subtitle(1), row(1).classList.contains('is-typing')]).toEqual([quiet, false])

  // The opposite: the model already names Bence before the answer does, and the row must show him.
  chat.state = sampleState({ conversations: [privateWith('Bence', 1, { typing: ['Bence'] })] })
  renderHome()
  await answerOverview({ 1: ['Bence'] })
  expect(subtitle(1)).toBe('Bence ír')

  chat.state._offline_cached = 1
  await answerOverview({ 1: ['Bence'] })
  expect(subtitle(1)).toBe(quiet)
})
