/**
 * "Clear for me": a member empties a conversation for their own eyes, up to a cutoff id. This module remembers the
 * cutoffs, tells answers that were on their way while a clear ran from fresh ones, and runs a clear in its order.
 * What is asked of the server and what leaves the screen stays with the chat client, which hands in the steps.
 */
import { pageGlobal, publish } from '../../../src/core/page.ts'
import { num } from '../../../src/core/text.ts'

interface Snapshot {
  readonly cid: number
  readonly clears: number
}

interface ClearState {
  /** Taken before every request or database read, judged by `accepts` after every wait. */
  capture(cid: number): Snapshot
  accepts(snapshot: Snapshot): boolean
  /** Drops what the member cleared. Rows without a numeric id are unsent ones: they stay. */
  filter<M extends { id: unknown }>(cid: number, messages: readonly M[]): M[]
  /** Learns a cutoff from the server; it never falls. Answers the one in force. */
  observeCutoff(cid: number, value?: unknown): number
  cutoff(cid: number): number
}

interface ClearOptions {
  /** The member who asked for it. */
  clearActor: string
  /** 1: the conversation also leaves the list. */
  leaveConversation?: 0 | 1
}

export interface ClearAnswer {
  ok: boolean
  err?: string
  detail?: string
  cleared_last_id?: number
}

export interface ClearSteps {
  state: ClearState
  request(cid: number, token: unknown, options: ClearOptions): Promise<ClearAnswer>
  onBegin(cid: number): void
  clearLocal(cid: number, cutoff: number, token: unknown, options: ClearOptions): Promise<void> | void
  reload(cid: number, snapshot: unknown, answer: ClearAnswer, options: ClearOptions): Promise<void> | void
}

interface ClearOperation {
  clear(cid: number, options: ClearOptions): Promise<ClearAnswer>
}

export interface ConversationClear {
  createState(): ClearState
  createOperation(steps: ClearSteps): ClearOperation
}

export function installConversationClear(): void {
  const module: ConversationClear = { createState, createOperation }
  publish('KVDPelorixConversationClear', module)
}

/** Counts the beginnings and ends of clears; apart from the state's own functions, since only operations may count. */
const counters = new WeakMap<ClearState, (cid: number) => void>()

function createState(): ClearState {
  const cutoffs = new Map<number, number>()
  const clears = new Map<number, number>()
  const clearsOf = (cid: number) => clears.get(cid) ?? 0

  const state: ClearState = {
    capture: (cid) => ({ cid: num(cid), clears: clearsOf(num(cid)) }),
    accepts: (snapshot) => snapshot.clears === clearsOf(snapshot.cid),
    filter(cid, messages) {
      const cutoff = state.cutoff(cid)
      return messages.filter(({ id }) => !(/^\d+$/.test(String(id)) && Number(id) <= cutoff))
    },
    observeCutoff(cid, value) {
      const cutoff = Math.max(state.cutoff(cid), num(value))
      if (cutoff > 0) cutoffs.set(num(cid), cutoff)
      return cutoff
    },
    cutoff: (cid) => cutoffs.get(num(cid)) ?? 0,
  }
  counters.set(state, (cid) => clears.set(cid, clearsOf(cid) + 1))
  return state
}

function createOperation(steps: ClearSteps): ClearOperation {
  const { state } = steps
  const count = counters.get(state) ?? (() => {})
  const running = new Map<number, Promise<unknown>>()

  async function run(cid: number, options: ClearOptions): Promise<ClearAnswer> {
    count(cid)
    steps.onBegin(cid)
    const token = state.capture(cid)
    const answer = await steps.request(cid, token, options)
    if (!answer.ok) return answer
    if (accountChanged(options.clearActor)) return { ok: false, err: 'account_changed' }
    await steps.clearLocal(cid, state.observeCutoff(cid, answer.cleared_last_id), token, options)
    // Counted before the reload: the messages that it loads must be acceptable.
    count(cid)
    await steps.reload(cid, state.capture(cid), answer, options)
    return answer
  }

  return {
    /** One clear of a conversation at a time: a second one waits for the first, whatever becomes of it. */
    clear(cid, options) {
      const start = () => run(cid, options)
      const mine = (running.get(cid) ?? Promise.resolve()).then(start, start)
      running.set(cid, mine)
      return mine
    },
  }
}

/**
 * Only a state that names another member proves a change: before the client shows one, its own steps look at their
 * member again.
 */
function accountChanged(actor: string): boolean {
  const state = pageGlobal<{ me?: string } | null>('state')
  return state !== undefined && state?.me !== actor
}
