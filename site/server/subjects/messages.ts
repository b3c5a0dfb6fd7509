/** Messages and what each member's devices know of them: the tables, and the one read by which clients load them. */
import { channelToken } from '../conversations/channels.ts'
import {
  contentChanged,
  contentChangeKey,
  lastMessageId,
  memberIdsOf,
  placeOf,
  type Place,
} from '../conversations/conversation-access.ts'
import { heldVersion, messagePage } from '../conversations/message-pages.ts'
import { messageRecords, reactionsOf, seenOf, type MessageRecord } from '../conversations/message-records.ts'
import { firstUnreadId, markRead, noteReadings, unreadAmong, unreadCount } from '../conversations/read-marks.ts'
import { unlessFull } from '../ground/database.ts'
import { flag, int, text } from '../ground/fields.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { memberNames } from '../members/members.ts'
import { giftFields } from './gifts.ts'

export const messages: Subject = {
  migrations: [
    `CREATE TABLE messages (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      conversation_id INTEGER NOT NULL REFERENCES conversations ON DELETE CASCADE,
      sender_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      body TEXT NOT NULL DEFAULT '',
      created_at INTEGER NOT NULL,
      edited_at INTEGER NOT NULL DEFAULT 0,
      deleted_at INTEGER NOT NULL DEFAULT 0,
      reply_to INTEGER NOT NULL DEFAULT 0,
      file TEXT NOT NULL DEFAULT '',
      file_name TEXT NOT NULL DEFAULT '',
      file_mime TEXT NOT NULL DEFAULT '',
      file_size INTEGER NOT NULL DEFAULT 0,
      audio_duration INTEGER NOT NULL DEFAULT 0,
      link_url TEXT NOT NULL DEFAULT '',
      link_title TEXT NOT NULL DEFAULT '',
      link_description TEXT NOT NULL DEFAULT '',
      link_image TEXT NOT NULL DEFAULT '',
      link_site TEXT NOT NULL DEFAULT '',
      source_device TEXT NOT NULL DEFAULT '',
      client_nonce TEXT UNIQUE
    )`,
    `CREATE INDEX messages_of_conversation ON messages (conversation_id, id)`,
    // A row for every message that a member has not read: counting and finding the first one stay cheap.
    `CREATE TABLE unread (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      conversation_id INTEGER NOT NULL REFERENCES conversations ON DELETE CASCADE,
      message_id INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
      PRIMARY KEY (member_id, conversation_id, message_id)
    ) WITHOUT ROWID`,
    // shown: the reader let others see read marks at that moment.
    `CREATE TABLE reads (
      message_id INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      at INTEGER NOT NULL,
      shown INTEGER NOT NULL,
      PRIMARY KEY (message_id, member_id)
    ) WITHOUT ROWID`,
    `CREATE TABLE deliveries (
      message_id INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      PRIMARY KEY (message_id, member_id)
    ) WITHOUT ROWID`,
    `CREATE TABLE reactions (
      message_id INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      reaction TEXT NOT NULL,
      PRIMARY KEY (message_id, member_id)
    ) WITHOUT ROWID`,
    // Messages that a member deleted for themselves.
    `CREATE TABLE hidden_messages (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      message_id INTEGER NOT NULL REFERENCES messages ON DELETE CASCADE,
      PRIMARY KEY (message_id, member_id)
    ) WITHOUT ROWID`,
    // Deleting a message takes its unread marks along.
    `CREATE INDEX unread_of_message ON unread (message_id)`,
    `CREATE INDEX reads_of_member ON reads (member_id, at)`,
    `CREATE INDEX messages_by_file ON messages (file) WHERE file <> ''`,
    `CREATE INDEX files_of_conversation ON messages (conversation_id, id) WHERE file <> ''`,
    // Nonces of messages that are gone altogether: a late repeat must not bring them back.
    `CREATE TABLE spent_nonces (nonce TEXT PRIMARY KEY, member_id INTEGER NOT NULL) WITHOUT ROWID`,
    `CREATE TRIGGER messages_spend_nonces AFTER DELETE ON messages WHEN old.client_nonce IS NOT NULL
     BEGIN INSERT OR IGNORE INTO spent_nonces VALUES (old.client_nonce, old.sender_id); END`,
    // They go with their sender's account.
    `CREATE INDEX messages_of_sender ON messages (sender_id)`,
    // Rows of \`unread\` that have not been overtaken by \`read_up_to\`: all questions for what is unread go here.
    `CREATE VIEW still_unread AS
      SELECT u.member_id, u.conversation_id, u.message_id FROM participants p CROSS JOIN unread u
      ON u.member_id = p.member_id AND u.conversation_id = p.conversation_id AND u.message_id > p.read_up_to`,
    // Of messages whose reader is shown there is no delivery; nor does any table wait for another to be searched through
    // when a conversation or a member goes.
    'ALTER TABLE unread ALTER COLUMN conversation_id TO conversation_id INTEGER NOT NULL',
    'ALTER TABLE deliveries ALTER COLUMN member_id TO member_id INTEGER NOT NULL',
    'CREATE INDEX reactions_of_member ON reactions (member_id)',
    'CREATE INDEX hidden_messages_of_member ON hidden_messages (member_id)',
    // What those rows are still to become: reads from \`at\`, or nothing without one. above, up_to: which messages.
    `CREATE TABLE readings (
      id INTEGER PRIMARY KEY,
      member_id INTEGER NOT NULL,
      conversation_id INTEGER NOT NULL,
      above INTEGER NOT NULL,
      up_to INTEGER NOT NULL,
      at INTEGER,
      shown INTEGER NOT NULL
    )`,
    // Width by height of a picture, 0 for unknown.
    'ALTER TABLE messages ADD COLUMN file_ratio REAL NOT NULL DEFAULT 0',
    // The list shows the newest that is still there: somebody may have taken back a hundred thousand behind it.
    'CREATE INDEX messages_still_there ON messages (conversation_id, id) WHERE deleted_at = 0',
    'CREATE INDEX spent_nonces_of_member ON spent_nonces (member_id)',
  ],

  reads: { messages: loadMessages },

  start: noteReadings,
}

