import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kvdQxRefreshDeviceLocationOnChatOpen } from '../../src/account/device-location.ts'
import { appGlobals, deviceBridges } from '../../src/core/device/android-app.ts'
import {
  kvdQxLoginDeviceAndroidModel,
  kvdQxLoginDeviceAndroidVersion,
  kvdQxLoginDeviceBrandFromModel,
  kvdQxLoginDeviceId,
  kvdQxLoginDeviceMeta,
  kvdQxLoginDevicePayload,
  learnDeviceModel,
} from '../../src/core/device/device-identity.ts'
import { kvdQxChatOpenGpsPayload } from '../../src/core/device/gps-position.ts'
import { kvdQxApplyNativeDeviceInfo, kvdQxPullNativeFcmTokenFromBridge } from '../../src/core/device/push-token.ts'
import { pageGlobal, publish } from '../../src/core/page.ts'
import { site, startPage } from './fixtures.ts'

const idKey = 'kvd_qxchat_login_device_id_v456'
const token = 't'.repeat(40)

beforeEach(() => startPage())

afterEach(() => {
  for (const name of [...deviceBridges, ...Object.values(appGlobals)]) publish(name, undefined)
  vi.restoreAllMocks()
})

test('store and cookie restore the device id to each other', () => {
  const id = kvdQxLoginDeviceId()
  expect(id).toMatch(/^dev:[0-9a-f-]{36}$/)
  localStorage.clear()
  expect(kvdQxLoginDeviceId()).toBe(id)
  expect(localStorage.getItem(idKey)).toBe(id)
  document.cookie = `${idKey}=; Max-Age=0; Path=/`
  expect(kvdQxLoginDeviceId()).toBe(id)
  expect(document.cookie).toContain(encodeURIComponent(id))
})

test('version, model and brand are read from what browsers say', () => {
  const cases: [agent: string, version: string, model: string, brand: string][] = [
    ['(Linux; Android 14; SM-A546B Build/UP1A.231005.007; wv)', '14', 'SM-A546B', 'Samsung'],
    ['(Linux; Android 8.1.0; Redmi  Note 5)', '8.1', 'Redmi Note 5', 'Xiaomi/Redmi/POCO'],
    ['(Linux; Android 10; K)', '10', 'K', ''],
    ['(Linux; Android 13; wv)', '13', '', ''],
    ['(X11; Linux x86_64)', '', '', ''],
  ]
  for (const [agent, version, model, brand] of cases) {
    expect(kvdQxLoginDeviceAndroidVersion(agent)).toBe(version)
    expect(kvdQxLoginDeviceAndroidModel(agent)).toBe(model)
    expect(kvdQxLoginDeviceBrandFromModel(model, agent)).toBe(brand)
  }
})

test('a phone whose user agent hides its model is asked for it once, and known from the next request on', async () => {
  const userAgentData = { getHighEntropyValues: async () => ({ model: 'SM-A546B', platformVersion: '14.0.0' }) }
  vi.stubGlobal('navigator', { userAgent: '(Linux; Android 10; K) Chrome/140.0 Mobile', userAgentData })
  expect(kvdQxLoginDeviceMeta()).toMatchObject({ device_model: 'K', android_version: '10' })
  learnDeviceModel()
  const real = { device_model: 'SM-A546B', device_brand: 'Samsung', android_version: '14' }
  await vi.waitFor(() => expect(kvdQxLoginDeviceMeta()).toMatchObject(real))
  vi.unstubAllGlobals()
  localStorage.clear()
})

test('the app is asked bridge by bridge, up to the first that has a token', () => {
  const announced = vi.fn()
  addEventListener('PelorixNativePushToken', announced)
  const first = {
    hasNotificationPermission: () => '0',
    requestNotificationPermission: vi.fn(),
    requestFcmToken: vi.fn(),
  }
  const second = {
    hasNotificationPermission: () => 'GRANTED',
    requestNotificationPermission: vi.fn(),
    getDeviceId: () => 'phone-1',
    getFcmToken: () => 'none',
    getPushToken: () => ` ${token} `,
  }
  const third = { getFcmToken: vi.fn() }
  publish('PelorixAndroid', first)
  publish('Android', second)
  publish('JSBridge', third)

  expect(kvdQxPullNativeFcmTokenFromBridge()).toBe(token)
  expect(kvdQxPullNativeFcmTokenFromBridge()).toBe(token)
  expect(announced).toHaveBeenCalledOnce()
  expect(announced.mock.lastCall![0].detail).toMatchObject({ token, device_id: 'phone-1', source: 'bridge-pull' })
  expect(first.requestNotificationPermission).toHaveBeenCalledTimes(2)
  expect(first.requestFcmToken).toHaveBeenCalledTimes(2)
  expect(second.requestNotificationPermission).not.toHaveBeenCalled()
  expect(third.getFcmToken).not.toHaveBeenCalled()
  removeEventListener('PelorixNativePushToken', announced)
})

