/** Whether the list or a conversation was on screen last: a page that starts anew without an address returns to it. */
import { chat } from '../../core/chat.ts'
import { forget, recall, remember } from '../../core/device/device-store.ts'
import { inHomeMode } from '../../core/page.ts'
import { sessionHasEnded } from '../../core/wire/session-end.ts'
import { num } from '../../core/text.ts'

const viewKey = 'kvdQxChatLastView'
const conversationKey = 'kvdQxChatLastConversationId'

export function qxRememberView(kind: 'home' | 'conversation', conversation = 0): void {
  remember(viewKey, kind)
  if (kind === 'conversation' && conversation > 0) remember(conversationKey, String(conversation))
  else forget(conversationKey)
}

export function qxRememberCurrentConversation(): void {
  if (sessionHasEnded()) return
  if (chat.current) qxRememberView('conversation', chat.current)
  else if (inHomeMode()) qxRememberView('home')
}

/** 0 when the list was on screen last, or nobody knows. */
export const qxLastRememberedConversationId = (): number =>
  recall(viewKey) === 'conversation' ? Math.max(0, num(recall(conversationKey))) : 0

export function forgetRememberedView(): void {
  forget(viewKey)
  forget(conversationKey)
}
