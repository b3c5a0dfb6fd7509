/** What the server answers to a sent message, and what that means for it. */
import type { ApiResult, Message } from '../../core/records.ts'
import {
  accountChanged,
  kvdQxIsOfflineApiError,
  kvdQxIsUncertainDeliveryApiError,
  sessionEndings,
} from '../../core/wire/api-failures.ts'

export type SendAnswer = ApiResult & {
  /** What the server has stored. */
  message?: Message
  link_preview_pending?: unknown
  /** The message has been deleted since; `message` is its marker, if the member still sees one. */
  duplicate_deleted?: unknown
}

/**
 * sent: the server has it. offline: it never arrived. uncertain: it may have arrived, or may at the next attempt.
 * refused: it never will.
 */
type Verdict = 'sent' | 'offline' | 'uncertain' | 'refused'

/** Refusals that pass, though not with the network's return: the server recovers, the writer signs in again. */
export const passingRefusals = ['server_error', 'db_busy', accountChanged]

/** The site has no room for files: what the device keeps can wait for it. */
export const noRoom = 'disk_full'

export function verdictOf(answer: ApiResult): Verdict {
  if (answer.ok) return 'sent'
  if (kvdQxIsOfflineApiError(answer)) return 'offline'
  const passes = answer.retry || [...sessionEndings, ...passingRefusals].includes(answer.err ?? '')
  return passes || kvdQxIsUncertainDeliveryApiError(answer) ? 'uncertain' : 'refused'
}
