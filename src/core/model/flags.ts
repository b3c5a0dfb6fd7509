/** What the server's flags on a conversation allow. */
import type { Conversation } from '../records.ts'

/** A server flag as 1 or 0: absent or empty means the fallback, any text that is no number means 1. */
export function kvdQxFlag(value: unknown, fallback: boolean): 0 | 1 {
  if (value == null || value === '') return fallback ? 1 : 0
  return Number(value) === 0 ? 0 : 1
}

export const kvdQxIsGroupLike = (conversation: Conversation | null | undefined): boolean =>
  conversation?.type === 'group' || conversation?.type === 'common'

export const kvdQxCanLeaveGroup = (conversation: Conversation): boolean =>
  kvdQxFlag(conversation.can_leave_group, false) === 1
