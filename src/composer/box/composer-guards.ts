/**
 * Keeps a send and the writing of the next text apart. Every edit has a number, so that a send empties the box only
 * of what it has read; and a press on the send button is remembered with what the box held, so that a tap whose text
 * has just left can't count as one on an empty box.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxThreadIsBlocked } from '../../core/model/conversations.ts'
import { isBeingConfirmed, kvdQxCanWrite } from '../../core/model/friend-gate.ts'
import { page } from '../../core/page.ts'
import { visibleText } from '../../core/text.ts'
import { refreshComposer } from './composer-size.ts'
import { draftWasSent } from './drafts.ts'
import { composerInput, kvdQxComposerRawText } from './rich-input.ts'
import { kvdQxComposerHasSendPayloadV671 } from './send-button.ts'

/** What is known of the member's edits and sends. */
export const sendIntent = {
  /** Rises with every edit and composition. */
  kvdQxComposerInputRevisionV1: 0,
  /** The keyboard composes a word. */
  kvdQxComposerComposingV1: false,
  /** Letters are announced that have not landed yet. */
  kvdQxComposerPendingInputV1: false,
  /** The last press on the send button, and whether there was something to send. */
  kvdQxSendPointerIntentV1: null as { cid: number; at: number; text: boolean } | null,
  kvdQxLastNonGiftSendV1: { cid: 0, at: 0 },
}

const boundElements = new WeakSet<HTMLElement>()

/** Binds the listeners, once for each element. They come before those that handle the input. */
export function kvdQxBindComposerSendIntentV1(): void {
  const { inp, send } = page
  if (inp && !boundElements.has(inp)) {
    boundElements.add(inp)
    followEdits(inp)
  }
  if (send && !boundElements.has(send)) {
    boundElements.add(send)
    send.addEventListener('pointerdown', rememberPress, true)
  }
}

function followEdits(box: HTMLElement): void {
  const follow = (
    type: 'beforeinput' | 'input' | 'compositionstart' | 'compositionend',
    step: (event: Event) => void,
  ) =>
    box.addEventListener(
      type,
      (event) => {
        sendIntent.kvdQxComposerInputRevisionV1++
        step(event)
      },
      true,
    )
  follow('beforeinput', (event) => {
    const { inputType, data } = event as InputEvent
    if (inputType.startsWith('insert') && visibleText(data)) sendIntent.kvdQxComposerPendingInputV1 = true
    if (inputType.startsWith('delete')) sendIntent.kvdQxComposerPendingInputV1 = false
  })
  follow('input', () => (sendIntent.kvdQxComposerPendingInputV1 = false))
  follow('compositionstart', () => (sendIntent.kvdQxComposerComposingV1 = true))
  follow('compositionend', () => {
    sendIntent.kvdQxComposerComposingV1 = sendIntent.kvdQxComposerPendingInputV1 = false
  })
}

function rememberPress(): void {
  const { kvdQxComposerComposingV1: composing, kvdQxComposerPendingInputV1: pending } = sendIntent
  const text = kvdQxComposerHasSendPayloadV671() || composing || pending
  sendIntent.kvdQxSendPointerIntentV1 = { cid: chat.current, at: Date.now(), text }
}

/** The open conversation takes no messages. */
export const kvdQxCurrentConvBlocked = (): boolean =>
  kvdQxThreadIsBlocked(chat.currentConv) || !(kvdQxCanWrite(chat.currentConv) || isBeingConfirmed(chat.currentConv))

export function kvdQxMarkNonGiftSendV1(conversationId: number): void {
  sendIntent.kvdQxLastNonGiftSendV1 = { cid: conversationId, at: Date.now() }
  sendIntent.kvdQxSendPointerIntentV1 = null
}

/**
 * Empties the box after a send, unless it shows something else by now: another conversation, or text typed since the
 * send read it at `revision`.
 */
export function kvdQxComposerHardClear(conversationId: number, sentText: string, revision?: number): void {
  const now = sendIntent.kvdQxComposerInputRevisionV1
  const sent = sentText.trim()
  const shown = kvdQxComposerRawText().trim()
  if (!composerInput() || conversationId !== chat.current || (revision ?? now) !== now) return
  if (shown && shown !== sent) return
  draftWasSent()
  emptyBox()
  // Some keyboards put the text back that they were composing.
  requestAnimationFrame(() => {
    const same = sendIntent.kvdQxComposerInputRevisionV1 === now && chat.current === conversationId
    if (same && sent && page.inp?.textContent?.trim() === sent) emptyBox()
  })
}

function emptyBox(): void {
  composerInput()!.value = ''
  refreshComposer()
}
