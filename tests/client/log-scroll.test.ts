/** Who moves the log: the newest message stays in view, but never against the member's hand. */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { chat } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { forceLogBottom, kvdQxScheduleBottomAfterRow } from '../../src/message-view/log/log-end.ts'
import { kvdQxLogBottomGap, scrollLogTo, scrollToEnd } from '../../src/message-view/log/log-place.ts'
import {
  kvdQxNativeScrollingV733,
  kvdQxQueueMessagesAfterScrollV737,
  logScroll,
} from '../../src/message-view/log/log-scroll.ts'
import {
  followLogScroll,
  holdLogUnderFinger,
  holdLogUnderMenu,
  installLogScroll,
  kvdQxResetNativeScrollForConversationOpenV739,
  type ScrollFollower,
} from '../../src/message-view/log/member-scroll.ts'
import { kvdQxOpenConversationBottom, scrollToLastSeenOrBottom } from '../../src/message-view/log/opening-scroll.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { kvdQxRowByMid, messageRows } from '../../src/message-view/rows/row-lookup.ts'
import { kvdChatGroupIncomingMessages } from '../../src/message-view/rows/runs.ts'
import { refreshSeenStatusFast } from '../../src/message-view/status/newest-statuses.ts'
import { message, openFirstConversation, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const follower = {
  begins: vi.fn<() => void>(),
  nearTop: vi.fn<(conversation: number) => void>(),
  atTop: vi.fn<(conversation: number, delayMs: number) => void>(),
  rests: vi.fn<(conversation: number) => void>(),
} satisfies ScrollFollower
followLogScroll(follower)

const loadMessages = vi.fn<(scroll: boolean, full: boolean) => Promise<void>>(async () => {})

/** A hundred messages of 50 px in a log of 400 px. */
beforeEach(async () => {
  startPage()
  connectRooms({ loadMessages })
  openFirstConversation()
  document.body.append(
    Object.assign(document.createElement('style'), {
      textContent: `
        #kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 400px; overflow: auto; overflow-anchor: none }
        .kvdPelorixMsg { height: 50px; overflow: hidden } .kvdPelorixMsg.tall { height: 600px }`,
    }),
  )
  page.panel.classList.remove('home-mode')
  installLogScroll()
  kvdQxResetNativeScrollForConversationOpenV739()
  page.log.replaceChildren()
  addMessages(
    Array.from({ length: 100 }, (_, at) => message(at + 1)),
    page.log,
  )
  await stand(0)
  vi.clearAllMocks()
})

/** Brings the log to a distance from its end, as the client does. */
async function stand(gap: number): Promise<void> {
  scrollLogTo(page.log.scrollHeight - page.log.clientHeight - gap)
  await frames()
}

/** A scroll that was wished for, and what follows from its growth, are done by then. */
async function frames(): Promise<void> {
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
}

const gap = () => Math.round(kvdQxLogBottomGap())

/** The member turns the wheel until the log stands at a distance from its end. */
async function wheelTo(distance: number): Promise<void> {
  page.log.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
  page.log.scrollTop = page.log.scrollHeight - page.log.clientHeight - distance
  await vi.waitFor(() => expect(kvdQxNativeScrollingV733()).toBe(false))
}

/** A message of a load: its row stands before the log is told of it. */
function arrive(fields: Partial<Message> = {}, className = ''): void {
  const [row] = addMessages([message(101, fields)], null, { canonicalBatch: true })
  row!.classList.add(...className.split(' ').filter(Boolean))
  page.log.append(row!)
  kvdQxScheduleBottomAfterRow(row!, false, 'fresh-message')
}

test.each([
  ['at the end a tall photo is followed', 0, 'tall', 0],
  ['near the end too', 200, '', 0],
  ['further up the log stays', 300, '', 350],
])('a message of another member: %s', async (_, distance, className, after) => {
  await stand(distance)
  arrive({}, className)
  await frames()
  expect(gap()).toBe(after)
})

test('a glide that the member has stopped is over: what moves the log then is taken for theirs again', async () => {
  await stand(4000)
  forceLogBottom(true, true)
  await vi.waitFor(() => expect(gap()).toBeLessThan(4000))
  await wheelTo(3000)
  follower.begins.mockClear()
  // As the browser's search does.
  page.log.scrollTop = 100
  await vi.waitFor(() => expect(follower.begins).toHaveBeenCalled())
})

test('who has scrolled away is left alone, until they send something', async () => {
  await wheelTo(150)
  expect(logScroll.isHeld).toBe(true)
  arrive()
  forceLogBottom(false, true)
  await frames()
  expect(gap()).toBe(200)

  addMsg(message(102, { id: 'c1', client_nonce: 'c1', sender: 'Anna', _offline_pending: 1 }))
  await frames()
  expect(gap()).toBe(250)

  addMsg(message(103, { sender: 'Anna' }))
  await vi.waitFor(() => expect(gap()).toBe(0))
  expect(logScroll.isHeld).toBe(false)
})

test('who reads on while all that follows is taken back is at the end then, and sees the news', async () => {
  await wheelTo(250)
  for (const row of messageRows().slice(-6)) row.remove()
  await frames()
  expect(gap()).toBe(0)
  arrive()
  await vi.waitFor(() => expect(kvdQxRowByMid(101)!.getBoundingClientRect().bottom).toBe(400))
})

test('a log brought to its end stays there, also when a refused photo joins before the browser tells of that', async () => {
  await stand(500)
  // The next frame begins with the word of the scroll.
  await wait(0)
  scrollToEnd()
  addMsg(message(0, { id: 'c1', sender: 'Anna', _suppress_auto_bottom: 1 })).classList.add('tall')
  await frames()
  expect(gap()).toBe(0)
})

test('a picture that loads late is followed', async () => {
  arrive({ file_url: '/kep.gif', file_mime: 'image/gif' })
  await frames()
  const row = kvdQxRowByMid(101)!
  row.classList.add('tall')
  row.querySelector('img')!.dispatchEvent(new Event('load'))
  await vi.waitFor(() => expect(gap()).toBe(0))
})

test.each([0, 130, 500])(
  'what stands %d px above the end stays at the lower edge of a log that grows and shrinks',
  async (away) => {
    await stand(away)
    for (const height of [100, 300, 200, 400]) {
      page.log.style.height = `${height}px`
      await frames()
      expect(gap()).toBe(away)
    }
  },
)

test('a keyboard hides no news from who has come back to the end without a finger', async () => {
  await wheelTo(1000)
  // As keys and a screen reader do.
  page.log.scrollTop = page.log.scrollHeight
  await frames()
  page.log.style.height = '200px'
  await frames()
  expect(gap()).toBe(0)
})

test('so it does in a conversation that was opened from another one', async () => {
  await frames()
  chat.current = 2
  kvdQxResetNativeScrollForConversationOpenV739()
  await stand(500)
  await wait(200)
  page.log.style.height = '200px'
  await frames()
  expect(gap()).toBe(500)
})

test.each([
  ['a finger', holdLogUnderFinger],
  ['a menu', holdLogUnderMenu],
])('a row under %s stays there when the header gets another line', async (_, hold) => {
  const top = () => kvdQxRowByMid(50)!.getBoundingClientRect().top
  for (const away of [0, 500]) {
    await stand(away)
    hold(true)
    onTestFinished(() => hold(false))
    const before = top()
    for (const line of [30, 0]) {
      // What comes meanwhile waits below.
      if (!line) addMsg(message(101))
      Object.assign(page.log.style, { top: `${line}px`, height: `${400 - line}px` })
      await frames()
      expect(top()).toBe(before)
    }
    hold(false)
  }
})

function turn(width: string, rowHeight: number): void {
  page.log.style.width = width
  for (const row of page.log.children) (row as HTMLElement).style.height = `${rowHeight}px`
}

test('on a turned device the newest message stays in view', async () => {
  for (const [width, rowHeight, height] of [
    ['50%', 20, 200],
    ['100%', 50, 400],
  ] as const) {
    turn(width, rowHeight)
    // The rows are new before the height is: the browser has scrolled the log back by then.
    expect(page.log.scrollTop).toBeLessThan(page.log.scrollHeight)
    page.log.style.height = `${height}px`
    await frames()
    expect(gap()).toBe(0)
  }
})

test('on a turned device the row that was read stands at the top again', async () => {
  const fromTop = (id: number) => kvdQxRowByMid(id)!.getBoundingClientRect().top - page.log.getBoundingClientRect().top
  await wheelTo(1010)
  await wait(200)
  expect(fromTop(72)).toBe(-40)
  // So short that the browser itself would scroll it to its end.
  turn('50%', 20)
  await frames()
  expect(fromTop(72)).toBe(-16)
  turn('100%', 50)
  await frames()
  expect(fromTop(72)).toBe(-40)
})

test('who scrolls on in a window of another width reads there, also when no line had broken anew', async () => {
  await stand(1000)
  page.log.style.width = '90%'
  await frames()
  await wheelTo(1500)
  kvdQxRowByMid(20)!.classList.add('tall')
  await frames()
  expect(gap()).toBe(1500)
})

test('who writes sees the newest message', async () => {
  await stand(1000)
  forceLogBottom()
  await frames()
  expect(gap()).toBe(1000)
  page.inp!.focus()
  forceLogBottom()
  await vi.waitFor(() => expect(gap()).toBe(0))
})

/** A real finger: the browser decides what is a tap and what a scroll. The frame of the tests may be scaled. */
const finger = {
  async send(type: string, y?: number): Promise<void> {
    const scale = (window.frameElement?.getBoundingClientRect().width ?? innerWidth) / innerWidth
    const touchPoints = y === undefined ? [] : [{ x: 100 * scale, y: y * scale }]
    const session = cdp() as unknown as { send(method: string, parameters: object): Promise<void> }
    await session.send('Input.dispatchTouchEvent', { type, touchPoints })
  },
  async pan(from: number, to: number): Promise<void> {
    const step = to > from ? 20 : -20
    for (let y = from; Math.abs(to - y) >= 20; y += step) await finger.send('touchMove', y + step)
  },
}

test('a finger that scrolls up holds the log there, and asks for older history near its beginning', async () => {
  await stand(1900)
  await finger.send('touchStart', 30)
  await finger.pan(30, 130)
  // Who rests on the way reads, and an edit may take away the words that were touched.
  await wait(400)
  expect(kvdQxNativeScrollingV733()).toBe(true)
  for (const row of messageRows()) row.replaceChildren()
  await finger.pan(130, 390)
  await finger.send('touchEnd')
  await vi.waitFor(() => expect(kvdQxNativeScrollingV733()).toBe(false))
  expect(follower.begins).toHaveBeenCalledOnce()
  expect(gap()).toBeGreaterThan(2150)
  expect(logScroll.isHeld).toBe(true)
  await vi.waitFor(() => expect(follower.nearTop).toHaveBeenLastCalledWith(1))
})

test('a scroll bar is drawn from the press on it until it is let go and the log rests', async () => {
  const { right } = page.log.getBoundingClientRect()
  for (const [clientX, isDrawn, place, letsGo] of [
    [right - 200, false, window, 'blur'],
    [right, true, document, 'pointerup'],
  ] as const) {
    page.log.dispatchEvent(new PointerEvent('pointerdown', { clientX, clientY: 100, bubbles: true }))
    expect(logScroll.isDrawn).toBe(isDrawn)
    page.log.scrollTop -= 100
    // Firefox tells of an end after each step of a bar, however long that is held.
    for (const type of ['scroll', 'scrollend']) page.log.dispatchEvent(new Event(type))
    expect(logScroll.isByMember).toBe(true)
    place.dispatchEvent(new Event(letsGo))
    await vi.waitFor(() => expect(logScroll.isByMember).toBe(false))
    expect(logScroll.isDrawn).toBe(false)
  }
})

test('a member may scroll with the keyboard too', async () => {
  await userEvent.click(kvdQxRowByMid(99)!)
  await userEvent.keyboard('{Home}')
  await vi.waitFor(() => expect(follower.nearTop).toHaveBeenCalledWith(1))
  expect(logScroll.isHeld).toBe(true)
  await userEvent.keyboard('{End}')
  await vi.waitFor(() => expect(gap()).toBe(0))
  expect(logScroll.isHeld).toBe(false)
})

test.each([
  [100, 100],
  [1000, 1550],
])('keys elsewhere, a search or a screen reader end the following of the end: %i px up', async (up, after) => {
  kvdQxRowByMid(100)!.classList.add('tall')
  await vi.waitFor(() => expect(gap()).toBe(0))
  page.log.scrollTop -= up
  await frames()
  expect(logScroll.isHeld).toBe(up > 120)
  kvdQxRowByMid(99)!.classList.add('tall')
  kvdQxRowByMid(99)!.dispatchEvent(new Event('load'))
  await frames()
  expect(gap()).toBe(after)
})

test('whoever has scrolled up sees the reactions of today there', async () => {
  site.answer('seen_status', ({ query }) => {
    const isAsked = query.get('ids')!.split(',').includes('5')
    return { ok: true, seen: {}, reactions: isAsked ? { 5: { Bence: 'heart' } } : {} }
  })
  await refreshSeenStatusFast(true)
  await wheelTo(4600)
  await vi.waitFor(() => expect(kvdQxRowByMid(5)!.querySelector('[data-react-pill="heart"]')).not.toBeNull())
  // The newest are known.
  await wheelTo(0)
  await wait(300)
  expect(site.asked('seen_status')).toHaveLength(2)
})

test('a tap is no scroll, but a scroll may begin on a picture', async () => {
  await stand(300)
  await finger.send('touchStart', 200)
  await finger.send('touchEnd')
  await vi.waitFor(() => expect(kvdQxNativeScrollingV733()).toBe(false))
  expect(logScroll.isHeld).toBe(false)
  expect(follower.nearTop).not.toHaveBeenCalled()

  for (const row of page.log.children) row.innerHTML = '<a href="#" style="display:block;height:50px">kép</a>'
  await finger.send('touchStart', 100)
  expect(kvdQxNativeScrollingV733()).toBe(false)
  await finger.pan(100, 300)
  await finger.send('touchEnd')
  await vi.waitFor(() => expect(logScroll.isHeld).toBe(true))
})

test('what a scroll held up is made up for in order, when the messages are loaded', async () => {
  const done: string[] = []
  loadMessages.mockImplementationOnce(async () => {
    await wait(20)
    done.push('messages')
  })
  follower.rests.mockImplementationOnce(() => void done.push('rest'))
  page.log.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
  kvdQxQueueMessagesAfterScrollV737(true, false)
  kvdQxQueueMessagesAfterScrollV737(false, false)
  arrive()
  expect(loadMessages).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(done).toEqual(['messages', 'rest']))
  expect(loadMessages).toHaveBeenCalledExactlyOnceWith(false, true)
  await vi.waitFor(() => expect(gap()).toBe(0))
})

