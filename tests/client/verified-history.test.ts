/** What the device has of a conversation and what the server says of it come together without holes and without doubles. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import {
  forgetHistoryPosition,
  kvdQxThreadHistoryPositionV1,
} from '../../src/conversation/history/confirmed-position.ts'
import { beginOlderHistory } from '../../src/conversation/history/older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../../src/conversation/history/older-rows.ts'
import { kvdQxThreadHistoryHintV1 } from '../../src/conversation/history/server-check.ts'
import { loadMessages } from '../../src/conversation/loading/load-messages.ts'
import { messageLoad, resetMessageLoad } from '../../src/conversation/loading/load-turns.ts'
import { kvdQxOpenSavedThreadV1 } from '../../src/conversation/opening/first-load.ts'
import { kvdQxRestoreConversationFromArchiveV800 } from '../../src/conversation/opening/local-paint.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { scrollToLastSeenOrBottom } from '../../src/message-view/log/opening-scroll.ts'
import { archiveIsUpToDate } from '../../src/store/archive-put.ts'
import { kvdQxArchiveSyncConversationV741 } from '../../src/store/archive-sync.ts'
import { kvdQxArchiveGetMetaV741, kvdQxArchiveReadPageV2 } from '../../src/store/archive.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../src/store/history-record.ts'
import {
  breakDatabases,
  group,
  loseNetwork,
  message,
  now,
  sampleState,
  site,
  startPage,
  type SentRequest,
} from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'

/** The site's copy of the conversation, with the rules by which it answers loads. */
const server = {
  messages: [] as Message[],
  revision: 0,
  /** Names the messages that this member sees, where not everybody sees the same. */
  visibility: '',
  /** The revision of the last change that was no new message. */
  changed: 0,
  add(count: number): void {
    const first = Number(server.messages.at(-1)?.id ?? 0) + 1
    for (let id = first; id < first + count; id++) server.messages.push(message(id, { created_at: now() - 9000 + id }))
    server.revision += count
  },
  change(edit: (messages: Message[]) => Message[]): void {
    server.messages = edit(server.messages)
    server.changed = ++server.revision
  },
  answer({ query }: SentRequest) {
    const [after, before, floor, limit] = ['after', 'before', 'content_floor', 'limit'].map((key) =>
      Number(query.get(key)),
    )
    const all = server.messages
    const from = (page: Message[]) => ({
      ...version(),
      ok: true,
      messages: page,
      has_more_before: page.length && all[0] !== page[0] ? 1 : 0,
      has_more_after: 0,
      unread: 0,
      content_last_message_id: all.at(-1)?.id ?? 0,
    })
    if (!query.get('content_sync')) {
      if (after) return from(all.filter(({ id }) => Number(id) > after).slice(0, limit))
      return from(all.filter(({ id }) => !before || Number(id) < before).slice(-limit!))
    }
    const [, revision = '-1'] = /^m:(\d+):/.exec(query.get('content_base') ?? '') ?? []
    if (after && Number(revision) >= server.changed) {
      const since = Math.min(after, Number(query.get('content_base_id')))
      return {
        ...from(all.filter(({ id }) => Number(id) > since)),
        content_mode: 'delta',
      }
    }
    const mode = { content_mode: after ? 'reconcile' : 'snapshot' }
    const wanted = floor ? all.filter(({ id }) => Number(id) >= floor) : all.slice(-limit!)
    if (wanted.length > 400) return { ...from(all.slice(-400)), ...mode }
    return { ...from(wanted), ...mode, ...(floor && { content_floor: floor }) }
  },
}

const version = () => ({
  content_change_key: `m:${server.revision}:c:0`,
  ...(server.visibility && { content_visibility_key: server.visibility }),
})

beforeEach(() => {
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms({ loadMessages })
  Object.assign(server, { messages: [], revision: 0, changed: 0, visibility: 'ab'.repeat(8) })
  kvdQxNetMark(true)
  site.answer('messages', server.answer)
  chat.state = sampleState({ me, conversations: [group(1, ['Bence'])] })
})

/** Opens the conversation as the state has it, from the device and then from the server. */
async function open(unread = 0): Promise<void> {
  await archiveIsUpToDate()
  resetMessageLoad()
  forgetHistoryPosition()
  const conversation = Object.assign(chat.state!.conversations[0]!, version())
  Object.assign(chat, { current: 1, currentConv: conversation, msgStore: new Map(), lastId: 0 })
  beginOlderHistory()
  openings.end()
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren()
  site.requests = []
  const painted = await kvdQxRestoreConversationFromArchiveV800(1)
  await kvdQxOpenSavedThreadV1(1, conversation, painted, unread, false)
  await settled()
}

