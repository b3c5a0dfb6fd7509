/** A link in a notification opens the chat with its friend requests, or with somebody to be blocked. */
import { chat, me } from '../core/chat.ts'
import { guard } from '../core/guard.ts'
import { doors } from '../core/later.ts'
import { kvdChatFriendsEnabled, kvdChatFriendStatus } from '../core/model/friend-gate.ts'
import { kvdQxReturnToChatList } from './leaving.ts'

const launchKeys = ['friend_requests', 'friend_block_peer']

/** What the page's address asked for when the client started. */
let launch: { blockPeer: string } | undefined

/** Before anything else writes the address. */
export function readFriendLink(): void {
  const parameters = new URLSearchParams(location.search)
  const isAsked = parameters.get('friend_requests') === '1'
  launch = isAsked ? { blockPeer: parameters.get('friend_block_peer') ?? '' } : undefined
}

/** For after every new state: the first one that knows the friendships opens what the address asked for. */
export function kvdChatFriendOpenFromLink(): void {
  if (!launch || !kvdChatFriendsEnabled() || !me()) return
  const { blockPeer } = launch
  launch = undefined
  guard(cleanAddress)
  if (chat.current) kvdQxReturnToChatList()
  if (blockPeer && kvdChatFriendStatus(blockPeer) === 'incoming')
    doors.kvdChatFriendDialog?.('block', { peer: blockPeer })
  else doors.kvdChatFriendDialog?.('received')
}

/** A reload must not ask again. */
function cleanAddress(): void {
  const address = new URL(location.href)
  for (const key of launchKeys) address.searchParams.delete(key)
  if (address.href !== location.href) history.replaceState(history.state, '', address)
}