test.each([
  [
    'a tap',
    () => page.log.dispatchEvent(new Event('pointerdown')),
    () => document.dispatchEvent(new Event('pointerup')),
  ],
  ["a row's menu", () => holdLogUnderMenu(true), () => holdLogUnderMenu(false)],
  ['a finger on a row', () => holdLogUnderFinger(true), () => holdLogUnderFinger(false)],
])('what %s held up is made up for too', async (_, begin, end) => {
  begin()
  expect(kvdQxNativeScrollingV733()).toBe(true)
  kvdQxQueueMessagesAfterScrollV737(false, false)
  end()
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledOnce())
})

const middleOf = (id: number) => {
  const box = kvdQxRowByMid(id)!.getBoundingClientRect()
  return Math.round((box.top + box.bottom) / 2)
}

test('the first unread message stays in the middle while pictures above it load', async () => {
  // The rows from the device were to be seen from their end, and the browser has had no time for a frame.
  forceLogBottom(false, true)
  expect(scrollToLastSeenOrBottom('first_unread', 999)).toBe(false)
  expect(scrollToLastSeenOrBottom('first_unread', 50)).toBe(true)
  await vi.waitFor(() => expect(middleOf(50)).toBe(200))
  kvdQxRowByMid(20)!.classList.add('tall')
  await frames()
  expect(middleOf(50)).toBe(200)

  // The strip that tells of a lost network takes room above.
  Object.assign(page.log.style, { top: '30px', height: '370px' })
  await frames()
  kvdQxRowByMid(22)!.classList.add('tall')
  await frames()
  expect(middleOf(50)).toBe(200)

  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  kvdQxRowByMid(21)!.classList.add('tall')
  await frames()
  expect(middleOf(50)).toBe(200)
})

