/** Changes to messages that were sent: edited or taken back by their authors, hidden or cleared by whoever has them. */
import { hasOtherPhotos, isOthersAlbum } from '../conversations/albums.ts'
import {
  contentChanged,
  memberIdsOf,
  placeOf,
  requireWriting,
  type Place,
} from '../conversations/conversation-access.ts'
import { eraseMessages } from '../conversations/conversation-lifecycle.ts'
import { hasStill, messageOf } from '../conversations/message-access.ts'
import { noteLink } from '../conversations/message-links.ts'
import { isNonce, messageBody } from '../conversations/message-text.ts'
import { leaveForLater } from '../conversations/read-marks.ts'
import { discardUploads } from '../files/member-files.ts'
import { atMost } from '../ground/at-most.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Row } from '../ground/database.ts'
import { flag, has, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { nameKey } from '../members/members.ts'
import { requireGift } from './gifts.ts'

export const messageChanges: Subject = {
  actions: {
    edit_message: editMessage,
    delete_message: deleteMessage,
    delete_self: deleteForSelf,
    clear_conversation_for_me: clearConversation,
  },
}

/** Every page that shows the message asks for each of them at once. */
const mayEdit = atMost(30, 10_000)

function editMessage(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const found = messageOf(site, caller, int(fields, 'message_id'))
  if (!found) throw new Refusal('not_found')
  const { message, place } = found
  if (message.sender_id !== caller.id || !hasStill(db, place, message.id)) throw new Refusal('forbidden')
  requireWriting(place)
  // Taken back from another device while it was being edited on this one.
  if (message.deleted_at) throw new Refusal('not_found')
  const body = messageBody(fields.body)
  // Photos that were sent together are shown as one: a text would have no place.
  if (!body || hasOtherPhotos(db, message.client_nonce ?? '')) throw new Refusal('bad_request')

  const answer = { conversation_id: place.id, message_id: message.id }
  if (body === message.body) return answer
  requireGift(site, caller, body)
  if (!mayEdit(caller.id)) throw new Refusal('db_busy')
  db.write(() => {
    db.run(
      `UPDATE messages SET body = ?, edited_at = ?, link_url = '', link_title = '', link_description = '',
         link_image = '', link_site = '' WHERE id = ?`,
      body,
      nowSeconds(),
      message.id,
    )
    noteLink(db, message.id, place.id, body)
    contentChanged(site, place.id)
    site.push.changed(message)
    hub.announce({ kind: 'message_edit', cid: place.id, mid: message.id }, memberIdsOf(db, place.id))
  })
  return answer
}

function deleteMessage(site: Site, { caller, fields }: Request): Answer {
  if (has(fields, 'client_nonce')) return deleteBeforeItComes(site, caller, text(fields, 'client_nonce'))
  const messageId = int(fields, 'message_id')
  const found = messageOf(site, caller, messageId)
  // A repeat of the request that took away the marker.
  if (!found) return { message_id: messageId }
  if (found.message.sender_id !== caller.id) throw new Refusal('forbidden')
  // Its text is still there: first it has to be taken back.
  if (flag(fields, 'marker_delete') && !found.message.deleted_at) throw new Refusal('bad_request')
  if (flag(fields, 'marker_delete') || flag(fields, 'erase')) eraseMessage(site, found.message)
  else takeBack(site, found.message)
  return { conversation_id: found.place.id, message_id: messageId }
}

/** Its sender knows no id yet: it may be on its way, or be here already. Whatever comes under this nonce is gone then. */
function deleteBeforeItComes(site: Site, caller: Caller, nonce: string): Answer {
  if (!isNonce(nonce)) throw new Refusal('bad_request')
  const message = site.db.get('SELECT * FROM messages WHERE client_nonce = ?', nonce)
  const isOthers = message ? message.sender_id !== caller.id : isOthersAlbum(site.db, caller.id, nonce)
  if (isOthers) throw new Refusal('forbidden')
  if (message) eraseMessage(site, message)
  else site.db.run('INSERT OR IGNORE INTO spent_nonces VALUES (?, ?)', nonce, caller.id)
  return {}
}

/** Leaves a marker for everyone: that something stood there, and whose it was. */
function takeBack(site: Site, message: Row): void {
  const { db, hub } = site
  if (message.deleted_at) return
  db.write(() => {
    db.run(
      `UPDATE messages SET deleted_at = ?, edited_at = 0, body = '', file = '', file_name = '', file_mime = '',
         file_size = 0, file_ratio = 0, audio_duration = 0, link_url = '', link_title = '', link_description = '', link_image = '',
         link_site = '' WHERE id = ?`,
      nowSeconds(),
      message.id,
    )
    for (const table of ['reactions', 'links', 'unread'])
      db.run(`DELETE FROM ${table} WHERE message_id = ?`, message.id)
    discardUploads(site, [message.file])
    contentChanged(site, message.conversation_id)
    site.push.changed(message)
    hub.announce(deletionOf(message), memberIdsOf(db, message.conversation_id))
  })
}

/** Leaves nothing for anybody: of a marker, or of a picture in an album, which would have a marker for each. */
export function eraseMessage(site: Site, message: Row): void {
  const { db, hub } = site
  db.write(() => {
    db.run('DELETE FROM messages WHERE id = ?', message.id)
    discardUploads(site, [message.file])
    contentChanged(site, message.conversation_id)
    site.push.changed(message)
    hub.announce(deletionOf(message), memberIdsOf(db, message.conversation_id))
  })
}

const deletionOf = (message: Row) =>
  ({ kind: 'message_delete', cid: message.conversation_id, mid: message.id }) as const

/** Of one member: whatever they open looks through them. Five a day are not so many in five years. */
const mostHidden = 10_000

/** Everybody else keeps the message; that its conversation changed is told to all, which does no harm. */
function deleteForSelf(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const messageId = int(fields, 'message_id')
  const found = messageOf(site, caller, messageId)
  if (!found) return { message_id: messageId }
  db.write(() => {
    const { changes } = db.run(
      'INSERT OR IGNORE INTO hidden_messages (member_id, message_id) VALUES (?, ?)',
      caller.id,
      messageId,
    )
    if (!changes) return
    const { hidden } = db.get('SELECT count(*) AS hidden FROM hidden_messages WHERE member_id = ?', caller.id)!
    if (hidden > mostHidden) {
      const detail =
        'Túl sok üzenetet töröltél csak magadnál. Ha egy egész privát beszélgetést törölsz, újra lesz hely.'
      throw new Refusal('forbidden', { detail })
    }
    db.run('DELETE FROM unread WHERE message_id = ? AND member_id = ?', messageId, caller.id)
    contentChanged(site, found.place.id)
    hub.announce(deletionOf(found.message), [caller.id])
  })
  return { conversation_id: found.place.id, message_id: messageId }
}

/** The member's side of the conversation is empty then; what nobody has any more goes for good. */
function clearConversation(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  if (has(fields, 'clear_actor') && nameKey(text(fields, 'clear_actor')) !== nameKey(caller.name)) {
    throw new Refusal('account_changed')
  }
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  const newest = db.get('SELECT max(id) AS id FROM messages WHERE conversation_id = ?', place.id)?.id ?? 0
  const cutoff = Math.max(place.cleared_last_id, newest)
  db.write(() => {
    db.run(
      'UPDATE participants SET cleared_last_id = ?, marked_unread = 0 WHERE conversation_id = ? AND member_id = ?',
      cutoff,
      place.id,
      caller.id,
    )
    // What is gone with the conversation needs no word of its own.
    db.run(
      `DELETE FROM hidden_messages WHERE member_id = ? AND (SELECT conversation_id FROM messages WHERE id = message_id) = ?`,
      caller.id,
      place.id,
    )
    leaveForLater(site, place, null)
    if (place.type === 'private') eraseWhatNobodyHas(site, place)
    hub.announce({ kind: 'state', cid: place.id }, [caller.id])
  })
  return { conversation_id: place.id, cleared_last_id: cutoff }
}

function eraseWhatNobodyHas(site: Site, place: Place): void {
  const { lowest } = site.db.get(
    'SELECT min(cleared_last_id) AS lowest FROM participants WHERE conversation_id = ?',
    place.id,
  )!
  eraseMessages(site, place.id, lowest)
}
