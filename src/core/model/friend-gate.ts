/**
 * Friendship decides who can be talked to in private: which private conversations are listed, open and can be
 * written to. These are the tests alone; asking for and ending a friendship is the home view's.
 *
 * Without the network nobody can confirm a friendship, so private conversations are then shown from the device, if
 * the last confirmed state allowed them, and written to only once the server has answered again.
 */
import { chat, conversationById } from '../chat.ts'
import { entryOf, same } from '../names.ts'
import { page } from '../page.ts'
import type { Conversation, State } from '../records.ts'
import { num } from '../text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../wire/network.ts'
import { stateLoad } from '../wire/state-refresh.ts'
import { convOtherMembers, kvdQxThreadIsBlocked } from './conversations.ts'
import { kvdQxFlag } from './flags.ts'

type Maybe = Conversation | null | undefined

export type FriendRelation = 'none' | 'incoming' | 'outgoing' | 'accepted' | 'blocked'

export const friendGate = {
  /** The relations in hand can't be trusted until the next state arrives. */
  kvdChatFriendAwaitingState: false,
}

/** The tabbed home view is on wherever the page has a chat panel. */
export const kvdChatHomeEnabled = (): boolean => Boolean(page.panel && page.log)

export const kvdChatFriendsEnabled = (): boolean => kvdChatHomeEnabled() && chat.state?.friends_supported === 1

export const kvdChatFriendStatus = (name: string): FriendRelation =>
  (entryOf(chat.state?.friendships, name) as FriendRelation | undefined) ?? 'none'

export const kvdQxPrivateStateNeedsRefresh = (): boolean =>
  Boolean(chat.state?._offline_cached) || friendGate.kvdChatFriendAwaitingState

export const kvdChatFriendConnectionUnverified = (): boolean =>
  kvdQxPrivateStateNeedsRefresh() || kvdQxIsDefinitelyOfflineV537()

/** A private conversation whose friendship nobody can confirm right now. */
export const kvdQxPrivateConnectionPending = (conversation: Maybe): boolean =>
  conversation?.type === 'private' && kvdChatHomeEnabled() && kvdChatFriendConnectionUnverified()

const kvdQxPeerIsGone = (conversation: Conversation): boolean =>
  conversation.conversation_unavailable === 1 && !convOtherMembers(conversation).length

export function kvdChatFriendListHidden(conversation: Maybe): boolean {
  if (conversation?.type !== 'private' || !kvdChatHomeEnabled()) return false
  if (kvdChatFriendConnectionUnverified()) return !kvdQxCanReadSavedPrivate(conversation)
  // Who has left the site is nobody's friend, but what was said with them stays.
  if (conversation.is_self || kvdQxPeerIsGone(conversation)) return false
  return !kvdChatFriendsEnabled() || kvdChatFriendStatus(convOtherMembers(conversation)[0] ?? '') !== 'accepted'
}

const kvdChatFriendLocked = (conversation: Maybe): boolean =>
  kvdQxPrivateConnectionPending(conversation) || kvdChatFriendListHidden(conversation)

export const kvdQxCanWrite = (conversation: Maybe): boolean =>
  !kvdChatFriendLocked(conversation) && kvdQxFlag(conversation?.my_can_write, false) === 1

/**
 * A page that has just started learns in a moment whether the two are still friends. Until then nothing is locked, and
 * what the member sends waits on the device.
 */
export const isBeingConfirmed = (conversation: Maybe): boolean =>
  kvdQxPrivateConnectionPending(conversation) &&
  Boolean(chat.state?._offline_cached) &&
  !stateLoad.qxStateFailCount &&
  !kvdQxIsDefinitelyOfflineV537()

/** True for a conversation that nobody knows of, too. */
export function kvdChatFriendBlocksOpen(id: number): boolean {
  if (!kvdChatHomeEnabled()) return false
  const conversation = conversationById(Number(id)) ?? chat.qxPendingPrivateConvs.get(Number(id))
  return !conversation || kvdChatFriendListHidden(conversation)
}

/** What a member left on this device is for that member alone. */
export const kvdQxStateCacheOwns = (snapshot: Pick<State, 'me'> | null | undefined): boolean =>
  Boolean(snapshot?.me) && same(snapshot?.me, page.panel.dataset.adminName)

/** The device may show this private conversation without asking the server. */
export function kvdQxCanReadSavedPrivate(conversation: Maybe, snapshot: State | null = chat.state): boolean {
  if (!snapshot || !kvdQxStateCacheOwns(snapshot) || conversation?.type !== 'private' || !(conversation.id > 0)) {
    return false
  }
  if (kvdQxThreadIsBlocked(conversation)) return false
  if (conversation.member_visibility_hidden_by_me || conversation.member_visibility_hidden_from_me) return false
  const members = conversation.members ?? []
  const others = members.filter((name) => name && !same(name, snapshot.me))
  if (others.length === members.length) return false
  if (conversation.is_self) return members.length === 1
  if (members.length !== 2 || others.length !== 1) return false
  if (snapshot._offline_cached) return Boolean(snapshot._cached_private_view_ids?.includes(conversation.id))
  return snapshot.friends_supported === 1 && entryOf(snapshot.friendships, others[0]!) === 'accepted'
}

/** A request about such a conversation must wait for the next state. */
export function kvdQxPrivateRequestPending(payload: Record<string, unknown> | null | undefined, query = ''): boolean {
  const named = payload?.conversation_id ?? payload?.conv_id ?? payload?.cid
  const id = num(named) || num(new URLSearchParams(query).get('conversation_id'))
  if (!id) return false
  const open = chat.currentConv?.id === id ? chat.currentConv : undefined
  return kvdQxPrivateConnectionPending(open ?? conversationById(id))
}
