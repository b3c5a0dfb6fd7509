/**
 * The conversation that the member really has in front of them: only its messages may be marked read. What arms and
 * ends this stands in read-marks.ts.
 */
import { chat, conversationById } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import { isPageCovered, qxPageVisible } from '../../core/page.ts'

export const readActive = {
  kvdQxReadActiveCid: 0,
  /** In ms; the last sign of the member was long ago after it. */
  kvdQxReadActiveUntil: 0,
}

export function kvdQxIsConversationArchivedLocal(id = chat.current): boolean {
  if (!id) return false
  const open = chat.currentConv?.id === id ? chat.currentConv : undefined
  return Boolean(open?.my_archived || conversationById(id)?.my_archived)
}

export function kvdQxCanMarkRead(id = chat.current): boolean {
  if (!id || !isFocused() || isPageCovered() || kvdQxIsConversationArchivedLocal(id)) return false
  if (id === chat.current && kvdQxPrivateConnectionPending(chat.currentConv)) return false
  return readActive.kvdQxReadActiveCid === id && Date.now() <= readActive.kvdQxReadActiveUntil
}

/** In the phone app's web view the document may lack the focus although the member looks at it. */
const isFocused = (): boolean => qxPageVisible() && (kvdQxNativeAndroidRuntimeV800() || document.hasFocus())
