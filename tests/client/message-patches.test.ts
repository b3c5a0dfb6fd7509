/** One message changes, and only its row with it. */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  kvdQxApplyLinkPreviewPatchV796,
  kvdQxApplyMessagePatchV796,
  kvdQxMergeSendAckPreservePreviewV852,
  kvdQxRefreshMessageByIdV796,
} from '../../src/conversation/loading/message-patches.ts'
import { kvdQxApplyLocalMessageDiffV800 } from '../../src/conversation/opening/local-paint.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { kvdQxLogBottomGap, scrollLogTo, scrollToEnd } from '../../src/message-view/log/log-place.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/**
 * Message 5 alone starts with these fields. The first test uses them to tell a merge from a
 * replacement, because the answer there lacks both keys.
 */
const known = { reactions: { Bence: 'like' }, seen: [{ name: 'Bence', at: 5 }] }

beforeEach(() => {
  startPage()
  connectRooms()
  chat.state = sampleState({ conversations: [group(1, ['Bence'])] })
  Object.assign(chat, { current: 1, currentConv: chat.state.conversations[0] })
  page.panel.classList.remove('home-mode')
  // Ids start at 1, so index 4 becomes message 5. Thirty rows overflow the 300 px log of the first
  // test, which leaves room to scroll away from the end.
  const messages = Array.from({ length: 30 }, (_, at) => message(at + 1, at === 4 ? known : {}))
  kvdQxApplyLocalMessageDiffV800(1, messages)
})

const row = (id: number) => page.log.querySelector<HTMLElement>(`[data-mid="${id}"]`)!

test('an edited message is fetched alone; what the answer leaves out stays, and so does the place in the log', async () => {
  const styles = '#kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 300px; overflow: auto }'
  document.body.append(Object.assign(document.createElement('style'), { textContent: styles }))
  // The log must have settled at its end before the test scrolls away, or a scroll still under way
  // could shift the row measured below.
  await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
  scrollLogTo(600)
  // The log is fixed to the top of the window, so this finds the first child that starts more than
  // 10 px inside it. Its distance from the top stands for the reader's place.
  const seen = [...page.log.children].find((child) => child.getBoundingClientRect().top > 10)!
  const { top } = seen.getBoundingClientRect()

  // Both keys are taken out instead of being emptied: a missing field means "not told", and the
  // stored value has to survive it.
  const { seen: _seen, reactions: _reactions, ...lean } = message(5, { body: 'Átírva\n\nhárom sorra', edited_at: 9 })
  // Message 4 comes along with another body. It must not be painted, since just message 5 was
  // asked for.
  site.answer('messages', { ok: true, messages: [message(4, { body: 'Ez nem' }), lean] })
  expect(await kvdQxRefreshMessageByIdV796(1, 5)).toBe(true)
  // `before` excludes its own id, so message 5 is asked for with 5 + 1 = 6.
  expect(Object.fromEntries(site.asked('messages')[0]!.query)).toMatchObject({ before: '6', limit: '20', lean: '1' })
  expect(row(5).textContent).toContain('Átírva')
  expect(row(4).textContent).not.toContain('Ez nem')
  expect(chat.msgStore.get('5')).toMatchObject(known)
  await vi.waitFor(() => expect(Math.abs(seen.getBoundingClientRect().top - top)).toBeLessThan(1))

  // Nobody near the end is taken there, or anywhere else.
  scrollLogTo(page.log.scrollHeight - page.log.clientHeight - 100)
  // The log now stands 100 px short of its end, which is near but not at it. A frame is awaited
  // after the patch, so that a late correction of the scroll would show too.
  const last = row(30).getBoundingClientRect().top
  kvdQxApplyMessagePatchV796(1, 28, { body: 'Átírva' })
  await new Promise(requestAnimationFrame)
  expect(row(30).getBoundingClientRect().top).toBe(last)

  // At the end it goes along: the newest message stays in view with all that it gets.
  scrollToEnd()
  // The new body has 1600 characters and makes the row taller than the whole log. Even then the
  // gap below it has to return to zero.
  kvdQxApplyMessagePatchV796(1, 30, { body: 'Sok szó '.repeat(200) })
  expect(row(30).clientHeight).toBeGreaterThan(300)
  await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
})

test('nothing changes for a message that is not there, or when another conversation opens meanwhile', async () => {
  // Conversation 2 is not the open one, and the log ends at message 30, so 77 has no row. Both
  // calls must report false and leave the store as it is.
  expect(kvdQxApplyMessagePatchV796(2, 5, { body: 'x' })).toBe(false)
  expect(kvdQxApplyMessagePatchV796(1, 77, { body: 'x' })).toBe(false)
  // The answer is built while the request is out, so the switch to conversation 2 falls between
  // asking and painting. The late answer is then dropped.
  site.answer('messages', () => {
    chat.current = 2
    return { ok: true, messages: [message(5, { body: 'x' })] }
  })
  expect(await kvdQxRefreshMessageByIdV796(1, 5)).toBe(false)
  expect(row(5).textContent).toContain('Üzenet 5')
  expect(chat.msgStore.has('77')).toBe(false)
})

test('a link preview that came before the answer to its send outlives it', () => {
  const preview = { link_url: 'https://hir.hu/1', link_title: 'Hír', link_image: null, link_site: 7 }
  expect(kvdQxApplyLinkPreviewPatchV796({ ok: true, conversation_id: 1, message_id: 5, preview })).toBe(true)
  expect(row(5).textContent).toContain('Hír')
  // A blank address counts as missing, so the stored one is kept, while the title that did come
  // wins over the stored title. The site, stored from the number 7, comes back as the string '7'.
  const answered = message(5, { link_url: ' ', link_title: 'Újabb hír' })
  expect(kvdQxMergeSendAckPreservePreviewV852(answered)).toMatchObject({
    link_url: 'https://hir.hu/1',
    link_title: 'Újabb hír',
    link_site: '7',
  })
  expect(kvdQxApplyLinkPreviewPatchV796({ ok: true, conversation_id: 1, message_id: 5 })).toBe(false)
})
