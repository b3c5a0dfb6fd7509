/**
 * What an answer to a load brings: its messages as this member may see them now, and what it says beside them about
 * unread counts, colours and further pages.
 */
import { kvdQxSyncBubbleColors } from '../../appearance/bubble-colours.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxAcceptMessageBatchV766, kvdQxFilterMessagesForClearV766 } from '../../core/model/clear-cutoffs.ts'
import { kvdQxApplyDeleteTombstonesToMessages } from '../../core/model/delete-tombstones.ts'
import { kvdAliasMsg } from '../../core/names.ts'
import type { ApiResult, Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxSetConversationUnreadLocalV750 } from '../reading/read-marks.ts'
import { kvdQxResetCriticalRetryV709 } from './critical-retry.ts'
import type { Load } from './load-plan.ts'
import { noteNextPage } from './load-turns.ts'
import { withLaterEdit } from './message-patches.ts'
import { kvdQxMergeLocalSendAcksIntoSnapshotV742 } from './send-acks.ts'

export interface LoadedPage {
  answer: ApiResult
  /** Oldest first. */
  messages: Message[]
  /** It holds everything of its range: what it lacks is gone. The server may send such a page unasked. */
  full: boolean
}

/** Undefined when the member has cleared the conversation since the question. */
export function acceptPage(load: Load, answer: ApiResult): LoadedPage | undefined {
  const { conversation, request } = load
  const accepted = kvdQxAcceptMessageBatchV766(conversation, request.scope.clear, answer)
  if (!accepted) return undefined
  kvdQxResetCriticalRetryV709('messages')
  if (answer.bubble_colors) kvdQxSyncBubbleColors(answer.bubble_colors)
  // Also while nothing may be marked: the member's next touch marks what is unread here.
  kvdQxSetConversationUnreadLocalV750(conversation, num(answer.unread))

  const { content_mode: mode } = answer
  const full = load.full || mode === 'reconcile' || (mode === 'snapshot' && request.after === 0)
  const inOrder = accepted
    .map((message) => withLaterEdit(kvdAliasMsg(message), load.askedAt))
    .sort((one, other) => num(one.id) - num(other.id))
  noteNextPage(pageAfter(load, answer, num(inOrder.at(-1)?.id)))
  const messages = kvdQxApplyDeleteTombstonesToMessages(full ? withJustSent(load, inOrder) : inOrder)
  return { answer, full, messages: answer.lean ? messages.map(withKnownStatus) : messages }
}

function pageAfter({ conversation, ceiling, opens, full }: Load, answer: ApiResult, last: number) {
  if (!answer.has_more_after || !last) return undefined
  const snapshot = opens && full ? Math.max(0, num(answer.unread_snapshot_last_id)) : 0
  return { conversation, after: last, ceiling: ceiling || snapshot }
}

/** The page may have been made before the server took what this device has sent meanwhile. */
const withJustSent = ({ conversation, askedAt }: Load, messages: Message[]): Message[] =>
  kvdQxFilterMessagesForClearV766(
    conversation,
    kvdQxMergeLocalSendAcksIntoSnapshotV742(conversation, messages, askedAt),
  )

/** A lean answer says nothing of who saw a message and who reacted: what is known of it stays. */
function withKnownStatus(message: Message): Message {
  const known = chat.msgStore.get(String(message.id))
  const { seen, reactions } = message
  return {
    ...message,
    seen: seen?.length ? seen : (known?.seen ?? []),
    reactions: Object.keys(reactions ?? {}).length ? reactions : (known?.reactions ?? {}),
  }
}
