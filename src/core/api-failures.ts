/**
 * What a failed answer means: whether its work is worth keeping, and how the failure reads. Callers ask here
 * instead of comparing codes.
 */
import type { ApiResult } from './records.ts'

type Answer = Pick<ApiResult, 'err'> | null | undefined

const offline = ['fetch_failed', 'network', 'offline']
const uncertain = ['server_timeout', 'upload_timeout', 'bad_json', 'friendship_unverified']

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

export function errText(answer: Answer): string {
  const code = answer?.err ?? ''
  return texts.get(code) ?? `API hiba: ${code}`
}
