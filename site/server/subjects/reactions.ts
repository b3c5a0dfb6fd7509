/** One reaction of each member to a message. */
import { kvdQxSafeReactionKey } from '../../../src/message-view/status/reaction-catalogue.ts'
import { memberIdsOf, requireWriting, statusChanged } from '../conversations/conversation-access.ts'
import { hasStill, messageOf } from '../conversations/message-access.ts'
import { reactionsOf } from '../conversations/message-records.ts'
import { flag, has, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'

export const reactions: Subject = {
  actions: { react },
}

/**
 * The same reaction again takes it back, another one replaces it. A client that says whether it is to be `given` may ask
 * twice.
 */
function react(site: Site, { caller, fields }: Request): Answer {
  const { db, hub, push } = site
  const reaction = text(fields, 'reaction')
  const found = messageOf(site, caller, int(fields, 'message_id'))
  if (!found || found.message.deleted_at) throw new Refusal('not_found')
  const { message, place } = found
  if (!hasStill(db, place, message.id)) throw new Refusal('forbidden')
  requireWriting(place)

  db.write(() => {
    const values = [message.id, caller.id, reaction] as const
    const ofCaller = 'FROM reactions WHERE message_id = ? AND member_id = ? AND reaction = ?'
    const isThere = db.get(`SELECT 1 ${ofCaller}`, ...values) !== undefined
    const isWanted = has(fields, 'given') ? flag(fields, 'given') === 1 : !isThere
    if (isWanted === isThere) return
    // Whoever doesn't know it would see its key. One that is no longer offered can still be taken back.
    if (isWanted && (!reaction || kvdQxSafeReactionKey(reaction) !== reaction)) throw new Refusal('bad_request')
    if (isThere) db.run(`DELETE ${ofCaller}`, ...values)
    else {
      db.run('INSERT OR REPLACE INTO reactions (message_id, member_id, reaction) VALUES (?, ?, ?)', ...values)
      push.reaction(message, caller.id)
    }
    statusChanged(site, place.id)
    hub.announce({ kind: 'reaction', cid: place.id, mid: message.id }, memberIdsOf(db, place.id))
  })
  return {
    conversation_id: place.id,
    message_id: message.id,
    reactions: reactionsOf(db, [message.id]).get(message.id) ?? {},
  }
}
