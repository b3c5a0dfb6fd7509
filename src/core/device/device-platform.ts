/** What the browser says of the device. It decides by which road notifications come. */
import { pageSaysApp } from './android-app.ts'

interface PushPlatform {
  ios: boolean
  android: boolean
  /** Inside the phone app. */
  nativeAndroid: boolean
  /** The chat was started as an app of its own, not in a browser's tab. */
  standalone: boolean
  webPush: boolean
  androidPush: boolean
}

/** An iPad asks for desktop pages by default: then only its touch points tell it from a Mac. */
export const kvdPelorixIsIOS = (): boolean =>
  /iphone|ipad|ipod/i.test(navigator.userAgent) || (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)

export const kvdPelorixIsStandalone = (): boolean =>
  (navigator as { standalone?: boolean }).standalone === true || matchMedia('(display-mode: standalone)').matches

/** What can be pointed at without a touch, and a keyboard that covers nothing. */
export const hasMouse = (): boolean => matchMedia('(hover: hover) and (pointer: fine)').matches

let phoneScreen: MediaQueryList | undefined

/** The style sheet lays the chat out for a phone: the same widths and pointers stand there. Asked at every letter. */
export const kvdQxIsMobileSendLike = (): boolean =>
  (phoneScreen ??= matchMedia('(max-width: 900px), (pointer: coarse)')).matches

/** Phones of this kind have the app, which brings the notifications itself. */
export const kvdQxAndroidWebPushForbidden = (): boolean => /android|pelorixnative\//i.test(navigator.userAgent)

export function kvdQxPushMenuPlatformV769(): PushPlatform {
  const android = kvdQxAndroidWebPushForbidden()
  return {
    ios: kvdPelorixIsIOS(),
    android,
    nativeAndroid: android && pageSaysApp() === true,
    standalone: kvdPelorixIsStandalone(),
    webPush: !android,
    androidPush: android,
  }
}
