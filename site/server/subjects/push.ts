/** Where members want to be told of messages while the chat is closed, and when they want their peace. */
import { forEver, placeOf } from '../conversations/conversation-access.ts'
import { atMost } from '../ground/at-most.ts'
import { nowSeconds } from '../ground/clock.ts'
import { flag, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Push } from '../ground/site.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { setOwn } from '../members/members.ts'
import { subscriptionsOf } from '../push/message-push.ts'
import { appMark, isPushEndpoint, isTaken } from '../push/push-delivery.ts'
import { isBrowserKeys } from '../push/push-encryption.ts'

/** The devices of one member; an older one gives way. */
const mostSubscriptions = 20

/** From the site itself, about no conversation. */
export const localPush = (body: string): Push => ({
  kind: 'local',
  conversation_id: 0,
  message_id: 0,
  title: 'Pelorix',
  body,
  icon: '',
  url: '/chat/',
  unread: 0,
})

export const testPush = localPush('Az értesítések működnek ezen az eszközön.')

export const push: Subject = {
  migrations: [
    // session_id: the one that has used it last, so that nobody is told of what they have before them.
    `CREATE TABLE push_subscriptions (
      endpoint TEXT PRIMARY KEY,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      session_id INTEGER NOT NULL REFERENCES sessions ON DELETE CASCADE,
      p256dh TEXT NOT NULL,
      auth TEXT NOT NULL,
      used_at INTEGER NOT NULL
    )`,
    `CREATE INDEX push_subscriptions_of_member ON push_subscriptions (member_id)`,
    `CREATE INDEX push_subscriptions_of_session ON push_subscriptions (session_id)`,
    // A phone app belongs to the session that used it last.
    `CREATE VIEW push_addresses AS
      SELECT p.member_id, session_id, ended, endpoint, p256dh, auth
      FROM push_subscriptions p JOIN sessions ON sessions.id = session_id
      UNION ALL
      SELECT d.member_id, s.id, ended, 'app:' || push_token, '', ''
      FROM devices d JOIN sessions s ON s.id = (SELECT max(id) FROM sessions WHERE device_id = d.id)
      WHERE push_token <> ''`,
    // What the phone app says with its requests: '0' when its phone shows no notifications, '' when it does not say.
    `ALTER TABLE devices ADD COLUMN may_notify TEXT NOT NULL DEFAULT ''`,
    'DROP VIEW push_addresses',
    // may_show: whoever must know that a member was told counts only these. Browsers end the subscription themselves.
    `CREATE VIEW push_addresses AS
      SELECT p.member_id, session_id, ended, endpoint, p256dh, auth, 1 AS may_show
      FROM push_subscriptions p JOIN sessions ON sessions.id = session_id
      UNION ALL
      SELECT d.member_id, s.id, ended, 'app:' || push_token, '', '', may_notify <> '0'
      FROM devices d JOIN sessions s ON s.id = (SELECT max(id) FROM sessions WHERE device_id = d.id)
      WHERE push_token <> ''`,
  ],

  actions: {
    push_vapid_public: (site) => ({ publicKey: site.push.publicKey, web_enabled: 1 }),
    push_subscribe: subscribe,
    push_unsubscribe({ db }, { caller, fields }) {
      db.run('DELETE FROM push_subscriptions WHERE member_id = ? AND endpoint = ?', caller.id, text(fields, 'endpoint'))
      return {}
    },
    /** Of the browser that asks: another device's subscription is no help here. */
    push_status({ db }, { caller }) {
      const count = subscriptionsOf(db, caller.id).filter(({ session_id }) => session_id === caller.sessionId).length
      return { web_can_subscribe: 1, web_enabled: 1, enabled: count ? 1 : 0, count }
    },
    push_test: sendTest,

    push_mute_set(site, { caller, fields }) {
      const push_mute_until = endOfMute(int(fields, 'hours'))
      setOwn(site, caller.id, 'push_mute_until', push_mute_until)
      return { push_mute_until }
    },
    conversation_push_mute_set(site, { caller, fields }) {
      const { id } = placeOf(site, caller, int(fields, 'conversation_id'))
      const until = endOfMute(int(fields, 'hours'))
      site.db.write(() => {
        site.db.run(
          'UPDATE participants SET mute_until = ? WHERE conversation_id = ? AND member_id = ?',
          until,
          id,
          caller.id,
        )
        site.hub.announce({ kind: 'state', cid: id }, [caller.id])
      })
      return { conversation_id: id, conversation_push_mute_until: until }
    },
    web_notify_mute_set(site, { caller, fields }) {
      const web_notify_mute_until = flag(fields, 'mute') ? forEver : 0
      setOwn(site, caller.id, 'web_notify_mute_until', web_notify_mute_until)
      return { web_notify_mute_until }
    },
  },
}

const endOfMute = (hours: number): number => (hours ? Math.min(nowSeconds() + hours * 3600, forEver) : 0)

/** The site asks each of them for each message, and some never answer. */
const mayAddBrowser = atMost(100, 86_400_000)

/** A browser has one subscription, whoever is signed in there: the newest to send it gets the pushes. */
function subscribe({ db }: Site, { caller, fields }: Request): Answer {
  const sub = Object(fields.sub) as Record<string, unknown>
  const endpoint = text(sub, 'endpoint')
  const keys = Object(sub.keys) as Record<string, unknown>
  const browserKeys = { p256dh: text(keys, 'p256dh'), auth: text(keys, 'auth') }
  if (!isPushEndpoint(endpoint) || !isBrowserKeys(browserKeys)) throw new Refusal('bad_request')
  const isKnown = db.get('SELECT 1 FROM push_subscriptions WHERE endpoint = ?', endpoint)
  if (!isKnown && !mayAddBrowser(caller.id)) throw new Refusal('db_busy')
  db.write(() => {
    db.run(
      'INSERT OR REPLACE INTO push_subscriptions VALUES (?, ?, ?, ?, ?, ?)',
      endpoint,
      caller.id,
      caller.sessionId,
      browserKeys.p256dh,
      browserKeys.auth,
      nowSeconds(),
    )
    db.run(
      `DELETE FROM push_subscriptions WHERE member_id = ?1 AND endpoint NOT IN (
         SELECT endpoint FROM push_subscriptions WHERE member_id = ?1 ORDER BY used_at DESC, rowid DESC LIMIT ?2)`,
      caller.id,
      mostSubscriptions,
    )
  })
  return { stored: 1 }
}

/** Each goes to all of a member's browsers, and some services never answer. */
const mayTest = atMost(10, 60_000)

async function sendTest({ db, push }: Site, { caller, fields }: Request): Promise<Answer> {
  if (!mayTest(caller.id)) throw new Refusal('db_busy')
  const endpoint = text(fields, 'endpoint')
  const browsers = subscriptionsOf(db, caller.id).filter((device) => !device.endpoint.startsWith(appMark))
  const devices = browsers.filter((browser) => !endpoint || browser.endpoint === endpoint)
  const statuses = await Promise.all(devices.map((device) => push.delivery.sendNow(device, testPush)))
  const sent = statuses.filter(isTaken).length
  return { sent, web_last_status: statuses.at(-1) ?? 0, ...(!sent && { err: 'not_sent' }) }
}
