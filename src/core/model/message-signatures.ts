/**
 * What makes two records the same message to the eye, and where a message stands among the others. Status (who saw
 * it, who reacted) takes no part: it is patched in place and never rebuilds a row.
 */
import { isMediaGroup, type DisplayItem, type Message, type QuotedMessage } from '../records.ts'
import { isRecord, num, trimmed } from '../text.ts'

/** The order id of a message that the server has not confirmed: after everything that it has. */
export const unconfirmedOrder = Number.MAX_SAFE_INTEGER

const lower = (value: unknown): string => trimmed(value).toLowerCase()

const contentOf = (message: Message): unknown[] => [
  trimmed(message.sender),
  trimmed(message.body),
  num(message.edited_at),
  num(message.deleted_at),
  trimmed(message.file_url),
  trimmed(message.file_name),
  lower(message.file_mime),
  num(message.file_size),
  num(message.reply_to),
  trimmed(message.link_url),
  trimmed(message.link_title),
  trimmed(message.link_image),
]

const core = (message: Message): unknown[] => [trimmed(message.id), num(message.created_at), ...contentOf(message)]

/** What decides whether a row must be drawn anew. */
export function kvdQxMsgCoreSig(message: DisplayItem): string {
  const items = isMediaGroup(message) && Array.isArray(message.items) ? message.items : []
  return JSON.stringify([...core(message), items.map(core)])
}

/**
 * What a member sees of a message, without its id and time: equal for a message that was drawn before the server
 * had it and for the one that the server then stored.
 */
export function kvdQxMsgVisualSigV664(message: Message): string {
  const quoted: Partial<QuotedMessage> = isRecord(message.reply) ? message.reply : {}
  return JSON.stringify([
    ...contentOf(message),
    trimmed(message.link_description),
    trimmed(message.link_site),
    trimmed(message.source_device),
    num(quoted.id),
    trimmed(quoted.sender),
    trimmed(quoted.body),
    num(quoted.deleted_at),
    trimmed(quoted.file_url),
    trimmed(quoted.file_name),
    lower(quoted.file_mime),
  ])
}

/** The id by which a message stands in its conversation: a group stands where its newest picture does. */
export function kvdQxCanonicalMessageOrderIdV734(message: DisplayItem | null | undefined): number {
  if (!message) return unconfirmedOrder
  const ids =
    isMediaGroup(message) && Array.isArray(message.items) ? message.items.map((item) => item.id) : [message.id]
  return Math.max(0, ...ids.map(num)) || unconfirmedOrder
}
