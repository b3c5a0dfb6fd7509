/**
 * The push token of the phone app and the facts that come with it. The app hands them over in its own time, some
 * versions by events and some only when asked, so we ask before every request.
 */
import { pageGlobal, publish } from '../page.ts'
import { isRecord, num, parseJson, trimmed } from '../text.ts'
import { appFact, appGlobals, bridges, callBridge, deviceBridges, firstAnswer, type Bridge } from './android-app.ts'

/** The record in which the app describes the device. */
interface NativeDeviceInfo {
  token?: string
  native_device_id?: string
  device_id?: string
  device_name?: string
  app_version?: string
  channel_id?: string
  permission?: unknown
  sdk?: unknown
  source?: string
}

/** Anything shorter is an error text or a placeholder of the app. */
const shortestToken = 40
const pullAgainAfterMs = [700, 2200, 6000]

const tokenMethods = [
  'getFcmToken',
  'getNativeFcmToken',
  'getPushToken',
  'pelorixGetFcmToken',
  'getFirebaseToken',
  'getFirebaseMessagingToken',
  'getToken',
]
const deviceIdMethods = ['getNativeDeviceId', 'getPelorixNativeDeviceId', 'getInstallId', 'getDeviceId']

/** Takes over what the app tells, as a record or its JSON text. Answers the token known then, "" for none. */
export function kvdQxApplyNativeDeviceInfo(told: unknown): string {
  const parsed = typeof told === 'string' ? parseJson(told) : told
  const info: NativeDeviceInfo = isRecord(parsed) ? parsed : {}
  if (isToken(info.token)) publish(appGlobals.token, trimmed(info.token))
  keep('deviceId', info.native_device_id || info.device_id)
  keep('deviceName', info.device_name)
  keep('appVersion', info.app_version)
  keep('channelId', info.channel_id)
  if (info.permission != null) publish(appGlobals.mayNotify, Boolean(info.permission))
  if (info.sdk != null) publish(appGlobals.sdk, Math.max(0, num(info.sdk)))
  publish(appGlobals.info, info)
  return appFact('token')
}

export const isToken = (token: unknown): boolean => trimmed(token).length >= shortestToken

function keep(fact: keyof typeof appGlobals, value: unknown): void {
  if (trimmed(value)) publish(appGlobals[fact], trimmed(value))
}

/** Asks every bridge of the app, up to the first that has a token. Answers the token, "" for none. */
export function kvdQxPullNativeFcmTokenFromBridge(): string {
  for (const bridge of bridges(deviceBridges)) {
    tellAddress(bridge)
    takeDeviceInfo(bridge)
    askForNotifications(bridge)
    keep('deviceId', firstAnswer(bridge, deviceIdMethods))
    keep('deviceName', callBridge(bridge, 'getNativeDeviceName'))
    const token = firstAnswer(bridge, tokenMethods, isToken)
    if (token) return takeToken(token)
    callBridge(bridge, 'refreshFcmToken')
    callBridge(bridge, 'requestFcmToken')
  }
  return isToken(appFact('token')) ? appFact('token') : ''
}

function tellAddress(bridge: Bridge): void {
  callBridge(bridge, 'setPelorixUrl', location.href)
  callBridge(bridge, 'setApiBaseUrl', location.href)
}

function takeDeviceInfo(bridge: Bridge): void {
  const info = callBridge(bridge, 'getNativeDeviceInfo')
  if (info === undefined) return
  const before = appFact('token')
  const token = kvdQxApplyNativeDeviceInfo(info)
  if (isToken(token) && token !== before) announceToken({ ...lastInfo(), token, source: 'bridge-device-info' })
}

const lastInfo = (): NativeDeviceInfo => pageGlobal<NativeDeviceInfo>(appGlobals.info) ?? {}

function askForNotifications(bridge: Bridge): void {
  const answer = trimmed(callBridge(bridge, 'hasNotificationPermission')).toLowerCase()
  if (!answer || ['1', 'true', 'granted'].includes(answer)) return
  callBridge(bridge, 'ensureNotificationPermission')
  callBridge(bridge, 'requestNotificationPermission')
}

function takeToken(token: string): string {
  const before = appFact('token')
  const id = appFact('deviceId')
  const info = { ...lastInfo(), token, native_device_id: id, device_id: id, source: 'bridge-pull' }
  kvdQxApplyNativeDeviceInfo(info)
  if (token !== before) announceToken(info)
  return token
}

/** The push rooms save a new token with the site. */
function announceToken(detail: NativeDeviceInfo): void {
  dispatchEvent(new CustomEvent('PelorixNativePushToken', { detail }))
}

/** Listens to the app, and asks it a few times while it may still be starting. */
export function startPushTokenPulls(): void {
  const take = (event: Event) => kvdQxApplyNativeDeviceInfo((event as CustomEvent).detail)
  addEventListener('PelorixNativePushToken', take, { passive: true })
  addEventListener('PelorixNativeDeviceInfo', take, { passive: true })
  kvdQxPullNativeFcmTokenFromBridge()
  for (const delay of pullAgainAfterMs) setTimeout(kvdQxPullNativeFcmTokenFromBridge, delay)
}
