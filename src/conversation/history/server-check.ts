/**
 * What a load of messages asks for so that the server can tell what the device lacks, and what its answer then confirms.
 * The loading itself stands in load-messages.ts. A confirmed position (confirmed-position.ts) spares most loads, and
 * lets the archive answer for the past.
 */
import type { LoadOptions } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import type { ApiResult, Message } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'
import { isAtEnd } from '../../message-view/log/log-place.ts'
import { kvdQxNativeScrollingV733 } from '../../message-view/log/log-scroll.ts'
import { groupItemIds, kvdQxOldestVisibleMessageId } from '../../message-view/rows/row-lookup.ts'
import { confirmedRows, kvdQxRowOrderIdV734 } from '../../message-view/rows/row-order.ts'
import { kvdQxArchivePutManyV741, type PutOptions } from '../../store/archive-put.ts'
import {
  kvdQxSameHistoryVisibilityV1,
  kvdQxThreadHistoryKeyV1,
  kvdQxThreadHistoryVersionV1,
  type HistoryPosition,
} from '../../store/history-record.ts'
import { loadAgainAfterThis, messageLoad } from '../loading/load-turns.ts'
import { forgetMessages, idsOfRow } from '../loading/row-release.ts'
import {
  clearCutoff,
  kvdQxThreadHistoryOwnsV1,
  kvdQxThreadHistoryPositionV1,
  kvdQxThreadHistoryScopeV1,
  verified,
  type HistoryScope,
} from './confirmed-position.ts'
import { cacheNewest, endsEarly, keepForReader, noteHowFarKept, trimLog } from './log-window.ts'
import { olderRowsHaveGone } from './older-history.ts'
import { kvdQxFillShortThreadHistoryV1 } from './older-rows.ts'
import { kvdQxAndroidEnsureHistoryScrollableV833 } from './phone-app-log.ts'

export interface HistoryRequest {
  /** The id to load after. */
  after: number
  /** Ends the request; begins with "&". */
  query: string
  /** To be tested when the answer comes. */
  scope: HistoryScope
  /** Goes on with a load that has not reached the newest message yet. */
  tail: boolean
  position?: HistoryPosition
  previousLastId: number
}

export function kvdQxThreadHistoryRequestV1(
  conversation: number,
  wantedAfter: number,
  options: LoadOptions = {},
): HistoryRequest {
  const position = kvdQxThreadHistoryPositionV1(conversation)
  const tail = Boolean(options.tailDrain && verified.kvdQxHistoryOpeningPageV1)
  // What came since the last confirmed message is looked at again, except where a load only goes on.
  const again = wantedAfter > 0 && position && !options.tailDrain && !options.snapshotCeiling
  const after = again ? Math.min(wantedAfter, position.lastId) : wantedAfter
  const oldest = kvdQxOldestVisibleMessageId()
  const fields = [
    'content_sync=1',
    position && after > 0 && `content_base=${encodeURIComponent(position.key)}&content_base_id=${position.lastId}`,
    tail && 'content_tail=1',
    oldest > 0 && `content_floor=${oldest}`,
  ]
  return {
    after,
    query: `&${fields.filter(Boolean).join('&')}`,
    scope: kvdQxThreadHistoryScopeV1(conversation),
    tail,
    position,
    previousLastId: chat.lastId,
  }
}

const messagesIn = (answer: ApiResult): Message[] =>
  Array.isArray(answer.messages) ? (answer.messages as Message[]) : []

/**
 * Takes rows out that a full answer does not speak of and nobody vouches for any more. Not from under the eyes of a
 * member who reads far up: the log makes up for it when they are back at its end.
 */
export function kvdQxExpireUnverifiedRowsV1({ position }: HistoryRequest, answer: ApiResult): void {
  const messages = messagesIn(answer)
  const first = num(messages[0]?.id)
  if (first <= 0 || num(answer.content_floor) > 0) return
  if (endsEarly()) return noteHowFarKept()
  const rows = confirmedRows()
  const floor = num(position?.floor)
  let from = 0
  if (answer.has_more_before && !rows.some(isAmong(messages))) from = first
  else if (position && position.key !== kvdQxThreadHistoryVersionV1(answer)) {
    const isJudged = floor > 0 || answer.content_mode === 'reconcile'
    if (isJudged && !answer.has_more_after) from = first
  } else if (answer.has_more_before) from = Math.min(first, floor)
  const expired = rows
    .flatMap(idsOfRow)
    .map(num)
    .filter((id) => id > 0 && id < from)
  if (!expired.length || keepForReader(rows.filter((row) => kvdQxRowOrderIdV734(row) < from))) return
  forgetMessages(new Set(expired))
  olderRowsHaveGone()
}

function isAmong(messages: readonly Message[]): (row: HTMLElement) => boolean {
  const ids = new Set(messages.map(({ id }) => num(id)))
  return (row) => [num(row.dataset.mid), ...groupItemIds(row)].some((id) => ids.has(id))
}

