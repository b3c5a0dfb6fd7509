/**
 * Tells everything that does not read the model by itself that there is a new state: the page's own modules, the menus,
 * and the rooms that must act on it.
 */
import { chat } from '../chat.ts'
import { followers } from '../followers.ts'
import { guard } from '../guard.ts'
import { pageGlobal, publish } from '../page.ts'
import { kvdQxRunMenuSyncV578 } from './menu-sync.ts'

const published = followers()
/** Follows every replacement of the state, once the work at hand is done: the view is then up to date. */
export const onStatePublished = published.add

/** Called after every replacement of the state. */
export function kvdQxPublishStateVRoot(): void {
  guard(() => pageGlobal<{ sync(): void }>('kvdChatStickers')?.sync())
  queueMicrotask(published.tell)
  publish('state', chat.state)
  guard(() => pageGlobal<() => void>('__kvdQxConfirmCallConsentProtocolV148')?.())
  kvdQxRunMenuSyncV578()
}
