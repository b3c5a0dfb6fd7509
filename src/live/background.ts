/**
 * The page goes out of sight or ends. What waits to be kept is kept, what runs is dropped, so that no late answer
 * meets a page that has moved on, and everybody who notifies the member learns that nobody looks.
 */
import { stopTypingNow } from '../composer/box/typing-signal.ts'
import { dropOlderPage } from '../conversation/history/older-history.ts'
import { dropCriticalLoads } from '../conversation/loading/critical-retry.ts'
import { appFact } from '../core/device/android-app.ts'
import { guard } from '../core/guard.ts'
import { accountMark, fresh } from '../core/wire/api-request.ts'
import { isNewPresence, qxNotifyServiceWorkerState } from '../core/wire/client-state.ts'
import { kvdQxRtAnnouncePresenceV660 } from '../core/wire/realtime-channel.ts'
import { kvdQxFlushHistoryCacheV1 } from '../store/history-flush.ts'
import { endRescue } from './foreground.ts'
import { stopPolling, stopTypingPolling } from './polling.ts'

export function kvdQxPrepareForBackgroundV708(): void {
  guard(kvdQxFlushHistoryCacheV1)
  endRescue()
  dropCriticalLoads()
  dropOlderPage()
  qxNotifyServiceWorkerState()
}

/** Reports that nobody looks at this page any more. */
export function sendPresenceOffline(reason: string): void {
  if (!isNewPresence('gone')) return
  kvdQxRtAnnouncePresenceV660(false)
  qxNotifyServiceWorkerState(true)
  const report = { reason, visible: 0, ts: Date.now() }
  sendLastWord('active_conversation', { ...report, conversation_id: 0, native_token: appFact('token') })
  stopPolling()
  stopTypingPolling()
  guard(stopTypingNow)
  sendLastWord('presence_offline', report)
}

/** Goes out even when the page ends with the next moment. */
function sendLastWord(action: string, report: Record<string, unknown>): void {
  const address = `?api=${action}&_=${Date.now()}`
  const fields = JSON.stringify({ ...accountMark(), ...report })
  const body = new Blob([fields], { type: 'application/json' })
  if (guard(() => navigator.sendBeacon(address, body), false)) return
  const headers = { 'Content-Type': 'application/json', 'X-KVD-Client-Visible': '0' }
  // Nobody is left to hear of a failure. An answer that nobody reads would keep its request open.
  fetch(address, { ...fresh, method: 'POST', keepalive: true, headers, body: fields })
    .then((answer) => answer.text())
    .catch(() => {})
}
