/**
 * Keeps a phone's keyboard open while the member writes. It closes as soon as the message box loses the focus, so
 * this file knows whether the box is being written in, lends it the focus for a while ("lease") when something else
 * is pressed, and gives focus and selection back. Laying the page out above the keyboard is the page's own business;
 * it is only told when.
 */
import { chat } from '../../core/chat.ts'
import { stretch } from '../../core/clock.ts'
import { hasMouse } from '../../core/device/device-platform.ts'
import { guard } from '../../core/guard.ts'
import { kvdQxComposerLayoutSyncV780, phoneLayout } from '../../core/layers/phone-layout.ts'
import { inHomeMode, page } from '../../core/page.ts'
import { kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { composerSelection, selectInComposer } from './insert-text.ts'
import { kvdQxMoveCaretToEnd } from './rich-input.ts'
import { kvdQxComposerHasSendPayloadV671 } from './send-button.ts'

const sendLeaseMs = 2500
const largestTouchWindowPx = 760

/** A conversation is open with the composer of a phone. */
export function kvdQxIsMobileComposerSurfaceV780(): boolean {
  if (!page.inp || !chat.current || inHomeMode() || kvdQxIsDesktopWebComposer()) return false
  return !hasMouse() || Math.min(innerWidth || 9999, innerHeight || 9999) <= largestTouchWindowPx
}

export const kvdQxComposerReallyFocusedV780 = (): boolean =>
  Boolean(document.activeElement && page.inp?.contains(document.activeElement))

/** The keyboard is open, as far as focus and page know. */
function kvdQxComposerLayoutActiveV780(): boolean {
  if (kvdQxComposerReallyFocusedV780()) return true
  const seen = guard(() => phoneLayout()?.snapshot?.())
  return Boolean(seen?.keyboardOpen || seen?.focused)
}

export const kvdQxComposerFocusActiveV780 = (): boolean =>
  kvdQxIsMobileComposerSurfaceV780() && kvdQxComposerLayoutActiveV780()

export const kvdQxComposerInteractionActiveV780 = kvdQxComposerFocusActiveV780

/** Focuses the box where it stands: the browser would scroll it into view. */
export function focusComposer(): void {
  if (!page.inp || kvdQxComposerReallyFocusedV780()) return
  const hasCaret = composerSelection() !== null
  page.inp.focus({ preventScroll: true })
  // The browser would put the caret before a begun text.
  if (!hasCaret && kvdQxComposerReallyFocusedV780()) kvdQxMoveCaretToEnd(page.inp)
}

const sendLease = stretch()

/** For each press on the send button: with something to send or to save the box keeps the focus. */
export function kvdQxArmSendComposerFocusLeaseV797(press: Event): void {
  if (!kvdQxComposerFocusActiveV780()) return
  const ready = chat.kvdPelorixEditTarget !== null || kvdQxComposerHasSendPayloadV671()
  if (!ready) return sendLease.end()
  sendLease.begin(sendLeaseMs)
  press.preventDefault()
}

export const kvdQxSendComposerFocusLeaseActiveV797 = (): boolean =>
  kvdQxIsMobileComposerSurfaceV780() && sendLease.runs()

/** Answers whether the box has the focus. */
export function kvdQxRestoreSendComposerFocusV797(reason = 'send-focus'): boolean {
  if (!kvdQxComposerFocusActiveV780() && !kvdQxSendComposerFocusLeaseActiveV797()) return false
  focusComposer()
  kvdQxComposerLayoutSyncV780(reason)
  return kvdQxComposerReallyFocusedV780()
}

/** What the message menu and the taps on it hold on to. */
export const keyboardHold = {
  /** The open message menu keeps the keyboard. */
  kvdQxMsgOverlayKeepKeyboardV598: false,
  selection: null as Range | null,
}

/** The app holds the keyboard itself. */
export const kvdQxReactionAndroidOwnerV793 = (): boolean => guard(() => phoneLayout()?.isNativeAndroid?.()) === true

export function kvdQxArmReactionKeyboardLeaseV793(): void {
  if (kvdQxReactionAndroidOwnerV793()) kvdQxSaveComposerSelectionForReactionV356()
}

export function kvdQxSaveComposerSelectionForReactionV356(): void {
  keyboardHold.selection = kvdQxComposerLayoutActiveV780() ? composerSelection() : null
}

/** Brings box and selection back; never forces the focus where the app holds the keyboard. */
export function kvdQxRestoreComposerSelectionForReactionV356(reason = 'reaction-focus-restore'): boolean {
  if (!page.inp || !chat.current || inHomeMode()) return false
  const appOwns = kvdQxReactionAndroidOwnerV793()
  if (appOwns && !kvdQxComposerReallyFocusedV780()) return false
  focusComposer()
  selectInComposer(keyboardHold.selection)
  if (!appOwns) kvdQxComposerLayoutSyncV780(reason)
  return kvdQxComposerReallyFocusedV780()
}
