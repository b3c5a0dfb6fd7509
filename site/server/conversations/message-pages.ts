/**
 * Decides which messages one answer holds. A client that names the version it has gets only what was added since, as
 * long as nothing else changed; every other one gets a whole page without holes, down to what it has on screen.
 */
import type { Database, Row } from '../ground/database.ts'
import { flag, int, text } from '../ground/fields.ts'
import type { Place } from './conversation-access.ts'
import { stillThere } from './message-access.ts'

interface MessagePage {
  /** Ascending. */
  rows: Row[]
  /** How the client has to take it; a plain page has none. */
  mode?: 'delta' | 'reconcile' | 'snapshot'
  /** The page holds everything from this id on; 0 or none: from its first message on. */
  floor?: number
  hasMoreBefore: boolean
  hasMoreAfter: boolean
}

/** A complete page never holds more. */
const mostMessages = 400
/**
 * No page has so many when they are longer than those of the message box: browsers lay out four million letters for seconds,
 * and the site reads them for as long as it answers ten others.
 */
const [mostLetters, mostLongMessages] = [500_000, 20]
const usualPage = 56
/** With the first unread message, so that an opening shows what came before it. */
const messagesAboveUnread = 8
const newestPossible = Number.MAX_SAFE_INTEGER - 1

type Fields = Record<string, unknown>

/** The version of the conversation that the client has, as its content key named it. */
export function heldVersion(fields: Fields): { revision: number; cutoff: number } | null {
  const [, revision, cutoff] = /^m:(\d{1,15}):c:(\d{1,15})$/.exec(text(fields, 'content_base')) ?? []
  return revision ? { revision: Number(revision), cutoff: Number(cutoff) } : null
}

type Content = Pick<MessagePage, 'rows' | 'mode' | 'floor'>

/** `firstUnread` is 0 unless the page has to hold it. */
export function messagePage(db: Database, place: Place, fields: Fields, firstUnread: number): MessagePage {
  const after = int(fields, 'after')
  const ceiling = int(fields, 'snapshot_ceiling') || newestPossible
  const isPlain = !flag(fields, 'content_sync') || flag(fields, 'content_tail') || ceiling < newestPossible
  const page = isPlain
    ? { rows: plainRows(db, place, fields, ceiling) }
    : (addedSince(db, place, fields) ?? wholePage(db, place, fields, firstUnread))
  const first = page.rows[0]?.id ?? (int(fields, 'before') || after + 1)
  const last = page.rows.at(-1)?.id ?? after
  return {
    ...page,
    hasMoreBefore: rowsBetween(db, place, { below: first, limit: 1 }).length > 0,
    hasMoreAfter: rowsBetween(db, place, { above: last, below: ceiling + 1, limit: 1 }).length > 0,
  }
}

const limitOf = (fields: Fields) => Math.min(int(fields, 'limit') || usualPage, mostMessages)

function plainRows(db: Database, place: Place, fields: Fields, ceiling: number): Row[] {
  const above = int(fields, 'after')
  const range = { above, below: int(fields, 'before') || ceiling + 1, limit: limitOf(fields) }
  const limit = mostOf(db, place, range, above ? 'ASC' : 'DESC')
  return above ? rowsBetween(db, place, { ...range, limit }) : newestRows(db, place, { ...range, limit })
}

/**
 * All that was added to what the client has; null when something else changed since, when it names no version that this
 * conversation ever had, and when it is too much.
 */
function addedSince(db: Database, place: Place, fields: Fields): Content | null {
  const after = int(fields, 'after')
  const held = heldVersion(fields)
  const isSame =
    held?.cutoff === place.cleared_last_id && held.revision >= place.plain_rev && held.revision <= place.rev
  if (!after || !isSame) return null
  // Messages that the client got by other ways may have a hole before them.
  const above = Math.min(after, int(fields, 'content_base_id'))
  const limit = mostOf(db, place, { above, limit: mostMessages })
  const rows = rowsBetween(db, place, { above, limit: limit + 1 })
  return rows.length > limit ? null : { rows, mode: 'delta' }
}

/** From the lowest message that the client shows, or that it needs, to the newest. */
function wholePage(db: Database, place: Place, fields: Fields, firstUnread: number): Content {
  const mode = int(fields, 'after') ? 'reconcile' : 'snapshot'
  const floor = int(fields, 'content_floor')
  const lowestUnread = firstUnread && lowestOfNewest(db, place, { below: firstUnread + 1, limit: messagesAboveUnread })
  const lowestShown = floor || lowestOfNewest(db, place, { limit: limitOf(fields) })
  const lowest = lowestUnread ? Math.min(lowestShown, lowestUnread) : lowestShown
  const limit = mostOf(db, place, { above: lowest - 1, limit: mostMessages })
  const rows = rowsBetween(db, place, { above: lowest - 1, limit: limit + 1 })
  if (rows.length <= limit) return { mode, rows, floor: floor && lowest }

  const newest = newestRows(db, place, { limit })
  const holdsUnread = !firstUnread || newest[0]!.id <= firstUnread
  return { mode, rows: holdsUnread ? newest : rowsBetween(db, place, { above: lowestUnread - 1, limit }) }
}

interface Range {
  above?: number
  below?: number
  limit: number
}

const query = (columns: string, direction: 'ASC' | 'DESC') =>
  `SELECT ${columns} FROM messages m
   WHERE conversation_id = ? AND id > ? AND id < ? AND ${stillThere} ORDER BY id ${direction} LIMIT ?`

const valuesOf = (place: Place, { above = 0, below = newestPossible + 1, limit }: Range) =>
  [place.id, Math.max(above, place.cleared_last_id), below, place.member_id, limit] as const

/** How many of the range's limit a page may hold. Their lengths are known without reading them. */
function mostOf(db: Database, place: Place, range: Range, direction: 'ASC' | 'DESC' = 'ASC'): number {
  const lengths = query('octet_length(body) AS length', direction)
  const { letters } = db.get(`SELECT sum(length) AS letters FROM (${lengths})`, ...valuesOf(place, range))!
  return letters > mostLetters ? Math.min(mostLongMessages, range.limit) : range.limit
}

/** The oldest of what lies between. */
const rowsBetween = (db: Database, place: Place, range: Range): Row[] =>
  db.all(query('*', 'ASC'), ...valuesOf(place, range))

const newestRows = (db: Database, place: Place, range: Range): Row[] =>
  db.all(query('*', 'DESC'), ...valuesOf(place, range)).reverse()

/** 0 when there are none. */
export const lowestOfNewest = (db: Database, place: Place, range: Range): number =>
  db.get(`SELECT min(id) AS id FROM (${query('id', 'DESC')})`, ...valuesOf(place, range))?.id ?? 0