async function settled(): Promise<void> {
  await vi.waitFor(() => expect(messageLoad.qxMessagesBusy).toBe(false))
  await archiveIsUpToDate()
}

const idsOf = (messages: readonly Message[]) => messages.map(({ id }) => Number(id))
const shown = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => Number(row.dataset.mid))
const kept = async () => idsOf((await kvdQxArchiveReadPageV2(1))!.rows)
const loads = () => site.asked('messages').filter(({ query }) => query.get('content_sync'))

/** Scrolls up until the first message is there. */
const readToBeginning = () =>
  vi.waitFor(async () => {
    await kvdQxArchiveHydrateCurrentThreadV741(1, true)
    expect(shown()[0]).toBe(1)
  })

test('a conversation that the device has up to date asks nothing', async () => {
  server.add(30)
  await open()
  expect(shown()).toEqual(idsOf(server.messages))
  await open()
  expect(shown()).toEqual(idsOf(server.messages))
  expect(loads()).toEqual([])
})

test('a conversation that the device can no longer read comes from the server, and is whole again afterwards', async () => {
  expectFailures()
  server.add(100)
  await open()
  const broken = breakDatabases()
  await open()
  expect(shown()).toEqual(idsOf(server.messages).slice(-shown().length))
  expect(loads()).toHaveLength(1)
  server.add(10)
  broken.mend()
  await open()
  await readToBeginning()
  expect(shown()).toEqual(idsOf(server.messages))
})

test('after an absence only what is new comes, however much it is', async () => {
  server.add(80)
  await open()
  server.add(200)
  await open()
  expect(loads()).toHaveLength(1)
  expect(loads()[0]!.query.get('after')).toBe('80')
  expect(shown()).toEqual(idsOf(server.messages).slice(-shown().length))
  expect(shown()).toHaveLength(240)
  expect(kvdQxThreadHistoryPositionV1(1)).toMatchObject({ lastId: 280, floor: 41 })
})

test('after a long absence the page with the first unread message comes first', async () => {
  server.add(30)
  await open()
  server.add(900)
  await open(900)
  expect(loads().map(({ query }) => query.get('open_anchor'))).toEqual(['1'])
})

test('what was edited and deleted meanwhile changes on screen and on the device', async () => {
  server.add(40)
  await open()
  server.change((messages) => messages.filter(({ id }) => id !== 20))
  server.change((messages) => messages.map((old) => (old.id === 10 ? { ...old, body: 'más', edited_at: now() } : old)))
  server.add(2)
  await open()
  expect(shown()).toEqual(idsOf(server.messages))
  expect(page.log.querySelector('[data-mid="10"] .kvdPelorixText')?.textContent).toBe('más')
  expect(await kept()).toEqual(idsOf(server.messages))
})

test('older rows that come from the device while the server is asked are brought up to date, too', async () => {
  server.add(200)
  await open()
  await readToBeginning()
  server.change((messages) => messages.map((old) => (old.id === 90 ? { ...old, body: 'más', edited_at: now() } : old)))
  let older: Promise<number> | undefined
  site.answer('messages', async (request) => {
    const answer = server.answer(request)
    await (older ??= kvdQxArchiveHydrateCurrentThreadV741(1, true))
    return answer
  })
  await open()
  expect(await older).toBeGreaterThan(0)
  await vi.waitFor(() => {
    expect(page.log.querySelector('[data-mid="90"] .kvdPelorixText')?.textContent).toBe('más')
  })
})

test('a gap that no page closes is never shown, and fills as the member scrolls up', async () => {
  server.add(60)
  await open()
  // So much has changed that the server answers with its newest page alone.
  server.add(900)
  server.change((messages) => messages)
  await open()
  const [first] = shown()
  expect(first).toBe(961 - 400)
  expect(shown()).toEqual(idsOf(server.messages).slice(-400))
  await open()
  expect(shown()[0]).toBeGreaterThanOrEqual(first!)
  await readToBeginning()
  expect(shown()).toEqual(idsOf(server.messages))
})

