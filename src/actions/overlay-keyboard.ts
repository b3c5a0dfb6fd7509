/**
 * The focus while the layer over a message is open. Where a phone's keyboard is open, it stays in the message box and the
 * keyboard with it. Elsewhere it goes into the layer, where the arrows move it too.
 */
import {
  keyboardHold,
  kvdQxComposerFocusActiveV780,
  kvdQxRestoreComposerSelectionForReactionV356,
  kvdQxSaveComposerSelectionForReactionV356,
} from '../composer/box/keyboard.ts'
import { shownControls } from '../core/layers/layer-keys.ts'

/** For each opening, before anything is shown. */
export function kvdQxMsgOverlayBeginKeyboardV598(): void {
  keyboardHold.kvdQxMsgOverlayKeepKeyboardV598 = kvdQxComposerFocusActiveV780()
  if (keyboardHold.kvdQxMsgOverlayKeepKeyboardV598) kvdQxSaveComposerSelectionForReactionV356()
}

/** Other parts of the layer are shown: the focus goes to the first button. */
export function focusShownPart(layer: HTMLElement): void {
  if (keyboardHold.kvdQxMsgOverlayKeepKeyboardV598) return
  shownControls(layer)
    .find((control) => control.matches('button'))
    ?.focus({ preventScroll: true })
}

/** For each closing, before the layer is hidden: a search in it has taken the keyboard. */
export function returnKeyboard(layer: HTMLElement): void {
  const keeps = keyboardHold.kvdQxMsgOverlayKeepKeyboardV598
  keyboardHold.kvdQxMsgOverlayKeepKeyboardV598 = false
  if (keeps && layer.contains(document.activeElement)) kvdQxRestoreComposerSelectionForReactionV356()
}
