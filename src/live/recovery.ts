/**
 * What the client does when the network goes, comes back or changes, and what the member reads when the state can't be
 * loaded. Whether the network is there, core/wire/network.ts finds out; what waits to be sent has wake-ups of its own.
 */
import { ownQueue } from '../composer/sending/send-queue.ts'
import { kvdQxChatSoundsV1 } from '../composer/sound/sound-cues.ts'
import {
  criticalLoads,
  dropCriticalLoads,
  kvdQxScheduleCriticalRetryV709,
} from '../conversation/loading/critical-retry.ts'
import { kvdQxKeepUiOnOffline } from '../conversation/opening/offline-view.ts'
import { openingFromOutsideIsQuiet } from '../conversation/opening/opens-from-outside.ts'
import { ask } from '../core/ask.ts'
import { chat } from '../core/chat.ts'
import { atMostEvery } from '../core/clock.ts'
import { guardAsync } from '../core/guard.ts'
import { friendGate, kvdChatFriendsEnabled, kvdQxPrivateStateNeedsRefresh } from '../core/model/friend-gate.ts'
import { page } from '../core/page.ts'
import { fill, html } from '../core/text.ts'
import { netStripShowsOffline } from '../core/wire/network-strip.ts'
import { followNetwork, kvdQxIsDefinitelyOfflineV537, type NetworkFollower } from '../core/wire/network.ts'
import { qxCanPoll } from '../core/wire/poll-permission.ts'
import { stateLoad } from '../core/wire/state-refresh.ts'
import { refreshSeenStatusFast } from '../message-view/status/newest-statuses.ts'
import { restartPolling, restartTypingPolling, stopPolling } from './polling.ts'

const betweenRecoveriesMs = 2200
const settleMs = 120

const recovery: NetworkFollower = {
  reached() {
    if (kvdQxPrivateStateNeedsRefresh()) kvdQxScheduleCriticalRetryV709('state')
  },
  lost() {
    // Friendships may end meanwhile: private conversations are locked until a whole state confirms them.
    if (kvdChatFriendsEnabled()) friendGate.kvdChatFriendAwaitingState = true
    ask.kvdQxEnsureBlockedNotice()
    kvdQxChatSoundsV1.typing(false)
  },
  probed(wasOffline) {
    if (wasOffline || stateLoad.qxStateFailCount > 0) kvdQxForceOnlineRecoveryV357()
  },
  handover() {
    // The page's start has retries of its own.
    if (!chat.qxInitialRestorePending) dropCriticalLoads()
  },
  phoneOnline(newNetwork) {
    if (newNetwork && !chat.qxInitialRestorePending) kvdQxForceOnlineRecoveryV357(true)
  },
}

export function installRecovery(): void {
  followNetwork(recovery)
}

/** For moments at which the network may have come back: catches up when there is a sign that it was away. */
export function kvdQxMaybeOnlineRecoveryV357(): void {
  const failed = stateLoad.qxStateFailCount > 0 || ownQueue().length > 0
  if (failed || kvdQxIsDefinitelyOfflineV537() || netStripShowsOffline()) kvdQxForceOnlineRecoveryV357()
}

const mayRecover = atMostEvery(betweenRecoveriesMs)
let timer = 0

/** Catches up with what happened without us; not again within moments, unless forced. */
function kvdQxForceOnlineRecoveryV357(force = false): void {
  if (!mayRecover(force)) return
  restartPolling()
  restartTypingPolling()
  clearTimeout(timer)
  timer = window.setTimeout(catchUp, settleMs)
}

function catchUp(): void {
  if (!qxCanPoll() || openingFromOutsideIsQuiet()) return
  const { state, messages } = criticalLoads
  if (state.isDue() || kvdQxPrivateStateNeedsRefresh()) void guardAsync(state.start)
  if (!messages.isDue()) return
  void guardAsync(() => messages.start())
  void refreshSeenStatusFast(true)
}

/** `hard`: the session has ended, and nothing more will come. */
export function showStateProblem(text: string, hard = false, { offline = false } = {}): void {
  if (hard) stopPolling()
  if (offline && kvdQxKeepUiOnOffline(text || undefined)) return
  const keepsConversation = !hard && chat.current > 0
  page.panel.classList.toggle('home-mode', !keepsConversation)
  if (!keepsConversation) fill(page.log, html`<div class="kvdQxThreadNotice${hard && ' is-error'}">${text}</div>`)
}
