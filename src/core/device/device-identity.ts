/**
 * Which device this is: every request says so, for the member's list of login devices and for pushes to the phone
 * app. The description is built anew each time, since the app may tell more between two requests.
 */
import { guard, guardAsync } from '../guard.ts'
import { pageGlobal } from '../page.ts'
import { hexOf, parseJson, trimmed } from '../text.ts'
import { appFact, appGlobals } from './android-app.ts'
import { recall, tryRemember } from './device-store.ts'
import { kvdQxPullNativeFcmTokenFromBridge } from './push-token.ts'

/** The login-device fields of a request, in the order in which they are sent. */
type LoginDevicePayload = Record<string, string | number>

const idKey = 'kvd_qxchat_login_device_id_v456'
const cookieYearS = 31_536_000

export function kvdQxLoginDevicePayload(): LoginDevicePayload {
  kvdQxPullNativeFcmTokenFromBridge()
  const meta = kvdQxLoginDeviceMeta()
  const payload: LoginDevicePayload = {
    device_id: kvdQxLoginDeviceId(),
    device_label: kvdQxLoginDeviceLabel(meta),
    ...meta,
  }
  const appId = appFact('deviceId')
  if (appId) Object.assign(payload, { device_id: appId, device_platform: 'android', native_device_id: appId })
  const token = appFact('token')
  if (token) Object.assign(payload, pushFields(token), { device_model: payload.device_model || appFact('deviceName') })
  return payload
}

function pushFields(token: string): LoginDevicePayload {
  const mayNotify = pageGlobal<unknown>(appGlobals.mayNotify)
  const sdk = Number(appFact('sdk'))
  return {
    native_fcm_token: token,
    native_fcm_platform: 'android',
    native_fcm_app_version: appFact('appVersion'),
    native_fcm_device_name: appFact('deviceName'),
    native_fcm_channel_id: appFact('channelId'),
    ...(mayNotify == null ? {} : { native_fcm_permission: mayNotify ? 1 : 0 }),
    ...(sdk > 0 ? { native_android_sdk: sdk } : {}),
  }
}

/** The same with the address to which this browser's pushes go, so that logging out ends them too. */
export async function kvdQxLogoutPayload(): Promise<LoginDevicePayload> {
  const payload = kvdQxLoginDevicePayload()
  const subscription = await guardAsync(async () => {
    const registration = await navigator.serviceWorker?.getRegistration()
    return registration?.pushManager?.getSubscription()
  })
  return subscription ? { ...payload, web_push_endpoint: subscription.endpoint } : payload
}

/** The browser's own id. Store and cookie restore each other when a member clears one of them. */
export function kvdQxLoginDeviceId(): string {
  const id = trimmed(recall(idKey)) || trimmed(readCookie(idKey)) || newDeviceId()
  if (recall(idKey) !== id) tryRemember(idKey, id)
  writeCookie(idKey, id)
  return id
}

function newDeviceId(): string {
  // Pages without https have no randomUUID.
  if (typeof crypto.randomUUID === 'function') return `dev:${crypto.randomUUID()}`
  return `dev:${hexOf(crypto.getRandomValues(new Uint8Array(24)))}`
}

function readCookie(key: string): string {
  return guard(() => {
    const cookie = document.cookie.split('; ').find((entry) => entry.startsWith(`${key}=`))
    return decodeURIComponent(cookie?.slice(key.length + 1) ?? '')
  }, '')
}

function writeCookie(key: string, value: string): void {
  const secure = location.protocol === 'https:' ? '; Secure' : ''
  guard(() => {
    document.cookie = `${key}=${encodeURIComponent(value)}; Max-Age=${cookieYearS}; Path=/; SameSite=Lax${secure}`
  })
}

type Naming = readonly [pattern: RegExp, name: string]

const firstMatch = (text: string, table: readonly Naming[]): string =>
  table.find(([pattern]) => pattern.test(text))?.[1] ?? ''

const devices: readonly Naming[] = [
  [/iphone/i, 'iPhone'],
  [/ipad/i, 'iPad'],
  [/android/i, 'Android'],
  [/windows/i, 'Windows gép'],
  [/mac os|macintosh/i, 'Mac'],
  [/linux/i, 'Linux gép'],
]

