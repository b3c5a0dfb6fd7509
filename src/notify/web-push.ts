/**
 * Subscribes this browser to the site's pushes, and keeps the server's record of it alive. Both ways answer always: what
 * went wrong is a code in `err`, for which push-bell.ts has the words.
 */
import { sinceMs, wait } from '../core/clock.ts'
import {
  kvdPelorixIsIOS,
  kvdPelorixIsStandalone,
  kvdQxAndroidWebPushForbidden,
} from '../core/device/device-platform.ts'
import { guardAsync } from '../core/guard.ts'
import { pageGlobal } from '../core/page.ts'
import type { ApiResult, Flag } from '../core/records.ts'
import { num, trimmed } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxDisableWebPushForNativeAndroid, kvdQxNativeFcmOnlyMode } from './android-web-push.ts'

export interface PushResult {
  ok: boolean
  stored?: 1
  web_enabled?: number
  endpoint?: string
  /** A tap on an iPhone has made a new subscription. */
  ios_force_fresh_subscription?: Flag
  err?: string
  detail?: unknown
  retry?: number
}

type KeyAnswer = ApiResult & { publicKey?: string; web_enabled?: unknown }

const longestWaitMs = 10_000
const freshReason = 'ios_force_fresh_subscription'
const sharedMs = 10_000

export const canPush = (): boolean =>
  'serviceWorker' in navigator && 'PushManager' in window && 'Notification' in window

/** `tap`: the member has asked for it. Only then may the browser ask for the permission. */
export async function kvdQxPushRegister(tap = false): Promise<PushResult> {
  try {
    return await register(tap)
  } catch (failure) {
    const { name, message } = failure as Error
    return { ok: false, err: name || message, detail: message }
  }
}

async function register(tap: boolean): Promise<PushResult> {
  if (kvdQxAndroidWebPushForbidden()) return refuseOnAndroid('web_push_register_blocked')
  const iosTap = tap && kvdPelorixIsIOS()
  if (kvdPelorixIsIOS() && !kvdPelorixIsStandalone()) return failed('ios_not_standalone')
  if (!canPush()) return failed('unsupported')
  // Safari and Firefox ask only in the moment of the tap.
  if (tap && !(await isAllowedNow())) return failed('permission_denied')
  const registration = await readyWorker()
  if (!registration) return failed('service_worker_unavailable')

  const key = await publicKey()
  if (!key.ok || !key.publicKey) return failed(key.err || 'push_not_configured', { detail: key })
  if (Notification.permission !== 'granted') return failed('permission_wait')
  if (tap) await guardAsync(() => registration.update())
  let subscription = await registration.pushManager.getSubscription()
  if (iosTap && subscription) {
    await drop(subscription)
    subscription = null
  }
  subscription ??= await registration.pushManager.subscribe({
    userVisibleOnly: true,
    applicationServerKey: pageGlobal<(key: string) => BufferSource>('kvdQxPushB64ToU8')!(key.publicKey),
  })
  const saved = await save(subscription, iosTap ? freshReason : 'web_push_register')
  if (!saved.ok) return saved
  return {
    ...saved,
    web_enabled: num(key.web_enabled),
    endpoint: subscription.endpoint,
    ios_force_fresh_subscription: iosTap ? 1 : 0,
  }
}

const failed = (err: string, more: Partial<PushResult> = {}): PushResult => ({ ok: false, err, ...more })

async function refuseOnAndroid(reason: string): Promise<PushResult> {
  const err = kvdQxNativeFcmOnlyMode() ? 'native_fcm_only' : 'android_web_push_disabled'
  await kvdQxDisableWebPushForNativeAndroid(reason, true)
  return failed(err)
}

async function isAllowedNow(): Promise<boolean> {
  if (Notification.permission === 'default') await Notification.requestPermission()
  return Notification.permission === 'granted'
}

async function readyWorker(): Promise<ServiceWorkerRegistration | undefined> {
  return (await ensureWorker()) ? waitForReady(longestWaitMs) : undefined
}

/** The chat's worker, which the page registers; `force` looks for a newer one too. */
export async function ensureWorker(force = false): Promise<ServiceWorkerRegistration | null | undefined> {
  const ensure =
    pageGlobal<(force: boolean) => Promise<ServiceWorkerRegistration | null>>('kvdQxEnsureChatServiceWorker')
  return ensure ? ensure(force) : chatWorker()
}

const chatWorker = (): Promise<ServiceWorkerRegistration | undefined> =>
  navigator.serviceWorker.getRegistration(pageGlobal<string>('__kvdPelorixPwaScope') || '.')

/** The browser's own promise never settles for a worker that does not come up. */
export const waitForReady = async (ms: number): Promise<ServiceWorkerRegistration | undefined> =>
  Promise.race([navigator.serviceWorker?.ready, wait(ms).then(() => undefined)])

async function publicKey(): Promise<KeyAnswer> {
  const known = kvdPelorixIsIOS() && trimmed(pageGlobal('__kvdPelorixVapidPublicKey'))
  return known ? { ok: true, publicKey: known, web_enabled: 1 } : api('push_vapid_public')
}

async function drop(subscription: PushSubscription): Promise<void> {
  const { endpoint } = subscription
  if (endpoint) await api('push_unsubscribe', { endpoint, reason: freshReason })
  await guardAsync(() => subscription.unsubscribe())
}

async function save(subscription: PushSubscription, reason: string): Promise<PushResult> {
  const answer: ApiResult = await api('push_subscribe', { sub: subscription.toJSON(), reason })
  if (answer.ok && answer.stored === 1) return { ok: true, stored: 1 }
  return failed(answer.err || 'save_failed', { retry: num(answer.retry), detail: answer })
}

let lastSave = { endpoint: '', at: 0, answer: Promise.resolve<PushResult>({ ok: false }) }

/**
 * Sends what this browser has subscribed to again: the server may have lost it, or another member has signed in here. At
 * start both the menu's bell and the page's upkeep want that, and one request serves them.
 */
export async function kvdQxPushSaveExistingSubscription(
  reason = 'web_push_existing_sub_selfheal',
): Promise<PushResult> {
  if (kvdQxAndroidWebPushForbidden()) return refuseOnAndroid('existing_web_push_blocked')
  if (!canPush()) return failed('unsupported')
  if (Notification.permission !== 'granted') return failed('permission_wait')
  const registration = await guardAsync(chatWorker)
  if (!registration) return failed('no_registration')
  const subscription = await guardAsync(() => registration.pushManager.getSubscription())
  if (!subscription) return failed('no_subscription')
  const { endpoint } = subscription
  const isShared = endpoint === lastSave.endpoint && sinceMs(lastSave.at) < sharedMs && (await lastSave.answer).ok
  if (!isShared) lastSave = { endpoint, at: Date.now(), answer: save(subscription, reason) }
  return lastSave.answer
}
