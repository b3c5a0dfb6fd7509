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
const [mostBytes, mostLongMessages] = [500_000, 20]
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
    hasMoreBefore: isAny(db, place, { below: first }),
    hasMoreAfter: isAny(db, place, { above: last, below: ceiling + 1 }),
  }
}

const limitOf = (fields: Fields) => Math.min(int(fields, 'limit') || usualPage, mostMessages)

function plainRows(db: Database, place: Place, fields: Fields, ceiling: number): Row[] {
  const above = int(fields, 'after')
  const range = { above, below: int(fields, 'before') || ceiling + 1, limit: limitOf(fields) }
  return (above ? oldestOf(db, place, range) : newestOf(db, place, range)).rows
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
  const { rows, isCut } = oldestOf(db, place, { above, limit: mostMessages })
  return isCut ? null : { rows, mode: 'delta' }
}

/** From the lowest message that the client shows, or that it needs, to the newest. */
function wholePage(db: Database, place: Place, fields: Fields, firstUnread: number): Content {
  const mode = int(fields, 'after') ? 'reconcile' : 'snapshot'
  const floor = int(fields, 'content_floor')
  const lowestUnread = firstUnread && lowestOfNewest(db, place, { below: firstUnread + 1, limit: messagesAboveUnread })
  const lowestShown = floor || lowestOfNewest(db, place, { limit: limitOf(fields) })
  const lowest = lowestUnread ? Math.min(lowestShown, lowestUnread) : lowestShown
  const all = oldestOf(db, place, { above: lowest - 1, limit: mostMessages })
  if (!all.isCut) return { mode, rows: all.rows, floor: floor && lowest }

  const { rows } = newestOf(db, place, { limit: mostMessages })
  const holdsUnread = !firstUnread || rows[0]!.id <= firstUnread
  return { mode, rows: holdsUnread ? rows : oldestOf(db, place, { above: lowestUnread - 1, limit: mostMessages }).rows }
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

/** `isCut`: there are more. Texts are only read once their lengths tell how many the page may hold. */
const rowsOf =
  (direction: 'ASC' | 'DESC') =>
  (db: Database, place: Place, range: Range): { rows: Row[]; isCut: boolean } => {
    const values = valuesOf(place, { ...range, limit: range.limit + 1 })
    const found = db.all(query('id, octet_length(body) AS length', direction), ...values)
    const bytes = found.reduce((sum, { length }) => sum + length, 0)
    const ids = found.slice(0, bytes > mostBytes ? Math.min(mostLongMessages, range.limit) : range.limit)
    const rows = db.all(
      'SELECT * FROM messages WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id',
      JSON.stringify(ids.map(({ id }) => id)),
    )
    return { rows, isCut: found.length > ids.length }
  }

/** Of what lies between. */
const oldestOf = rowsOf('ASC')
const newestOf = rowsOf('DESC')

const isAny = (db: Database, place: Place, range: Omit<Range, 'limit'>): boolean =>
  db.get(query('id', 'ASC'), ...valuesOf(place, { ...range, limit: 1 })) !== undefined

/** 0 when there are none. */
export const lowestOfNewest = (db: Database, place: Place, range: Range): number =>
  db.get(`SELECT min(id) AS id FROM (${query('id', 'DESC')})`, ...valuesOf(place, range))?.id ?? 0
