/**
 * On Android the phone app brings the notifications. What a browser there has subscribed to would bring them a second
 * time, so it is taken away, and the service workers are told to show none.
 */
import { sinceMs } from '../core/clock.ts'
import { appFact, bridges, chatBridges } from '../core/device/android-app.ts'
import { kvdQxAndroidWebPushForbidden, kvdQxPushMenuPlatformV769 } from '../core/device/device-platform.ts'
import { tryRemember } from '../core/device/device-store.ts'
import { guardAsync } from '../core/guard.ts'
import { pageGlobal, publish } from '../core/page.ts'
import { kvdQxPostToAllServiceWorkersV635, tellServiceWorker } from '../core/wire/service-worker.ts'
import { api } from '../core/wire/transport.ts'

interface CleanupResult {
  ok: boolean
  err?: string
  skipped?: 1
  native_fcm_only?: 1
  /** How many subscriptions the browser and the server have dropped. */
  removed?: number
  server_removed?: number
}

const repeatMs = 15_000
const onlyAppMark = '__PELORIX_NATIVE_FCM_ONLY'
const appBridges = [
  ...chatBridges,
  'KVDPelorixAndroid',
  'KVDPelorix',
  'NativeBridge',
  'WebAppInterface',
  'JSBridge',
] as const

let running: Promise<CleanupResult> | undefined
let finishedAt = 0

/** The page runs inside the app, whatever tells it. */
export const kvdQxNativeFcmOnlyMode = (): boolean =>
  kvdQxAndroidWebPushForbidden() &&
  (['true', '1'].includes(String(pageGlobal(onlyAppMark))) ||
    kvdQxPushMenuPlatformV769().nativeAndroid ||
    Boolean(appFact('deviceId') || appFact('token') || appFact('appVersion')) ||
    /PelorixNative\//i.test(navigator.userAgent) ||
    bridges(appBridges).length > 0)

/** This browser may have played the app before: its own notifications show again. */
export const takeNotificationsBack = (): void =>
  tellServiceWorker({ type: 'KVD_QXCHAT_NATIVE_FCM_ONLY', enabled: 0, reason: 'browser' })

/** One clean-up at a time serves everybody; `force` asks for one although the last was a moment ago. */
export async function kvdQxDisableWebPushForNativeAndroid(reason: string, force = false): Promise<CleanupResult> {
  if (!kvdQxAndroidWebPushForbidden()) return { ok: false, err: 'not_android' }
  if (kvdQxNativeFcmOnlyMode()) publish(onlyAppMark, true)
  if (running) return running
  if (!force && sinceMs(finishedAt) < repeatMs) return { ok: true, skipped: 1, native_fcm_only: 1 }
  running = cleanUp(reason)
  const result = await running
  running = undefined
  return result
}

async function cleanUp(reason: string): Promise<CleanupResult> {
  const { serviceWorker } = navigator
  if (!serviceWorker) return { ok: true, native_fcm_only: 1, removed: 0 }
  kvdQxPostToAllServiceWorkersV635({ type: 'KVD_QXCHAT_NATIVE_FCM_ONLY', enabled: 1, reason })
  let removed = 0
  let server_removed = 0
  for (const registration of await guardAsync(() => serviceWorker.getRegistrations(), [])) {
    const subscription = await guardAsync(() => registration.pushManager?.getSubscription())
    if (!subscription) continue
    const answer = await api('push_unsubscribe', { endpoint: subscription.endpoint, reason })
    if (answer.ok) server_removed++
    if (await guardAsync(() => subscription.unsubscribe())) removed++
  }
  tryRemember('kvd_native_fcm_only_web_push_removed_v625', '1')
  finishedAt = Date.now()
  return { ok: true, native_fcm_only: 1, removed, server_removed }
}
