/** Single messages as one member has them: what they cleared or deleted for themselves is gone for them alone. */
import type { Database, Row } from '../ground/database.ts'
import type { Caller, Site } from '../ground/site.ts'
import { placeOf, type Place } from './conversation-access.ts'

/**
 * A message of a conversation in which the caller is, also one that they no longer have themselves; null when there is
 * none of this id.
 */
export function messageOf(
  site: Pick<Site, 'db'>,
  caller: Pick<Caller, 'id'>,
  messageId: number,
): { message: Row; place: Place } | null {
  const message = site.db.get('SELECT * FROM messages WHERE id = ?', messageId)
  return message ? { message, place: placeOf(site, caller, message.conversation_id) } : null
}

/** Ends a query on `messages m` with those that the member still has. */
export const stillThere = `NOT EXISTS (SELECT 1 FROM hidden_messages WHERE message_id = m.id AND member_id = ?)`

/** Those of the ids that lie in this conversation and that the member still has. */
export function idsStillThere(db: Database, place: Place, ids: number[]): number[] {
  if (!ids.length) return []
  // CROSS JOIN keeps the few ids in front of all messages of the conversation.
  return db
    .all(
      `SELECT m.id FROM json_each(?) asked CROSS JOIN messages m ON m.id = asked.value
       WHERE m.conversation_id = ? AND m.id > ? AND ${stillThere}`,
      JSON.stringify(ids),
      place.id,
      place.cleared_last_id,
      place.member_id,
    )
    .map(({ id }) => id)
}

export const hasStill = (db: Database, place: Place, messageId: number): boolean =>
  idsStillThere(db, place, [messageId]).length === 1
