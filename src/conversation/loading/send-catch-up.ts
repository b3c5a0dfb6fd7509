/** After a send: the server's answer brings the sent message alone, so what others wrote just before is asked for. */
import { chat } from '../../core/chat.ts'
import { guardAsync } from '../../core/guard.ts'
import { loadMessagesSince } from '../../core/wire/load-occasions.ts'

const waitMs = 260

let timer = 0
let pending = { conversation: 0, after: 0 }

/** `after`: the newest message before the send. Several sends of a moment make one load. */
export function kvdQxSchedulePostSendCatchupV832(conversation: number, after: number): boolean {
  if (!(conversation > 0)) return false
  const isSame = timer !== 0 && pending.conversation === conversation
  pending = { conversation, after: Math.max(0, isSame ? Math.min(pending.after, after) : after) }
  clearTimeout(timer)
  timer = window.setTimeout(catchUp, waitMs)
  return true
}

function catchUp(): void {
  timer = 0
  if (pending.conversation !== chat.current) return
  void guardAsync(() => loadMessagesSince(pending.after))
}