test('who has followed new messages is not taken back to the first unread one', async () => {
  scrollToLastSeenOrBottom('first_unread', 96)
  await vi.waitFor(() => expect(gap()).toBe(25))
  arrive()
  await vi.waitFor(() => expect(gap()).toBe(0))
  kvdQxRowByMid(90)!.classList.add('tall')
  await frames()
  expect(middleOf(96)).toBeLessThan(200)
  expect(gap()).toBe(0)
})

test('who reads from the first unread message on sees no row lose its room for a face', async () => {
  const arriveFromElsewhere = async (id: number) => {
    arrive({ id, sender: 'Anna' })
    kvdChatGroupIncomingMessages(messageRows())
    await frames()
  }
  await arriveFromElsewhere(101)
  const hasRoom = () => kvdQxRowByMid(101)!.hasAttribute('data-face-room')
  scrollToLastSeenOrBottom('first_unread', 50)
  await frames()
  await arriveFromElsewhere(102)
  expect(hasRoom()).toBe(true)
  await stand(0)
  await arriveFromElsewhere(103)
  expect(hasRoom()).toBe(false)
})

test('a last unread picture is seen whole when it has loaded', async () => {
  scrollToLastSeenOrBottom('first_unread', 100)
  await frames()
  kvdQxRowByMid(100)!.style.height = '300px'
  await vi.waitFor(() => expect(gap()).toBe(0))
})

