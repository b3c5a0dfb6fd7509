/** The page itself keeps the chat within what a phone shows of it, above the keyboard: here it is told when. */
import { guard } from '../guard.ts'
import { pageGlobal } from '../page.ts'

interface LayoutController {
  sync?(reason: string): void
  snapshot?(): {
    keyboardOpen?: boolean
    focused?: boolean
    native?: boolean
    viewportHeight?: number
    viewportOffsetTop?: number
  }
  isNativeAndroid?(): boolean
}

export const phoneLayout = (): LayoutController | undefined => pageGlobal('KVDMobileLayoutControllerV780')

/** Has the page lay itself out anew. */
export function kvdQxComposerLayoutSyncV780(reason = 'interaction'): void {
  guard(() => phoneLayout()?.sync?.(reason))
}
