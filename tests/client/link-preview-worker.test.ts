/** The server builds previews for as long as it is asked to, and no faster than it can. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  kvdQxLinkPreviewStartupKickV745,
  wakeLinkPreviews,
  kvdQxLinkPreviewWorkerKickV691,
  kvdQxScheduleLinkPreviewAckRefreshV852,
} from '../../src/conversation/loading/link-preview-worker.ts'
import { chat } from '../../src/core/chat.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { atOnce } from './at-once.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

/**
 * Each test starts 10,000,000 ms (almost three hours) after the start of the one before, so a time
 * remembered from an earlier test is long past and cannot hold back a request.
 */
let begun = 0
/** When each request went out, in ms since the test began. */
let times: number[] = []

beforeEach(() => {
  vi.useFakeTimers({ now: (begun += 10_000_000) })
  startPage()
  connectRooms()
  chat.state = sampleState({ conversations: [group(1, ['Bence'])] })
  Object.assign(chat, { current: 1, currentConv: chat.state.conversations[0] })
  times = []
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Answers the worker's requests in this order, then that nothing is left. */
function answerWork(...answers: Record<string, unknown>[]): void {
  site.answer('link_preview_work', () => {
    times.push(Date.now() - begun)
    // Once the answers run out, shift gives undefined, which spreads to nothing, and the reply is
    // a bare ok.
    return atOnce({ ok: true, ...answers.shift() })
  })
}

// The first answer decides the pause and the second, a bare ok, ends the work. A retry_after of 10
// s is kept as it is, one of 1 s is raised to 2200 ms, and a retry that names no time waits 3000
// ms.
test.each([
  [{ done: 1 }, 2200],
  [{ throttled: 1 }, 2200],
  [{ retry: 1, retry_after: 10 }, 10_000],
  [{ retry: 1, retry_after: 1 }, 2200],
  [{ retry: 1 }, 3000],
])('after %j it is asked again in %i ms, then it rests', async (answer, pause) => {
  answerWork(answer)
  kvdQxLinkPreviewWorkerKickV691(20)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(times).toHaveLength(2)
  expect(times[1]! - times[0]!).toBe(pause)
})

test('two wishes keep their distance', async () => {
  answerWork()
  kvdQxLinkPreviewWorkerKickV691()
  await vi.advanceTimersByTimeAsync(500)
  kvdQxLinkPreviewWorkerKickV691()
  await vi.advanceTimersByTimeAsync(30_000)
  // The second wish comes at 500 ms but goes out at 1850 ms. Both answers are bare, so no third
  // request follows.
  expect(times).toEqual([0, 1850])
})

test('a finished preview is shown in its message', async () => {
  chat.msgStore.set('5', message(5))
  const row = addMsg(message(5))
  answerWork({
    done: 1,
    conversation_id: 1,
    message_id: 5,
    preview: { link_url: 'https://hir.hu/', link_title: 'Hír' },
  })
  kvdQxLinkPreviewWorkerKickV691()
  await vi.advanceTimersByTimeAsync(100)
  expect(row.textContent).toContain('Hír')
})

// With 3, the third look finds the picture and the looks end at 2020 ms. With 0 it never comes, as
// times already holds an entry when the lengths are compared; the looks then grow rarer, 12 s
// apart at the last, and end after the sixth.
test.each([
  [3, [120, 620, 2020]],
  [0, [120, 620, 2020, 5020, 11_020, 23_020]],
])('a sent message is looked at until its picture is there: %i', async (comesWith, expected) => {
  chat.msgStore.set('5', message(5))
  site.answer('messages', () => {
    times.push(Date.now() - begun)
    const link_image = times.length === comesWith ? '/kep.jpg' : ''
    return atOnce({ ok: true, messages: [message(5, { link_url: 'https://hir.hu/', link_image })] })
  })
  kvdQxScheduleLinkPreviewAckRefreshV852(1, 5)
  await vi.advanceTimersByTimeAsync(0)
  // Asking again for the same message must not add a second series of looks to the expected times.
  kvdQxScheduleLinkPreviewAckRefreshV852(1, 5)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(times).toEqual(expected)
})

test('the first wish waits for a page that is seen; later ones come at most every half minute', async () => {
  answerWork()
  followPage([wakeLinkPreviews])
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  kvdQxLinkPreviewStartupKickV745()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(times).toEqual([])
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(times).toHaveLength(1)
  // This comes about 10 s after the first request and is dropped, not put off: nothing goes out in
  // the next 30 s. The one after it comes about 40 s after that request and is served.
  dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(30_000)
  expect(times).toHaveLength(1)
  dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(times).toHaveLength(2)
})
