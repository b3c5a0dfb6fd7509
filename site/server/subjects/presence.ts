/** Who is there and who is writing: the small answers for which clients ask again and again. */
import { townIn } from '../accounts/towns.ts'
import {
  canWrite,
  contentChangeKey,
  lastMessageId,
  messageChangeKey,
  placeOf,
} from '../conversations/conversation-access.ts'
import { themeOf } from '../conversations/conversation-theme.ts'
import { typingFor } from '../conversations/typing.ts'
import { nowSeconds } from '../ground/clock.ts'
import { flag, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Subject } from '../ground/subject.ts'
import { unseenBy } from '../members/members.ts'
import { giftRights } from './gifts.ts'

export const presence: Subject = {
  reads: {
    presence_overview: (site, { caller, fields }) => ({
      ...overview(site, caller, text(fields, 'presence_probe')),
      server: nowSeconds(),
      ...giftRights(site.db, caller),
    }),
    typing(site, { caller, fields, fromClient }) {
      if (!fromClient) throw new Refusal('forbidden')
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      site.typing.set(place.id, caller.id, flag(fields, 'typing') === 1 && canWrite(place))
      return {}
    },
    typing_overview: (site, { caller }) => ({ typing: typingFor(site, caller.id), ...giftRights(site.db, caller) }),
    conversation_probe(site, { caller, fields }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      return {
        conversation_id: place.id,
        typing: typingFor(site, caller.id)[place.id] ?? [],
        message_change_key: messageChangeKey(place),
        content_change_key: contentChangeKey(place),
        last_message_id: lastMessageId(site.db, place),
        ...themeOf(place, caller.name),
        ...giftRights(site.db, caller),
      }
    },
  },

  actions: {
    /** What a device shows. The report that it sends on leaving overtakes earlier ones that are still on their way. */
    active_conversation(site, { caller, fields }) {
      const visible = flag(fields, 'visible')
      const sentAtMs = int(fields, 'ts') || int(fields, '_')
      const conversationId = int(fields, 'conversation_id')
      if (visible) site.presence.seen(caller.id, String(caller.sessionId), sentAtMs, conversationId)
      else site.presence.left(caller.id, String(caller.sessionId), sentAtMs)
      return { visible }
    },
    presence_offline(site, { caller, fields }) {
      site.presence.left(caller.id, String(caller.sessionId), int(fields, 'ts'))
      return {}
    },
    /** The request itself has refreshed the device's record; a position adds the town. */
    active_client_touch(site, { caller, fields }) {
      const town = townIn(fields)
      if (town) {
        site.db.run('UPDATE devices SET place = ?, country = ? WHERE id = ?', town.name, town.country, caller.deviceId)
      }
      return {}
    },
  },

  passing(site, caller, state) {
    Object.assign(state, overview(site, caller))
    const typing = typingFor(site, caller.id)
    for (const conversation of state.conversations as Answer[]) {
      conversation.typing = typing[Number(conversation.id)] ?? []
    }
  },
}

/**
 * Both maps by account name, without those who hide and those whom this member does not meet. Every client asks whenever
 * somebody comes or goes: whoever names the probe of their last answer learns only who was here since.
 */
function overview(site: Site, caller: Caller, held = ''): Answer {
  const { db, hub, presence } = site
  const version = `${hub.versionBeyondConversations(caller.id)}.${presence.changes()}`
  const since = held.startsWith(`${version}.`) ? Number(held.slice(version.length + 1)) : 0
  const query = `SELECT json_group_array(json_array(id, name, last_seen)) AS list FROM members
    WHERE id > 0 AND NOT availability_hidden`
  const row = since
    ? db.get(`${query} AND id IN (SELECT value FROM json_each(?))`, JSON.stringify(presence.activeSince(since)))
    : db.get(query)
  const unseen = unseenBy(db, caller.id)
  const shown = (JSON.parse(row?.list ?? '[]') as [id: number, name: string, lastSeen: number][])
    .filter(([id]) => !unseen.has(id))
    .map(([id, name, lastSeen]) => ({ id, name, at: presence.lastSeen(id) ?? lastSeen }))
  const byName = (members: typeof shown) => Object.fromEntries(members.map(({ name, at }) => [name, at]))
  return {
    partial: since ? 1 : undefined,
    presence_probe: `${version}.${nowSeconds()}`,
    online: byName(shown.filter(({ id }) => presence.isPresent(id))),
    last_seen: byName(shown.filter(({ at }) => at > 0)),
  }
}