/** Notes what an applied answer confirms, and keeps its messages on the device. */
export function kvdQxThreadHistorySaveV1(
  request: HistoryRequest,
  answer: ApiResult,
  full: boolean,
  applied: readonly Message[],
  removedIds: readonly number[],
): void {
  const { scope, position } = request
  if (!kvdQxThreadHistoryOwnsV1(scope)) return
  if (chat.currentConv && answer.content_visibility_key) {
    chat.currentConv.content_visibility_key = trimmed(answer.content_visibility_key)
  }
  const newest = num(answer.content_last_message_id)
  const key = kvdQxThreadHistoryVersionV1(answer)
  const changed = applied.length > 0 || removedIds.length > 0
  if (!full && !changed && position?.key === key && position.lastId === newest) return

  const save: PutOptions = { removedIds }
  const cutoff = clearCutoff(scope.cid)
  if (kvdQxThreadHistoryKeyV1(key)?.cutoff === cutoff) {
    const from = firstCovered(answer, newest, cutoff)
    if (full && from > 0) save.range = takeRange(request, answer, from, newest, applied)
    if (full && position && position.key !== key) olderRowsHaveGone()
    save.position = confirm(request, answer, { key, cutoff, newest, from, full })
  }
  if (changed || save.position) void keep(request, answer, full, applied, save)
  if (changed || save.position) cacheNewest()
}

/** The oldest id of which the answer tells everything, 0 for unknown. An empty conversation is known from its start. */
function firstCovered(answer: ApiResult, newest: number, cutoff: number): number {
  return num(answer.content_floor) || num(messagesIn(answer)[0]?.id) || (newest === 0 ? cutoff + 1 : 0)
}

/** What the device has of the answer's range and the answer lacks is gone. */
function takeRange(
  { previousLastId }: HistoryRequest,
  answer: ApiResult,
  from: number,
  newest: number,
  applied: readonly Message[],
): { from: number; to: number } {
  const to = answer.has_more_after ? num(messagesIn(answer).at(-1)?.id) : Math.max(newest, previousLastId)
  const there = new Set(applied.map(({ id }) => String(id)))
  for (const id of chat.msgStore.keys()) {
    if (Number(id) >= from && Number(id) <= to && !there.has(id)) chat.msgStore.delete(id)
  }
  return { from, to }
}

interface Confirmable {
  key: string
  cutoff: number
  newest: number
  from: number
  full: boolean
}

/** The new position, when the answer reaches the newest message and everything before it is known. */
function confirm(
  { scope, position, tail }: HistoryRequest,
  answer: ApiResult,
  { key, cutoff, newest, from, full }: Confirmable,
): HistoryPosition | undefined {
  const hasVisibility = Boolean(kvdQxThreadHistoryKeyV1(key)?.visibility)
  const openingPage = verified.kvdQxHistoryOpeningPageV1
  if (answer.has_more_after) {
    if (full) verified.kvdQxHistoryOpeningPageV1 = { key, floor: from, privacyFloor: hasVisibility ? from : 0 }
    return undefined
  }
  const begun = tail && openingPage?.key === key ? openingPage : undefined
  const isVerified = full || answer.content_mode === 'delta' || begun
  if (!isVerified) return undefined
  verified.kvdQxHistoryOpeningPageV1 = undefined
  if (chat.lastId < newest) return undefined
  const oldest = kvdQxOldestVisibleMessageId()
  if (full && position && position.key !== key && oldest > 0 && oldest < from && !endsEarly()) {
    // Older rows have joined the log since it was asked for, as the device had them.
    loadAgainAfterThis(false, false)
    return undefined
  }
  const floor = full ? from : (begun?.floor ?? position?.floor ?? 0)
  const sameView = kvdQxSameHistoryVisibilityV1(position?.key, key)
  const privacyFloor = sameView ? (position?.privacyFloor ?? 0) : (begun?.privacyFloor ?? floor)
  const confirmed = { owner: scope.owner, cid: scope.cid, key, cutoff, lastId: newest, floor, privacyFloor }
  verified.kvdQxHistoryPositionV1 = confirmed
  return confirmed
}

async function keep(
  { scope }: HistoryRequest,
  answer: ApiResult,
  full: boolean,
  applied: readonly Message[],
  save: PutOptions,
): Promise<void> {
  await kvdQxArchivePutManyV741(scope.cid, applied, save)
  if (full && save.position && answer.has_more_before) kvdQxFillShortThreadHistoryV1(scope)
  // Older messages may have been asked for in vain, before the archive could answer for them.
  if (save.position && kvdQxThreadHistoryOwnsV1(scope)) kvdQxAndroidEnsureHistoryScrollableV833(scope.cid, 0)
  // Whoever follows a lively conversation for hours never scrolls.
  if (kvdQxThreadHistoryOwnsV1(scope) && isAtEnd() && !kvdQxNativeScrollingV733()) trimLog()
}

/** Whether the open conversation lacks something of a version. `rewind`: also when the version is an older one. */
export function kvdQxThreadHistoryHintV1(version: string, newest: number, rewind: boolean): boolean {
  if (chat.qxOpeningConv || messageLoad.qxMessagesBusy) return false
  const observed = kvdQxThreadHistoryKeyV1(version)
  if (!observed) return newest > chat.lastId
  const position = kvdQxThreadHistoryPositionV1(chat.current)
  const known = kvdQxThreadHistoryKeyV1(position?.key)
  if (!position || !known) return true
  if (position.key === version) return false
  const sameView = known.cutoff === observed.cutoff && known.visibility === observed.visibility
  return rewind || !sameView || observed.revision > known.revision
}
