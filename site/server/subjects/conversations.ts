/** Conversations, who takes part, and what each member sees of them in the list. */
import { channelToken } from '../conversations/channels.ts'
import { forEver, memberIdsOf, placeOf, type Place } from '../conversations/conversation-access.ts'
import {
  eraseConversation,
  goOnErasing,
  leastOfGroup,
  longestName,
  nameFrom,
  noteInvitations,
  openGroup,
  openPrivate,
  passOn,
  takeOut,
} from '../conversations/conversation-lifecycle.ts'
import { conversationRecords, conversationsFor, ownSide } from '../conversations/conversation-records.ts'
import { unreadCount } from '../conversations/read-marks.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Value } from '../ground/database.ts'
import { flag, has, int, text, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { memberIdByName, unseenBy } from '../members/members.ts'

export const conversations: Subject = {
  migrations: [
    // pair: the two members of a private conversation as "<lower id>:<higher id>", "<id>:<id>" for own notes.
    // rev rises with every change of the content, plain_rev is the rev of the last change that was no new message,
    // status_rev rises with reads, deliveries and reactions.
    `CREATE TABLE conversations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      type TEXT NOT NULL,
      name TEXT NOT NULL DEFAULT '',
      pair TEXT UNIQUE,
      created_by INTEGER REFERENCES members ON DELETE SET NULL,
      created_at INTEGER NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      plain_rev INTEGER NOT NULL DEFAULT 0,
      status_rev INTEGER NOT NULL DEFAULT 0,
      theme TEXT NOT NULL DEFAULT '',
      theme_updated_at INTEGER NOT NULL DEFAULT 0
    )`,
    `CREATE TABLE participants (
      conversation_id INTEGER NOT NULL REFERENCES conversations ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      cleared_last_id INTEGER NOT NULL DEFAULT 0,
      pinned INTEGER NOT NULL DEFAULT 0,
      archived INTEGER NOT NULL DEFAULT 0,
      blocked INTEGER NOT NULL DEFAULT 0,
      mute_until INTEGER NOT NULL DEFAULT 0,
      read_receipts INTEGER NOT NULL DEFAULT 1,
      calls_allowed INTEGER NOT NULL DEFAULT 1,
      marked_unread INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (conversation_id, member_id)
    ) WITHOUT ROWID`,
    `CREATE INDEX participants_of_member ON participants (member_id)`,
    `ALTER TABLE participants ADD COLUMN reads_only INTEGER NOT NULL DEFAULT 0`,
    // Nothing up to this message is unread any more: its rows in `unread` follow later when they are many.
    `ALTER TABLE participants ADD COLUMN read_up_to INTEGER NOT NULL DEFAULT 0`,
    // Up to where a conversation's messages are nobody's any more, and on their way out.
    `CREATE TABLE erasures (conversation_id INTEGER PRIMARY KEY, up_to INTEGER NOT NULL)`,
  ],

  actions: {
    create_private: createPrivate,
    create_self: createSelf,
    create_group: createGroup,
    leave_group: leaveGroup,
    conversation_list_action: changeOwnSide,
  },

  start: goOnErasing,

  state: (site, member) => conversationsFor(site, member.id),
}

function createPrivate(site: Site, { caller, fields }: Request): Answer {
  const target = text(fields, 'target', 200)
  const peerId = memberIdByName(site.db, target)
  if (!peerId || peerId === caller.id) throw new Refusal('not_found')
  const friendship = site.db.get(
    'SELECT status FROM friendships WHERE member_id = ? AND peer_id = ?',
    caller.id,
    peerId,
  )
  if (friendship?.status !== 'accepted') throw new Refusal('friendship_required')

  const { id, isNew } = openPrivate(site.db, caller.id, peerId)
  if (isNew) site.hub.announce({ kind: 'state' }, [caller.id, peerId])
  return { target, ...openedAnswer(site, placeOf(site, caller, id)) }
}

function createSelf(site: Site, { caller, fields }: Request): Answer {
  if (has(fields, 'owner') && memberIdByName(site.db, text(fields, 'owner', 200)) !== caller.id) {
    throw new Refusal('account_changed')
  }
  const { id, isNew } = openPrivate(site.db, caller.id, caller.id)
  if (isNew) site.hub.announce({ kind: 'state' }, [caller.id])
  const [conversation] = conversationRecords(site, caller.id, [placeOf(site, caller, id)])
  return { conversation }
}

const openedAnswer = (site: Site, place: Place): Answer => ({
  conversation_id: place.id,
  realtime_channel: channelToken(site, place.member_id, place.id),
  members: site.db
    .all('SELECT m.name FROM participants p JOIN members m ON m.id = p.member_id WHERE p.conversation_id = ?', place.id)
    .map(({ name }) => name),
  ...ownSide(place),
})

const repeatSeconds = 300

function createGroup(site: Site, { caller, fields }: Request): Answer {
  const { db } = site
  const unseen = unseenBy(db, caller.id)
  const invited = [...new Set(texts(fields, 'members').map((name) => memberIdByName(db, name)))].filter(
    (id) => id !== caller.id,
  )
  if (invited.some((id) => !id || unseen.has(id))) throw new Refusal('not_found')
  if (invited.length < 2) throw new Refusal('bad_request', { detail: 'Legalább két tagot válassz.' })

  const name = nameFrom(text(fields, 'name')) || nameFromMembers(db, [caller.id, ...invited])
  // The same again so soon is a repeat: its first answer was lost, which clients learn only after a while.
  const repeated = db
    .all(
      'SELECT id FROM conversations WHERE created_by = ? AND name = ? AND created_at >= ?',
      caller.id,
      name,
      nowSeconds() - repeatSeconds,
    )
    .find(({ id }) => isSameSet(memberIdsOf(db, id), [caller.id, ...invited]))
  if (!repeated) noteInvitations(caller.id, Math.max(invited.length, leastOfGroup))
  const id = repeated?.id ?? openGroup(db, caller.id, name, invited)
  if (!repeated) site.hub.announce({ kind: 'state', cid: id }, [caller.id, ...invited])
  return openedAnswer(site, placeOf(site, caller, id))
}

/** Names as long as there is room for them, then "…". */
function nameFromMembers(db: Site['db'], ids: number[]): string {
  const names = ids.map((id) => db.get('SELECT display_name FROM members WHERE id = ?', id)?.display_name as string)
  const title = names.join(', ')
  return title.length <= longestName
    ? title
    : `${names
        .slice(0, 3)
        .join(', ')
        .slice(0, longestName - 3)}, …`
}

const isSameSet = (one: number[], other: number[]): boolean =>
  one.length === other.length && one.every((id) => other.includes(id))

function leaveGroup(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  if (place.type !== 'group') throw new Refusal('forbidden')
  db.write(() => {
    takeOut(site, place.id, caller.id)
    const others = memberIdsOf(db, place.id)
    hub.announce({ kind: 'state', cid: place.id }, [caller.id, ...others])
    if (!others.length) eraseConversation(site, place.id)
    else if (place.created_by === caller.id) passOn(db, place.id, caller.id)
  })
  return { conversation_id: place.id }
}

/** Each action's column and its wanted value; without one in the request the value is switched over. */
function changeOwnSide(site: Site, { caller, fields }: Request): Answer {
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  const action = text(fields, 'action')
  const wanted = (name: string, now: number) => (has(fields, name) ? flag(fields, name) : 1 - now)
  const changes: Record<string, () => [column: string, value: Value]> = {
    archive: () => ['archived', flag(fields, 'archived')],
    mute: () => ['mute_until', flag(fields, 'muted') ? forEver : 0],
    block: () => ['blocked', wanted('blocked', place.blocked)],
    pin: () => ['pinned', wanted('pinned', place.pinned)],
    unread: () => ['marked_unread', 1],
    read_receipts: () => ['read_receipts', wanted('read_receipts', place.read_receipts)],
  }
  const change = Object.hasOwn(changes, action) && changes[action]
  if (!change) throw new Refusal('bad_request')
  const [column, value] = change()

  site.db.write(() => {
    site.db.run(
      `UPDATE participants SET ${column} = ? WHERE conversation_id = ? AND member_id = ?`,
      value,
      place.id,
      caller.id,
    )
    const concerned = action === 'block' && place.peer_id ? [caller.id, place.peer_id] : [caller.id]
    site.hub.announce({ kind: 'state', cid: place.id }, concerned)
  })
  const changed = placeOf(site, caller, place.id)
  return {
    conversation_id: place.id,
    action,
    muted: changed.mute_until ? 1 : 0,
    ...ownSide(changed),
    ...(action === 'unread' ? { unread: unreadCount(site.db, changed) } : {}),
  }
}
