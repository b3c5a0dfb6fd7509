/** What the page knows about the device it runs on: the client asks these tests before it looks for itself. */
import { pageGlobal, publish } from '../../../src/core/page.ts'

export function installDevice(): void {
  publish('kvdQxChatIsNativeAndroidApp', inAndroidApp)
  publish('kvdQxIsIOSV321', isIos)
  if (isIos()) publish('__KVD_CLIENT_PLATFORM', 'ios')
}

/** The app says so in its user agent; its bridge object stands there even when a page has overridden that text. */
export const inAndroidApp = (): boolean =>
  /PelorixNative\//i.test(navigator.userAgent) || pageGlobal('PelorixNative') !== undefined

/** An iPad asks for desktop pages by default: then only its touch points tell it from a Mac. */
export const isIos = (): boolean =>
  /iphone|ipad|ipod/i.test(navigator.userAgent) || (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)
