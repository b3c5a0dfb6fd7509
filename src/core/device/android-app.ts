/**
 * The phone app around the page, if there is one. It offers itself as objects on the window whose methods take and
 * give texts, numbers and booleans; which names and methods exist depends on the app's version, so everything is
 * asked for and nothing relied on.
 */
import { guard } from '../guard.ts'
import { pageGlobal } from '../page.ts'
import { trimmed } from '../text.ts'

export type Bridge = Record<string, unknown>

/** The general bridges: they are told which conversation shows and what is muted. */
export const chatBridges = [
  'PelorixNative',
  'PelorixAndroid',
  'AndroidBridge',
  'Android',
  'KorvadineAndroid',
  'NativeAndroid',
] as const

/** Every name under which device facts, push token and position have been offered, in the order of asking. */
export const deviceBridges = [
  'PelorixAndroid',
  'PelorixNative',
  'AndroidBridge',
  'Android',
  'KorvadineAndroid',
  'NativeAndroid',
  'PelorixBridge',
  'Pelorix',
  'KVDPelorixAndroid',
  'KVDPelorix',
  'NativeBridge',
  'WebAppInterface',
  'JSBridge',
  'PelorixCallNotificationBridge',
  'PelorixNotificationBridge',
  'KVDNativePushBridge',
  'PelorixNativePushBridge',
  'PelorixPushBridge',
  'KVDPelorixPushBridge',
] as const

/** The bridge objects that exist, in the order of the names, each once: some apps give one object several names. */
export const bridges = (names: readonly string[]): Bridge[] => [
  ...new Set(names.map((name) => pageGlobal<Bridge>(name)).filter((bridge) => bridge !== undefined && bridge !== null)),
]

/** Calls a method that the bridge may lack; undefined when it does and when the call fails. */
export const callBridge = (bridge: Bridge, method: string, ...values: (string | number | boolean)[]): unknown =>
  guard(() => {
    const call = bridge[method]
    // With its object: the app refuses a method that was taken off it.
    return typeof call === 'function' ? Reflect.apply(call, bridge, values) : undefined
  })

/** Calls the methods in turn until one answers an acceptable text; "" when none does. */
export function firstAnswer(
  bridge: Bridge,
  methods: readonly string[],
  acceptable: (answer: string) => boolean = Boolean,
): string {
  for (const method of methods) {
    const answer = trimmed(callBridge(bridge, method))
    if (acceptable(answer)) return answer
  }
  return ''
}

const userAgentSaysApp = (): boolean => /PelorixNative\//i.test(navigator.userAgent)

/** What the page itself knows about it, undefined when it offers no test. */
export function pageSaysApp(): boolean | undefined {
  const test = pageGlobal<() => unknown>('kvdQxChatIsNativeAndroidApp')
  return typeof test === 'function' ? guard(() => Boolean(test()), false) : undefined
}

/** The page runs inside the phone app. */
export const kvdQxNativeAndroidRuntimeV800 = (): boolean =>
  pageSaysApp() || userAgentSaysApp() || bridges(['PelorixNative', 'PelorixAndroid', 'AndroidBridge']).length > 0

/** The same for the position, which any bridge may offer; the page's own test decides alone when there is one. */
export const kvdQxChatOpenNativeLikely = (): boolean =>
  pageSaysApp() ??
  (userAgentSaysApp() || Boolean(appFact('deviceId') || appFact('token')) || bridges(deviceBridges).length > 0)

/** What the app has told about itself stands on the window, where the app may write it too. */
export const appGlobals = {
  token: '__PELORIX_NATIVE_FCM_TOKEN',
  deviceId: '__PELORIX_NATIVE_DEVICE_ID',
  deviceName: '__PELORIX_DEVICE_NAME',
  appVersion: '__PELORIX_APP_VERSION',
  channelId: '__PELORIX_CHANNEL_ID',
  mayNotify: '__PELORIX_NOTIFICATION_PERMISSION',
  sdk: '__PELORIX_ANDROID_SDK',
  info: '__PELORIX_NATIVE_DEVICE_INFO',
} as const

/** A fact as text, "" while the app has not told it. */
export const appFact = (fact: keyof typeof appGlobals): string => trimmed(pageGlobal(appGlobals[fact]))
