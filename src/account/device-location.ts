/**
 * Tells the site where the device is when the chat comes to the front, so that a member can recognise a foreign
 * login in the list of devices. The browser is asked first, then the phone app; members are asked for permission at
 * most once a month.
 */
import { atMostEvery, sinceMs, stretch, wait, whenIdle } from '../core/clock.ts'
import { bridges, callBridge, deviceBridges, kvdQxChatOpenNativeLikely } from '../core/device/android-app.ts'
import { recall, tryRemember } from '../core/device/device-store.ts'
import { kvdQxChatOpenGpsPayload, type GpsPayload } from '../core/device/gps-position.ts'
import { followers } from '../core/followers.ts'
import { guard, guardAsync } from '../core/guard.ts'
import { doors } from '../core/later.ts'
import { qxPageVisible } from '../core/page.ts'
import { num } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'

const quietAfterStartMs = 12_000
const betweenReportsMs = 15_000
const betweenPromptsMs = 30 * 24 * 3_600_000
const browserTimeoutMs = 8000
const browserMaxAgeMs = 120_000
const bridgeMaxAgeMs = 1_800_000

const promptKey = 'kvd_qxchat_geo_prompt_v559'
/** The member has just come here and understands the question. */
const reasonsToAsk = ['boot', 'pageshow', 'visible', 'devices_menu']

const permissionMethods = [
  'requestLocationPermissionForChat',
  'requestLocationPermission',
  'ensureLocationPermission',
  'enableLocationForChat',
]
const positionMethods = [
  'getLastKnownLocationJson',
  'getPelorixLocationJson',
  'getLocationJson',
  'getGpsLocationJson',
  'getLastKnownGpsJson',
  'getLastKnownLocation',
  'getPelorixLocation',
  'getLocation',
  'getGpsLocation',
  'lastKnownLocation',
]

const quiet = stretch()
let timer = 0
let reporting = false
const mayReport = atMostEvery(betweenReportsMs)

const reported = followers()
/** Runs after each report that the site has taken. */
export const onLocationReported = reported.add

/** Arms the first report; none goes out before the start has settled. */
export function startLocationReports(): void {
  doors.kvdQxScheduleLocationRefreshV667 = kvdQxScheduleLocationRefreshV667
  quiet.begin(quietAfterStartMs)
  kvdQxScheduleLocationRefreshV667('boot', quietAfterStartMs)
}

/** Arms the one report, in place of one that is armed already. */
function kvdQxScheduleLocationRefreshV667(reason: string, delay: number): void {
  clearTimeout(timer)
  const report = () => void kvdQxRefreshDeviceLocationOnChatOpen(reason)
  timer = window.setTimeout(() => whenIdle(report, 3000), Math.max(delay, quiet.leftMs()))
}

/** Reports the position now, also that there is none. Answers whether the site took it. */
export async function kvdQxRefreshDeviceLocationOnChatOpen(reason: string, force = false): Promise<boolean> {
  if (!qxPageVisible() || reporting || !mayReport(force)) return false
  reporting = true
  const position = await guardAsync(() => findPosition(reasonsToAsk.includes(reason)))
  const answer = await api('active_client_touch', { chat_open_location_refresh: 1, ...position })
  reporting = false
  if (answer.ok) reported.tell()
  return answer.ok
}

async function findPosition(mayAsk: boolean): Promise<GpsPayload | null> {
  const found = (await browserMayTell(mayAsk)) ? await browserPosition() : null
  if (found) return found
  // The app has just been asked as well, and needs a moment for its first fix.
  if (kvdQxChatOpenNativeLikely()) await wait(350)
  return bridgePosition()
}

async function browserMayTell(mayAsk: boolean): Promise<boolean> {
  if (kvdQxChatOpenNativeLikely()) {
    if (mayAsk && promptIsDue()) askAppForPermission()
    return true
  }
  const permission = await guardAsync(() => navigator.permissions?.query({ name: 'geolocation' }))
  if (permission?.state === 'granted') return true
  return permission?.state !== 'denied' && mayAsk && promptIsDue()
}

/** Counts as asked when the answer is yes. */
function promptIsDue(): boolean {
  const lastAt = num(recall(promptKey))
  if (lastAt > 0 && sinceMs(lastAt) < betweenPromptsMs) return false
  tryRemember(promptKey, String(Date.now()))
  return true
}

function askAppForPermission(): void {
  for (const bridge of bridges(deviceBridges)) {
    const method = permissionMethods.find((name) => typeof bridge[name] === 'function')
    if (method) return void callBridge(bridge, method)
  }
}

function browserPosition(): Promise<GpsPayload | null> {
  return new Promise((resolve) => {
    // Some web views never call back, neither with a position nor with an error.
    setTimeout(() => resolve(null), browserTimeoutMs + 250)
    const take = ({ coords, timestamp }: GeolocationPosition) => {
      const { latitude, longitude, accuracy } = coords
      resolve(
        kvdQxChatOpenGpsPayload({ latitude, longitude, accuracy, timestamp }, 'browser_chat_open', browserMaxAgeMs),
      )
    }
    const options = { enableHighAccuracy: true, maximumAge: 0, timeout: browserTimeoutMs }
    guard(() => navigator.geolocation.getCurrentPosition(take, () => resolve(null), options))
  })
}

function bridgePosition(): GpsPayload | null {
  for (const bridge of bridges(deviceBridges)) {
    for (const method of positionMethods) {
      const position = kvdQxChatOpenGpsPayload(callBridge(bridge, method), 'native_chat_open', bridgeMaxAgeMs)
      if (position) return position
    }
  }
  return null
}
