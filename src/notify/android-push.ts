/**
 * Notifications by the phone app. The menu's entry says whether they can come; a press walks the app through what it
 * needs, lets the site send a first one, and tells how every part of the way has done.
 */
import { sinceMs, wait } from '../core/clock.ts'
import { appFact, bridges } from '../core/device/android-app.ts'
import { kvdQxAndroidWebPushForbidden, kvdQxPushMenuPlatformV769 } from '../core/device/device-platform.ts'
import { tryRemember } from '../core/device/device-store.ts'
import { kvdQxPullNativeFcmTokenFromBridge } from '../core/device/push-token.ts'
import { guard } from '../core/guard.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { onStatePublished } from '../core/model/publish-state.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $ } from '../core/page.ts'
import { num, trimmed } from '../core/text.ts'
import { onReturn } from '../core/wake.ts'
import { qxNotifyServiceWorkerState } from '../core/wire/client-state.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxSaveNativeFcmToken } from './android-push-token.ts'
import { noTokenText, notSavedText, onlyInApp, summaryText, type Facts } from './android-push-words.ts'
import { kvdQxDisableWebPushForNativeAndroid, takeNotificationsBack } from './android-web-push.ts'
import { kvdQxSetPushButtonStateV769 } from './push-bell.ts'

/** Those that are only for notifications come first. */
const pushBridges = [
  'KVDNativePushBridge',
  'PelorixNativePushBridge',
  'PelorixPushBridge',
  'KVDPelorixPushBridge',
  'PelorixAndroid',
  'PelorixNative',
  'AndroidBridge',
  'Android',
  'KorvadineAndroid',
  'NativeAndroid',
  'PelorixCallBridge',
  'PelorixCallNotificationBridge',
  'KVDCallNotificationBridge',
  'WebAppInterface',
  'JSBridge',
]

const firstCheckMs = 900
const askedForMs = 1300

const checks = newestOnly()

export function installAndroidPush(): void {
  if (!kvdQxAndroidWebPushForbidden()) return takeNotificationsBack()
  const save = () => void kvdQxSaveNativeFcmToken(appFact('token'))
  addEventListener('PelorixNativePushToken', () => {
    save()
    qxNotifyServiceWorkerState()
  })
  onStatePublished(save)

  const cleanUp = (reason: string) =>
    void kvdQxDisableWebPushForNativeAndroid(`native_${reason}`, reason === 'controllerchange')
  onReturn(cleanUp)
  navigator.serviceWorker?.addEventListener('controllerchange', () => cleanUp('controllerchange'))
  // The page and its first state were there before this room.
  cleanUp('pageshow')
  save()

  $('kvdPelorixAndroidPushBtn')?.addEventListener('click', (click) => {
    click.preventDefault()
    click.stopPropagation()
    void kvdQxAndroidPushRefreshButtonV769(true)
  })
  setTimeout(() => void kvdQxAndroidPushRefreshButtonV769(), firstCheckMs)
}

function setAndroidBellState(text: string, on = false): void {
  kvdQxSetPushButtonStateV769($('kvdPelorixAndroidPushBtn'), `Android push: ${text}`, on)
}

/** `tap`: the member has asked, and gets an answer in a dialog. */
export async function kvdQxAndroidPushRefreshButtonV769(tap = false): Promise<void> {
  if (kvdQxPushMenuPlatformV769().nativeAndroid) return kvdQxNativePushEnableFlow(tap)
  setAndroidBellState('csak az appban (FCM)')
  if (tap) void kvdAlert(onlyInApp)
}

async function kvdQxNativePushEnableFlow(tap: boolean): Promise<void> {
  const isNewest = checks.begin()
  const say = (text: string, on?: boolean) => isNewest() && setAndroidBellState(text, on)
  const fail = (text: string, unasked = 'koppints az ellenőrzéshez') => void say(tap ? text : unasked)
  const explain = (text: string) => tap && void kvdAlert(text)

  say('bekapcsolás...')
  if (!bridges(pushBridges).length) return fail('nincs natív bridge')
  const local = await prepareApp(tap, say)
  const token = await kvdQxNativePushWaitToken(tap ? 7500 : 4500)
  if (!token) {
    explain(noTokenText(appFacts()))
    return fail('nincs FCM token', 'token hiányzik')
  }

  const saved = await kvdQxSaveNativeFcmToken(token)
  const isSaved = saved.stored === 1
  const test = tap && isSaved ? await api('native_fcm_test') : { ok: true, sent: 1 }
  const facts = { ...(await api('native_fcm_diag')), ...appFacts() }
  explain(isSaved ? summaryText(facts, local, test) : notSavedText(facts, reasonOf(saved)))
  if (!isSaved) return fail('szerver mentés hiba')
  if (!isWhole(facts) || !num(test.sent)) return fail('lánc hiba')
  say('bekapcsolva ✓', true)
  tryRemember('kvd_native_android_push_ready_v502', '1')
}

/** Answers what the app says of a notification of its own, which only a press brings. */
async function prepareApp(tap: boolean, say: (text: string) => void): Promise<string> {
  kvdQxNativePushCall('setPelorixUrlAndEnable', location.href)
  kvdQxNativePushCall('ensureFullPushSetup')
  kvdQxNativePushCall('enablePushNow')
  if (appFacts().perm === '0') {
    say('engedélyt kér...')
    kvdQxNativePushCall('requestNotificationPermission')
    await wait(askedForMs)
  }
  if (!tap) return ''
  const { perm, appnotify, channel } = appFacts()
  if (channel === '0') kvdQxNativePushCall('openChannelNotificationSettings')
  else if (perm === '0' || appnotify === '0') kvdQxNativePushCall('openNotificationSettings')
  return trimmed(kvdQxNativePushCall('showLocalTestNotification'))
}

/** Asks the first bridge that has the method and does not fail. */
function kvdQxNativePushCall(method: string, ...values: string[]): unknown {
  for (const bridge of bridges(pushBridges)) {
    const call = bridge[method]
    const answer = typeof call === 'function' && guard(() => [Reflect.apply(call, bridge, values)])
    if (answer) return answer[0]
  }
}

/** The app fetches its token from afar, so it may take a while. */
async function kvdQxNativePushWaitToken(longestMs: number): Promise<string> {
  const askedAt = Date.now()
  for (;;) {
    const token = kvdQxPullNativeFcmTokenFromBridge()
    if (token || sinceMs(askedAt) > longestMs) return token
    await wait(1000)
  }
}

function appFacts(): Facts {
  const told = trimmed(kvdQxNativePushCall('getPushDebug')).matchAll(/([^=;\r\n]+)=([^;\r\n]*)/g)
  const facts = Object.fromEntries(Array.from(told, ([, name, value]) => [trimmed(name), trimmed(value)]))
  return { token: '0', ...facts, ...(appFact('token') && { token: '1' }) }
}

/** A phone that does not show notifications brings none, whatever the site has sent. */
const isWhole = ({ native_count, native_enabled, service_account_exists, perm, appnotify, channel }: Facts): boolean =>
  num(native_count) > 0 &&
  native_enabled === 1 &&
  service_account_exists === 1 &&
  ![perm, appnotify, channel].includes('0')
