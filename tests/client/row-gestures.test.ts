/** What a pointer does to a row: the rooms that act on messages are played by the test. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { qxChatGroupMediaMessages } from '../../src/message-view/media/media-grouping.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { replyMsgFromQuoteTarget } from '../../src/message-view/rows/quotes.ts'
import { rowActions } from '../../src/message-view/rows/row-actions.ts'
import { installRowGestures } from '../../src/message-view/rows/row-gestures.ts'
import { message, now, sampleState, startPage } from './fixtures.ts'

const openOverlay = vi.fn()
const kvdQxOpenDeletedMarkerMenu = vi.fn()
const reactMsg = vi.fn()

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  chat.current = 1
  installRowGestures()
  vi.useFakeTimers()
  vi.clearAllMocks()
  Object.assign(rowActions, { openOverlay, kvdQxOpenDeletedMarkerMenu, reactMsg })
})

afterEach(() => {
  vi.useRealTimers()
  for (const action of Object.keys(rowActions) as (keyof typeof rowActions)[]) delete rowActions[action]
})

const pointer = (target: Element, type: string, clientX = 50, pointerType = 'touch') =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, clientX, clientY: 60, pointerType }))
const rightClick = (target: Element) =>
  target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 50, clientY: 60 }))
const bubbleOf = (row: Element) => row.querySelector('.kvdPelorixBubble')!

test('a finger that stays opens the actions, and its release is no tap', () => {
  const row = addMsg(message(5, { reactions: { Anna: 'heart' } }))
  pointer(bubbleOf(row), 'pointerdown')
  pointer(bubbleOf(row), 'pointermove', 60)
  expect(logScroll.isUnderFinger).toBe(true)
  vi.advanceTimersByTime(520)
  expect(openOverlay).toHaveBeenCalledWith(row, expect.objectContaining({ id: '5' }), 50, 60, false)
  expect(logScroll.isUnderFinger).toBe(false)
  const pill = row.querySelector<HTMLElement>('[data-react-pill]')!
  pill.click()
  expect(reactMsg).not.toHaveBeenCalled()
  vi.advanceTimersByTime(950)
  pill.click()
  expect(reactMsg).toHaveBeenCalledWith(5, 'heart', 1)
})

test('the release presses nothing of the menu either, when the held words were drawn anew meanwhile', () => {
  const pressed = vi.fn()
  const entry = document.body.appendChild(document.createElement('button'))
  entry.addEventListener('click', pressed)
  const release = () => entry.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
  pointer(bubbleOf(addMsg(message(5))), 'pointerdown')
  addMsg(message(5, { body: 'Más szöveg', edited_at: now() }))
  vi.advanceTimersByTime(520)
  release()
  expect([openOverlay, pressed].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
  pointer(entry, 'pointerdown')
  release()
  expect(pressed).toHaveBeenCalledOnce()
})

test('an album opens its actions from each of its pictures', () => {
  const picture = { body: '', file_url: '/kep.jpg', file_mime: 'image/jpeg' }
  const items = [message(5, picture), message(6, picture)]
  const row = addMsg(qxChatGroupMediaMessages(items)[0]!)
  pointer(row.querySelector('[data-media-index="1"]')!, 'pointerdown')
  vi.advanceTimersByTime(520)
  expect(openOverlay).toHaveBeenCalledWith(row, expect.objectContaining({ id: 5, items }), 50, 60, false)
})

test.each([
  ['a document', 'application/pdf', '.kvdPelorixFileName'],
  ['a voice', 'audio/webm', '.kvdPelorixVoiceMsgPlay'],
])('%s opens its actions, too, though most of it is buttons', (_, file_mime, part) => {
  const row = addMsg(message(5, { body: '', file_url: '/msg_a.bin', file_name: 'a', file_mime }))
  pointer(row.querySelector(part)!, 'pointerdown')
  vi.advanceTimersByTime(520)
  expect(openOverlay).toHaveBeenCalledOnce()
})

test.each([
  ['of a short message it takes half', '[data-react-pill]'],
  ['also in a quote', '[data-reply-react-pill]'],
])('a finger that stays on a reaction opens the actions, and the reaction stays: %s', (_, kind) => {
  const reactions = { Anna: 'heart' }
  const row = addMsg(
    message(5, { reactions, reply_to: 3, reply: { id: 3, sender: 'Réka', body: 'Mikor?', reactions } }),
  )
  const pill = row.querySelector<HTMLElement>(kind)!
  pointer(pill, 'pointerdown')
  vi.advanceTimersByTime(520)
  pill.click()
  expect([openOverlay, reactMsg].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
})

test.each([
  ['a finger that moves on', (bubble: Element) => pointer(bubble, 'pointermove', 61)],
  ['a finger that leaves', (bubble: Element) => pointer(bubble, 'pointerup')],
  ['a finger on another row', () => pointer(addMsg(message(6)), 'pointerdown')],
])('%s opens nothing there', (_, meanwhile) => {
  const row = addMsg(message(5))
  pointer(bubbleOf(row), 'pointerdown')
  vi.advanceTimersByTime(500)
  meanwhile(bubbleOf(row))
  vi.advanceTimersByTime(500)
  expect(openOverlay).not.toHaveBeenCalled()
})

test('a mouse opens the actions with its right button only', () => {
  const row = addMsg(message(5))
  pointer(bubbleOf(row), 'pointerdown', 50, 'mouse')
  vi.advanceTimersByTime(600)
  expect(openOverlay).not.toHaveBeenCalled()
  expect(rightClick(bubbleOf(row))).toBe(false)
  expect(openOverlay).toHaveBeenCalledWith(row, expect.objectContaining({ body: 'Üzenet 5' }), 50, 60, true)
  row.dataset.deleteBusy = '1'
  expect(rightClick(bubbleOf(row))).toBe(true)
})

test('gestures on a quote mean the quoted message', () => {
  const reply = { id: 3, sender: 'Réka', body: 'Mikor?', reactions: { Anna: 'like' } }
  const row = addMsg(message(5, { reply_to: 3, reply }))
  const quote = row.querySelector('.kvdPelorixReplyQuote')!
  rightClick(quote)
  const quoted = { id: 3, sender: 'Réka', body: 'Mikor?', _reply_quote_el: quote }
  expect(openOverlay).toHaveBeenCalledWith(row, expect.objectContaining(quoted), 50, 60, true)
  quote.querySelector<HTMLElement>('[data-reply-react-pill]')!.click()
  expect(reactMsg).toHaveBeenCalledWith(3, 'like', 1)
})

test('of a message that is only quoted, an action gets the whole text or none, never what the quote shows', () => {
  const quotedBy = (fields: object) => {
    const row = addMsg(message(9, { reply_to: 3, reply: { id: 3, sender: 'Anna', body: '', ...fields } }))
    const quote = row.querySelector('.kvdPelorixReplyQuote')!
    return replyMsgFromQuoteTarget(quote, row)?.body
  }
  const long = 'Hosszú szöveg. '.repeat(30)
  expect(quotedBy({ body: long })).toBe(long)
  expect(quotedBy({ file_url: '/a.png', file_mime: 'image/png' })).toBe('')
})

test('the marker of a deleted message can only be removed', () => {
  const marker = addMsg(message(5, { body: '', deleted_at: now() }))
  pointer(bubbleOf(marker), 'pointerdown')
  vi.advanceTimersByTime(520)
  rightClick(marker)
  expect(kvdQxOpenDeletedMarkerMenu).toHaveBeenCalledTimes(2)
  expect(kvdQxOpenDeletedMarkerMenu.mock.lastCall?.[1].deleted_at).toBeGreaterThan(0)
  expect(openOverlay).not.toHaveBeenCalled()
})

test('without a room that acts, nothing is promised', () => {
  delete rowActions.openOverlay
  const row = addMsg(message(5))
  expect(row.querySelector('[data-msg-more]')).toBeNull()
  expect(rightClick(bubbleOf(row))).toBe(true)
})