test('an emptied conversation is known to be empty', async () => {
  server.add(5)
  await open()
  server.change(() => [])
  await open()
  expect(shown()).toEqual([])
  expect(await kept()).toEqual([])
  expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ trustedHistoryFloor: 1, stateLastId: 0 })
})

test('a first load that had to wait finds the first unread message in view, and leaves it there', async () => {
  server.add(30)
  await open()
  await readToBeginning()
  page.log.style.cssText = 'height: 200px; overflow: auto'
  const first = page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')[10]!
  const placeAfterFrames = async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    return first.getBoundingClientRect().top
  }
  // Meanwhile the state has told of what was missed, and had it loaded.
  scrollToLastSeenOrBottom('first_unread', Number(first.dataset.mid))
  const place = await placeAfterFrames()
  await kvdQxOpenSavedThreadV1(1, chat.currentConv, true, 0, false)
  expect(await placeAfterFrames()).toBe(place)
})

describe('the copy of a conversation', () => {
  const plain = () => site.requests.map(({ query }) => `${query.get('before') ?? ''}-${query.get('after') ?? ''}`)

  test('reaches back to the first message, and then costs only what is new', async () => {
    server.add(700)
    chat.state!.conversations[0]!.last = server.messages.at(-1)!
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(true)
    expect(plain()).toEqual(['-', '381-', '61-'])
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ minId: 1, maxId: 700, count: 700, complete: 1 })
    site.requests = []
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(true)
    expect(plain()).toEqual([])
    server.add(5)
    chat.state!.conversations[0]!.last = server.messages.at(-1)!
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(true)
    expect(plain()).toEqual(['-700'])
    expect((await kept()).at(-1)).toBe(705)
  })

  test('does not begin anew when the device cannot say how much it has', async () => {
    expectFailures()
    server.add(50)
    await kvdQxArchiveSyncConversationV741(1)
    server.add(1)
    chat.state!.conversations[0]!.last = server.messages.at(-1)!
    site.requests = []
    const broken = breakDatabases()
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(false)
    broken.mend()
    await kvdQxArchiveSyncConversationV741(1)
    expect(plain()).toEqual(['-50'])
  })

  test('ends after some thousand messages, and then costs only what is new', async () => {
    server.add(5000)
    chat.state!.conversations[0]!.last = server.messages.at(-1)!
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(false)
    const { minId } = (await kvdQxArchiveGetMetaV741(1))!
    expect(minId).toBeGreaterThan(1500)
    site.requests = []
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(false)
    expect(plain()).toEqual([])
  })

  test('can be read to its beginning without a network', async () => {
    server.visibility = ''
    server.add(200)
    await open()
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(true)
    await loseNetwork()
    await open()
    await readToBeginning()
    expect(shown()).toEqual(idsOf(server.messages))
  })

  test('ends without a trace when the member clears the conversation, or leaves', async () => {
    server.add(700)
    site.answer('messages', (request) => {
      chat.state!.me = 'Bence'
      return server.answer(request)
    })
    const { me } = chat.state!
    expect(await kvdQxArchiveSyncConversationV741(1)).toBe(false)
    chat.state!.me = me
    expect(await kept()).toEqual([])
    expect(plain().filter((range) => range !== '-')).toEqual([])
  })
})

describe('a version that is heard of', () => {
  beforeEach(async () => {
    server.add(5)
    server.revision = 12
    await open()
  })

  const visible = `:v:${'ab'.repeat(8)}`
  test.each([
    ['is the one at hand', `m:12:c:0${visible}`, false, false],
    ['is newer', `m:13:c:0${visible}`, true, true],
    ['is older', `m:11:c:0${visible}`, false, true],
    ['has another cutoff', `m:9:c:3${visible}`, true, true],
    ['shows other messages', `m:9:c:0:v:${'cd'.repeat(8)}`, true, true],
    ['is none, with a newer message', '', true, true],
  ])('%s', (_what, key, fromState, fromProbe) => {
    const newest = key ? 5 : 6
    expect(kvdQxThreadHistoryHintV1(key, newest, false)).toBe(fromState)
    expect(kvdQxThreadHistoryHintV1(key, newest, true)).toBe(fromProbe)
  })

  test('is no reason to load while a load runs', () => {
    expect(kvdQxThreadHistoryVersionV1(chat.currentConv)).toBe(`m:12:c:0${visible}`)
    chat.qxOpeningConv = true
    expect(kvdQxThreadHistoryHintV1('m:13:c:0', 6, true)).toBe(false)
  })
})
