/**
 * How far the server has confirmed what the device holds of the open conversation. Rows from the device count as
 * current through this position alone. It is gained from the archive, from rows that were kept, or from an answer, and
 * lost with every opening.
 */
import { chat } from '../../core/chat.ts'
import {
  kvdQxConversationClearAcceptsV766,
  kvdQxConversationClearCaptureV766,
  kvdQxConversationClearStateV766,
  type ClearSnapshot,
} from '../../core/model/clear-cutoffs.ts'
import { num } from '../../core/text.ts'
import { trustedFloor } from '../../store/archive-holes.ts'
import { kvdQxThreadHistoryKeyV1, type HistoryPosition, type ThreadRecord } from '../../store/history-record.ts'
import { kvdQxArchiveOwnerV741 } from '../../store/local-owner.ts'
import { openings } from '../opening/opening.ts'

/** The oldest page of a load that has not yet reached the newest message. */
interface OpeningPage {
  key: string
  floor: number
  privacyFloor: number
}

export const verified = {
  kvdQxHistoryPositionV1: undefined as HistoryPosition | undefined,
  kvdQxHistoryOpeningPageV1: undefined as OpeningPage | undefined,
  /** The archive is being asked for the position. The first load and older pages wait for it, nothing else does. */
  inquiry: undefined as Promise<void> | undefined,
}

/** Whose view a job works for. */
export interface HistoryScope {
  cid: number
  owner: string
  clear: ClearSnapshot
  /** Nothing has come between since the scope was taken: ask after every wait. */
  isCurrent(): boolean
}

/** For an opening: nothing is confirmed yet. */
export function forgetHistoryPosition(): void {
  verified.kvdQxHistoryPositionV1 = undefined
  verified.kvdQxHistoryOpeningPageV1 = undefined
  verified.inquiry = undefined
}

export const clearCutoff = (conversation: number): number => kvdQxConversationClearStateV766().cutoff(conversation)

export function kvdQxThreadHistoryPositionV1(conversation: number): HistoryPosition | undefined {
  const position = verified.kvdQxHistoryPositionV1
  const holds =
    position?.cid === conversation &&
    position.owner === kvdQxArchiveOwnerV741() &&
    position.cutoff === clearCutoff(conversation)
  return holds ? position : undefined
}

/** The archive is known to have the message. */
export const isInArchive = (id: number, position: HistoryPosition | undefined): boolean =>
  position !== undefined && id >= trustedFloor(position) && id <= position.lastId

export function kvdQxThreadHistoryScopeV1(conversation: number): HistoryScope {
  const owner = kvdQxArchiveOwnerV741()
  const isNewestOpening = openings.join()
  const clear = kvdQxConversationClearCaptureV766(conversation)
  return {
    cid: conversation,
    owner,
    clear,
    isCurrent: () =>
      conversation === chat.current &&
      owner === kvdQxArchiveOwnerV741() &&
      isNewestOpening() &&
      kvdQxConversationClearAcceptsV766(clear),
  }
}

export const kvdQxThreadHistoryOwnsV1 = (scope: HistoryScope): boolean => scope.isCurrent()

/** Takes the position over from the archive, whose rows have just been painted. */
export function kvdQxRestoreHistoryPositionV1(scope: HistoryScope, record: ThreadRecord): void {
  const key = kvdQxThreadHistoryKeyV1(record.contentChangeKey)
  if (!record.contentVerified || !key || !kvdQxThreadHistoryOwnsV1(scope) || scope.owner !== record.owner) return
  const lastId = num(record.stateLastId)
  if (key.cutoff !== clearCutoff(scope.cid) || lastId > chat.lastId) return
  verified.kvdQxHistoryPositionV1 = {
    owner: scope.owner,
    cid: scope.cid,
    key: record.contentChangeKey!,
    cutoff: key.cutoff,
    lastId,
    floor: num(record.trustedHistoryFloor),
    privacyFloor: num(record.historyPrivacyFloor),
  }
}