const browsers: readonly Naming[] = [
  [/edga?\//i, 'Edge'],
  [/opr\/|opera/i, 'Opera'],
  [/firefox\//i, 'Firefox'],
  [/chrome\/|crios\//i, 'Chrome'],
  [/safari\//i, 'Safari'],
]

/** Brands by their names and by the beginnings of their model numbers. */
const brands: readonly Naming[] = [
  [/\b(samsung|sm-[a-z\d])/i, 'Samsung'],
  [/\b(honor|(crt|clk|rea|wdy|lnd|bkl|jsn|yal|koz|elp|any|tna|rmo)-)/i, 'Honor'],
  [/\b(huawei|(ane|lya|vog|ele|mar|evr|clt|pra)-)/i, 'Huawei'],
  [/\b(xiaomi|redmi|poco|mi\s|m\d{4}|\d{5}[a-z]{2})/i, 'Xiaomi/Redmi/POCO'],
  [/\b(oneplus|cph\d)/i, 'OnePlus/Oppo'],
  [/\b(oppo|realme|rmx\d)/i, 'Oppo/Realme'],
  [/\b(motorola|moto|xt\d)/i, 'Motorola'],
  [/\b(pixel|google)/i, 'Google Pixel'],
  [/\b(sony|xperia)/i, 'Sony'],
  [/\b(nokia|hmd)/i, 'Nokia/HMD'],
]

/** The device as a member recognises it: "Android / Chrome / Android 14 · Samsung · SM-A546B". */
function kvdQxLoginDeviceLabel(meta: DeviceMeta): string {
  const { android_version: version, device_brand: brand, device_model: model } = meta
  const details = [version && `Android ${version}`, brand, model].filter(Boolean).join(' · ')
  const agent = navigator.userAgent
  return [firstMatch(agent, devices) || 'Ismeretlen eszköz', firstMatch(agent, browsers), details]
    .filter(Boolean)
    .join(' / ')
}

const modelKey = 'kvd_qxchat_device_model'

/**
 * Newer browsers name the same model and version in every phone's user agent, "K" and 10, and tell the real ones only
 * when asked. The answer is kept, so that the next start has it from its first request on.
 */
export const learnDeviceModel = (): void => void guardAsync(askForModel)

async function askForModel(): Promise<void> {
  const { userAgentData } = navigator as {
    userAgentData?: { getHighEntropyValues?(names: string[]): Promise<{ model?: string; platformVersion?: string }> }
  }
  const told = await userAgentData?.getHighEntropyValues?.(['model', 'platformVersion'])
  if (told?.model) tryRemember(modelKey, JSON.stringify([told.model, told.platformVersion]))
}

function toldModel(): [model: string, version: string] {
  const told = parseJson(recall(modelKey))
  return Array.isArray(told) ? [trimmed(told[0]).slice(0, 70), /^\d+/.exec(trimmed(told[1]))?.[0] ?? ''] : ['', '']
}

type DeviceMeta = Record<'device_platform' | 'android_version' | 'device_brand' | 'device_model', string>

export function kvdQxLoginDeviceMeta(): DeviceMeta {
  const agent = navigator.userAgent
  const [toldName, toldVersion] = toldModel()
  const model = appFact('deviceName') || toldName || kvdQxLoginDeviceAndroidModel(agent)
  const { platform } = (navigator as { userAgentData?: { platform?: string } }).userAgentData ?? {}
  return {
    device_platform: platform || navigator.platform || '',
    android_version: toldVersion || kvdQxLoginDeviceAndroidVersion(agent),
    device_brand: kvdQxLoginDeviceBrandFromModel(model, agent),
    device_model: model,
  }
}

export const kvdQxLoginDeviceAndroidVersion = (agent: string): string =>
  /android\s+(\d+(\.\d+)?)/i.exec(agent)?.[1] ?? ''

/** What the app calls the device, else what the browser does. */
export function kvdQxLoginDeviceAndroidModel(agent: string): string {
  const named = /android\s+[\d.]+;\s*(.*?)(?=\s+build\/[\w.-]+|;|\))/i.exec(agent)?.[1]
  const model = appFact('deviceName') || trimmed(named)
  // Browsers that hide the model leave one of these words in its place.
  return /^(wv|mobile|tablet)$/i.test(model) ? '' : model.replace(/\s+/g, ' ').slice(0, 70)
}

export const kvdQxLoginDeviceBrandFromModel = (model: string, agent: string): string =>
  firstMatch(`${model} ${agent}`, brands)
