/**
 * Editing an own message: its text comes into the message box, and sending saves it. The row shows the new text as soon
 * as the site has it. How the box is lent and given back stands in composer/box/edit-mode.ts.
 */
import { closeEditModal, openEditModal } from '../composer/box/edit-mode.ts'
import { focusComposer } from '../composer/box/keyboard.ts'
import { kvdQxComposerText } from '../composer/box/rich-input.ts'
import { stopTypingNow } from '../composer/box/typing-signal.ts'
import { cacheNewest } from '../conversation/history/log-window.ts'
import {
  kvdQxApplyMessagePatchV796,
  kvdQxRefreshMessageByIdV796,
  previewFields,
} from '../conversation/loading/message-patches.ts'
import { chat } from '../core/chat.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { page } from '../core/page.ts'
import type { ApiResult, Message } from '../core/records.ts'
import { num, trimmed } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { kvdQxHomeStateChangedV770 } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxArchivePutManyV741 } from '../store/archive-put.ts'
import { canEdit, closeOverlay, messageOverlay } from './message-overlay.ts'

const homeDelayMs = 30
/** The site then knows of the links in the new text. */
const refetchMs = 80

/** The edit whose text is on its way. */
let saving: Message | null = null

export function editCurrent(): void {
  const message = messageOverlay.overlayMsg
  closeOverlay()
  if (message && canEdit(message)) openEditModal(message, saveEditModal)
}

/** False when the edit goes on. */
async function saveEditModal(): Promise<boolean> {
  const target = chat.kvdPelorixEditTarget
  if (!target || saving === target) return false
  const body = kvdQxComposerText()
  if (!body) return askForText()
  if (body === trimmed(target.body)) {
    closeEditModal({ focus: true })
    return true
  }
  saving = target
  holdButton(true)
  stopTypingNow()
  const answer = await api('edit_message', { message_id: String(target.id), body })
  if (saving === target) saving = null
  if (chat.kvdPelorixEditTarget !== target) {
    // The member has left the edit. Its text is nowhere else any more.
    if (!answer.ok) tellRefusal(answer, `\n\n${body}`)
    kvdQxHomeStateChangedV770(homeDelayMs)
    return true
  }
  holdButton(false)
  if (answer.ok) return finish(target, body)
  focusComposer()
  tellRefusal(answer)
  return false
}

const tellRefusal = (answer: ApiResult, text = ''): void =>
  void kvdAlert(`A módosítás mentése nem sikerült: ${reasonOf(answer)}${text}`)

function askForText(): false {
  const box = page.inp!
  box.setAttribute('aria-invalid', 'true')
  box.addEventListener('input', () => box.removeAttribute('aria-invalid'), { once: true })
  navigator.vibrate?.(18)
  return false
}

function holdButton(isHeld: boolean): void {
  if (page.send) (page.send as HTMLButtonElement).disabled = isHeld
}

function finish(target: Message, body: string): boolean {
  const id = num(target.id)
  const conversation = chat.current
  const withoutPreview = Object.fromEntries(previewFields.map((field) => [field, '']))
  const edited_at = Math.floor(Date.now() / 1000)
  kvdQxApplyMessagePatchV796(conversation, id, { ...withoutPreview, body, edited_at })
  void kvdQxArchivePutManyV741(conversation, [chat.msgStore.get(String(id)) ?? target])
  cacheNewest()
  kvdQxHomeStateChangedV770(homeDelayMs)
  setTimeout(() => void kvdQxRefreshMessageByIdV796(conversation, id), refetchMs)
  // Whoever has written on meanwhile goes on with the edit.
  const isDone = kvdQxComposerText() === body
  if (isDone) closeEditModal({ focus: true })
  else target.body = body
  return isDone
}
