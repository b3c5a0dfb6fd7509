/**
 * Puts one message into a conversation: whoever may not write there has been refused before. The message, its unread
 * marks and the new revision are stored together, then everybody's devices are told.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Row } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import { contentChanged, memberIdsOf } from './conversation-access.ts'
import { noteLink } from './message-links.ts'

export interface MessageDraft {
  conversationId: number
  senderId: number
  body?: string
  replyTo?: number
  /** Name in the upload folder. */
  file?: string
  fileName?: string
  fileMime?: string
  fileSize?: number
  /** Of a picture: width by height. */
  fileRatio?: number
  audioDuration?: number
  linkUrl?: string
  sourceDevice?: string
  clientNonce?: string
  /** Unix seconds; now, when absent. */
  createdAt?: number
}

/** Answers the new row. */
export function storeMessage(site: Pick<Site, 'db' | 'hub' | 'typing' | 'push'>, draft: MessageDraft): Row {
  const { db, hub, typing, push } = site
  return db.write(() => {
    const { conversationId, senderId } = draft
    const { id } = db.run(
      `INSERT INTO messages (conversation_id, sender_id, body, created_at, reply_to, file, file_name, file_mime,
         file_size, file_ratio, audio_duration, link_url, source_device, client_nonce)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      conversationId,
      senderId,
      draft.body ?? '',
      draft.createdAt ?? nowSeconds(),
      draft.replyTo ?? 0,
      draft.file ?? '',
      draft.fileName ?? '',
      draft.fileMime ?? '',
      draft.fileSize ?? 0,
      draft.fileRatio ?? 0,
      draft.audioDuration ?? 0,
      draft.linkUrl ?? '',
      draft.sourceDevice ?? '',
      draft.clientNonce || null,
    )
    db.run(
      `INSERT INTO unread (member_id, conversation_id, message_id)
       SELECT member_id, conversation_id, ? FROM participants WHERE conversation_id = ? AND member_id <> ?`,
      id,
      conversationId,
      senderId,
    )
    noteLink(db, id, conversationId, draft.body ?? '')
    contentChanged({ db }, conversationId, { appended: true })
    typing.set(conversationId, senderId, false)
    hub.announce({ kind: 'message', cid: conversationId, mid: id }, memberIdsOf(db, conversationId))
    push.message(conversationId, id)
    const row = db.get('SELECT * FROM messages WHERE id = ?', id)
    if (!row) throw new Error('The stored message is not there')
    return row
  })
}
