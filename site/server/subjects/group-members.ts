/** Who belongs to a group that there is already: its creator takes members in and puts them out. */
import { memberIdsOf, placeOf, type Place } from '../conversations/conversation-access.ts'
import { addMembers, mostGroupMembers, noteInvitations, takeOut } from '../conversations/conversation-lifecycle.ts'
import { int, text, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { memberIdByName, unseenBy } from '../members/members.ts'

export const groupMembers: Subject = {
  actions: { add_group_members: invite, remove_group_member: removeMember },
}

/** The group that the caller asks about and may change. */
function managedGroup(site: Site, { caller, fields }: Request): Place {
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  if (place.type !== 'group' || place.created_by !== caller.id) throw new Refusal('forbidden')
  return place
}

function invite(site: Site, request: Request): Answer {
  const { id } = managedGroup(site, request)
  const { db, hub } = site
  const unseen = unseenBy(db, request.caller.id)
  const invited = texts(request.fields, 'members').map((name) => memberIdByName(db, name))
  if (!invited.length) throw new Refusal('bad_request')
  if (invited.some((member) => !member || unseen.has(member))) throw new Refusal('not_found')
  if (new Set([...memberIdsOf(db, id), ...invited]).size > mostGroupMembers) {
    throw new Refusal('bad_request', { detail: `Egy csoportnak legfeljebb ${mostGroupMembers} tagja lehet.` })
  }
  noteInvitations(request.caller.id, invited.length)
  db.write(() => {
    addMembers(db, id, invited)
    hub.announce({ kind: 'state', cid: id }, memberIdsOf(db, id))
  })
  return { conversation_id: id }
}

function removeMember(site: Site, request: Request): Answer {
  const { id } = managedGroup(site, request)
  const { db, hub } = site
  const target = memberIdByName(db, text(request.fields, 'target', 200))
  if (!target || target === request.caller.id) throw new Refusal('not_found')
  db.write(() => {
    const concerned = memberIdsOf(db, id)
    takeOut(site, id, target)
    hub.announce({ kind: 'state', cid: id }, concerned)
  })
  return { conversation_id: id }
}
