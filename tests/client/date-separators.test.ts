/** Times and the captions between the messages. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { forgetLogBottom } from '../../src/message-view/log/log-end.ts'
import { scrollLogTo } from '../../src/message-view/log/log-place.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import {
  kvdQxInstallDateSeparatorsV1,
  kvdQxSyncDateSeparatorsV1,
} from '../../src/message-view/times/date-separators.ts'
import { kvdQxDateSeparatorLabelV1, postTime } from '../../src/message-view/times/date-words.ts'
import { refreshPostTimes } from '../../src/message-view/times/post-times.ts'
import '../../src/message-view/log/footer.css'
import { message, sampleState, startPage } from './fixtures.ts'

/**
 * Takes the month as Date does, counted from 0, so 2 is March. The result is local time in
 * seconds, the unit of created_at.
 */
const seconds = (...[year, month, day, hour, minute]: number[]) =>
  new Date(year!, month, day, hour, minute).getTime() / 1000
/** Friday. */
const today = seconds(2024, 2, 15, 9, 0)

beforeEach(() => {
  startPage()
  // Without fake timers this moves only the date. Animation frames and the waiting of vi.waitFor
  // still run in real time.
  vi.setSystemTime(today * 1000)
  chat.state = sampleState()
  chat.current = 1
  page.panel.classList.remove('home-mode')
})

afterEach(() => {
  vi.useRealTimers()
  page.log.removeAttribute('style')
})

const captions = () => [...page.log.querySelectorAll('.kvdQxDateSeparatorV1')].map((caption) => caption.textContent)
const frame = () => new Promise(requestAnimationFrame)
const sync = () => kvdQxSyncDateSeparatorsV1(page.log)

// The two wordings count differently. Under a message the elapsed time decides, so 25 hours ago
// already shows a weekday; between messages the calendar day does, so the same moment is still
// yesterday. Exactly a week ago is a date in the first and a weekday in the second.
test.each<[string, number[], string, string]>([
  ['yesterday evening', [2024, 2, 14, 22, 0], '22:00', 'Tegnap 22:00'],
  ['25 hours ago', [2024, 2, 14, 8, 0], 'Cs, 08:00', 'Tegnap 08:00'],
  ['a week ago', [2024, 2, 8, 9, 0], 'márc. 8. 09:00', 'P 09:00'],
  ['eight days ago', [2024, 2, 7, 14, 5], 'márc. 7. 14:05', '2024. márc. 7. 14:05'],
  ['last year', [2023, 11, 24, 18, 30], 'dec. 24. 18:30', '2023. dec. 24. 18:30'],
  ['tomorrow', [2024, 2, 16, 10, 0], '10:00', '2024. márc. 16. 10:00'],
])('%s', (_, date, under, between) => {
  expect(postTime(seconds(...date))).toBe(under)
  expect(kvdQxDateSeparatorLabelV1(seconds(...date))).toBe(between)
})

test.each(['', 0, null, 'x', Infinity])('%o is no time', (value) => {
  expect(postTime(value)).toBe('')
  expect(kvdQxDateSeparatorLabelV1(value)).toBe('')
})

test('a caption stands before the first message, at each new day and after a quarter of an hour', () => {
  const midnight = seconds(2024, 2, 15, 0, 0)
  // The third row comes 899 seconds after the second and gets no caption, and the row without a
  // time is passed over. The fifth is 900 seconds after the third, which is enough. Once it is
  // removed, the sixth takes over with a gap of 901.
  const times = [midnight - 300, midnight + 300, midnight + 1199, 0, midnight + 2099, midnight + 2100]
  addMessages(times.map((created_at, id) => message(id + 1, { created_at })))
  sync()
  expect(captions()).toEqual(['Tegnap 23:55', '00:05', '00:34'])
  page.log.querySelector('[data-mid="5"]')!.remove()
  sync()
  expect(captions()).toEqual(['Tegnap 23:55', '00:05', '00:35'])
})

test('a pass over unchanged rows touches nothing', () => {
  addMessages([message(1), message(2)])
  sync()
  // The callback stays empty because takeRecords hands over the pending changes directly, before
  // the observer would be called.
  const changes = new MutationObserver(() => {})
  changes.observe(page.log, { childList: true, subtree: true, attributes: true, characterData: true })
  sync()
  refreshPostTimes()
  expect(changes.takeRecords()).toEqual([])
})

