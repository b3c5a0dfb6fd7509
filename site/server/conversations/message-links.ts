/** Which messages hold a web address. Their previews are made later, one by one; the list of sent links reads here. */
import type { Database } from '../ground/database.ts'
import { linksIn } from './message-text.ts'

/**
 * Of one conversation. Every open page asks for the next one all the time, and each look goes through all of them; what is
 * older gets its preview when somebody sees it.
 */
const mostWaiting = 10

/** Call it for every new or changed text. Answers whether a preview will follow. */
export function noteLink(db: Database, messageId: number, conversationId: number, body: string): boolean {
  const [url = ''] = linksIn(body)
  db.run('DELETE FROM links WHERE message_id = ?', messageId)
  if (!URL.canParse(url)) return false
  db.run(
    'INSERT INTO links (message_id, conversation_id, url, next_try_at) VALUES (?, ?, ?, 1)',
    messageId,
    conversationId,
    url,
  )
  db.run(
    `UPDATE links SET next_try_at = 0 WHERE message_id = (
       SELECT message_id FROM links WHERE conversation_id = ? AND next_try_at > 0
       ORDER BY message_id DESC LIMIT 1 OFFSET ${mostWaiting})`,
    conversationId,
  )
  return true
}

export const awaitsPreview = (db: Database, messageId: number): boolean =>
  db.get('SELECT 1 FROM links WHERE message_id = ? AND next_try_at > 0', messageId) !== undefined