test('what is read stays where it is while photos load, and so does the end', async () => {
  const sheet = document.body.appendChild(document.createElement('style'))
  const photosAre = (height: number) => {
    sheet.textContent = `
      .kvdPelorixMsg:has(.kvdPelorixFileImage) { height: auto }
      .kvdPelorixFileImage { display: block; height: ${height}px }`
  }
  photosAre(90)
  await stand(2000)
  for (const id of [10, 11, 80, 97]) {
    kvdQxRowByMid(id)!.remove()
    addMsg(message(id, { file_url: '/kep.jpg', file_mime: 'image/jpeg' }))
  }
  await frames()
  const before = middleOf(58)
  photosAre(300)
  await frames()
  expect(middleOf(58)).toBe(before)

  photosAre(90)
  await stand(0)
  photosAre(300)
  await frames()
  expect(gap()).toBe(0)
})

test.each([
  ['the message that the upper edge cuts is taken back', 0, () => kvdQxRowByMid(60)!.remove()],
  ['a photo above loads while the member scrolls on', 100, () => kvdQxRowByMid(20)!.classList.add('tall')],
])('what is read stays under the eyes when %s', async (_, up, change) => {
  await stand(1620)
  expect(kvdQxRowByMid(60)!.getBoundingClientRect().top).toBe(-30)
  const before = middleOf(62)
  page.log.scrollTop -= up
  change()
  await frames()
  expect(middleOf(62)).toBe(before + up)
})

test('on an iPhone a conversation opens at its end and stays there, unless the member has taken hold of it', async () => {
  await stand(2000)
  expect(kvdQxOpenConversationBottom(1)).toBe(true)
  await frames()
  expect(gap()).toBe(0)
  page.log.children[99]!.classList.add('tall')
  await vi.waitFor(() => expect(gap()).toBe(0))

  page.log.dispatchEvent(new PointerEvent('pointerdown'))
  expect(kvdQxOpenConversationBottom(1)).toBe(false)
  kvdQxResetNativeScrollForConversationOpenV739()
  expect(kvdQxOpenConversationBottom(1)).toBe(true)
})
