/*
 * Runs the clearing of a conversation, taken from its page global, with a server and callbacks
 * supplied by the test. A clear goes through onBegin, the request, clearLocal with the server's
 * cutoff, and reload with a snapshot; the default callbacks write into one shared list, which
 * shows their order. The state holds a cutoff for each conversation and tells whether an earlier
 * snapshot may still be used.
 */
import { beforeEach, expect, test } from 'vitest'
import {
  installConversationClear,
  type ClearAnswer,
  type ClearSteps,
  type ConversationClear,
} from '../../site/page/modules/conversation-clear.ts'
import { pageGlobal, publish } from '../../src/core/page.ts'

let steps: string[]

beforeEach(() => {
  steps = []
  publish('state', { me: 'Anna' })
  installConversationClear()
})

/**
 * The changes are spread last, so a test can replace any default step, such as the request.
 */
function startClear(changes: Partial<ClearSteps> = {}) {
  const module = pageGlobal<ConversationClear>('KVDPelorixConversationClear')!
  const state = module.createState()
  const operation = module.createOperation({
    state,
    request: async () => ({ ok: true, cleared_last_id: 9 }),
    onBegin: (cid) => void steps.push(`begin ${cid}`),
    clearLocal: async (cid, cutoff) => void steps.push(`local ${cid} up to ${cutoff}`),
    reload: async (cid, snapshot) => {
      steps.push(`reload ${cid}, ${state.accepts(snapshot as never) ? 'acceptable' : 'late'}`)
    },
    ...changes,
  })
  return { state, clear: (cid: number) => operation.clear(cid, { clearActor: 'Anna' }) }
}

test('a cutoff hides what lies at or below it, never falls, and leaves unsent rows', () => {
  const { state } = startClear()
  const messages = [{ id: 3 }, { id: '4' }, { id: 5 }, { id: 'c4a2' }]
  // Ids are compared as numbers, so the string 4 falls under a cutoff of 4. An id that is no
  // number belongs to an unsent row and stays.
  expect(state.filter(1, messages)).toEqual(messages)
  expect(state.observeCutoff(1, 4)).toBe(4)
  expect(state.observeCutoff(1, 2)).toBe(4)
  expect(state.observeCutoff(1)).toBe(4)
  expect(state.filter(1, messages)).toEqual([{ id: 5 }, { id: 'c4a2' }])
  expect(state.cutoff(2)).toBe(0)
})

test('a clear voids what was on its way, but not the load that follows it', async () => {
  const { state, clear } = startClear()
  const onItsWay = state.capture(1)
  const elsewhere = state.capture(2)
  // Raising the cutoff alone leaves the snapshot valid; only the clear below voids it.
  state.observeCutoff(1, 3)
  expect(state.accepts(onItsWay)).toBe(true)

  expect(await clear(1)).toEqual({ ok: true, cleared_last_id: 9 })
  expect(steps).toEqual(['begin 1', 'local 1 up to 9', 'reload 1, acceptable'])
  expect(state.accepts(onItsWay)).toBe(false)
  expect(state.accepts(elsewhere)).toBe(true)
})

test('nothing happens locally after a refusal or under another account', async () => {
  const refused = startClear({ request: async () => ({ ok: false, err: 'forbidden' }) })
  expect(await refused.clear(1)).toEqual({ ok: false, err: 'forbidden' })

  const changed = startClear({
    request: async () => {
      // The account changes while the request is under way, so even a successful answer must not
      // touch the local messages.
      publish('state', { me: 'Bence' })
      return { ok: true, cleared_last_id: 9 }
    },
  })
  expect(await changed.clear(1)).toEqual({ ok: false, err: 'account_changed' })
  expect(changed.state.cutoff(1)).toBe(0)
  expect(steps).toEqual(['begin 1', 'begin 1'])
})

test('a second clear of a conversation waits for the first, even when that one fails', async () => {
  const answers: ((answer: ClearAnswer) => void)[] = []
  const { clear } = startClear({ request: () => new Promise((resolve) => answers.push(resolve)) })
  const [first, second] = [clear(1), clear(1)]
  // Only one request may be out although both clears were called; the second goes out after the
  // first has its answer.
  await expect.poll(() => answers.length).toBe(1)
  answers[0]!({ ok: false, err: 'db_busy' })
  expect((await first).ok).toBe(false)
  await expect.poll(() => answers.length).toBe(2)
  answers[1]!({ ok: true, cleared_last_id: 5 })
  expect((await second).ok).toBe(true)
})
