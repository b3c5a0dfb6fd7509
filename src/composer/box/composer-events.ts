/**
 * Wires the message box, the send button and what keeps them company. Every edit saves the draft, grows the box,
 * refreshes the send button and tells the server that the member writes; on a desktop Enter sends.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { atMostEvery } from '../../core/clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { page } from '../../core/page.ts'
import { visibleText } from '../../core/text.ts'
import { markTypingHot } from '../../core/wire/poll-permission.ts'
import { kvdQxHandleRichMediaPasteOrDrop } from '../media/media-paste.ts'
import { sendMsg } from '../sending/send-text.ts'
import { kvdQxBindComposerSendIntentV1, sendIntent } from './composer-guards.ts'
import { kvdQxScheduleComposerResizeV320, refreshComposer } from './composer-size.ts'
import { installDesktopKeys } from './desktop-keys.ts'
import { isIos, kvdQxChatSyncDesktopWebComposerClass, kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { followDraft, textTypedIn } from './drafts.ts'
import { closeEditModal } from './edit-mode.ts'
import { ensureComposerOrderV188 } from './foot-order.ts'
import { isPasting, kvdQxInitRichComposerInput, pasteText, wordsOf } from './incoming-text.ts'
import { followPlace } from './insert-text.ts'
import { kvdQxBindReactionKeepKeyboardV355 } from './keyboard-taps.ts'
import { kvdQxArmSendComposerFocusLeaseV797 } from './keyboard.ts'
import { kvdQxBindMarkerDeleteComposerGuardV604 } from './marker-guard.ts'
import { installReplyBar } from './reply-bar.ts'
import {
  kvdQxSyncIOSSendStateSoonV331,
  kvdQxSyncSendStateOnInputV776,
  showGiftIcon,
  showSendArrowAtOnce,
} from './send-button.ts'
import { installToolsPanel, kvdQxCollapseComposerToolsForTyping } from './tools-panel.ts'
import { markTyping, stopTypingNow } from './typing-signal.ts'

/** Runs once, at start. */
export function installComposer(): void {
  kvdQxChatSyncDesktopWebComposerClass()
  kvdQxInitRichComposerInput(page.inp)
  ensureComposerOrderV188()
  // These listen first: a guarded edit must not reach the rest, and every edit must be counted.
  kvdQxBindMarkerDeleteComposerGuardV604()
  kvdQxBindComposerSendIntentV1()
  kvdQxBindReactionKeepKeyboardV355()
  installToolsPanel()
  installReplyBar()
  installDesktopKeys()
  if (page.inp) followBox(page.inp)
  page.send?.addEventListener('pointerdown', kvdQxArmSendComposerFocusLeaseV797)
  page.send?.addEventListener('click', (press) => void sendMsg(press))
  page.send?.addEventListener('error', showGiftIcon, true)
  refreshComposer()
  addEventListener('resize', kvdQxChatSyncDesktopWebComposerClass, { passive: true })
  addEventListener('storage', followDraft)
}

function followBox(box: HTMLElement): void {
  box.addEventListener('input', onEdit, { passive: true })
  box.addEventListener('beforeinput', onComingEdit)
  box.addEventListener('keydown', onKey, true)
  box.addEventListener('paste', onPaste)
  // The word that a composition leaves lands after its event.
  box.addEventListener('compositionend', () => setTimeout(onEdit))
  box.addEventListener('focus', () => kvdQxCollapseComposerToolsForTyping(), { passive: true })
  box.addEventListener('blur', onBlur, { passive: true })
  followPlace(box)
  if (isIos()) watchIosKeyboard(box)
}

function onEdit(): void {
  kvdQxScheduleComposerResizeV320()
  textTypedIn(chat.current)
  if (kvdQxNativeAndroidRuntimeV800()) stayLight()
  markTyping()
  kvdQxCollapseComposerToolsForTyping()
  kvdQxSyncSendStateOnInputV776()
}

const pruneEveryMs = 1200
const mayPrune = atMostEvery(pruneEveryMs)

/** The phone's web view is slow: while the member writes, polling rests and the log stays short. */
function stayLight(): void {
  markTypingHot()
  if (!mayPrune()) return
  ask.kvdQxScheduleAndroidLivePruneV832(90)
}

function onBlur(): void {
  kvdQxSyncIOSSendStateSoonV331(0)
  stopTypingNow()
}

interface Key {
  key: string
  shiftKey?: boolean
  altKey?: boolean
  ctrlKey?: boolean
  metaKey?: boolean
  isComposing?: boolean
  keyCode?: number
}

/** While a word is being composed, Enter only ends the word; older browsers tell it by the code 229. */
function kvdQxWebEnterShouldSend(key: Key): boolean {
  const bareEnter = key.key === 'Enter' && !key.shiftKey && !key.altKey && !key.ctrlKey && !key.metaKey
  if (!bareEnter || key.isComposing || key.keyCode === 229) return false
  const inApp = kvdQxNativeAndroidRuntimeV800() || document.documentElement.classList.contains('kvd-pelorix-app')
  return !inApp && kvdQxIsDesktopWebComposer()
}

/** The key was judged and makes a line break; the edit that follows it is no second Enter. */
let breaksLine = false

function onKey(press: KeyboardEvent): void {
  const sends = kvdQxWebEnterShouldSend(press)
  const endsEdit = press.key === 'Escape' && !press.isComposing && chat.kvdPelorixEditTarget !== null
  breaksLine = press.key === 'Enter' && !sends
  if (!sends && !endsEdit) return
  press.preventDefault()
  press.stopPropagation()
  if (sends) void sendMsg()
  else closeEditModal({ focus: true })
}

function onComingEdit(edit: InputEvent): void {
  if (visibleText(edit.data)) showSendArrowAtOnce()
  // Keyboards on screen may bring Enter only as an edit.
  if (edit.inputType !== 'insertParagraph' && edit.inputType !== 'insertLineBreak') return
  const isComposing = edit.isComposing || sendIntent.kvdQxComposerComposingV1
  if (breaksLine || isPasting() || !kvdQxWebEnterShouldSend({ key: 'Enter', isComposing })) return
  edit.preventDefault()
  void sendMsg()
}

/** Files are sent; of everything else only the words are taken, without their fonts and colours. */
function onPaste(paste: ClipboardEvent): void {
  if (kvdQxHandleRichMediaPasteOrDrop(paste)) return
  paste.preventDefault()
  pasteText(wordsOf(paste.clipboardData))
}

/** The iPhone's keyboard may change the text without an edit. */
function watchIosKeyboard(box: HTMLElement): void {
  const look = () => kvdQxSyncIOSSendStateSoonV331(0)
  box.addEventListener('keyup', look, { passive: true })
  box.addEventListener('touchend', look, { passive: true })
  document.addEventListener('selectionchange', () => document.activeElement === box && look())
}
