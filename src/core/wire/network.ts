/**
 * Whether the network is there. One failed request is only a suspicion: a tiny probe follows, and two probes that
 * fail in a row confirm the loss. Any answer of the server, an open realtime socket or the phone's own signal ends
 * it. What the client does about a loss or a return is its followers' business.
 */
import { sinceMs } from '../clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../device/android-app.ts'
import { subjectFollowers } from '../followers.ts'
import { newestOnly } from '../newest-only.ts'
import { publish, qxPageVisible } from '../page.ts'
import { trimmed } from '../text.ts'
import { askBriefly } from './brief-request.ts'
import { kvdQxSetNetBanner, netStripShowsOffline, showNetworkOnline } from './network-strip.ts'
import { KVDPelorixRealtime, kvdQxRtOpen } from './realtime-channel.ts'
import { uploadRuns } from './uploads-running.ts'

/** What a room above does when the network changes. All are optional; followers are called in their order. */
export interface NetworkFollower {
  /** The server answered something; `wasOffline` when the network had been lost until now. */
  reached?(wasOffline: boolean): void
  /** The loss is confirmed. */
  lost?(): void
  /** A probe succeeded; comes after `reached`. */
  probed?(wasOffline: boolean): void
  /** The phone changed its network: what is under way is worthless. */
  handover?(): void
  /** The phone says that it is online; comes after `reached`. `newNetwork` when that completes a handover. */
  phoneOnline?(newNetwork: boolean): void
  /** Does something wait to be sent? Then probing goes on although the network seems fine. */
  waiting?(): boolean
}

const probeTimeoutMs = 4500
const suspicionMs = 180
const offlineNoticeDelayMs = 900
const backOnlineNoticeMs = 2000
const repeatedSignalMs = 4000

const network = subjectFollowers<NetworkFollower>()
export const followNetwork = network.add
const probes = newestOnly()

let online = true
let lastAnswerAt = 0
let noticeTimer = 0

let probe: AbortController | undefined
let probeAgain = false
let probeTimer = 0
let probeDueAt = 0
let failedProbes = 0

/** What the phone's app last said; undefined until it says something. */
let phoneOnline: boolean | undefined
let phoneSaidAt = 0
let networkHandle = ''
let handoverPending = false

/** True only while a loss is confirmed. */
export const kvdQxIsDefinitelyOfflineV537 = (): boolean => !online

/** Takes a request's outcome into account: an answer proves the network, a failure only starts a probe. */
export function kvdQxNetMark(reached: boolean): void {
  if (!reached) {
    // A confirmed loss has probes of its own: without a network every poll fails.
    if (online) kvdQxScheduleConnectivityProbeV537(suspicionMs)
    return
  }
  const wasOffline = !online
  online = true
  lastAnswerAt = Date.now()
  failedProbes = 0
  clearTimeout(noticeTimer)
  noticeTimer = 0
  showNetworkOnline()
  if (wasOffline) kvdQxSetNetBanner('online', 'Újra online', backOnlineNoticeMs)
  else if (netStripShowsOffline()) kvdQxSetNetBanner('')
  network.tell((follower) => follower.reached?.(wasOffline))
}

function confirmLoss(): void {
  if (online) {
    online = false
    kvdQxScheduleConnectivityProbeV537(1800)
    network.tell((follower) => follower.lost?.())
  }
  if (noticeTimer || netStripShowsOffline()) return
  noticeTimer = window.setTimeout(() => {
    noticeTimer = 0
    if (!online) kvdQxSetNetBanner('offline', 'Offline')
  }, offlineNoticeDelayMs)
}

/**
 * Uploads fill the line, so that other requests starve: as long as the device claims to be online, their failures
 * then say nothing about the network.
 */
export const kvdQxUploadShouldSuppressOfflineV840 = (): boolean => uploadRuns() && (phoneOnline ?? navigator.onLine)

/** On a hidden page only the phone's app keeps a network worth asking. */
export const kvdQxMayRecoverWhileHiddenV621 = (): boolean =>
  qxPageVisible() || phoneOnline !== undefined || kvdQxNativeAndroidRuntimeV800()

/** Arms the one probe; one that is due earlier stands. */
export function kvdQxScheduleConnectivityProbeV537(delay: number): void {
  const wait = Math.max(80, delay)
  const dueAt = Date.now() + wait
  if (probeTimer && probeDueAt <= dueAt) return
  cancelScheduledProbe()
  probeDueAt = dueAt
  probeTimer = window.setTimeout(() => {
    probeTimer = 0
    void kvdQxProbeConnectivityV537()
  }, wait)
}

