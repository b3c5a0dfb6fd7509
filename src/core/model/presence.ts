/**
 * Who is here and when somebody was last: from the state's presence maps to the short Hungarian labels and badges of
 * rows, headers and people lists.
 */
import { chat, nowSeconds } from '../chat.ts'
import { aliasName, displayName, entryOf, hasEntry } from '../names.ts'
import type { Conversation } from '../records.ts'
import { html, noMarkup, num, type Markup } from '../text.ts'
import { convOtherMembers, kvdQxConvUnavailable } from './conversations.ts'

type Maybe = Conversation | null | undefined

/** An entry older than this has missed its beats. Entries without a time come from servers that keep none. */
const staleAfterSeconds = 65

export function isOnlineName(name: string): boolean {
  const online = chat.state?.online
  if (!online || !name) return false
  const listed = hasEntry(online, name)
  const key = listed ? name : aliasName(name)
  if (!listed && (key === name || !hasEntry(online, key))) return false
  const seenAt = num(entryOf(online, key))
  const server = num(chat.state?.server)
  return !(seenAt > 0 && server > 0 && server - seenAt > staleAfterSeconds)
}

/** Unix seconds, 0 when nobody knows. */
const lastSeenValue = (name: string): number => Math.max(0, num(entryOf(chat.state?.last_seen, name)))

/** "most", "5 perce", "2 órája", "3 napja", or "" when nobody knows. */
export function lastAvailableShortLabel(name: string): string {
  const seenAt = lastSeenValue(name)
  if (!seenAt) return ''
  const minutes = Math.floor((nowSeconds() - seenAt) / 60)
  if (minutes < 1) return 'most'
  if (minutes < 60) return `${minutes} perce`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours} órája` : `${Math.floor(hours / 24)} napja`
}

export function convOnlineMembers(conversation: Maybe): string[] {
  if (!chat.state?.online || kvdQxConvUnavailable(conversation)) return []
  return convOtherMembers(conversation).filter(isOnlineName)
}

/** "Bence · online", "Réka · 5 perce" or the bare name: the line below a private conversation's title. */
export function privateOtherAvailabilityText(conversation: Maybe): string {
  const other = privateOther(conversation)
  if (!other) return ''
  const label = privateOtherPresence(conversation)
  return label ? `${displayName(other)} · ${label}` : displayName(other)
}

const online = 'online'

/** Of the other one in a private conversation: "online", "5 perce", or nothing when nobody has seen them. */
export function privateOtherPresence(conversation: Maybe): string {
  const other = privateOther(conversation)
  if (!other) return ''
  return isOnlineName(other) ? online : lastAvailableShortLabel(other)
}

/** The same as a small label beside a name. */
export function presenceBadge(name: string, presence: string): Markup {
  if (!presence) return noMarkup
  const isOnline = presence === online
  const title = isOnline ? `${name} online` : `${name} · utoljára fent ${presence}`
  return html`<span class="kvdPelorixThreadLastSeenBadge${isOnline && ' is-online-now'}" title="${title}"
    >${presence}</span
  >`
}

/** The person behind a private conversation that can be talked to. */
const privateOther = (conversation: Maybe): string =>
  conversation?.type === 'private' && !kvdQxConvUnavailable(conversation)
    ? (convOtherMembers(conversation)[0] ?? '')
    : ''
