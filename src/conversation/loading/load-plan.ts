/** What one load asks the server for: only what is new, the newest page as a whole, or the page after the last one. */
import type { LoadOptions } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxThreadHistoryRequestV1, type HistoryRequest } from '../history/server-check.ts'
import { kvdQxCanMarkRead } from '../reading/read-active.ts'
import { loadAgainAfterThis, takeNextPage } from './load-turns.ts'

const pageSize = { narrow: 40, wide: 56 }

export interface Load {
  conversation: number
  /** The log is to be placed anew afterwards. */
  scroll: boolean
  /** Asks for a whole page. */
  full: boolean
  /** The first load after an opening. */
  opens: boolean
  /** Leaves out who saw the messages and who reacted. */
  lean: boolean
  /** Goes on where another load ended, or where a message was sent. */
  continues: boolean
  /** The newest id that is asked for, 0 for no limit. */
  ceiling: number
  /** In ms. */
  askedAt: number
  request: HistoryRequest
}

export function planLoad(scroll: boolean, full: boolean, options: LoadOptions): Load {
  const { openInitial: opens = false, leanOpen: lean = false, afterOverride, tailDrain = false } = options
  const conversation = chat.current
  const next = opens || afterOverride !== undefined ? undefined : takeNextPage(conversation)
  if (next && full) loadAgainAfterThis(scroll, full)
  const whole = full && !next
  const after = whole ? 0 : Math.max(0, next?.after ?? afterOverride ?? chat.lastId)
  const continues = tailDrain || next !== undefined
  const ceiling = next?.ceiling ?? 0
  const request = kvdQxThreadHistoryRequestV1(conversation, after, { tailDrain: continues, snapshotCeiling: ceiling })
  return { conversation, scroll, full: whole, opens, lean, continues, ceiling, askedAt: Date.now(), request }
}

export function addressOf({ conversation, full, opens, lean, ceiling, request }: Load): string {
  const isNarrow = matchMedia('(max-width: 720px)').matches
  const fields = [
    `conversation_id=${conversation}`,
    `after=${request.after}`,
    `limit=${isNarrow ? pageSize.narrow : pageSize.wide}`,
    `mark_read=${!ceiling && kvdQxCanMarkRead(conversation) ? 1 : 0}`,
    opens && full && 'open_anchor=1',
    ceiling > 0 && `snapshot_ceiling=${ceiling}`,
    lean && 'lean=1',
  ]
  return `messages&${fields.filter(Boolean).join('&')}${request.query}`
}
