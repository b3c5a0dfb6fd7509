/**
 * What a member still sees of a conversation after clearing it for themselves. The page's conversation-clear module
 * keeps the cutoffs; this room asks it, and offers the guard for everything that waits: take a snapshot before, and
 * ask after every wait whether it is still accepted.
 */
import { followers } from '../followers.ts'
import { pageGlobal } from '../page.ts'
import type { ApiResult, Conversation, Message } from '../records.ts'

/** Opaque: made by the page's module, judged by it later. */
export type ClearSnapshot = unknown

/** The state object of the page's conversation-clear module. */
export interface ClearState {
  capture(conversation: number): ClearSnapshot
  accepts(snapshot: ClearSnapshot): boolean
  filter<T extends Message>(conversation: number, messages: T[]): T[]
  observeCutoff(conversation: number, cutoff: unknown): number
  cutoff(conversation: number): number
}

interface ClearModule {
  createState(): ClearState
}

let module: ClearModule | undefined
let state: ClearState | undefined
const raised = followers<[conversation: number, cutoff: number]>()

/** Follows every cutoff that a state answer raised: what lies below it is gone from this device too. */
export const onRaisedCutoff = raised.add

/** The one state object of this page, made at the first question. */
export function kvdQxConversationClearStateV766(): ClearState {
  const provided = pageGlobal<ClearModule>('KVDPelorixConversationClear')
  if (!provided) throw new Error('The page has no conversation-clear module')
  if (!state || provided !== module) state = provided.createState()
  module = provided
  return state
}

export const kvdQxConversationClearCaptureV766 = (conversation: number): ClearSnapshot =>
  kvdQxConversationClearStateV766().capture(Number(conversation))

export const kvdQxConversationClearAcceptsV766 = (snapshot: ClearSnapshot): boolean =>
  kvdQxConversationClearStateV766().accepts(snapshot)

/** The messages that the cutoff leaves visible. */
export const kvdQxFilterMessagesForClearV766 = <T extends Message>(
  conversation: number,
  messages: T[] | null | undefined,
): T[] => kvdQxConversationClearStateV766().filter(Number(conversation), messages ?? [])

/** The visible messages of a `messages` answer; null when the conversation was cleared since the snapshot. */
export function kvdQxAcceptMessageBatchV766(
  conversation: number,
  snapshot: ClearSnapshot,
  answer: ApiResult,
): Message[] | null {
  if ('cleared_last_id' in answer) kvdQxConversationClearStateV766().observeCutoff(conversation, answer.cleared_last_id)
  if (!kvdQxConversationClearAcceptsV766(snapshot)) return null
  return kvdQxFilterMessagesForClearV766(conversation, answer.messages as Message[] | undefined)
}

/** Learns the cutoffs of a state answer. */
export function kvdQxObserveConversationCutoffsV766(conversations: readonly Conversation[]): void {
  const clears = kvdQxConversationClearStateV766()
  for (const { id, cleared_last_id } of conversations) {
    const before = clears.cutoff(id)
    const cutoff = clears.observeCutoff(id, cleared_last_id)
    if (cutoff > before) raised.tell(id, cutoff)
  }
}
