/** A conversation that takes no messages: the locked box, its notice, and the words that were in it. */
import { beforeEach, expect, test } from 'vitest'
import { kvdQxCurrentConvBlocked } from '../../src/composer/box/composer-guards.ts'
import { textTypedIn } from '../../src/composer/box/drafts.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { kvdQxEnsureBlockedNotice, kvdQxSyncBlockedComposer } from '../../src/conversation/frame/composer-lock.ts'
import { chat } from '../../src/core/chat.ts'
import { friendGate } from '../../src/core/model/friend-gate.ts'
import { page } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { group, loseNetwork, message, privateWith, sampleState, startPage } from './fixtures.ts'

// The awaiting flag lives in an imported object that outlasts a test, and the network mark is set
// through a module function, so both are set back here. Without that a test could begin in the
// offline state that an earlier one had left.
beforeEach(() => {
  startPage()
  chat.state = sampleState()
  page.log.replaceChildren()
  friendGate.kvdChatFriendAwaitingState = false
  kvdQxNetMark(true)
})

/**
 * Sets the id and the record together, as a real opening would leave them, and asks for the notice
 * once. No messages are loaded, so a notice made here stands in an empty log.
 */
function open(conversation: Conversation): void {
  chat.current = conversation.id
  chat.currentConv = conversation
  page.panel.classList.remove('home-mode')
  kvdQxEnsureBlockedNotice()
}

const box = () => composerInput()!
const notices = () =>
  [...page.log.querySelectorAll('.kvdPelorixSystemNotice')].map(({ textContent }) => textContent!.trim())
/**
 * The three signs of a lock in the order the expectations use: the box itself, the verdict of the
 * guard, and the send button.
 */
const isLocked = () => [box().readOnly, kvdQxCurrentConvBlocked(), (page.send as HTMLButtonElement).disabled]

test.each([
  [
    'blocked',
    privateWith('Bence', 1, { my_blocked_by_other: 1 }),
    'Ez a felhasználó nem elérhető.',
    'kvdQxChatUnavailable',
  ],
  ['read-only', group(3, ['Bence'], { my_can_write: 0 }), 'csak olvasási jogod van.', 'kvdQxChatReadonly'],
])(
  'a %s conversation says so, once and below its messages, until it can be written to',
  (_, conversation, text, mark) => {
    open(conversation)
    addMessages([message(5)])
    // The notice was already asked for in open and a message has come since. This second call must
    // neither add another notice nor leave the old one above the message.
    kvdQxEnsureBlockedNotice()
    expect(notices()).toEqual([expect.stringContaining(text)])
    expect(page.log.lastElementChild!.className).toContain('kvdPelorixSystemNotice')
    expect(isLocked()).toEqual([true, true, true])
    expect(page.panel.classList.contains(mark)).toBe(true)

    // Changes the very record that chat.currentConv holds, so no new opening is needed. Both
    // fields are set because each case is locked by a different one.
    Object.assign(conversation, { my_blocked_by_other: 0, my_can_write: 1 })
    kvdQxEnsureBlockedNotice()
    expect([notices(), isLocked(), box().placeholder]).toEqual([[], [false, false, false], 'Üzenet'])
  },
)

test('words survive the lost network: the lock takes them out of the box and gives them back', () => {
  open(privateWith('Bence', 1))
  box().value = 'Félkész mondat'
  page.inp!.focus()
  textTypedIn(1)
  // The flag turns while the words are in the box, so the lock has to put them aside before it
  // shows its own placeholder.
  friendGate.kvdChatFriendAwaitingState = true
  kvdQxEnsureBlockedNotice()
  expect(notices()).toEqual([expect.stringContaining('Offline módban a mentett üzenetek olvashatók.')])
  expect([box().value, box().placeholder]).toEqual(['', 'Csak olvasás'])
  friendGate.kvdChatFriendAwaitingState = false
  // Only the sync runs on the way back, and it has to return both the words and the focus.
  kvdQxSyncBlockedComposer()
  expect([box().value, document.activeElement], 'the member writes on').toEqual(['Félkész mondat', page.inp])
})

test('words survive also when the member looks at the list, and in again, before the network is back', () => {
  open(privateWith('Bence', 1))
  box().value = 'Félkész mondat'
  textTypedIn(1)
  friendGate.kvdChatFriendAwaitingState = true
  kvdQxEnsureBlockedNotice()
  // Leaves for the list while the flag is still true. With no current conversation the sync must
  // free the box, yet it must not lose the words put aside for conversation 1.
  Object.assign(chat, { current: 0, currentConv: null })
  kvdQxSyncBlockedComposer()
  expect(box().readOnly, 'the list has no lock').toBe(false)
  // This is a new record with the same id, so the words have to be found by the conversation's id
  // and not by the object.
  open(privateWith('Bence', 1))
  friendGate.kvdChatFriendAwaitingState = false
  kvdQxSyncBlockedComposer()
  expect(box().value).toBe('Félkész mondat')
})

test('a page that has just started looks locked only when the server is not there to ask', async () => {
  // A state that came from the cache does not lock by itself; the lock appears only after the
  // network is lost below.
  chat.state = sampleState({ _offline_cached: 1, _cached_private_view_ids: [1] })
  open(privateWith('Bence', 1))
  expect([notices(), box().readOnly]).toEqual([[], false])
  await loseNetwork()
  kvdQxEnsureBlockedNotice()
  expect(notices()).toEqual([expect.stringContaining('Offline módban')])
  expect(box().readOnly).toBe(true)
})

test('another reason takes the place of the first', () => {
  const conversation = privateWith('Bence', 1, { my_can_write: 0 })
  open(conversation)
  // Now both reasons hold, since my_can_write is still 0. The blocked one wins, and its text
  // replaces the first notice instead of joining it.
  conversation.my_blocked = 1
  kvdQxEnsureBlockedNotice()
  expect(notices()).toEqual([expect.stringContaining('Ez a felhasználó nem elérhető.')])
  expect(box().placeholder).toBe('Ez a felhasználó nem elérhető.')
})
