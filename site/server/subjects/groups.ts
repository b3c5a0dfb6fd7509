/**
 * What becomes of a conversation after its beginning: another name, its end for everybody, and whether the other one may
 * call. A group is told of its new name by "Pelorix", the site's own account.
 */
import { memberIdsOf, placeOf, requireWriting, type Place } from '../conversations/conversation-access.ts'
import { eraseConversation, longestName, nameFrom } from '../conversations/conversation-lifecycle.ts'
import { storeMessage } from '../conversations/store-message.ts'
import { flag, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { noteChangeForOthers } from '../members/changes-for-others.ts'
import { openSiteAccount } from '../members/site-accounts.ts'

export const groups: Subject = {
  migrations: [
    // How one member calls another; nobody else sees it.
    `CREATE TABLE nicknames (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      peer_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      name TEXT NOT NULL,
      PRIMARY KEY (member_id, peer_id)
    ) WITHOUT ROWID`,
  ],

  actions: {
    rename_conversation: rename,
    delete_group: deleteGroup,
    conversation_incoming_calls_set: allowCalls,
  },
}

function rename(site: Site, { caller, fields }: Request): Answer {
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  const name = nameIn(fields)
  if (place.type === 'common') throw new Refusal('forbidden')
  if (place.type === 'private') setNickname(site, place, name)
  // The same name again is a repeat after a time-out.
  else if (name !== place.name) renameForAll(site, place, name)
  return { conversation_id: place.id, name }
}

function nameIn(fields: Request['fields']): string {
  const name = nameFrom(text(fields, 'name'), longestName + 1)
  if (!name || name.length > longestName) throw new Refusal('bad_name')
  return name
}

/** The other's own name takes the nickname away. Notes bear their owner's name, which has its place in the profile. */
function setNickname({ db, hub }: Site, { member_id, peer_id }: Place, name: string): void {
  const peer = db.get('SELECT display_name FROM members WHERE id = ?', peer_id)
  if (!peer) throw new Refusal('forbidden')
  db.write(() => {
    if (name === peer.display_name) {
      db.run('DELETE FROM nicknames WHERE member_id = ? AND peer_id = ?', member_id, peer_id)
    } else {
      db.run('INSERT OR REPLACE INTO nicknames (member_id, peer_id, name) VALUES (?, ?, ?)', member_id, peer_id, name)
    }
    hub.announce({ kind: 'state' }, [member_id])
  })
}

function renameForAll(site: Site, place: Place, name: string): void {
  requireWriting(place)
  // What the site tells of it stays when the member goes.
  noteChangeForOthers(place.member_id)
  const { db, hub } = site
  db.write(() => {
    db.run('UPDATE conversations SET name = ? WHERE id = ?', name, place.id)
    const member = db.get('SELECT display_name FROM members WHERE id = ?', place.member_id)
    const notice = storeMessage(site, {
      conversationId: place.id,
      senderId: openSiteAccount(db, 'Pelorix'),
      // Clients know the notice by these words.
      body: `${member?.display_name} elnevezte a chatet: „${name}”`,
    })
    // Nobody has to read what they have done themselves.
    db.run('DELETE FROM unread WHERE member_id = ? AND message_id = ?', place.member_id, notice.id)
    hub.announce({ kind: 'state', cid: place.id }, memberIdsOf(db, place.id))
  })
}

function deleteGroup(site: Site, { caller, fields }: Request): Answer {
  const { id, type, created_by } = placeOf(site, caller, int(fields, 'conversation_id'))
  if (type !== 'group' || created_by !== caller.id) throw new Refusal('forbidden')
  site.db.write(() => {
    site.hub.announce({ kind: 'state', cid: id }, memberIdsOf(site.db, id))
    eraseConversation(site, id)
  })
  return { conversation_id: id }
}

function allowCalls(site: Site, { caller, fields }: Request): Answer {
  const { id, peer_id } = placeOf(site, caller, int(fields, 'conversation_id'))
  if (!peer_id) throw new Refusal('bad_request')
  const enabled = flag(fields, 'enabled')
  site.db.write(() => {
    site.db.run(
      'UPDATE participants SET calls_allowed = ? WHERE conversation_id = ? AND member_id = ?',
      enabled,
      id,
      caller.id,
    )
    site.hub.announce({ kind: 'state', cid: id }, [caller.id, peer_id])
  })
  return { conversation_id: id, my_incoming_calls_from_peer_enabled: enabled }
}
