/**
 * What a failed answer means: whether its work is worth keeping, and how the failure reads. Callers ask here
 * instead of comparing codes.
 */
import type { ApiResult } from '../records.ts'

type Answer = Pick<ApiResult, 'err'> | null | undefined

const offline = ['fetch_failed', 'network', 'offline']
const uncertain = ['server_timeout', 'upload_timeout', 'bad_json', 'friendship_unverified']

/** The site has ended the session. */
export const sessionEndings = [
  'session_revoked',
  'session_expired',
  'login_required',
  'admin_removed',
  'new_device_session_untrusted',
]

const texts = new Map([
  ['bad_login', 'Rossz ideiglenes kód.'],
  ['weak_password', 'Az új jelszó legyen legalább 6 karakter.'],
  ['write_failed', 'Nem sikerült menteni az extra_admins.json fájlt.'],
  ['turnstile_required', 'Cloudflare robot ellenőrzés kell.'],
  ['turnstile_failed', 'Cloudflare robot ellenőrzés sikertelen. Próbáld újra.'],
])

const codeOf = (answer: Answer, code?: string): string => String(code || answer?.err || '').toLowerCase()

/** The server never answered: keep the work for later. A given code counts before the answer's. */
export const kvdQxIsOfflineApiError = (answer: Answer, code?: string): boolean => offline.includes(codeOf(answer, code))

/** The request may have taken effect or not: send it again with the same nonce. */
export const kvdQxIsUncertainDeliveryApiError = (answer: Answer, code?: string): boolean =>
  uncertain.includes(codeOf(answer, code))

const longestDetail = 180

/** The part of an alert that says what went wrong. */
export const reasonOf = ({ err, detail }: ApiResult, unknown = 'hiba'): string =>
  [err || unknown, detail].filter(Boolean).join(' — ')

/** Why the chat can't show something. A page that a proxy sent in place of the answer tells members nothing. */
export const failureReason = ({ err, detail = '' }: ApiResult): string =>
  reasonOf({ ok: false, err, detail: /^\s*</.test(detail) ? '' : detail.slice(0, longestDetail) }, 'ismeretlen')

export function errText(answer: Answer): string {
  const code = answer?.err ?? ''
  return texts.get(code) ?? `API hiba: ${code}`
}
