/** An open conversation keeps up with the server: nothing is lost, nothing stays that is gone, and nothing flickers. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { forgetHistoryPosition, verified } from '../../src/conversation/history/confirmed-position.ts'
import { installMessageLoading, loadMessages } from '../../src/conversation/loading/load-messages.ts'
import { messageLoad, resetMessageLoad } from '../../src/conversation/loading/load-turns.ts'
import { kvdQxApplyMessagePatchV796 } from '../../src/conversation/loading/message-patches.ts'
import { kvdQxRememberLocalSendAckV742 } from '../../src/conversation/loading/send-acks.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import type { LoadOptions } from '../../src/core/ask.ts'
import { chat, me } from '../../src/core/chat.ts'
import { wait } from '../../src/core/clock.ts'
import { kvdQxConversationClearStateV766 } from '../../src/core/model/clear-cutoffs.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { kvdQxArmDeleteCritical } from '../../src/core/wire/poll-permission.ts'
import { kvdQxPrepareForBackgroundV708 } from '../../src/live/background.ts'
import { kvdQxLogBottomGap, noteScroll } from '../../src/message-view/log/log-place.ts'
import { afterScroll, logScroll } from '../../src/message-view/log/log-scroll.ts'
import { holdLogUnderFinger } from '../../src/message-view/log/member-scroll.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { group, message, now, sampleState, site, startPage } from './fixtures.ts'
import { add, answerAsSite, beginConversation, change, there } from './message-site.ts'
import { connectRooms } from './rooms.ts'

const load = vi.fn(loadMessages)

beforeEach(() => {
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms({ loadMessages: load })
  load.mockClear()
  beginConversation()
  const styles = `
    #kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 400px; overflow: auto; overflow-anchor: none }
    .kvdPelorixMsg { height: 50px; overflow: hidden }`
  document.body.append(Object.assign(document.createElement('style'), { textContent: styles }))
  chat.state = sampleState({ me, conversations: [group(1, ['Bence']), group(2, ['Bence'])] })
  logScroll.isByMember = false
  open(1)
})

afterEach(() => resetMessageLoad())

function open(id: number): void {
  Object.assign(chat, {
    current: id,
    currentConv: chat.state!.conversations[id - 1],
    msgStore: new Map(),
    lastId: 0,
  })
  openings.end()
  resetMessageLoad()
  forgetHistoryPosition()
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren()
}

const some = (first: number, last: number, fields: Partial<Message> = {}): Message[] =>
  Array.from({ length: last - first + 1 }, (_, at) => message(first + at, fields))
const ids = (first: number, last: number) => some(first, last).map(({ id }) => id)
const shown = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => Number(row.dataset.mid))
const asked = () => site.asked('messages').map(({ query }) => Object.fromEntries(query))
const isDone = () => vi.waitFor(() => expect(messageLoad.qxMessagesBusy).toBe(false))

const firstLoad: LoadOptions = { openInitial: true, leanOpen: true, historySync: true }

const frames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))

describe('new messages', () => {
  test('arrive without a hole after an absence, and the log follows at its end only', async () => {
    add(...some(1, 50))
    await loadMessages(false, true, firstLoad)
    expect(shown()).toEqual(ids(11, 50))
    await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
    expect(verified.kvdQxHistoryPositionV1).toMatchObject({ lastId: 50, key: 'm:2:c:0' })

    // One of this device's own was confirmed before the others' are known.
    add(...some(51, 250))
    addMsg(message(250, { sender: me() }))
    await loadMessages(false, false)
    expect(shown()).toEqual(ids(11, 250))
    expect(asked().at(-1)).toMatchObject({ after: '50', content_base: 'm:2:c:0', content_base_id: '50' })
    await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))

    page.log.scrollTop = 1000
    noteScroll()
    add(message(251))
    await loadMessages(false, false)
    await frames()
    expect(shown().at(-1)).toBe(251)
    expect(page.log.scrollTop).toBe(1000)
  })

  test.each([
    ['a page fails', () => ({ ok: false, err: 'server_timeout' })],
    ['the chat is put away', () => (kvdQxPrepareForBackgroundV708(), {})],
  ])('that are too many for a page follow by themselves, also after %s', async (_what, interrupt) => {
    add(...some(1, 1000))
    const first = { messages: some(1, 400), has_more_after: 1, unread_snapshot_last_id: 990 }
    const more = vi.fn(answerAsSite)
    site.answer('messages', (request) => {
      if (!request.query.has('open_anchor')) return more(request)
      return { ok: true, content_mode: 'snapshot', content_change_key: 'm:2:c:0', ...first }
    })
    more.mockImplementationOnce(interrupt)
    await loadMessages(false, true, firstLoad)
    await vi.waitFor(() => expect(more).toHaveBeenCalledOnce())
    await isDone()
    expect(shown()).toEqual(ids(1, 400))

    // The page that did not come waits for whoever loads next.
    await loadMessages(false, false)
    await vi.waitFor(() => expect(shown()).toEqual(ids(1, 990)))
    const rest = asked().slice(1)
    expect(rest.map(({ after }) => after)).toEqual(['400', '400', '800'])
    for (const fields of rest) expect(fields).toMatchObject({ snapshot_ceiling: '990', mark_read: '0' })
  })

  test('of an opening take nobody from the row under their finger', async () => {
    add(...some(1, 20))
    await loadMessages(false, true, firstLoad)
    await frames()
    add(...some(21, 60))
    site.answer('messages', (request) => ({ ...answerAsSite(request), first_unread_id: 21 }))
    const top = () => page.log.querySelector('[data-mid="20"]')!.getBoundingClientRect().top
    const before = top()
    holdLogUnderFinger(true)
    await loadMessages(false, true, firstLoad)
    await frames()
    expect(shown()).toContain(60)
    expect(top()).toBe(before)
    holdLogUnderFinger(false)
  })

  test('leave the log short for whoever follows them for hours', async () => {
    add(...some(1, 50))
    await loadMessages(false, true, firstLoad)
    await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
    for (let last = 70; last <= 250; last += 20) {
      add(...some(last - 19, last))
      await loadMessages(false, false)
      await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
    }
    await vi.waitFor(() => expect(shown().length).toBeLessThan(160))
    expect(shown()).toEqual(ids(shown()[0]!, 250))
    expect(kvdQxLogBottomGap()).toBe(0)
  })

  test('take their place among what is there, and the notice that one may not write stays last', async () => {
    chat.currentConv!.my_can_write = 0
    add(message(1), message(2, { created_at: now() }))
    await loadMessages(false, true, firstLoad)
    addMsg(message(9, { sender: me() }))
    add(...some(3, 9))
    await loadMessages(false, false)
    expect(shown()).toEqual(ids(1, 9))
    expect(page.log.lastElementChild!.textContent).toContain('csak olvasási jogod van')
  })

  test('keep who reacted and who saw them when a short answer does not say', async () => {
    add(message(1, { sender: me(), reactions: { Bence: 'like' }, seen: [{ name: 'Bence', at: 5 }] }))
    await loadMessages(false, true)
    there.messages = [message(1, { sender: me(), body: 'Átírva', reactions: undefined, seen: undefined })]
    site.answer('messages', (request) => ({ ...answerAsSite(request), lean: 1 }))
    await loadMessages(false, true, { leanOpen: true })
    expect(page.log.textContent).toContain('Átírva')
    expect(chat.msgStore.get('1')).toMatchObject({ reactions: { Bence: 'like' }, seen: [{ name: 'Bence' }] })
    expect(page.log.querySelectorAll('.kvdPelorixReactPill, .kvdPelorixSeenAvatarBtn')).toHaveLength(2)
  })
})

describe('a whole page', () => {
  test('that changes nothing touches nothing', async () => {
    add(...some(1, 20), message(21, { sender: me(), seen: [{ name: 'Bence', at: 5 }], reactions: { Bence: 'like' } }))
    await loadMessages(false, true, firstLoad)
    await vi.waitFor(() => expect(page.log.querySelector('[data-hydrated="false"]')).toBeNull())
    const changes: MutationRecord[] = []
    new MutationObserver((records) => changes.push(...records)).observe(page.log, {
      subtree: true,
      childList: true,
      attributes: true,
      characterData: true,
    })
    await loadMessages(false, true)
    await loadMessages(false, false)
    await frames()
    expect(changes).toEqual([])
  })

  test('takes out what was deleted elsewhere, also when it looks like the last one', async () => {
    add(...some(1, 20))
    await loadMessages(false, true, firstLoad)
    add(message(21))
    await loadMessages(false, false)
    const waiting = message(0, { id: 'c5a', sender: me(), client_nonce: 'c5a', _send_pending: 1, created_at: now() })
    addMsg(waiting)
    change(some(1, 20))
    await loadMessages(false, false)
    expect(shown()).toEqual([...ids(1, 20), NaN])
    expect(chat.msgStore.has('21')).toBe(false)
  })

  test('speaks of its own range only, and what is read above it stays in place', async () => {
    add(...some(1, 40))
    await loadMessages(false, true, firstLoad)
    await frames()
    page.log.scrollTop = 900
    noteScroll()
    const row = page.log.querySelector('[data-mid="25"]')!
    const { top } = row.getBoundingClientRect()
    const answer = { ok: true, content_mode: 'reconcile', content_floor: 5, has_more_after: 1, content_change_key: '' }
    site.answer('messages', { ...answer, messages: [message(6), ...some(10, 30)] })
    await loadMessages(false, true)
    expect(shown()).toEqual([...ids(1, 4), 6, ...ids(10, 40)])
    expect(Math.abs(row.getBoundingClientRect().top - top)).toBeLessThan(1)
  })

  test('draws an album anew that has lost a picture', async () => {
    const picture = { file_url: '/kep.jpg', file_mime: 'image/jpeg', body: '' }
    add(message(1), ...some(2, 4, picture))
    await loadMessages(false, true, firstLoad)
    change([message(1), message(2, picture), message(4, picture)])
    await loadMessages(false, true)
    const albums = [...page.log.querySelectorAll<HTMLElement>('[data-media-group]')]
    expect(albums.map((album) => album.dataset.mediaItemIds)).toEqual(['2,4'])
    change([message(1), message(2, picture)])
    await loadMessages(false, true)
    expect(shown()).toEqual([1, 2])
  })

  test('keeps what was sent after it had been asked for', async () => {
    add(...some(1, 5))
    site.answer('messages', async (request) => {
      const answer = answerAsSite(request)
      await Promise.resolve()
      kvdQxRememberLocalSendAckV742(message(6, { sender: me(), body: 'Épp most' }))
      return answer
    })
    await loadMessages(false, true, firstLoad)
    expect(shown()).toEqual(ids(1, 6))
    change(some(1, 5))
    site.answer('messages', answerAsSite)
    await wait(2)
    await loadMessages(false, true)
    expect(shown()).toEqual(ids(1, 5))
  })

  test('does not bring back the text of before an edit that is known meanwhile', async () => {
    add(...some(1, 5))
    await loadMessages(false, true, firstLoad)
    site.answer('messages', (request) => {
      const answer = answerAsSite(request)
      kvdQxApplyMessagePatchV796(1, 5, { body: 'Átírva', edited_at: now() })
      return answer
    })
    await loadMessages(false, true)
    expect(page.log.textContent).toContain('Átírva')

    // What was asked for afterwards counts, wherever the device's clock stands.
    change(some(1, 5, { body: 'Másként', edited_at: now() - 3600 }))
    site.answer('messages', answerAsSite)
    await wait(2)
    await loadMessages(false, true)
    expect(page.log.textContent).not.toContain('Átírva')
  })

  test('without messages empties the log, unless one is being sent', async () => {
    add(...some(1, 3))
    await loadMessages(false, true)
    addMsg(message(0, { id: 'c5a', sender: me(), client_nonce: 'c5a', _send_pending: 1 }))
    change([])
    await loadMessages(false, true)
    expect(shown()).toHaveLength(4)
    page.log.querySelector('.kvdQxSendPending')!.remove()
    await loadMessages(false, true)
    expect(page.log.textContent).toBe('Ebben a beszélgetésben még nincs üzenet.')
    expect([chat.msgStore.size, chat.lastId]).toEqual([0, 0])
  })
})

describe('an answer', () => {
  /** Answers the load's request only when the test says so. */
  async function late(options?: LoadOptions): Promise<() => Promise<void>> {
    let release = () => {}
    const released = new Promise<void>((done) => (release = done))
    site.answer('messages', async (request) => {
      await released
      return answerAsSite(request)
    })
    const loading = loadMessages(false, true, options)
    await vi.waitFor(() => expect(asked()).toHaveLength(1))
    return async () => {
      release()
      await loading
    }
  }

  test.each([
    ['another conversation is open', () => open(2)],
    ['the conversation was opened anew', () => open(1)],
    ['another member has signed in', () => void (chat.state!.me = 'Réka')],
    ['the list is on screen', () => void (chat.current = 0)],
    ['the member has cleared it', () => void kvdQxConversationClearStateV766().observeCutoff(1, 3)],
  ])('is dropped when %s meanwhile', async (_why, happen) => {
    add(...some(1, 3))
    const arrives = await late(firstLoad)
    happen()
    await arrives()
    expect(shown()).toEqual([])
    expect(messageLoad.qxMessagesBusy).toBe(false)
  })

  test('is shown although the page was hidden meanwhile', async () => {
    add(...some(1, 3))
    const arrives = await late()
    const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
    await arrives()
    expect(shown()).toEqual(ids(1, 3))
    await loadMessages(false, false)
    expect(asked()).toHaveLength(1)
    hidden.mockRestore()
  })

  test('waits for the end of a scroll, and so does a new question', async () => {
    add(...some(1, 3))
    const arrives = await late()
    logScroll.isByMember = true
    await arrives()
    await loadMessages(true, false)
    expect(shown()).toEqual([])
    expect(asked()).toHaveLength(1)
    expect(afterScroll).toMatchObject({ messages: true, full: true, scroll: true })
  })

  test('is followed by one more load for all that were asked for meanwhile', async () => {
    const arrives = await late(firstLoad)
    await Promise.all([loadMessages(false, false), loadMessages(true, false), loadMessages(false, true)])
    await arrives()
    await vi.waitFor(() => expect(load).toHaveBeenCalledOnce())
    expect(load).toHaveBeenCalledWith(true, true)
    await isDone()
    expect(asked()).toHaveLength(2)
  })

  test('is not asked for while a deletion runs, but right after it', async () => {
    installMessageLoading()
    kvdQxArmDeleteCritical(250)
    await Promise.all([loadMessages(false, true), loadMessages(true, false)])
    expect(asked()).toEqual([])
    await vi.waitFor(() => expect(load).toHaveBeenCalledWith(true, true))
    await isDone()
    expect(asked()).toHaveLength(1)
  })
})