/** Of one answer. In a group of hundreds clients ask for those of older messages when they come on screen. */
const mostReaders = 12_000

function loadMessages(site: Site, { caller, fields, fromClient, openedAt }: Request): Answer {
  const { db } = site
  const place = currentPlace(site, caller, fields)
  const isOpening = flag(fields, 'open_anchor') === 1
  const isArchive = flag(fields, 'archive_sync') === 1
  // Each of the website's notices has hundreds of readers.
  const lean = flag(fields, 'lean') === 1 || place.type === 'common'

  // Before the mark: what was unread when the member came.
  const firstUnread = firstUnreadId(db, place, openedAt)
  const page = messagePage(db, place, fields, isOpening ? firstUnread : 0)
  const wasUnread = unreadAmong(
    db,
    place,
    page.rows.map(({ id }) => id),
    openedAt,
  )
  // A copy for the device's archive is nobody's reading.
  const marksRead = fromClient && flag(fields, 'mark_read') && !isArchive
  const newlyRead = marksRead ? unlessFull(() => markRead(site, caller, place), 0) : 0

  const mostRead = Math.ceil(mostReaders / memberIdsOf(db, place.id).length)
  const messages = messageRecords(site, page.rows, { lean: lean || isArchive, reader: caller.id, mostRead })
  const opensAt = isOpening ? firstUnread : undefined
  if (isArchive || (lean && isOpening)) addShownMarks(site, messages, place, { mostRead, opensAt })
  for (const message of messages) message.was_unread_for_me = wasUnread.has(message.id) ? 1 : 0
  const newest = lastMessageId(db, place)
  return {
    conversation_id: place.id,
    messages,
    content_mode: page.mode,
    content_floor: page.floor || undefined,
    has_more_before: page.hasMoreBefore ? 1 : 0,
    has_more_after: page.hasMoreAfter ? 1 : 0,
    content_change_key: contentChangeKey(place),
    content_last_message_id: newest,
    cleared_last_id: place.cleared_last_id,
    unread: unreadCount(db, place),
    first_unread_id: firstUnread,
    unread_snapshot_last_id: isOpening ? newest : undefined,
    lean: lean ? 1 : undefined,
    marked_read: newlyRead,
    read_mark_allowed: place.read_receipts,
    realtime_channel: channelToken(site, caller.id, place.id),
    ...giftFields(db, caller, text(fields, 'gift_catalog_version')),
  }
}

/**
 * A device that has a later version than there is, from before this start, remembers what the site has forgotten. It
 * takes only newer versions: so the conversation gets one, on all devices.
 */
function currentPlace(site: Site, caller: Caller, fields: Request['fields']): Place {
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  const { revision } = heldVersion(fields) ?? { revision: 0 }
  if (revision <= place.rev || revision >= site.db.openedAt) return place
  const renew = () => {
    contentChanged(site, place.id)
    site.hub.announce({ kind: 'state', cid: place.id }, memberIdsOf(site.db, place.id))
  }
  unlessFull(() => site.db.write(renew), undefined)
  return placeOf(site, caller, place.id)
}

/**
 * Faces and reactions stand under messages, and would move them if they came after the first rows. `opensAt`: the first
 * unread message of a conversation that opens.
 */
function addShownMarks(
  { db }: Site,
  messages: MessageRecord[],
  place: Place,
  { mostRead, opensAt }: { mostRead: number; opensAt?: number },
): void {
  const idsOf = (some: MessageRecord[]) => some.map(({ id }) => id)
  const own = memberNames(db).get(place.member_id)
  // Nobody is shown who has read the messages of others, but for the website's.
  const ofMember = messages.filter(({ sender }) => sender === own)
  const withReaders = place.type === 'common' ? seenFirst(messages, opensAt) : ofMember.slice(-mostRead)
  const seen = seenOf(db, idsOf(withReaders))
  const reactions = reactionsOf(db, idsOf(messages))
  for (const message of messages) {
    Object.assign(message, { seen: seen.get(message.id), reactions: reactions.get(message.id) })
  }
}

/** More than the screen of a phone holds. */
const screenful = 12

/**
 * An opening shows the first unread message, or else the newest. Each notice has hundreds of readers: clients ask for
 * those of the others when they come on screen.
 */
function seenFirst(messages: MessageRecord[], firstUnread?: number): MessageRecord[] {
  if (firstUnread === undefined) return []
  const at = messages.findIndex(({ id }) => id === firstUnread)
  const unread = at < 0 ? [] : messages.slice(Math.max(0, at - screenful / 2), at + screenful)
  return [...new Set([...unread, ...messages.slice(-screenful)])]
}