function cancelScheduledProbe(): void {
  clearTimeout(probeTimer)
  probeTimer = 0
}

/** Asks the server for a sign of life; false when it gave none, or when another probe is under way. */
export async function kvdQxProbeConnectivityV537(): Promise<boolean> {
  if (probe) {
    probeAgain = true
    return false
  }
  if (!kvdQxMayRecoverWhileHiddenV621()) return false
  cancelScheduledProbe()
  const current = probes.begin()
  const startedAt = Date.now()
  probe = new AbortController()
  const answer = await askBriefly('ping', probeTimeoutMs, { headers: { 'X-KVD-Network-Probe': '1' }, abort: probe })
  probe = undefined
  const reachable = current() && judge(answer !== undefined, startedAt)
  if (!current() || probeAgain) kvdQxScheduleConnectivityProbeV537(80)
  probeAgain = false
  return reachable
}

function judge(answered: boolean, startedAt: number): boolean {
  if (answered) {
    const wasOffline = !online
    kvdQxNetMark(true)
    network.tell((follower) => follower.probed?.(wasOffline))
    return true
  }
  if (lastAnswerAt > startedAt) {
    failedProbes = 0
    return true
  }
  failedProbes++
  if (failedProbes < 2) {
    kvdQxScheduleConnectivityProbeV537(700)
    return false
  }
  if (!kvdQxRtOpen() && !kvdQxUploadShouldSuppressOfflineV840()) confirmLoss()
  kvdQxScheduleConnectivityProbeV537(qxPageVisible() ? 3500 : 15_000)
  return false
}

interface PhoneNetwork {
  network_handle?: unknown
  transport_changed?: unknown
}

/** The phone's app reports its network. Another handle means another network, on which nothing under way arrives. */
export function kvdQxNativeNetworkChangedV537(nowOnline: boolean, network: PhoneNetwork = {}): void {
  const handle = trimmed(network.network_handle) || networkHandle
  const moved = network.transport_changed === true || Boolean(networkHandle && handle !== networkHandle)
  const repeated = nowOnline === phoneOnline && sinceMs(phoneSaidAt) < repeatedSignalMs && !moved
  phoneOnline = nowOnline
  phoneSaidAt = Date.now()
  networkHandle = handle
  if (moved) leaveOldNetwork(nowOnline)
  if (nowOnline) return arriveOnline(moved)
  if (online || !repeated) kvdQxScheduleConnectivityProbeV537(80)
}

function leaveOldNetwork(nowOnline: boolean): void {
  handoverPending = true
  probes.end()
  probe?.abort()
  cancelScheduledProbe()
  KVDPelorixRealtime?.networkChanged(nowOnline)
  network.tell((follower) => follower.handover?.())
}

function arriveOnline(moved: boolean): void {
  const newNetwork = handoverPending
  handoverPending = false
  kvdQxNetMark(true)
  if (!moved) KVDPelorixRealtime?.connect(true)
  kvdQxScheduleConnectivityProbeV537(80)
  network.tell((follower) => follower.phoneOnline?.(newNetwork))
}

/** For the return of the page or the network. */
export const probeSoon = (): void => kvdQxScheduleConnectivityProbeV537(40)

/** Listens to browser and phone, and keeps probing while the network is lost or something waits for it. */
export function installNetwork(): void {
  addEventListener('offline', () => kvdQxNetMark(false))
  addEventListener('kvd-native-network', hearPhone)
  publish('kvdPelorixNativeNetworkChanged', (nowOnline: unknown, _reason: unknown, network?: PhoneNetwork) =>
    kvdQxNativeNetworkChangedV537(Boolean(nowOnline), network),
  )
  setInterval(() => {
    if (!online || network.tell((follower) => follower.waiting?.()).some(Boolean)) void kvdQxProbeConnectivityV537()
  }, 5000)
}

/** Older apps put their facts on the event itself instead of into its detail. */
interface PhoneNetworkEvent extends CustomEvent<(PhoneNetwork & { online?: unknown }) | null> {
  kvdOnline?: unknown
  kvdNetworkHandle?: unknown
  kvdTransportChanged?: unknown
}

function hearPhone(event: Event): void {
  const { detail, kvdOnline, kvdNetworkHandle, kvdTransportChanged } = event as PhoneNetworkEvent
  kvdQxNativeNetworkChangedV537(typeof detail?.online === 'boolean' ? detail.online : Boolean(kvdOnline), {
    network_handle: detail?.network_handle || kvdNetworkHandle,
    transport_changed: detail?.transport_changed === true || Boolean(kvdTransportChanged),
  })
}
