/**
 * What a conversation's row looks like, as a text that is cheap to make: it is compared for every row at every paint.
 * Typing is left out on purpose; the list's own poll paints it into the row.
 */
import { chat } from '../core/chat.ts'
import { convOtherMembers, kvdQxThreadIsMuted } from '../core/model/conversations.ts'
import { kvdChatFriendConnectionUnverified, kvdQxCanWrite } from '../core/model/friend-gate.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../core/wire/network.ts'
import { isOnlineName, lastAvailableShortLabel } from '../core/model/presence.ts'
import type { Conversation, Message } from '../core/records.ts'
import { isAlike } from '../core/text.ts'

let look: unknown
let lookNumber = 0

/** A number that changes with everything that may show in any row: names, pictures, whether the server is reached. */
export function sharedLook(): number {
  const { profiles, display_names: names, name_aliases: aliases, admins } = chat.state ?? {}
  const isOffline = kvdQxIsDefinitelyOfflineV537()
  const now = [profiles, names, aliases, admins, isOffline, kvdChatFriendConnectionUnverified()]
  if (!isAlike(look, now)) lookNumber++
  look = now
  return lookNumber
}

export function rowSignature(conversation: Conversation): string {
  const c = conversation
  const rights = `${kvdQxCanWrite(c)}${kvdQxThreadIsMuted(c)}${c.my_blocked_by_other}${c.conversation_unavailable}`
  const marks = `${c.my_is_pinned}${c.my_archived}${c.my_restricted}${c.my_blocked}${c.visibility_restricted}`
  return `${c.type}|${c.name}|${c.unread}|${marks}|${rights}|${presence(c)}|${lastMessage(c.last)}|${seen(c)}`
}

function lastMessage(last: Message | null | undefined): string {
  if (!last) return ''
  const file = last.file_url ? `${last.file_url}|${last.file_name}|${last.file_mime}` : ''
  return `${last.id}|${last.sender}|${last.created_at}|${last.body}|${last.link_url}|${file}`
}

const seen = ({ seen: marks }: Conversation): string =>
  marks?.length ? marks.map((mark) => `${mark.name}:${mark.at}`).join() : ''

/** A private row shows when the other was there; of a group it shows the faces. */
function presence(conversation: Conversation): string {
  if (conversation.type !== 'private') {
    return (conversation.avatar_members ?? conversation.members ?? []).slice(0, 6).join()
  }
  const [other = ''] = convOtherMembers(conversation)
  return `${other}:${isOnlineName(other) ? 'online' : lastAvailableShortLabel(other)}`
}
