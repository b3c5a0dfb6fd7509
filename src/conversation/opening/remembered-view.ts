/**
 * Whether the list or a conversation was on screen last: a page that starts anew without an address returns to it. A
 * conversation counts from when all that it first shows was drawn: one that brings the page down would otherwise do so
 * at every start.
 */
import { chat } from '../../core/chat.ts'
import { forget, recall, remember } from '../../core/device/device-store.ts'
import { inHomeMode, page } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import { sessionHasEnded } from '../../core/wire/session-end.ts'
import { raf2 } from '../../message-view/log/after-paint.ts'

const viewKey = 'kvdQxChatLastView'
const conversationKey = 'kvdQxChatLastConversationId'

export function qxRememberView(kind: 'home' | 'conversation', conversation = 0): void {
  remember(viewKey, kind)
  if (kind === 'conversation' && conversation > 0) remember(conversationKey, String(conversation))
  else forget(conversationKey)
}

/** The conversation on screen, from when it was drawn until another one opens. */
let drawn = 0

export function beginDrawing(): void {
  drawn = 0
  qxRememberView('home')
}

/** `isOurs`: the conversation still has the screen. */
export async function rememberOnceDrawn(conversation: number, isOurs: () => boolean): Promise<void> {
  const coming = [...page.log.querySelectorAll<HTMLImageElement>('img:not([loading="lazy"])')].filter(
    ({ complete }) => !complete,
  )
  await Promise.all(coming.map(settled))
  raf2(() => {
    if (!isOurs()) return
    drawn = conversation
    qxRememberCurrentConversation()
  })
}

const settled = (picture: HTMLImageElement): Promise<unknown> =>
  new Promise((resolve) => {
    for (const event of ['load', 'error']) picture.addEventListener(event, resolve, { once: true })
  })

export function qxRememberCurrentConversation(): void {
  if (sessionHasEnded()) return
  if (chat.current && chat.current === drawn) qxRememberView('conversation', chat.current)
  else if (inHomeMode()) qxRememberView('home')
}

/** 0 when the list was on screen last, or nobody knows. */
export const qxLastRememberedConversationId = (): number =>
  recall(viewKey) === 'conversation' ? Math.max(0, num(recall(conversationKey))) : 0

export function forgetRememberedView(): void {
  forget(viewKey)
  forget(conversationKey)
}
