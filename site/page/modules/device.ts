/** What the page knows about the device it runs on: the client asks these tests before it looks for itself. */
import { kvdPelorixIsIOS } from '../../../src/core/device/device-platform.ts'
import { pageGlobal, publish } from '../../../src/core/page.ts'

export function installDevice(): void {
  publish('kvdQxChatIsNativeAndroidApp', inAndroidApp)
  publish('kvdQxIsIOSV321', kvdPelorixIsIOS)
  if (kvdPelorixIsIOS()) publish('__KVD_CLIENT_PLATFORM', 'ios')
}

/** The app says so in its user agent; its bridge object stands there even when a page has overridden that text. */
export const inAndroidApp = (): boolean =>
  /PelorixNative\//i.test(navigator.userAgent) || pageGlobal('PelorixNative') !== undefined
