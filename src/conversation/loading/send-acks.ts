/**
 * Messages that the server has just taken from this device. A page that was made shortly before lacks them: they are
 * put back into it, so that nothing that was sent leaves the screen again.
 */
import { chat } from '../../core/chat.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'

const longestAgeMs = 60_000
/** The device's clock may be set back meanwhile. */
const clockToleranceMs = 5000

interface SendAck {
  conversation: number
  message: Message
  /** When this device learned of it, in ms. */
  acknowledgedAt: number
}

/** By message id, which is one of its kind on the whole site. */
const kvdQxRecentLocalSendAcksV742 = new Map<number, SendAck>()

export function kvdQxRememberLocalSendAckV742(message: Message, acknowledgedAt = Date.now()): boolean {
  const id = num(message.id)
  const conversation = num(message.conversation_id) || chat.current
  if (id <= 0 || conversation <= 0) return false
  kvdQxRecentLocalSendAcksV742.set(id, { conversation, message: { ...message }, acknowledgedAt })
  return true
}

/** The member has cleared the conversation up to there. */
export function kvdQxDropSendAcksThroughV766(conversation: number, cutoff: number): void {
  for (const [id, ack] of kvdQxRecentLocalSendAcksV742) {
    if (ack.conversation === conversation && id <= cutoff) kvdQxRecentLocalSendAcksV742.delete(id)
  }
}

/**
 * The messages of a whole page that was asked for at `askedAt` (ms), with what was sent since. An older one belongs to the
 * pages before: its answer has come late.
 */
export function kvdQxMergeLocalSendAcksIntoSnapshotV742(
  conversation: number,
  messages: readonly Message[],
  askedAt: number,
  now = Date.now(),
): Message[] {
  const confirmed = new Set(messages.map(({ id }) => num(id)))
  const first = num(messages[0]?.id)
  const missing: Message[] = []
  for (const [id, ack] of kvdQxRecentLocalSendAcksV742) {
    const age = now - ack.acknowledgedAt
    const isOver = age > longestAgeMs || age < -clockToleranceMs || confirmed.has(id)
    if (isOver) kvdQxRecentLocalSendAcksV742.delete(id)
    else if (ack.conversation === conversation && ack.acknowledgedAt >= askedAt && id > first)
      missing.push({ ...ack.message })
  }
  return [...messages, ...missing].sort((one, other) => num(one.id) - num(other.id))
}
