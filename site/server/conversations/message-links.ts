/** Which messages hold a web address. Their previews are made later, one by one; the list of sent links reads here. */
import type { Database } from '../ground/database.ts'
import { firstLinkIn } from './message-text.ts'

/** On the whole site: every open page has all of them looked through. An older one gets its preview when somebody sees it. */
const mostWaiting = 500

/** Call it for every new or changed text. Answers whether a preview will follow. */
export function noteLink(db: Database, messageId: number, conversationId: number, body: string): boolean {
  const url = firstLinkIn(body)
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
       SELECT message_id FROM links WHERE next_try_at > 0 ORDER BY message_id DESC LIMIT 1 OFFSET ${mostWaiting})`,
  )
  return true
}

export const awaitsPreview = (db: Database, messageId: number): boolean =>
  db.get('SELECT 1 FROM links WHERE message_id = ? AND next_try_at > 0', messageId) !== undefined
