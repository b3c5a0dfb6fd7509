/**
 * The two loads without which the chat would stand still: the site's state, and the messages of the open conversation.
 * One that failed is tried again, each time later, until one succeeds. Nothing is tried for a page that nobody sees, nor
 * without a network: the end of either loads by itself.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { qxPageVisible } from '../../core/page.ts'
import { loadNewMessages, reloadMessages } from '../../core/wire/load-occasions.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { kvdQxInvalidateStateLoadV708, stateLoad } from '../../core/wire/state-refresh.ts'
import { kvdQxAbortInflightGetsV707 } from '../../core/wire/transport.ts'
import { dropRunningLoad, messageLoad } from './load-turns.ts'

type CriticalLoad = 'state' | 'messages'

const stepsMs = [1100, 2600, 6000, 13_000, 26_000, 45_000]
/** By which part of it a wait may be shorter or longer, so that many pages don't ask in step. */
const spread = 0.24

const freshMs = 900

/** `isDue`: it would bring something, and doesn't run yet. */
export const criticalLoads = {
  state: {
    runs: () => stateLoad.qxStateBusy,
    isDue: () => !stateLoad.qxStateBusy && sinceMs(stateLoad.qxLastStateAt) > freshMs,
    start: () => ask.loadState(),
  },
  messages: {
    runs: () => messageLoad.qxMessagesBusy,
    isDue: () => chat.current > 0 && !messageLoad.qxMessagesBusy,
    /** Whole: also what is gone since, and rows that a failed load has left out. */
    start: (whole = true) => (whole ? reloadMessages() : loadNewMessages()),
  },
}

const retries = { state: { timer: 0, attempts: 0 }, messages: { timer: 0, attempts: 0 } }

const wouldHelp = (): boolean => qxPageVisible() && !kvdQxIsDefinitelyOfflineV537()

/** Arms the one retry of its kind. `conversation`: whose messages; they matter only while it stays open. */
export function kvdQxScheduleCriticalRetryV709(kind: CriticalLoad, conversation = 0): void {
  const retry = retries[kind]
  if (retry.timer || !wouldHelp()) return
  const step = stepsMs[Math.min(retry.attempts++, stepsMs.length - 1)]!
  retry.timer = window.setTimeout(
    () => {
      retry.timer = 0
      if (!wouldHelp() || (kind === 'messages' && conversation !== chat.current)) return
      if (criticalLoads[kind].runs()) kvdQxScheduleCriticalRetryV709(kind, conversation)
      else void guardAsync(() => criticalLoads[kind].start())
    },
    step * (1 - spread + 2 * spread * Math.random()),
  )
}

/** A load of the kind has succeeded, or what failed is of the past. */
export function kvdQxResetCriticalRetryV709(kind: CriticalLoad): void {
  clearTimeout(retries[kind].timer)
  retries[kind] = { timer: 0, attempts: 0 }
}

/** Nobody waits for the answers any more, or none will come by this network. */
export function dropCriticalLoads(): void {
  kvdQxAbortInflightGetsV707()
  kvdQxInvalidateStateLoadV708()
  dropRunningLoad()
  kvdQxResetCriticalRetryV709('state')
  kvdQxResetCriticalRetryV709('messages')
}
