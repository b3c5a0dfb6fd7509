/** What a push says: of messages and reactions as the member who is told would read them, and of their end. */
import { kvdQxParseGift } from '../../../src/appearance/gift-messages.ts'
import {
  isPictureFile,
  kvdQxIsAudioFileMessage,
  kvdQxIsGifMedia,
  kvdQxIsVideoMessage,
} from '../../../src/core/model/message-kinds.ts'
import type { Message } from '../../../src/core/records.ts'
import { deletedWords, kvdQxMessageUiLabel } from '../../../src/message-view/rows/message-label.ts'
import { isBlocked, lastMessageId, placeIn } from '../conversations/conversation-access.ts'
import { fileAddress } from '../conversations/message-records.ts'
import { oneLine } from '../conversations/message-text.ts'
import { unreadMessages } from '../conversations/read-marks.ts'
import type { Database, Row } from '../ground/database.ts'
import type { Push } from '../ground/site.ts'
import { avatarAddress } from '../members/members.ts'

const longestTitle = 80
const longestBody = 240

/** Null when it has been read or taken back; for the sender it was never news. */
export function newsOfMessage(db: Database, memberId: number, messageId: number): Push | null {
  const message = db.get(
    `SELECT m.* FROM messages m
     JOIN still_unread u ON u.member_id = ? AND u.conversation_id = m.conversation_id AND u.message_id = m.id
     WHERE m.id = ? AND m.deleted_at = 0`,
    memberId,
    messageId,
  )
  if (!message) return null
  // As its receiver reads it: the client's words are about somebody else's message when it has a sender.
  const received = clientMessage(message)
  const words = kvdQxMessageUiLabel(received)
  const inGroup = received.body ? `: ${words}` : ` ${fileKind(received).object} küldött`
  return pushAbout(db, memberId, message, message.sender_id, (name) => (name ? name + inGroup : words))
}

export function newsOfReaction(db: Database, messageId: number, byId: number): Push | null {
  const message = db.get(
    `SELECT m.* FROM messages m JOIN reactions ON reactions.message_id = m.id AND reactions.member_id = ?
     WHERE m.id = ? AND m.deleted_at = 0`,
    byId,
    messageId,
  )
  if (!message) return null
  const what = aboutOwn(clientMessage(message))
  const push = pushAbout(db, message.sender_id, message, byId, (name) =>
    name ? `${name} reagált ${what}` : `Reagált ${what}`,
  )
  return push && { ...push, kind: 'reaction' }
}

/**
 * After a message was edited or taken back: the newest one that is still unread, with its words of today. One that the
 * device has not shown yet is news like any other. Null when there is none.
 */
export function newsAfterChange(db: Database, memberId: number, { id, conversation_id }: Row): Push | null {
  const unread = db.get(
    `SELECT message_id AS newest FROM still_unread WHERE member_id = ? AND conversation_id = ?
     ORDER BY message_id DESC LIMIT 1`,
    memberId,
    conversation_id,
  )
  if (!unread) return null
  const push = newsOfMessage(db, memberId, unread.newest)
  return push && unread.newest <= id ? { ...push, quiet: 1 } : push
}

/** That there is no such message any more; null when there is. `message`: as it was. */
export function newsOfRemoval(db: Database, memberId: number, message: Row): Push | null {
  if (db.get('SELECT 1 FROM messages WHERE id = ? AND deleted_at = 0', message.id)) return null
  const push = pushAbout(db, memberId, message, message.sender_id, (name) => (name && `${name}: `) + deletedWords)
  return push && { ...push, quiet: 1 }
}

/** Null when something new has come meanwhile. */
export function newsOfReading(db: Database, memberId: number, conversationId: number): Push | null {
  const place = placeIn(db, memberId, conversationId)
  const unread = 'SELECT 1 FROM still_unread WHERE member_id = ? AND conversation_id = ?'
  if (!place || db.get(unread, memberId, conversationId)) return null
  return closing(conversationId, lastMessageId(db, place), unreadMessages(db, memberId))
}

const wordless = { title: '', body: '', icon: '', url: '' }

export const closing = (conversation_id: number, message_id: number, unread: number): Push => ({
  ...wordless,
  kind: 'read',
  conversation_id,
  message_id,
  unread,
})

/** Takes the place of whatever private things the device shows. */
export const farewell: Push = {
  ...wordless,
  kind: 'signed_out',
  tag: 'signed-out',
  conversation_id: 0,
  message_id: 0,
  title: 'Pelorix',
  body: 'Ezt az eszközt kijelentkeztették.',
  url: '/chat/',
  unread: 0,
}

const clientMessage = ({ body, file, file_name, file_mime, audio_duration }: Row): Message =>
  ({ sender: 'other', body, file_url: fileAddress(file), file_name, file_mime, audio_duration }) as Message

/** The first that fits is taken, in the client's order. */
const fileKinds = [
  { fits: kvdQxIsAudioFileMessage, object: 'hangüzenetet', own: 'a hangüzenetedre' },
  { fits: kvdQxIsVideoMessage, object: 'videót', own: 'a videódra' },
  { fits: kvdQxIsGifMedia, object: 'GIF-et', own: 'a GIF-edre' },
  { fits: isPictureFile, object: 'képet', own: 'a képedre' },
  { fits: () => true, object: 'fájlt', own: 'a fájlodra' },
]

const fileKind = (message: Message) => fileKinds.find(({ fits }) => fits(message))!

function aboutOwn(message: Message): string {
  if (kvdQxParseGift(message.body)) return 'az ajándékodra'
  return message.body ? `az üzenetedre: „${message.body}”` : fileKind(message).own
}

/**
 * Null for a member who does not want to be told. `say` gets the name of the one who did it, '' where the title names
 * them already.
 */
function pushAbout(
  db: Database,
  memberId: number,
  message: Row,
  byId: number,
  say: (name: string) => string,
): Push | null {
  const member = db.get('SELECT push_mute_until, web_notify_mute_until FROM members WHERE id = ?', memberId)
  const place = placeIn(db, memberId, message.conversation_id)
  if (!member || !place || isBlocked(place)) return null
  const isNotice = place.type === 'common'
  const quietUntil = Math.max(member.push_mute_until, place.mute_until, isNotice ? member.web_notify_mute_until : 0)
  if (quietUntil > Date.now() / 1000) return null

  const by = personFor(db, memberId, byId)
  const isPrivate = place.type === 'private'
  // The site's own accounts speak for the whole conversation.
  const namesSpeaker = !isPrivate && byId > 0
  return {
    kind: isNotice ? 'web_notify' : 'msg',
    conversation_id: place.id,
    message_id: message.id,
    title: oneLine(isPrivate ? by.name : place.name, longestTitle),
    body: oneLine(say(namesSpeaker ? by.name : ''), longestBody),
    icon: by.picture,
    url: `/chat/#c=${place.id}`,
    unread: unreadMessages(db, memberId),
  }
}

/** Under the name that the member knows them by. */
function personFor(db: Database, memberId: number, personId: number): { name: string; picture: string } {
  const { name = '', avatar = '' } =
    db.get(
      `SELECT ifnull(nicknames.name, display_name) AS name, avatar FROM members
       LEFT JOIN nicknames ON nicknames.member_id = ? AND peer_id = members.id WHERE members.id = ?`,
      memberId,
      personId,
    ) ?? {}
  // Notifications show no drawings.
  return { name, picture: avatar && !avatar.endsWith('.svg') ? avatarAddress + avatar : '' }
}
