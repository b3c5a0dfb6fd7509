/** Begins a private conversation, or opens the one that there is: the server has one for each two friends. */
import { ask } from '../core/ask.ts'
import { chat, me } from '../core/chat.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { kvdQxFlag } from '../core/model/flags.ts'
import {
  kvdChatFriendConnectionUnverified,
  kvdChatFriendsEnabled,
  kvdChatFriendStatus,
  kvdChatHomeEnabled,
} from '../core/model/friend-gate.ts'
import { same } from '../core/names.ts'
import { newestOnly } from '../core/newest-only.ts'
import type { ApiResult, Conversation } from '../core/records.ts'
import { num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { latestWish, whileBusy } from './beginning/latest-wish.ts'
import { kvdChatHomeSelect } from './home-shell.ts'

const presses = newestOnly()

/** Whoever is no friend yet can be asked on the People page. */
export async function openPrivate(name: string, pressed?: HTMLElement): Promise<void> {
  if (kvdChatHomeEnabled()) {
    if (kvdChatFriendConnectionUnverified()) return
    const isFriend = kvdChatFriendsEnabled() && kvdChatFriendStatus(name) === 'accepted'
    if (!isFriend) return kvdChatHomeSelect('people', 'all')
  }
  const account = me()
  const isNewest = presses.begin()
  const isWanted = latestWish()
  const answer = await whileBusy(pressed, () => api('create_private', { target: name }))
  if (!isNewest() || !isWanted() || !same(me(), account)) return
  if (!answer.ok) return void kvdAlert(`Privát chat nem indult: ${reasonOf(answer)}`)

  const id = num(answer.conversation_id)
  if (id > 0 && name && chat.state) chat.qxPendingPrivateConvs.set(id, pendingPrivate(id, name, answer))
  await ask.selectConv(id, { userInitiatedV829: true })
  void ask.loadState()
}

/** The server lists a conversation once it has a message; until then this is its record. */
const pendingPrivate = (id: number, name: string, answer: ApiResult): Conversation => ({
  id,
  type: 'private',
  name,
  members: [me(), name].filter(Boolean),
  avatar_members: [me(), name].filter(Boolean),
  created_by: me(),
  can_delete_group: 0,
  can_leave_group: 0,
  my_can_write: kvdQxFlag(answer.my_can_write, false),
  my_incoming_calls_from_peer_enabled: kvdQxFlag(answer.my_incoming_calls_from_peer_enabled, true),
  peer_incoming_calls_enabled: kvdQxFlag(answer.peer_incoming_calls_enabled, true),
  unread: 0,
  seen: [],
  typing: [],
  _pending_private: 1,
})
