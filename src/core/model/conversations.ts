/**
 * What one conversation is and how it is named: tests and texts on a conversation's record that every room shares.
 * Whether a private one may be shown, opened or written to is the friend gate's business.
 */
import { chat, me, nowSeconds } from '../chat.ts'
import { displayName, nameKey, same } from '../names.ts'
import type { Conversation } from '../records.ts'
import { num, trimmed, withoutAccents } from '../text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../wire/network.ts'

type Maybe = Conversation | null | undefined

/** The conversation that a record from outside names, in one of three ways; 0 for none. */
export const conversationIn = ({ conversation_id, conv_id, chat_id }: Readonly<Record<string, unknown>>): number =>
  num(conversation_id || conv_id || chat_id)

/** The members but the signed-in one, as the server names them. */
export function convOtherMembers(conversation: Maybe): string[] {
  const { members } = conversation ?? {}
  return Array.isArray(members) ? members.filter((name) => name && !same(name, me())) : []
}

/** Two private conversations with the same key are with the same person. */
export function kvdQxPrivateOtherKey(conversation: Maybe): string {
  if (conversation?.type !== 'private') return ''
  const other = (names?: string[]) => names?.find((name) => trimmed(name) && !same(name, me()))
  return nameKey(other(conversation.members) ?? other(conversation.avatar_members))
}

export function convTitle(conversation: Maybe): string {
  if (!conversation) return ''
  if (conversation.is_self) return displayName(me() || conversation.members?.[0] || conversation.name)
  const other = conversation.type === 'private' ? convOtherMembers(conversation)[0] : undefined
  return (other && displayName(other)) || trimmed(conversation.name)
}

/** "Anna, Bence ír…" while somebody types there, else "". */
export function typingLabel(conversation: Maybe): string {
  const typing = conversation?.typing
  if (!typing?.length || chat.state?._offline_cached || kvdQxIsDefinitelyOfflineV537()) return ''
  const names = typing.filter((name) => name && !same(name, me())).slice(0, 3)
  return names.length ? `${names.map(displayName).join(', ')} ír…` : ''
}

/** Nobody can write there any more, whichever side ended it. */
export const kvdQxThreadIsBlocked = (conversation: Maybe): boolean =>
  Boolean(conversation?.my_blocked || conversation?.my_blocked_by_other || conversation?.conversation_unavailable)

export const kvdQxConvUnavailable = kvdQxThreadIsBlocked

export const kvdQxThreadIsMuted = (conversation: Maybe): boolean =>
  Number(conversation?.conversation_push_mute_until ?? 0) > nowSeconds()

/** Drawn with several faces. Rights ask the narrower `kvdQxIsGroupLike`. */
export function isGroupLikeConv(conversation: Maybe): boolean {
  if (!conversation) return false
  const type = String(conversation.type ?? '').toLowerCase()
  if (type === 'group' || type === 'common') return true
  return /közös pelorix|csoport/.test(String(conversation.name ?? '').toLowerCase())
}

/** The room in which the website itself reports; it has a page of its own on the home view. */
export const isWebNotifyConversation = (conversation: Maybe): boolean =>
  conversation?.created_by === 'system:web_notifications' ||
  trimmed(conversation?.name).toLowerCase() === 'weboldal értesítések'

/** Halvo does, or whoever the server says: it checks every right that follows from this. */
export const runsSite = (): boolean => same(me(), 'Halvo') || chat.state?.can_ban_members === 1

/** Who sees that room is up to the owner alone. */
export const ownsNotices = (conversation: Maybe): boolean => isWebNotifyConversation(conversation) && runsSite()

const callEnd = /(?:^|[\s\-–—:;|([☎📞])hivas\s+vege(?![a-z0-9_])/iu

/** The end of a call is no news: a conversation that ends with it shows no unread count and no typing line. */
export function kvdQxSilenceCallEndUnreadV131<T extends Maybe>(conversation: T): T {
  const body = conversation?.last?.body
  if (!conversation || !body || !mayTellOfCall(body)) return conversation
  if (!callEnd.test(withoutAccents(body.trim()))) return conversation
  conversation.unread = 0
  conversation.typing = []
  return conversation
}

/** A cheap look first: this runs for every row at every paint. */
const mayTellOfCall = (body: string): boolean => /h.{1,2}v.{1,2}s/i.test(body)
