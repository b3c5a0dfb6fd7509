/**
 * What a conversation's row looks like. The row is drawn from this record and compared by it, so that nothing can be
 * drawn whose change goes unseen. It holds accounts by their names; how members are called and pictured is watched for
 * all rows at once.
 */
import { chat, me } from '../../core/chat.ts'
import { time } from '../../core/clock.ts'
import {
  convTitle,
  isGroupLikeConv,
  kvdQxSilenceCallEndUnreadV131,
  kvdQxThreadIsBlocked,
  kvdQxThreadIsMuted,
} from '../../core/model/conversations.ts'
import {
  kvdChatFriendConnectionUnverified,
  kvdQxCanWrite,
  kvdQxPrivateConnectionPending,
} from '../../core/model/friend-gate.ts'
import { isOnlineName, privateOtherPresence } from '../../core/model/presence.ts'
import { same } from '../../core/names.ts'
import type { Conversation } from '../../core/records.ts'
import { isAlike, num } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { kvdQxShouldShowSeenForMessage } from '../../message-view/status/seen-avatars.ts'
import { mostFaces } from './group-avatar.ts'
import { subtitleText } from './thread-subtitle.ts'

/** Where a row stands; in a folder a press on it and what it says are others. */
export type RowPlace = 'list' | 'archive' | 'blocked'

/** What holds a conversation or sets it apart. */
export type RowMark =
  | 'pinned'
  | 'archived'
  | 'restricted'
  | 'visibility-restricted'
  | 'member-hidden-by-me'
  | 'member-hidden-from-me'
  | 'readonly'
  | 'blocked'
  | 'unavailable'
  | 'muted'

export interface RowLook {
  id: number
  type: string
  isSelf: boolean
  place: RowPlace
  /** Of the other's stories. */
  ring: string
  marks: readonly RowMark[]
  title: string
  isGroup: boolean
  /** Whose face it has. A group has several, and borrows more when it is small. */
  faces: readonly string[]
  hasOnlineRing: boolean
  /** Of the other one in a private conversation: "online", "5 perce" or nothing. */
  presence: string
  subtitle: string
  time: string
  /** The last words have yet to be sent. */
  isWaiting: boolean
  unread: number
  /** Who has seen the own last word, where that is shown. */
  readers: readonly string[]
}

const mostReaders = 4

export function lookOf(conversation: Conversation, place: RowPlace = 'list', ring = ''): RowLook {
  kvdQxSilenceCallEndUnreadV131(conversation)
  const isBlocked = kvdQxThreadIsBlocked(conversation)
  const unread = isBlocked ? 0 : Math.max(0, num(conversation.unread))
  const isGroup = isGroupLikeConv(conversation)
  const [face, isOnline] = isGroup ? ['', false] : faceOf(conversation)
  return {
    id: conversation.id,
    type: conversation.type,
    isSelf: Boolean(conversation.is_self),
    place,
    ring,
    marks: marksOf(conversation),
    title: convTitle(conversation),
    isGroup,
    faces: isGroup ? (conversation.avatar_members ?? conversation.members ?? []).slice(0, mostFaces) : [face],
    hasOnlineRing: isOnline,
    presence: privateOtherPresence(conversation),
    subtitle: place === 'list' ? subtitleText(conversation) : '',
    time: time(conversation.last?.created_at),
    isWaiting: num(conversation.last?._send_pending) > 0,
    unread,
    readers: unread || isBlocked ? [] : readersOf(conversation),
  }
}

/** Equal texts, equal rows, as long as `sharedLook` is the same. */
export const signatureOf = (look: RowLook): string => JSON.stringify(look)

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

const marksOf = (c: Conversation): RowMark[] =>
  [
    c.my_is_pinned && 'pinned',
    c.my_archived && 'archived',
    c.my_restricted && 'restricted',
    c.visibility_restricted && 'visibility-restricted',
    c.member_visibility_hidden_by_me && 'member-hidden-by-me',
    c.member_visibility_hidden_from_me && 'member-hidden-from-me',
    isReadonly(c) && 'readonly',
    c.my_blocked && 'blocked',
    (c.my_blocked_by_other || c.conversation_unavailable) && 'unavailable',
    kvdQxThreadIsMuted(c) && 'muted',
  ].filter((mark): mark is RowMark => typeof mark === 'string')

function isReadonly(conversation: Conversation): boolean {
  return !conversation.my_archived && !kvdQxCanWrite(conversation) && !isBeingConfirmed(conversation)
}

/** Every start begins so: locks on all private rows would only flash up until the server has answered. */
const isBeingConfirmed = (conversation: Conversation): boolean =>
  kvdQxPrivateConnectionPending(conversation) && !kvdQxIsDefinitelyOfflineV537()

const others = (names: readonly string[] = []): string[] => names.filter((name) => name && !same(name, me()))

/** Who stands for a private conversation, and whether they are here. */
function faceOf({ is_self, members, name }: Conversation): [name: string, isOnline: boolean] {
  if (is_self) return [members?.[0] ?? me(), false]
  const people = others(members)
  const here = people.find(isOnlineName)
  return [here ?? people[0] ?? (name || 'Admin'), here !== undefined]
}

/** A large group's readers would leave no room for its title. */
function readersOf(conversation: Conversation): string[] {
  const { last, seen } = conversation
  if (!last || !seen?.length || !kvdQxShouldShowSeenForMessage(last, conversation)) return []
  return others(seen.map(({ name }) => name)).slice(0, mostReaders)
}