test('captions follow the rows by themselves', async () => {
  kvdQxInstallDateSeparatorsV1()
  addMsg(message(1, { created_at: today - 60 }))
  await vi.waitFor(() => expect(captions()).toEqual(['08:59']))
  page.log.querySelector('.kvdPelorixMsg')!.remove()
  await vi.waitFor(() => expect(captions()).toEqual([]))
})

test('what the member reads stays where it is', () => {
  // Turns off the browser's own scroll anchoring, so that only the code under test can hold the
  // place.
  Object.assign(page.log.style, { height: '300px', overflow: 'auto', display: 'block', overflowAnchor: 'none' })
  // The rows are 1000 seconds apart, more than a quarter of an hour, so each of the 40 gets a
  // caption. 21 of them go in above the row being watched.
  const rows = addMessages(
    Array.from({ length: 40 }, (_, id) => message(id + 1, { created_at: today - 90_000 + id * 1000 })),
  )
  const place = () => rows[20]!.getBoundingClientRect().top
  page.log.scrollTop = rows[20]!.offsetTop - page.log.offsetTop
  const before = place()
  sync()
  expect(captions()).toHaveLength(40)
  expect(Math.abs(place() - before)).toBeLessThan(1)

  // A reader at the end is the other case: after the new caption the log must still stand at its
  // end.
  page.log.scrollTop = page.log.scrollHeight
  addMsg(message(50, { created_at: today }))
  page.log.scrollTop = page.log.scrollHeight
  sync()
  expect(page.log.scrollHeight - page.log.clientHeight - page.log.scrollTop).toBeLessThan(2)
})

// The second case makes no pass of its own, so the row has to grow and the place has to be kept
// without a call.
test.each([
  ['by a pass', sync],
  ['by itself', async () => {}],
])('it also stays when a message above is deleted and the one before it shows its state, %s', async (_, change) => {
  Object.assign(page.log.style, { height: '300px', overflow: 'auto', display: 'block', overflowAnchor: 'none' })
  const own = (id: number, fields = {}) =>
    message(id, { sender: chat.state!.me, created_at: today, seen: [{ name: 'Bence', at: today }], ...fields })
  const rows = addMessages([own(1), own(2), ...Array.from({ length: 30 }, (_, at) => message(at + 3))])
  sync()
  // The second row shows the same state, so the first is marked as repeating it. Deleting the
  // second makes the first show its state again and grow, above what is being read.
  expect(rows[0]!.hasAttribute('data-status-repeated')).toBe(true)
  // Own rows would bring the log to its end.
  forgetLogBottom()
  scrollLogTo(rows[20]!.offsetTop - page.log.offsetTop)
  const before = rows[20]!.getBoundingClientRect().top
  addMsg(own(2, { deleted_at: today, body: '' }))
  const height = rows[0]!.offsetHeight
  await change()
  expect(rows[0]!.offsetHeight).toBeGreaterThan(height)
  // Two frames leave time for corrections that come after the change, so a late jump would be seen
  // too.
  await frame()
  await frame()
  expect(Math.abs(rows[20]!.getBoundingClientRect().top - before)).toBeLessThan(1)
})

test('unread messages of one sender form a run, which a caption ends', () => {
  const unread = (id: number, created_at: number, sender = 'Bence') =>
    message(id, { created_at, sender, was_unread_for_me: 1 })
  // The third message is 900 seconds later, so a caption parts it from the first two. The fourth
  // has the same time but another sender, and neither forms a run.
  const rows = addMessages([unread(1, today), unread(2, today), unread(3, today + 900), unread(4, today + 900, 'Réka')])
  const runs = () =>
    rows.map((row) => ['continued', 'followed'].filter((mark) => row.hasAttribute(`data-chat-run-${mark}`)).join())
  sync()
  expect(runs()).toEqual(['followed', 'continued', '', ''])
  // The second row is now alone and has to lose its mark, although nothing about the row itself
  // has changed.
  rows[0]!.remove()
  sync()
  expect(runs().slice(1)).toEqual(['', '', ''])
})