describe('a load that fails', () => {
  test('is no concern of who has messages on screen', async () => {
    add(...some(1, 3))
    await loadMessages(false, true)
    site.answer('messages', { ok: false, err: 'database_busy' })
    await loadMessages(false, true)
    expect(shown()).toEqual(ids(1, 3))
  })

  test.each([
    [
      { ok: false, err: 'forbidden', detail: 'x'.repeat(200) },
      `Nem tölt be a beszélgetés: ${'x'.repeat(160)} (forbidden)`,
    ],
    [{ ok: false }, 'Nem tölt be a beszélgetés: ismeretlen'],
    [new Error('no network'), 'Kapcsolódási hiba – újrapróbálom…'],
  ])('says why in an empty log: %j', async (answer, text) => {
    site.answer('messages', answer)
    await loadMessages(false, true)
    expect(page.log.textContent).toBe(text)
    site.answer('messages', { ok: false, err: 'other' })
    await loadMessages(false, false)
    expect(page.log.textContent).toBe(text)

    // The next one that succeeds shows the newest message, like an opening.
    site.answer('messages', answerAsSite)
    add(...some(1, 30))
    await loadMessages(false, true)
    await vi.waitFor(() => expect(kvdQxLogBottomGap()).toBe(0))
    expect(page.log.querySelector('.kvdQxThreadNotice')).toBeNull()
  })
})
