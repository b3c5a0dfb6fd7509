/**
 * Tells members of messages and reactions while their chat is closed: who hears of what, and in which words. Whether
 * somebody still wants to hear of it is decided when the push goes out, since by then it may have been read.
 */
import { kvdQxParseGift } from '../../../src/appearance/gift-messages.ts'
import {
  isPictureFile,
  kvdQxIsAudioFileMessage,
  kvdQxIsGifMedia,
  kvdQxIsVideoMessage,
} from '../../../src/core/model/message-kinds.ts'
import type { Message } from '../../../src/core/records.ts'
import { kvdQxMessageUiLabel } from '../../../src/message-view/rows/message-label.ts'
import { isBlocked, lastMessageId, placeIn } from '../conversations/conversation-access.ts'
import { fileAddress } from '../conversations/message-records.ts'
import { oneLine } from '../conversations/message-text.ts'
import type { Database, Row } from '../ground/database.ts'
import { guarded } from '../ground/report.ts'
import type { Settings } from '../ground/settings.ts'
import type { Presence, Push, PushNews, Subscription } from '../ground/site.ts'
import { avatarAddress } from '../members/members.ts'
import { createPushDelivery } from './push-delivery.ts'
import { openPushKeys } from './push-keys.ts'

/** Whoever has the conversation before them on one device reads it within this time: the others keep still. */
const readingMs = 3000

/** This service takes no more for a browser that has shown nothing three times. */
const showsEveryPush = 'https://web.push.apple.com/'

const longestTitle = 80
const longestBody = 240

export function createPushNews(db: Database, presence: Presence, settings: Settings): PushNews {
  const keys = openPushKeys(settings.dataFolder, settings.domain)
  const delivery = createPushDelivery(keys, (endpoint) =>
    db.run('DELETE FROM push_subscriptions WHERE endpoint = ?', endpoint),
  )

  /** Which device may show a notification of which conversation. */
  const told = new Set<string>()
  const toldKey = ({ endpoint }: Subscription, conversationId: number) => `${conversationId} ${endpoint}`

  /** To all of the member's devices but those that show the conversation. */
  function tell(memberId: number, conversationId: number, compose: () => Push | null): void {
    const showing = presence.showing(memberId, conversationId)
    const send = guarded('push', () => {
      for (const { session_id, ...device } of subscriptionsOf(db, memberId)) {
        if (showing.has(String(session_id))) continue
        delivery.send(device, conversationId, () => {
          const push = compose()
          if (push) told.add(toldKey(device, conversationId))
          return push
        })
      }
    })
    if (showing.size) setTimeout(send, readingMs).unref()
    else send()
  }

  return {
    publicKey: keys.publicKey,
    delivery,
    message(conversationId, messageId) {
      db.afterWrite(() => {
        const receivers = db.all(
          `SELECT member_id AS id FROM participants p WHERE conversation_id = ?
           AND (EXISTS (SELECT 1 FROM push_subscriptions s WHERE s.member_id = p.member_id)
             OR EXISTS (SELECT 1 FROM devices d WHERE d.member_id = p.member_id AND push_token <> ''))`,
          conversationId,
        )
        for (const { id } of receivers) tell(id, conversationId, () => newsOfMessage(db, id, messageId))
      })
    },
    reaction(message, memberId) {
      if (message.sender_id === memberId) return
      db.afterWrite(() =>
        tell(message.sender_id, message.conversation_id, () => newsOfReaction(db, message.id, memberId)),
      )
    },
    read(caller, conversationId) {
      for (const { session_id, ...device } of subscriptionsOf(db, caller.id)) {
        const mayShow = told.delete(toldKey(device, conversationId))
        if (!mayShow || session_id === caller.sessionId || device.endpoint.startsWith(showsEveryPush)) continue
        if (mayHaveOldWorker(db, device)) continue
        delivery.send(device, conversationId, () => readNews(db, caller.id, conversationId))
      }
    },
  }
}

/**
 * Nobody has opened the chat there since the start, which may have been that of a new release. Workers of older ones show
 * every push, so that the phone would ring with an empty notification.
 */
const mayHaveOldWorker = (db: Database, { endpoint }: Subscription): boolean =>
  db.get(
    'SELECT 1 FROM push_subscriptions WHERE endpoint = ? AND used_at < ?',
    endpoint,
    Math.floor(db.openedAt / 1000),
  ) !== undefined

/** Of devices that are signed in. */
export const subscriptionsOf = (db: Database, memberId: number): (Subscription & { session_id: number })[] =>
  db.all(`SELECT endpoint, p256dh, auth, session_id FROM push_addresses WHERE member_id = ? AND ended = ''`, memberId)

/** Null when it has been read or taken back; for the sender it was never news. */
function newsOfMessage(db: Database, memberId: number, messageId: number): Push | null {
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

function newsOfReaction(db: Database, messageId: number, byId: number): Push | null {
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

/** Null when something new has come meanwhile. */
function readNews(db: Database, memberId: number, conversationId: number): Push | null {
  const place = placeIn(db, memberId, conversationId)
  const unread = 'SELECT 1 FROM still_unread WHERE member_id = ? AND conversation_id = ?'
  if (!place || db.get(unread, memberId, conversationId)) return null
  return {
    kind: 'read',
    conversation_id: conversationId,
    message_id: lastMessageId(db, place),
    title: '',
    body: '',
    icon: '',
    url: '',
    unread: unreadMessages(db, memberId),
  }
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

export const unreadMessages = (db: Database, memberId: number): number =>
  db.get('SELECT count(*) AS count FROM still_unread WHERE member_id = ?', memberId)?.count ?? 0
