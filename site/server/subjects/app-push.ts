/** Where the phone app can be reached, and whether pushes get there. */
import { text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Subject } from '../ground/subject.ts'
import { lastPushTo } from '../push/app-push.ts'
import { subscriptionsOf } from '../push/message-push.ts'
import { appMark } from '../push/push-delivery.ts'
import { testPush } from './push.ts'

export const appPush: Subject = {
  actions: {
    /** Every request names the app's token, so this one's is already noted. */
    native_fcm_subscribe({ db }, { caller, fields }) {
      const token = text(fields, 'token', 4096)
      const isNoted = token && db.get('SELECT 1 FROM devices WHERE id = ? AND push_token = ?', caller.deviceId, token)
      if (!isNoted) throw new Refusal('bad_token')
      return { stored: 1 }
    },
    native_fcm_diag(site, { caller }) {
      const apps = appsOf(site, caller.id)
      const pushes = apps
        .flatMap(({ endpoint }) => lastPushTo(endpoint.slice(appMark.length)) ?? [])
        .sort((one, other) => other.at - one.at)
      return {
        native_count: apps.length,
        native_enabled: 1,
        service_account_exists: 1,
        rows: pushes.map(({ status, at }) => ({
          last_http_code: status,
          last_error: status === 200 ? '' : 'unreachable',
          last_send_at: at,
        })),
        events: pushes.map(({ push, status }) => ({ event: push.kind, http_code: status, detail: push.title })),
      }
    },
    /** To the phone that asks: another one's success is no help here. */
    async native_fcm_test(site, { caller }) {
      const app = appsOf(site, caller.id).find(({ session_id }) => session_id === caller.sessionId)
      const status = app ? await site.push.delivery.sendNow(app, testPush) : 0
      return status === 200 ? { sent: 1 } : { sent: 0, err: 'not_sent' }
    },
  },
}

const appsOf = ({ db }: Site, memberId: number) =>
  subscriptionsOf(db, memberId).filter(({ endpoint }) => endpoint.startsWith(appMark))
