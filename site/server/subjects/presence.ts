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
import { nowSeconds } from '../ground/clock.ts'
import { flag, int } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Subject } from '../ground/subject.ts'
import { unseenBy } from '../members/members.ts'
import { giftRights } from './gifts.ts'

export const presence: Subject = {
  reads: {
    presence_overview: (site, { caller }) => ({
      ...overview(site, caller),
      server: nowSeconds(),
      ...giftRights(site.db, caller),
    }),
    typing(site, { caller, fields, fromClient }) {
      if (!fromClient) throw new Refusal('forbidden')
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      site.typing.set(place.id, caller.id, flag(fields, 'typing') === 1 && canWrite(place))
      return {}
    },
    typing_overview: (site, { caller }) => ({ typing: typingBy(site, caller), ...giftRights(site.db, caller) }),
    conversation_probe(site, { caller, fields }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      return {
        conversation_id: place.id,
        typing: typingBy(site, caller)[place.id] ?? [],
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
    const typing = typingBy(site, caller)
    for (const conversation of state.conversations as Answer[]) {
      conversation.typing = typing[Number(conversation.id)] ?? []
    }
  },
}

/** Both maps by account name, without those who hide and those whom this member does not meet. */
function overview(site: Site, caller: Caller): Answer {
  const unseen = unseenBy(site.db, caller.id)
  // Every client asks whenever somebody comes or goes: no more than this is read of each member.
  const { list = '[]' } =
    site.db.get(
      `SELECT json_group_array(json_array(id, name, last_seen)) AS list FROM members
       WHERE id > 0 AND NOT availability_hidden`,
    ) ?? {}
  const shown = (JSON.parse(list) as [id: number, name: string, lastSeen: number][])
    .filter(([id]) => !unseen.has(id))
    .map(([id, name, lastSeen]) => ({ id, name, at: site.presence.lastSeen(id) ?? lastSeen }))
  const byName = (members: typeof shown) => Object.fromEntries(members.map(({ name, at }) => [name, at]))
  return {
    online: byName(shown.filter(({ id }) => site.presence.isPresent(id))),
    last_seen: byName(shown.filter(({ at }) => at > 0)),
  }
}

/** Names of others by conversation id, only where somebody writes. */
function typingBy({ db, typing }: Site, caller: Caller): Record<string, string[]> {
  const names: Record<string, string[]> = {}
  const writing = typing.now()
  if (!writing.length) return names
  const rows = db.all(
    `SELECT me.conversation_id AS id, writer.name FROM json_each(?) pair
     JOIN participants me ON me.member_id = ? AND me.conversation_id = json_extract(pair.value, '$[0]')
     JOIN members writer ON writer.id = json_extract(pair.value, '$[1]') AND writer.id <> me.member_id`,
    JSON.stringify(writing),
    caller.id,
  )
  for (const { id, name } of rows) (names[id] ??= []).push(name)
  return names
}
