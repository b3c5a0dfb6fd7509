/**
 * Tells members of messages and reactions while their chat is closed, and takes back what is over. Whether somebody still
 * wants to hear of it is decided when the push goes out, since by then it may have been read.
 */
import { unreadMessages } from '../conversations/read-marks.ts'
import type { Database } from '../ground/database.ts'
import { keepNewest } from '../ground/keep-newest.ts'
import { guarded } from '../ground/report.ts'
import type { Settings } from '../ground/settings.ts'
import type { Presence, Push, PushNews, Subscription } from '../ground/site.ts'
import { createPushDelivery } from './push-delivery.ts'
import { openPushKeys } from './push-keys.ts'
import {
  closing,
  farewell,
  newsAfterChange,
  newsOfMessage,
  newsOfReaction,
  newsOfReading,
  newsOfRemoval,
} from './push-words.ts'

/** Whoever has the conversation before them on one device reads it within this time: the others keep still. */
const readingMs = 3000

/** Devices, of all members. */
const mostTold = 20_000

/** This service takes no more for a browser that has shown nothing three times. */
const showsEveryPush = 'https://web.push.apple.com/'

interface Device extends Subscription {
  session_id: number
  /** 0 for a phone that shows no notifications, as far as its app has said. */
  may_show: 0 | 1
}

export function createPushNews(db: Database, presence: Presence, settings: Settings): PushNews {
  const keys = openPushKeys(settings.dataFolder, settings.domain)
  /** Which message of which conversation a device may show, by its endpoint. */
  const told = new Map<string, Map<number, number>>()
  const delivery = createPushDelivery(keys, (endpoint) => {
    told.delete(endpoint)
    db.run('DELETE FROM push_subscriptions WHERE endpoint = ?', endpoint)
  })

  function send(memberId: number, device: Subscription, conversationId: number, compose: () => Push | null): void {
    const { endpoint, p256dh, auth } = device
    delivery.send({ endpoint, p256dh, auth }, conversationId, () => {
      // It may have waited for long: the device may be in other hands by now.
      const push = isSignedIn(db, memberId, endpoint) ? compose() : null
      if (!push) return null
      const shown = told.get(endpoint) ?? new Map<number, number>()
      if (push.kind === 'read') shown.delete(conversationId)
      else told.set(endpoint, shown.set(conversationId, push.message_id))
      keepNewest(told, mostTold)
      return push
    })
  }

  /** To all of the member's devices but those that show the conversation. */
  function tell(memberId: number, conversationId: number, compose: () => Push | null): void {
    const showing = presence.showing(memberId, conversationId)
    const sendAll = guarded('push', () => {
      for (const device of subscriptionsOf(db, memberId)) {
        if (!showing.has(String(device.session_id))) send(memberId, device, conversationId, compose)
      }
    })
    if (showing.size) setTimeout(sendAll, readingMs).unref()
    else sendAll()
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
    changed(message) {
      const { id, conversation_id } = message
      db.afterWrite(() => {
        const showing = [...told.keys()].filter((endpoint) => told.get(endpoint)?.get(conversation_id) === id)
        for (const { member_id, ...device } of usersOf(db, showing)) {
          send(member_id, device, conversation_id, () => {
            const news = newsAfterChange(db, member_id, message)
            if (news || showsAll(db, device)) return news ?? newsOfRemoval(db, member_id, message)
            return closing(conversation_id, id, unreadMessages(db, member_id))
          })
        }
      })
    },
    read(caller, conversationId) {
      for (const device of subscriptionsOf(db, caller.id)) {
        const mayShow = told.get(device.endpoint)?.delete(conversationId)
        if (!mayShow || device.session_id === caller.sessionId || showsAll(db, device)) continue
        send(caller.id, device, conversationId, () => newsOfReading(db, caller.id, conversationId))
      }
    },
    signedOut(memberId, sessionIds) {
      const devices = subscriptionsOf(db, memberId).filter(({ session_id }) => sessionIds.includes(session_id))
      db.afterWrite(() => {
        for (const { endpoint, p256dh, auth } of devices) {
          const shown = [...(told.get(endpoint) ?? [])]
          told.delete(endpoint)
          const say = (about: number, push: Push) =>
            delivery.send({ endpoint, p256dh, auth }, about, () => (usersOf(db, [endpoint]).length ? null : push))
          // What the service still keeps for a device that is off gives way to what comes about the same conversation.
          if (!endpoint.startsWith(showsEveryPush)) {
            for (const [conversation, message] of shown) say(conversation, closing(conversation, message, 0))
          }
          say(farewell.conversation_id, farewell)
        }
      })
    },
  }
}

/** Who is signed in on these devices. */
const usersOf = (db: Database, endpoints: string[]): (Subscription & { member_id: number })[] =>
  db.all(
    `SELECT member_id, endpoint, p256dh, auth FROM push_addresses
     WHERE ended = '' AND endpoint IN (SELECT value FROM json_each(?))`,
    JSON.stringify(endpoints),
  )

export const isSignedIn = (db: Database, memberId: number, endpoint: string): boolean =>
  db.get(`SELECT 1 FROM push_addresses WHERE member_id = ? AND ended = '' AND endpoint = ?`, memberId, endpoint) !==
  undefined

/** A push that only closes something would ring there, or cost the device its pushes. */
const showsAll = (db: Database, device: Subscription): boolean =>
  device.endpoint.startsWith(showsEveryPush) || mayHaveOldWorker(db, device)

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
export const subscriptionsOf = (db: Database, memberId: number): Device[] =>
  db.all(
    `SELECT endpoint, p256dh, auth, session_id, may_show FROM push_addresses WHERE member_id = ? AND ended = ''`,
    memberId,
  )
