/**
 * What the device notes about a conversation's kept history, and how its versions compare. The server names a version
 * by a revision, by the cutoff up to which the member has cleared the conversation, and, where not everybody sees the
 * same messages, by a sign for the set that this member sees.
 */
import { chat, conversationById } from '../core/chat.ts'
import type { ApiResult, Conversation } from '../core/records.ts'
import { trimmed } from '../core/text.ts'

/** One conversation in the archive: the span that is kept, and the version in which the server confirmed it. */
export interface ThreadRecord {
  owner: string
  cid: number
  /** The oldest and newest id that the archive covers, 0 for none. */
  minId: number
  maxId: number
  /** About how many messages it holds. */
  count: number
  /** 1 when it reaches back to the first message. */
  complete: 0 | 1
  /** In ms. */
  syncedAt?: number
  contentChangeKey?: string
  stateLastId?: number
  clearedLastId?: number
  trustedHistoryFloor?: number
  historyPrivacyFloor?: number
  /** 1 once a version was confirmed: the fields above say which. */
  contentVerified?: 0 | 1
}

/** A version that the server has confirmed, and the messages that the device holds of it. */
export interface HistoryPosition {
  owner: string
  cid: number
  key: string
  cutoff: number
  /** The newest message of that version. */
  lastId: number
  /** From here up the archive is known to be right; 0 or 1: all of it. */
  floor: number
  /** Below it the member may not see what is kept; 0 for no such limit. */
  privacyFloor: number
}

interface HistoryKey {
  revision: number
  cutoff: number
  visibility: string
}

type Versioned = Pick<Conversation, 'content_change_key' | 'content_visibility_key'> | ApiResult

/** The version that a conversation's record or an answer names, "" for none. */
export function kvdQxThreadHistoryVersionV1(named: Versioned | null | undefined): string {
  const key = trimmed(named?.content_change_key)
  const visibility = trimmed(named?.content_visibility_key)
  return key && visibility ? `${key}:v:${visibility}` : key
}

export function kvdQxThreadHistoryKeyV1(version: unknown): HistoryKey | undefined {
  const parts = /^m:(\d+):c:(\d+)(?::v:([0-9a-f]{16}))?$/.exec(String(version ?? ''))
  return parts ? { revision: Number(parts[1]), cutoff: Number(parts[2]), visibility: parts[3] ?? '' } : undefined
}

/** What was kept under the stored version may be shown under the one observed now. */
export function kvdQxSameHistoryVisibilityV1(stored: unknown, observed: unknown): boolean {
  const visibility = kvdQxThreadHistoryKeyV1(observed)?.visibility
  return !visibility || visibility === kvdQxThreadHistoryKeyV1(stored)?.visibility
}

/** The sign for the set of messages that the member sees in a conversation now. */
export function kvdQxLocalHistoryVisibilityV1(id: number): string {
  const conversation = id === chat.current ? chat.currentConv : conversationById(id)
  return trimmed(conversation?.content_visibility_key)
}
