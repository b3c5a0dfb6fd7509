/**
 * Decides when a browser's push subscription is looked after without the member. Pages wake up often and for many
 * reasons at once: these are gathered, and without need it is done once a minute.
 */
import { guardAsync } from '../../../src/core/guard.ts'
import { publish } from '../../../src/core/page.ts'
import type { KVDPushReconciler } from '../../../src/notify/push-upkeep.ts'

const gatheringMs = 1500
const restMs = 60_000
const workerWaitMs = 3500

export function installPushReconciler(): void {
  publish('KVDPushReconciler', { shouldAutoReconcile, createPushReconciler } satisfies KVDPushReconciler)
  publish('kvdQxPushB64ToU8', bytesOf)
}

const shouldAutoReconcile: KVDPushReconciler['shouldAutoReconcile'] = (facts) =>
  facts.permission === 'granted' && facts.online && !facts.nativeAndroid && (!facts.isIOS || facts.standalone)

const createPushReconciler: KVDPushReconciler['createPushReconciler'] = (ways) => {
  let timer = 0
  let isRunning = false
  let isForced = false
  let lastRunAt = -restMs

  async function run(reason: string): Promise<void> {
    if (isRunning || !ways.canRun() || (!isForced && performance.now() - lastRunAt < restMs)) return
    isRunning = true
    isForced = false
    lastRunAt = performance.now()
    await guardAsync(() => repair(reason))
    isRunning = false
    // Something has changed while this one ran.
    if (isForced) schedule(reason, true)
  }

  async function repair(reason: string): Promise<void> {
    if (!(await ways.waitForReady(workerWaitMs))) return
    let result = await ways.saveExisting(reason)
    if (result.err === 'no_subscription') result = await ways.registerGranted()
    if (result.ok) ways.onSuccess()
  }

  function schedule(reason: string, force: boolean): void {
    isForced ||= force
    clearTimeout(timer)
    timer = window.setTimeout(() => void run(reason), gatheringMs)
  }
  return { schedule }
}

/** A key as the browser takes it, from base64url. */
function bytesOf(key: string): Uint8Array<ArrayBuffer> {
  const text = atob(key.replaceAll('-', '+').replaceAll('_', '/'))
  return Uint8Array.from(text, (sign) => sign.charCodeAt(0))
}
