/**
 * Keeps the log short while a member reads back through years: whatever joins at its top moves every other row, so each
 * page would cost more than the one before. Rows far from the view go and come back from the archive as the member nears
 * them: those above as any older message does (older-rows.ts), those below from here.
 */
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { page } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import { reloadMessages } from '../../core/wire/load-occasions.ts'
import { showLogEnd } from '../../message-view/log/log-end.ts'
import { endsEarlyWhile, isAtEnd, isGliding, noteScroll } from '../../message-view/log/log-place.ts'
import { isChatView, logScroll } from '../../message-view/log/log-scroll.ts'
import { followLogScroll } from '../../message-view/log/member-scroll.ts'
import { holdLog } from '../../message-view/log/steady-log.ts'
import { kvdQxOldestVisibleMessageId, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { confirmedRows, kvdQxRowOrderIdV734 } from '../../message-view/rows/row-order.ts'
import { joinRuns, kvdQxSyncDateSeparatorsV1 } from '../../message-view/times/date-separators.ts'
import { flushMessageCache, qxQueueMsgCacheFromStoreV639 } from '../../store/message-cache.ts'
import {
  allButNewest,
  kvdQxForgetMessageNodeRoot,
  kvdQxMessageRowsInRootRoot,
  rowSeams,
} from '../loading/row-release.ts'
import { kvdQxApplyLocalMessageDiffV800 } from '../opening/local-paint.ts'
import {
  isInArchive,
  kvdQxThreadHistoryOwnsV1,
  kvdQxThreadHistoryPositionV1,
  kvdQxThreadHistoryScopeV1,
  type HistoryScope,
} from './confirmed-position.ts'
import { readNewerPage, readNewestPage } from './newer-page-source.ts'
import { olderHistory, olderRowsHaveGone } from './older-history.ts'
import { followOlderHistory } from './older-rows.ts'

/** A longer log loses what is further from the view than this. */
const mostRows = 150
const keptPx = 4000
/** So near to the last row the next ones are fetched. */
const fetchPx = 2000
/** Few at a time, since they come while the member scrolls. */
const pageSize = 16
const newestRows = 96
const glideMs = 50
const tryAgainMs = 1000

interface End {
  scope: HistoryScope
  /** The rows run on up to this message; what follows it has to be read, except for what has come since. */
  last: number
  /** And the archive goes on from there up to this one. What it has beyond may lie behind a hole. */
  kept: number
  /** Nobody could tell what follows: whoever rests at the last row waits for that, and not for the newest. */
  waits?: boolean
}

let end: End | undefined
let isFetching = false

/** The log lacks messages between those that are read and the newest. */
export const endsEarly = (): boolean => end !== undefined && kvdQxThreadHistoryOwnsV1(end.scope)

/** For the next opening: the small cache holds the newest messages in one piece. */
export function cacheNewest(): void {
  const { current, msgStore } = chat
  if (!endsEarly()) qxQueueMsgCacheFromStoreV639(current, msgStore, kvdQxThreadHistoryPositionV1(current))
}

export function installLogWindow(): void {
  endsEarlyWhile(endsEarly)
  followLogScroll({ rests: trimLog })
  // Whoever scrolls on and on gives it no rest.
  followOlderHistory({ grown: trimLog })
  page.log.addEventListener('scroll', () => void (endsEarly() && continueLog()), { passive: true })
}

/** Takes out the rows far from the view that the archive is known to have. */
export function trimLog(): void {
  const { log } = page
  const rows = kvdQxMessageRowsInRootRoot(log)
  const position = kvdQxThreadHistoryPositionV1(chat.current)
  if (!position || !isChatView() || rows.length <= mostRows) return
  const mayGo = (row: MessageRow) => isInArchive(kvdQxRowOrderIdV734(row), position) && !isPlaying(row)
  const keepPlace = holdLog()
  const viewTop = log.getBoundingClientRect().top
  const places = rows.map((row) => row.getBoundingClientRect())
  const nearest = places.findIndex(({ bottom }) => bottom > viewTop - keptPx)
  const furthest = places.findIndex(({ top }) => top > viewTop + log.clientHeight + keptPx)
  // The archive goes on from a message that it has, and not from one that was refused.
  const isLink = (row: MessageRow | undefined) => isInArchive(kvdQxRowOrderIdV734(row), position)
  const cut = furthest > 0 && rowSeams(rows).find((at) => at >= furthest && isLink(rows[at - 1]))
  const beyond = cut || rows.length

  const below = rows.slice(beyond).filter(mayGo)
  if (below.length) {
    // A copy that still waits to be made would lack them.
    flushMessageCache()
    // What was missing before is missing still.
    endAfter(Math.min(kvdQxRowOrderIdV734(rows[beyond - 1]), endsEarly() ? end!.last : Infinity))
    release(below)
  }
  // Older messages are asked for from the first row up, so here it is all or none, and none while some are on their way.
  const above = allButNewest(rows, rows.length - nearest)
  if (!above.length || olderHistory.qxOlderMessagesBusy || !above.every(mayGo)) return
  release(above)
  olderRowsHaveGone()
  // The first row now has a name and a date above it.
  kvdQxSyncDateSeparatorsV1(log, false)
  keepPlace()
}

function endAfter(last: number): void {
  end = { scope: kvdQxThreadHistoryScopeV1(chat.current), last, kept: keptAfter(last) }
}

function keptAfter(last: number): number {
  const position = kvdQxThreadHistoryPositionV1(chat.current)
  return isInArchive(last, position) ? position!.lastId : Math.max(last, endsEarly() ? end!.kept : 0)
}

/** For a version that may begin further down: from then on nobody else knows how far the archive goes on from here. */
export function noteHowFarKept(): void {
  if (endsEarly()) end!.kept = keptAfter(end!.last)
}

/**
 * Rows that are to go stay under the eyes of whoever reads there: what follows them is looked at again as they read on.
 * Answers whether it is so.
 */
export function keepForReader(rows: readonly MessageRow[]): boolean {
  const { log } = page
  const last = rows.at(-1)
  if (!last || isAtEnd() || last.getBoundingClientRect().bottom <= log.getBoundingClientRect().top) return false
  endAfter(kvdQxRowOrderIdV734(last))
  void continueLog()
  return true
}

function release(rows: readonly MessageRow[]): void {
  for (const row of rows) kvdQxForgetMessageNodeRoot(row, chat.msgStore)
}

const isPlaying = (row: MessageRow): boolean =>
  [...row.querySelectorAll<HTMLMediaElement>('audio, video')].some(({ paused }) => !paused)

/** Adds the next rows when the member nears the last one; whoever was taken to the end gets the newest instead. */
async function continueLog(): Promise<void> {
  if (isFetching || !end || pxToEnd(end.last) > fetchPx) return
  isFetching = true
  // A glide to the end comes by here, and so does a drawn scroll bar: what counts is where it stops.
  while ((isGliding() || logScroll.isDrawn) && endsEarly()) await wait(glideMs)
  const goesOn = endsEarly() && (await guardAsync(() => fetchRows(end!), false))
  isFetching = false
  if (goesOn && endsEarly()) void continueLog()
}

/** Answers whether more may be missing. */
async function fetchRows(from: End): Promise<boolean> {
  const toEnd = pxToEnd(from.last)
  if (toEnd > fetchPx) return false
  const isReading = logScroll.isByMember || toEnd > 0 || (from.waits && logScroll.isHeld)
  return isReading ? addNext(from) : showNewest(from)
}

/** How far the last row of those that run on lies below the view. */
function pxToEnd(last: number): number {
  const { log } = page
  const row = kvdQxMessageRowsInRootRoot(log).findLast((other) => kvdQxRowOrderIdV734(other) <= last)
  return Math.floor((row?.getBoundingClientRect().bottom ?? 0) - log.getBoundingClientRect().bottom)
}

/** Neither the device nor the server could say what is missing. */
const tryAgain = (): Promise<boolean> => wait(tryAgainMs).then(() => true)

async function addNext(from: End): Promise<boolean> {
  const { scope, last } = from
  const messages = await readNewerPage(scope.cid, last, keptAfter(last), pageSize)
  if (!kvdQxThreadHistoryOwnsV1(scope)) return false
  if (!messages) {
    // What has come since would seem to follow. It comes again in its turn.
    release(confirmedRows().filter((row) => kvdQxRowOrderIdV734(row) > last))
    from.waits = true
    return tryAgain()
  }
  const missing = messages.filter(({ id }) => !chat.msgStore.has(String(id)))
  kvdQxApplyLocalMessageDiffV800(scope.cid, missing, true)
  joinRuns()
  const reached = num(messages.at(-1)?.id)
  const newest = Math.max(chat.lastId, kvdQxThreadHistoryPositionV1(scope.cid)?.lastId ?? Infinity)
  if (reached && reached < newest) endAfter(reached)
  else reachNewest(scope)
  return true
}

/** The server may have spoken of the newest messages alone while the member read further up. */
function reachNewest({ cid }: HistoryScope): void {
  end = undefined
  // Who has come to the last row is now at the end.
  noteScroll()
  const confirmed = num(kvdQxThreadHistoryPositionV1(cid)?.floor)
  if (kvdQxOldestVisibleMessageId() < confirmed) void guardAsync(reloadMessages)
}

async function showNewest({ scope, last }: End): Promise<boolean> {
  const newest = await readNewestPage(scope.cid, newestRows)
  if (!kvdQxThreadHistoryOwnsV1(scope)) return false
  if (!newest) return tryAgain()
  end = undefined
  olderRowsHaveGone()
  release(kvdQxMessageRowsInRootRoot(page.log).filter((row) => kvdQxRowOrderIdV734(row) <= last))
  kvdQxApplyLocalMessageDiffV800(scope.cid, newest, true)
  // Who went to the last row seemed to read there as long as more followed.
  showLogEnd()
  return false
}
