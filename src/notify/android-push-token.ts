/** Tells the site under which push token the phone app can be reached, and again now and then. */
import { sinceMs } from '../core/clock.ts'
import { appFact } from '../core/device/android-app.ts'
import { isToken } from '../core/device/push-token.ts'
import type { ApiResult } from '../core/records.ts'
import { api } from '../core/wire/transport.ts'

const storedForMs = 6 * 3_600_000
const tryAgainAfterMs = 15_000

let last = { token: '', at: 0, isStored: false, answer: Promise.resolve<ApiResult>({ ok: false }) }

/** Callers that come soon after one another share a request and its answer. */
export async function kvdQxSaveNativeFcmToken(token: string): Promise<ApiResult> {
  if (!isToken(token)) return { ok: false, err: 'bad_token' }
  const age = sinceMs(last.at)
  if (token === last.token && age < (last.isStored ? storedForMs : tryAgainAfterMs)) return last.answer
  const answer = api('native_fcm_subscribe', {
    token,
    fcm_token: token,
    platform: 'android',
    app_version: appFact('appVersion'),
    device_name: appFact('deviceName'),
  })
  const mine = { token, at: Date.now(), isStored: false, answer }
  last = mine
  mine.isStored = (await answer).stored === 1
  return answer
}
