/** Reacting to messages, and the sheet with all reactions. */
import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { closeOverlay, installMessageOverlay, openOverlay } from '../../src/actions/message-overlay.ts'
import { kvdQxGetQuickReactions, kvdQxGetRecentReactions } from '../../src/actions/own-reactions.ts'
import { installReactionSheet } from '../../src/actions/reaction-sheet.ts'
import { installReactions, reactMsg } from '../../src/actions/reactions.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { currentMsgFromRow, type MessageRow } from '../../src/message-view/rows/row-lookup.ts'
import { updateReactionsUnder } from '../../src/message-view/status/reaction-pills.ts'
import { message, openFirstConversation, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms()
  openFirstConversation()
  installMessageOverlay()
  installReactions()
  installReactionSheet()
})

/**
 * Stores the message under its id as a string before drawing it, so that the code under test finds
 * both the record and the row.
 */
function show(id: number, fields: Partial<Message> = {}): MessageRow {
  const shown = message(id, fields)
  chat.msgStore.set(String(id), shown)
  return addMsg(shown)
}

/**
 * The reactions under a message in the order of the page. That order is not the one of the answer:
 * a site that names Bence's sad before Anna's heart still gives heart, then sad.
 */
const pills = (id = 1) =>
  [...page.log.querySelectorAll<HTMLElement>(`[data-mid="${id}"] [data-react-pill]`)].map(
    ({ dataset }) => dataset.reactPill,
  )
const sent = () => site.asked('react').map(({ body }) => [body.message_id, body.reaction, body.conversation_id])
/**
 * What each request wanted: 1 gives the reaction, 0 takes it back.
 */
const wishes = () => site.asked('react').map(({ body }) => body.given)

/** The site answers when it is told to, with what it then knows. */
function slowSite(): (answer: Record<string, unknown>) => void {
  let tell!: (answer: Record<string, unknown>) => void
  site.answer('react', () => new Promise((resolve) => (tell = resolve)))
  // The resolver exists only once a request has been made, so it is looked up at the time of the
  // call. Returning it directly would hand out undefined. A later request replaces it, and only
  // the newest one can then be answered.
  return (answer) => tell(answer)
}

test('a reaction stands at once, another replaces it, the same takes it back, and the answer holds', async () => {
  show(1, { reactions: { Bence: 'like' } })
  const answer = slowSite()
  const reacted = reactMsg(1, 'heart')
  expect(pills()).toEqual(['heart', 'like'])
  // This second choice comes while the first still waits for its answer. It sends nothing, as the
  // single entry in the list of requests shows further down, and the answer to the first decides
  // what stands.
  void reactMsg(1, 'wow')
  answer({ ok: true, message_id: 1, conversation_id: 1, reactions: { Bence: 'sad', Anna: 'heart' } })
  await reacted
  expect(pills()).toEqual(['heart', 'sad'])
  expect(sent()).toEqual([[1, 'heart', 1]])

  // One set of reactions for each request, in turn: after the first, wow stands; after the second,
  // nothing. The same call is made twice, and only because wow already stands does the second one
  // ask with 0.
  const answers = [{ Anna: 'wow' }, {}]
  site.answer('react', () => ({ ok: true, message_id: 1, conversation_id: 1, reactions: answers.shift() }))
  await reactMsg(1, 'wow')
  expect(pills()).toEqual(['wow'])
  await reactMsg(1, 'wow')
  expect(pills()).toEqual([])
  expect(wishes()).toEqual([1, 1, 0])
})

test("a reaction that the site refuses goes back, others' stay, and the truth is asked for", async () => {
  show(1, { reactions: { Anna: 'wow' } })
  const answer = slowSite()
  const reacted = reactMsg(1, 'sad')
  expect(pills()).toEqual(['sad'])
  // News of others arrives while the request is still open. The refusal must undo Anna's sad
  // alone, back to the wow she had before, and keep the heart that Bence has given meanwhile.
  // Restoring a copy of the old reactions would lose it.
  updateReactionsUnder(1, { Anna: 'sad', Bence: 'heart' }, 1)
  answer({ ok: false, err: 'forbidden' })
  await reacted
  expect(pills()).toEqual(['heart', 'wow'])
  // After a refusal the page cannot know what the site holds, so it asks once.
  expect(site.asked('seen_status')).toHaveLength(1)
})

