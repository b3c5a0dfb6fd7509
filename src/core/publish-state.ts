/**
 * Tells everything that does not read the model by itself that there is a new state: the page's own modules, the menus,
 * and the rooms that must act on it.
 */
import { chat } from './chat.ts'
import { guard } from './guard.ts'
import { kvdQxRunMenuSyncV578 } from './menu-sync.ts'
import { pageGlobal, publish } from './page.ts'

const followers: (() => void)[] = []

/** Follows every replacement of the state, once the work at hand is done: the view is then up to date. */
export function onStatePublished(follower: () => void): void {
  followers.push(follower)
}

/** Called after every replacement of the state. */
export function kvdQxPublishStateVRoot(): void {
  guard(() => pageGlobal<{ sync(): void }>('kvdChatStickers')?.sync())
  for (const follow of followers) queueMicrotask(() => guard(follow))
  publish('state', chat.state)
  guard(() => pageGlobal<() => void>('__kvdQxConfirmCallConsentProtocolV148')?.())
  kvdQxRunMenuSyncV578()
}
