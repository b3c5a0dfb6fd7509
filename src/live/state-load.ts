/**
 * Loads the server's state: asks only for what has changed, and decides what a failed answer means for the view. What
 * a new state changes stands in state-steps.ts; when to load at all, in core/wire/state-refresh.ts.
 */
import { kvdQxResetCriticalRetryV709, kvdQxScheduleCriticalRetryV709 } from '../conversation/loading/critical-retry.ts'
import { kvdQxLinkPreviewStartupKickV745 } from '../conversation/loading/link-preview-worker.ts'
import {
  kvdQxKeepUiOnTransientStateErrorV662,
  kvdQxUseCachedStateOffline,
} from '../conversation/opening/offline-view.ts'
import { chat } from '../core/chat.ts'
import { friendGate, kvdQxPrivateStateNeedsRefresh } from '../core/model/friend-gate.ts'
import { inHomeMode, page } from '../core/page.ts'
import type { ApiResult, State } from '../core/records.ts'
import { num } from '../core/text.ts'
import { kvdQxIsOfflineApiError } from '../core/wire/api-failures.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { kvdQxIsDefinitelyOfflineV537, kvdQxScheduleConnectivityProbeV537 } from '../core/wire/network.ts'
import { kvdQxAndroidTypingHotV826 } from '../core/wire/poll-permission.ts'
import { sessionHasEnded } from '../core/wire/session-end.ts'
import {
  beginStateLoad,
  forgetStateTokens,
  kvdQxLoadStateSoon,
  loadStateAfterThisOne,
  mayLoadState,
  stateLoad,
} from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxPatchHomePresenceV722 } from '../home/chat-list.ts'
import { logScroll } from '../message-view/log/log-scroll.ts'
import { showStateProblem } from './recovery.ts'
import { applyState } from './state-steps.ts'
import { wholeState, type StateAnswer } from './whole-state.ts'

const whileTypingMs = 850
const whileScrollingMs = 260
const noNetwork = 'Nincs internetkapcsolat.'

type Answer = ApiResult & StateAnswer & { unchanged?: unknown }

/** Settles when the state has been applied, or at once when another load runs or the moment is a bad one. */
export async function loadState(): Promise<void> {
  if (!mayLoadState()) return
  if (kvdQxAndroidTypingHotV826()) return kvdQxLoadStateSoon(whileTypingMs)
  // Not for a menu over a row, which may stand there for hours: the state brings alarms, and rows wait by themselves.
  if (logScroll.isByMember) return kvdQxLoadStateSoon(whileScrollingMs)
  if (stateLoad.qxStateBusy) return loadStateAfterThisOne()

  const first = !stateLoad.qxLastStateAt
  const listFromDevice = first && showsListFromDevice()
  const finish = beginStateLoad()
  const answer: Answer = await api<Partial<State>>(request(), {}, 'GET')
  const outcome = finish()
  if (outcome !== true) return outcome
  if (kvdQxAndroidTypingHotV826()) return kvdQxLoadStateSoon(whileTypingMs)

  stateLoad.qxLastStateAt = Date.now()
  const unchanged = answer.ok && answer.unchanged && answer.state_fingerprint
  if (!unchanged && !isState(answer)) return stateRefused(answer)
  stateLoad.qxStateFailCount = 0
  kvdQxResetCriticalRetryV709('state')
  if (!chat.state || chat.state._offline_cached) kvdQxLinkPreviewStartupKickV745()
  if (!isState(answer)) return stillTheSame(answer)
  const state = wholeState(answer)
  if (state) applyState(state, listFromDevice)
  else loadWholeState()
}

/** The list on screen was painted from the copy on the device, and nothing has replaced it. */
const showsListFromDevice = (): boolean =>
  chat.state?._offline_cached === 1 &&
  !chat.current &&
  inHomeMode() &&
  page.log.querySelector('.kvdPelorixThreadList') !== null

/** With the tokens of the last answer the server says only what has changed since. */
function request(): string {
  const whole = 'state&brief_last=1'
  if (friendGate.kvdChatFriendAwaitingState) return whole
  const { qxStateFingerprintV661: fingerprint, qxStateProbe: probe } = stateLoad
  return [
    whole,
    fingerprint && `state_fingerprint=${encodeURIComponent(fingerprint)}`,
    probe && `state_probe=${encodeURIComponent(probe)}`,
    fingerprint && 'state_changes=1',
  ]
    .filter(Boolean)
    .join('&')
}

/** A short or broken answer must never take the place of the whole model. */
const isState = (answer: Answer): answer is Answer & Pick<State, 'conversations'> =>
  answer.ok && !answer.unchanged && Array.isArray(answer.conversations)

function loadWholeState(): void {
  forgetStateTokens()
  kvdQxLoadStateSoon(0)
}

/** Only the clock went on. Ages on the list are shown in minutes. */
function stillTheSame(answer: Answer): void {
  // Since the question the tokens were forgotten or the network was lost: only a whole state helps.
  if (!stateLoad.qxStateFingerprintV661 || kvdQxPrivateStateNeedsRefresh()) return kvdQxLoadStateSoon(0)
  stateLoad.qxStateFingerprintV661 = answer.state_fingerprint ?? ''
  stateLoad.qxStateProbe = answer.state_probe || stateLoad.qxStateProbe
  const server = num(answer.server)
  if (!chat.state || server <= 0) return
  const newMinute = Math.floor(server / 60) !== Math.floor(num(chat.state.server) / 60)
  chat.state.server = server
  if (newMinute && !chat.current) kvdQxPatchHomePresenceV722()
}

function stateRefused(answer: Answer): void {
  stateLoad.qxStateFailCount++
  if (sessionHasEnded()) return
  kvdQxScheduleCriticalRetryV709('state')
  if (kvdQxIsOfflineApiError(answer)) return withoutNetwork()
  if (kvdQxKeepUiOnTransientStateErrorV662()) return
  showStateProblem(`QX chat hiba: ${reasonOf(answer)}`)
}

/** One failed request is no lost network: a probe tells. */
function withoutNetwork(): void {
  if (!kvdQxIsDefinitelyOfflineV537()) kvdQxScheduleConnectivityProbeV537(180)
  else if (!kvdQxUseCachedStateOffline(noNetwork)) showStateProblem(noNetwork, false, { offline: true })
}
