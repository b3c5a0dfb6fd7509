/**
 * What a failed answer means for the work behind it: whether that is worth keeping. Callers ask here instead of
 * comparing codes; how a failure reads, failure-words.ts tells.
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

/** Another member has signed in since the page was made. */
export const accountChanged = 'photo_account_changed'

/** The device can't read what was to be sent. A picked file may be gone, or its place out of reach. */
export const fileUnread = 'file_unread'

const codeOf = (answer: Answer, code?: string): string => String(code || answer?.err || '').toLowerCase()

/** The server never answered: keep the work for later. A given code counts before the answer's. */
export const kvdQxIsOfflineApiError = (answer: Answer, code?: string): boolean => offline.includes(codeOf(answer, code))

/** The request may have taken effect or not: send it again with the same nonce. */
export const kvdQxIsUncertainDeliveryApiError = (answer: Answer, code?: string): boolean =>
  uncertain.includes(codeOf(answer, code))
