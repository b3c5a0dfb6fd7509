/**
 * Which conversations belong where: the list, the archived and the blocked folder, and the members that were hidden.
 * The server's order stays; nothing is sorted here.
 */
import { chat, me } from '../../core/chat.ts'
import { kvdQxPrivateOtherKey } from '../../core/model/conversations.ts'
import { kvdChatFriendListHidden } from '../../core/model/friend-gate.ts'
import { displayName, nameKey } from '../../core/names.ts'
import type { Conversation, HiddenMember } from '../../core/records.ts'
import { trimmed } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'

type List = readonly Conversation[] | null | undefined

/** What may be listed at all; of several private conversations with one person only the first. */
function kvdQxVisibleConversations(list: List): Conversation[] {
  if (!Array.isArray(list)) return []
  const people = new Set<string>()
  return list.filter((conversation: Conversation | null) => {
    if (!conversation || kvdChatFriendListHidden(conversation)) return false
    if (conversation.type !== 'private') return true
    if (conversation._pending_private && !conversation.last) return false
    if (conversation.member_visibility_hidden_by_me || conversation.member_visibility_hidden_from_me) return false
    const person = kvdQxPrivateOtherKey(conversation)
    if (!person) return true
    if (people.has(person)) return false
    people.add(person)
    return true
  })
}

const showsSelf = (): boolean => chat.state?.show_self_in_chat_list === 1

function kvdQxAllNormalConversations(list: List): Conversation[] {
  const visible = kvdQxVisibleConversations(list)
  return showsSelf() ? visible : visible.filter((conversation) => !conversation.is_self)
}

/** The list of the Chats page. It begins with the member's own notes, also before they exist. */
export function kvdQxActiveConversations(list: List): Conversation[] {
  const normal = kvdQxAllNormalConversations(list)
  const active = normal.filter((conversation) => !conversation.my_archived && !conversation.my_blocked)
  const offersNotes =
    showsSelf() && me() && !chat.state?._offline_cached && !normal.some((conversation) => conversation.is_self)
  return offersNotes && !kvdQxIsDefinitelyOfflineV537() ? [ownNotes(), ...active] : active
}

export const kvdQxArchivedConversations = (list: List): Conversation[] =>
  kvdQxAllNormalConversations(list).filter((conversation) => conversation.my_archived && !conversation.my_blocked)

export const kvdQxBlockedConversations = (list: List): Conversation[] =>
  kvdQxAllNormalConversations(list).filter((conversation) => conversation.my_blocked)

export function kvdQxHiddenMembers(): HiddenMember[] {
  const hidden = chat.state?.my_hidden_members
  if (!Array.isArray(hidden)) return []
  return hidden
    .map((entry) => (typeof entry === 'string' ? { name: entry } : entry))
    .filter((entry) => trimmed(entry?.name))
}

/** Stands for the conversation with oneself until the server has made it: id 0. */
const ownNotes = (): Conversation => ({
  id: 0,
  type: 'private',
  is_self: 1,
  name: displayName(me()),
  members: [me()],
  avatar_members: [me()],
  my_can_write: 1,
  peer_incoming_calls_enabled: 0,
  unread: 0,
})

/** Lower-cased: with whom the member has put the conversation away. */
export function archivedPeople(): Set<string> {
  const people = new Set<string>()
  for (const { type, my_archived, members } of chat.state?.conversations ?? []) {
    if (type === 'private' && my_archived) for (const name of members ?? []) people.add(nameKey(name))
  }
  return people
}