test('what the app tells about the phone rides on every request', () => {
  expect(kvdQxApplyNativeDeviceInfo({ token: 'x'.repeat(39) })).toBe('')
  expect(kvdQxLoginDevicePayload()).not.toHaveProperty('native_fcm_token')
  const info = { token, native_device_id: 'phone-1', device_name: 'Pixel 8', permission: 0, sdk: '34' }
  expect(kvdQxApplyNativeDeviceInfo(JSON.stringify(info))).toBe(token)
  expect(kvdQxApplyNativeDeviceInfo('broken {')).toBe(token)
  expect(kvdQxLoginDevicePayload()).toMatchObject({
    device_id: 'phone-1',
    native_device_id: 'phone-1',
    device_platform: 'android',
    device_brand: 'Google Pixel',
    device_model: 'Pixel 8',
    native_fcm_token: token,
    native_fcm_permission: 0,
    native_android_sdk: 34,
  })
})

test('positions come in many forms', () => {
  const now = Date.now()
  const read = (told: unknown) => {
    const position = kvdQxChatOpenGpsPayload(told, 'native_chat_open', 1_800_000)
    return position && [position.gps_lat, position.gps_lon, position.gps_accuracy]
  }
  expect(read('47,4979 19,0402')).toEqual(['47.4979', '19.0402', '0'])
  expect(read('-47.5; 19.04; 12')).toEqual(['-47.5', '19.04', '12'])
  expect(read([47.5, 19.04, 8])).toEqual(['47.5', '19.04', '8'])
  expect(read({ lon: 19.04 })).toEqual(['0', '19.04', '0'])
  expect(read(`{"latitude": "47,5", "lng": 19, "ts": ${Math.floor(now / 1000)}}`)).toEqual(['47.5', '19', '0'])
  for (const none of [null, '', 'No_Permission', '0,0', 'itthon', [], { lat: 91, lon: 1 }, { lat: 'x', lon: 1 }]) {
    expect(read(none), JSON.stringify(none)).toBeNull()
  }
  expect(read({ lat: 47, lon: 19, time: now - 2_400_000 })).toBeNull()
  expect(kvdQxChatOpenGpsPayload({ lat: 1, lon: 2, town: 'Vác', countryCode: 'hun' }, '')).toMatchObject({
    gps_city: 'Vác',
    gps_country: 'HU',
  })
})

test('the position is reported, or that there is none, and the member is not asked again and again', async () => {
  const asked = vi
    .spyOn(navigator.geolocation, 'getCurrentPosition')
    .mockImplementation((_found, failed) => failed?.({} as GeolocationPositionError))
  vi.spyOn(navigator.permissions, 'query').mockResolvedValue({ state: 'prompt' } as PermissionStatus)
  const report = (reason: string) => kvdQxRefreshDeviceLocationOnChatOpen(reason, true)
  expect(await report('focus')).toBe(true)
  expect(asked).not.toHaveBeenCalled()
  expect(await report('visible')).toBe(true)
  expect(await report('visible')).toBe(true)
  expect(asked).toHaveBeenCalledOnce()
  expect(await kvdQxRefreshDeviceLocationOnChatOpen('visible')).toBe(false)

  const bridge = { getLocation: () => '47.5,19.04', requestLocationPermission: vi.fn() }
  publish('PelorixNative', bridge)
  await report('focus')
  const reports = site.asked('active_client_touch').map(({ body }) => body)
  expect(reports).toHaveLength(4)
  expect(reports[0]).toMatchObject({ chat_open_location_refresh: 1 })
  expect(reports[0]).not.toHaveProperty('gps_lat')
  expect(reports[3]).toMatchObject({ gps_lat: '47.5', gps_source: 'native_chat_open' })
  expect(pageGlobal('PelorixNative')).toBe(bridge)
  expect(bridge.requestLocationPermission).not.toHaveBeenCalled()
})
