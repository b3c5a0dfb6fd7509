/**
 * Phones put the page to sleep often: the member switches apps, the screen locks, the app pauses its web view. Here
 * stands which returns and departures the client acts on as a whole, and a heartbeat that notices a sleep of which no
 * event tells. What is done then stands in background.ts and foreground.ts.
 */
import { qxRememberCurrentConversation } from '../conversation/opening/remembered-view.ts'
import { sinceMs } from '../core/clock.ts'
import { guard } from '../core/guard.ts'
import { doors } from '../core/later.ts'
import { publish, qxPageVisible } from '../core/page.ts'
import { type Departure, type Return } from '../core/wake.ts'
import { qxNotifyServiceWorkerState } from '../core/wire/client-state.ts'
import { sessionHasEnded } from '../core/wire/session-end.ts'
import { stateLoad } from '../core/wire/state-refresh.ts'
import { kvdQxAbortInflightGetsV707 } from '../core/wire/transport.ts'
import { kvdQxFlushHistoryCacheV1 } from '../store/history-flush.ts'
import { kvdQxPrepareForBackgroundV708, sendPresenceOffline } from './background.ts'
import {
  kvdQxForegroundCriticalReadActiveV709,
  kvdQxForegroundRescueV708,
  kvdQxResumeScreenOnline,
} from './foreground.ts'
import { kvdQxReadProfileSnapshotV709, startPolling, startTypingPolling } from './polling.ts'

type Entering = Return | 'timer_gap'

const locationMs = 1500
const beatMs = 15_000
const hiddenBeatMs = 120_000
/** Timers that come later than this have slept. */
const gapMs = 35_000
/** So long the start's own loads are recent enough. */
const freshStartMs = 15_000

let hasBeenAway = false
let startSettledAt = 0

/** The first state is there, and the conversation that the page was opened for. */
export function markColdBootSettled(): void {
  startSettledAt ||= Date.now()
}

export function installLifecycle(): void {
  addEventListener('beforeunload', mayEnd)
  publish('kvdQxForegroundCriticalReadActiveV709', kvdQxForegroundCriticalReadActiveV709)
  publish('kvdQxAbortInflightGetsV707', kvdQxAbortInflightGetsV707)
  publish('kvdQxReadProfileSnapshotV709', kvdQxReadProfileSnapshotV709)
  armHeartbeat()
}

/** For every event that tells of a return. */
export function returnToPage(reason: Return): void {
  comeBack(reason)
  // A hidden page's next beat may be two minutes away.
  if (reason === 'visible') armHeartbeat()
  if (reason === 'online' || reason === 'native_resume') return
  if (qxPageVisible()) doors.kvdQxScheduleLocationRefreshV667?.(reason, locationMs)
}

function comeBack(reason: Entering): void {
  if (!qxPageVisible() || !kvdQxLifecycleRecoveryAllowedV724(reason)) return
  guard(kvdQxForegroundRescueV708)
  guard(kvdQxResumeScreenOnline)
}

/** A page that has just started needs no rescue, except when it was hidden then and nobody has asked for a state. */
function kvdQxLifecycleRecoveryAllowedV724(reason: Entering): boolean {
  if (hasBeenAway || !(stateLoad.qxLastStateAt || stateLoad.qxStateBusy)) return true
  if (!startSettledAt) return false
  if (reason === 'online' || reason === 'timer_gap' || !stateLoad.qxLastStateAt) return true
  return sinceMs(startSettledAt) >= freshStartMs
}

/** For every event that tells of a departure. A page that has lost the focus alone may still be in view. */
export function leavePage(reason: Departure): void {
  if (reason === 'blur') return
  hasBeenAway = true
  guard(kvdQxPrepareForBackgroundV708)
  guard(qxRememberCurrentConversation)
  guard(() => sendPresenceOffline(reason))
}

/** The page may stay all the same: a download begins like a departure. The next beat then starts the loops again. */
function mayEnd(): void {
  guard(qxRememberCurrentConversation)
  guard(kvdQxFlushHistoryCacheV1)
  guard(() => sendPresenceOffline('beforeunload'))
}

let heartbeat = 0
let armedAt = 0

function armHeartbeat(): void {
  clearTimeout(heartbeat)
  armedAt = Date.now()
  heartbeat = window.setTimeout(kvdQxLightClientStateHeartbeatV630, qxPageVisible() ? beatMs : hiddenBeatMs)
}

function kvdQxLightClientStateHeartbeatV630(): void {
  const slept = sinceMs(armedAt) > gapMs
  if (qxPageVisible()) guard(() => beat(slept))
  armHeartbeat()
}

function beat(slept: boolean): void {
  if (slept) comeBack('timer_gap')
  qxNotifyServiceWorkerState()
  if (kvdQxForegroundCriticalReadActiveV709() || sessionHasEnded()) return
  startPolling()
  startTypingPolling()
}