test('a message that waits to be sent gets none, nor does the one whose number is like its name', async () => {
  // The digits in c3a4 make 34. An id that is cleaned of its letters instead of being checked
  // would put the heart on this message, which is on screen for that reason.
  show(34)
  await reactMsg('c3a4', 'heart')
  expect([pills(34), sent()]).toEqual([[], []])
})

/**
 * Goes the way of the member: the row opens the overlay, and the button in its bar opens the sheet
 * for the same message.
 */
const openSheet = () => {
  const row = show(1)
  openOverlay(row, currentMsgFromRow(row))
  $('kvdPelorixMsgReactBar')!.querySelector<HTMLElement>('[data-overlay-more-react]')!.click()
}
const sheet = () => $('kvdPelorixReactionSheet')!
/**
 * The selector narrows the search to one part of the sheet, since the same reaction can be offered
 * in several sections.
 */
const picks = (selector: string) =>
  [...sheet().querySelectorAll<HTMLElement>(`${selector} [data-reaction-pick]`)].map(
    ({ dataset }) => dataset.reactionPick,
  )
const headings = () => [...sheet().querySelectorAll('h3')].map(({ textContent }) => textContent)
const pick = (key: string) => sheet().querySelector<HTMLElement>(`[data-reaction-pick="${key}"]`)!.click()
const customize = () => sheet().querySelector<HTMLElement>('[data-reaction-customize]')!.click()

test('the sheet finds a reaction by its name and gives it', async () => {
  site.answer('react', { ok: true, message_id: 1, conversation_id: 1, reactions: { Anna: 'hug' } })
  openSheet()
  expect(headings()).toHaveLength(9)
  // The first section holds the recent reactions, which here are the ones a member starts with.
  expect(picks('section:first-of-type')).toEqual(['pink_heart', 'like'])
  // Typed in capitals and without accents, the word still has to find both care and hug. While a
  // search runs, the nine headings shrink to the results and the recent ones.
  await userEvent.type(sheet().querySelector('input')!, 'OLELES')
  expect(headings()).toEqual(['Találatok', 'A legutóbbiak'])
  expect(picks('section:first-child')).toEqual(['care', 'hug'])
  // From the input the keys go down into the results and one to the right, which ends on hug, the
  // second of the two. Enter gives it as a click would, and the sheet closes.
  await userEvent.keyboard('{ArrowDown}{ArrowRight}{Enter}')
  expect(pills()).toEqual(['hug'])
  expect(sheet().checkVisibility()).toBe(false)
  // The newest goes to the front and the earlier ones move back by one.
  expect(kvdQxGetRecentReactions()).toEqual(['hug', 'pink_heart', 'like'])
  expect(sent()).toEqual([[1, 'hug', 1]])

  openSheet()
  expect([headings().length, sheet().querySelector('input')!.value]).toEqual([9, ''])
})

test('the member chooses the six of the menu', () => {
  openSheet()
  customize()
  // In this mode a pick edits the menu instead of reacting. The list stays at six: fire joins at
  // the end and heart drops out.
  pick('fire')
  expect(kvdQxGetQuickReactions()).toEqual(['haha', 'wow', 'sad', 'angry', 'like', 'fire'])
  expect(picks('.kvdReactionSheetQuick')).toEqual(kvdQxGetQuickReactions())
  // Picking one that is already chosen removes it. Five would be left, so heart fills the free
  // place at the end.
  pick('fire')
  expect(kvdQxGetQuickReactions()).toEqual(['haha', 'wow', 'sad', 'angry', 'like', 'heart'])
  // For wow the same rule amounts to a move: it leaves the second place and returns as the last,
  // because the list is filled up to six again. The bar of the open overlay has to follow without
  // being reopened.
  pick('wow')
  const chosen = ['haha', 'sad', 'angry', 'like', 'heart', 'wow']
  const bar = [...document.querySelectorAll<HTMLElement>('[data-overlay-react]')]
  expect(bar.map(({ dataset }) => dataset.overlayReact)).toEqual(chosen)
  // Customizing neither sends a reaction nor counts as a recent use.
  expect([sent(), kvdQxGetRecentReactions()]).toEqual([[], ['pink_heart', 'like']])
  closeOverlay()
  openSheet()
  // The mode belongs to one visit of the sheet; otherwise a later pick would change the menu when
  // the member meant to react.
  expect(sheet().dataset.customize).toBeUndefined()
})
