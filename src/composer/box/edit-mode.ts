/**
 * The message box while a sent message is edited in it. What the member was writing and answering is put aside, and comes
 * back when the edit ends, whatever ends it. How a changed text is saved is up to the room that began the edit.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { takeBackPresses } from '../../core/layers/back-press.ts'
import { page } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { refreshComposer } from './composer-size.ts'
import { putTextAside, takeTextBack } from './drafts.ts'
import { focusComposer } from './keyboard.ts'
import { clearReply, restoreReply } from './reply-bar.ts'
import { composerInput, kvdQxMoveCaretToEnd } from './rich-input.ts'

interface Edit {
  /** What the send button and Enter do meanwhile. */
  save(): unknown
  /** The answer that waits, 0 for none. */
  replyTo: number
  replied: Message | undefined
}

let edit: Edit | undefined
let releaseBack = (): void => {}

export function openEditModal(message: Message, save: () => unknown): void {
  const box = composerInput()
  if (!box) return
  closeEditModal()
  putTextAside()
  edit = { save, replyTo: chat.replyTo, replied: chat.msgStore.get(String(chat.replyTo)) }
  clearReply()
  chat.kvdPelorixEditTarget = { ...message }
  releaseBack = takeBackPresses(page.inp!)
  page.panel.classList.add('kvdComposerEditing')
  box.ariaLabel = box.placeholder = 'Üzenet szerkesztése'
  box.value = message.body ?? ''
  refreshComposer()
  focusEnd()
}

export const saveEdit = (): unknown => edit?.save()

export function closeEditModal({ focus = false } = {}): void {
  const box = composerInput()
  if (!edit || !box) return
  const { replyTo, replied } = edit
  edit = undefined
  releaseBack()
  chat.kvdPelorixEditTarget = null
  page.panel.classList.remove('kvdComposerEditing')
  box.removeAttribute('aria-invalid')
  box.ariaLabel = box.placeholder = 'Üzenet'
  takeTextBack()
  refreshComposer()
  ask.kvdQxEnsureBlockedNotice()
  if (focus) focusEnd()
  if (replyTo) restoreReply(replyTo, replied)
}

function focusEnd(): void {
  focusComposer()
  kvdQxMoveCaretToEnd(page.inp!)
}
