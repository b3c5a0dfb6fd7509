/** What the next message answers: the bar above the message box, and the id that every send takes with it. */
import { chat, me } from '../../core/chat.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { displayName, same } from '../../core/names.ts'
import { $, page, pageGlobal } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { num, withoutHalfSign } from '../../core/text.ts'
import { forceLogBottom } from '../../message-view/log/log-end.ts'
import { deletedWords, kvdQxMessageUiLabel } from '../../message-view/rows/message-label.ts'
import { onTakenBack } from '../../message-view/rows/taken-back.ts'
import { focusComposer, kvdQxComposerReallyFocusedV780, kvdQxReactionAndroidOwnerV793 } from './keyboard.ts'

const restoredLength = 150

export function installReplyBar(): void {
  $('kvdPelorixReplyDraftClose')?.addEventListener('click', () => clearReply(true))
  onTakenBack((ids) => {
    if (chat.replyTo && ids.includes(chat.replyTo)) $('kvdPelorixReplyDraftMeta')!.textContent = deletedWords
  })
}

export function setReply(message: Message): void {
  const id = num(message.id)
  if (!id) return
  const label = same(message.sender, me()) ? 'Válasz saját magadnak' : answerTo(message.sender)
  // An album is answered by its first picture.
  showReply(id, label, kvdQxMessageUiLabel(chat.msgStore.get(String(id)) ?? message, 'fájl'))
  if (keyboardWasClosed()) page.inp!.blur()
  else {
    focusComposer()
    kvdQxComposerLayoutSyncV780('reply')
  }
  forceLogBottom()
}

/** Takes an answer up again that had to wait; the message may not have been loaded. */
export function restoreReply(id: number, message: Message | undefined): void {
  const words = kvdQxMessageUiLabel(message, 'fájl').slice(0, restoredLength)
  showReply(id, answerTo(message?.sender), withoutHalfSign(words))
  kvdQxComposerLayoutSyncV780()
}

const answerTo = (sender: string | undefined): string => `Válasz neki: ${displayName(sender)}`

function showReply(id: number, label: string, words: string): void {
  const bar = $('kvdPelorixReplyDraft')
  if (!bar) return
  chat.replyTo = id
  $('kvdPelorixReplyDraftLabel')!.textContent = label
  $('kvdPelorixReplyDraftMeta')!.textContent = words
  bar.hidden = false
}

/** In the app the box may have the focus although the keyboard is closed; only a new focus opens it. */
const keyboardWasClosed = (): boolean =>
  kvdQxReactionAndroidOwnerV793() &&
  kvdQxComposerReallyFocusedV780() &&
  pageGlobal<{ keyboardOpen?: boolean }>('__PELORIX_NATIVE_INSETS')?.keyboardOpen === false

/** The next message answers nothing. */
export function clearReply(focus = false): void {
  chat.replyTo = 0
  const bar = $('kvdPelorixReplyDraft')
  if (!bar || bar.hidden) return
  bar.hidden = true
  if (focus) focusComposer()
  kvdQxComposerLayoutSyncV780()
  forceLogBottom()
}
