/**
 * When the server's state is loaded: one load at a time, one for many askers, and none while it would serve nobody.
 * What a load does stands in live/state-load.ts.
 */
import { ask } from '../ask.ts'
import { wait } from '../clock.ts'
import { guardAsync } from '../guard.ts'
import { newestOnly } from '../newest-only.ts'
import { num } from '../text.ts'
import { changesArrived, watchChanges } from './own-changes.ts'
import { kvdQxChatListVisibleV1, kvdQxDeleteCriticalActive, qxCanPoll } from './poll-permission.ts'

export const stateLoad = {
  /** A load is waiting for its answer. */
  qxStateBusy: false,
  /** When the last answer came, good or bad, in ms; 0 before the first. */
  qxLastStateAt: 0,
  /** Failed loads since the last good one. */
  qxStateFailCount: 0,
  /** Tokens of the last answer: with them the server may answer that nothing has changed. */
  qxStateFingerprintV661: '',
  qxStateProbe: '',
  /** The list has missed changes while a conversation covered it. */
  kvdQxHomeStateDirtyV770: false,
}

const afterRunningLoadMs = 80
const afterDeletionMs = 100

const loads = newestOnly()
let soonTimer = 0
let againAfterLoad = false
let refused = false
/** The last answer was dropped, since the member had changed something meanwhile. */
let wasOvertaken = false

/**
 * Takes the one place for a load. Call the answer when the site has answered: it gives the place back, and tells whether
 * what came counts. It does not when it is older than a change of the member's own: then the answer is the load that
 * brings what is so since. But the first state is never kept waiting, nor is the list of somebody who changes things all
 * the time.
 */
export function beginStateLoad(): () => true | Promise<void> {
  const current = loads.begin()
  const isOvertaken = watchChanges()
  stateLoad.qxStateBusy = true
  refused = false
  return () => {
    if (!current()) return Promise.resolve()
    stateLoad.qxStateBusy = false
    const isOld = isOvertaken()
    wasOvertaken = isOld && !wasOvertaken && stateLoad.qxLastStateAt > 0
    if (!isOld) {
      loadAgainIfAsked()
      return true
    }
    const next = changesArrived().then(() => (current() ? loadInstead() : undefined))
    return wasOvertaken ? next : true
  }
}

/** The answer of the running load no longer counts, and the next load need not wait for it. */
export function kvdQxInvalidateStateLoadV708(): void {
  loads.end()
  stateLoad.qxStateBusy = false
}

/** After a change of the member's own: the answer to an older question would bring back what was. */
export async function reloadState(): Promise<void> {
  kvdQxInvalidateStateLoadV708()
  // No load begins before a deletion has ended, and whoever waits for what is new would go on without it.
  while (kvdQxDeleteCriticalActive()) {
    await wait(afterDeletionMs)
    kvdQxInvalidateStateLoadV708()
  }
  return ask.loadState()
}

/** The next request asks for the whole state, changed or not. */
export function forgetStateTokens(): void {
  stateLoad.qxStateFingerprintV661 = ''
  stateLoad.qxStateProbe = ''
}

/** One more load when the running one has ended, however many ask. */
export function loadStateAfterThisOne(): void {
  againAfterLoad = true
}

function loadAgainIfAsked(): void {
  if (!againAfterLoad) return
  againAfterLoad = false
  kvdQxLoadStateSoon(afterRunningLoadMs)
}

/** Loads the state after a delay; of several calls the last one's delay counts. */
export function kvdQxLoadStateSoon(delay: number): void {
  clearTimeout(soonTimer)
  soonTimer = window.setTimeout(loadNow, Math.max(0, num(delay)))
}

/** For all who have asked meanwhile, too. */
function loadInstead(): Promise<void> {
  clearTimeout(soonTimer)
  againAfterLoad = false
  return loadNow()
}

async function loadNow(): Promise<void> {
  if (stateLoad.qxStateBusy) return loadStateAfterThisOne()
  await guardAsync(() => ask.loadState())
  loadAgainIfAsked()
}

/** False while the page is hidden or a deletion runs; remembers that a load was refused then. */
export function mayLoadState(): boolean {
  const allowed = qxCanPoll()
  refused ||= !allowed
  return allowed
}

/** Whether a load was refused since the last one began; asks once. */
export function takeRefusedStateLoad(): boolean {
  const wasRefused = refused
  refused = false
  return wasRefused
}

/** Something changed that the list shows. Answers true when the list is covered and learns of it on the return. */
export function kvdQxHomeStateChangedV770(delay: number): boolean {
  stateLoad.kvdQxHomeStateDirtyV770 = !kvdQxChatListVisibleV1()
  if (!stateLoad.kvdQxHomeStateDirtyV770) kvdQxLoadStateSoon(delay)
  return stateLoad.kvdQxHomeStateDirtyV770
}
