/**
 * The focus while the layer over a message is open. Where a phone's keyboard is open, it stays in the message box and the
 * keyboard with it. Elsewhere it goes into the layer, where Tab and the arrows move it, and returns when the layer closes.
 */
import {
  keyboardHold,
  kvdQxComposerFocusActiveV780,
  kvdQxRestoreComposerSelectionForReactionV356,
  kvdQxSaveComposerSelectionForReactionV356,
} from '../composer/keyboard.ts'
import { moveByArrow, shownControls, tabWithin } from '../core/layer-keys.ts'

let cameFrom: Element | null = null

export function installOverlayKeyboard(layer: HTMLElement, close: () => void): void {
  layer.addEventListener('keydown', (press) => (press.key === 'Tab' ? tabWithin : moveByArrow)(layer, press))
  document.addEventListener('keydown', (press) => {
    if (press.key !== 'Escape' || press.isComposing || press.defaultPrevented || layer.hidden) return
    press.preventDefault()
    close()
  })
}

/** For each opening, before anything is shown. */
export function kvdQxMsgOverlayBeginKeyboardV598(): void {
  cameFrom = document.activeElement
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

/** For each closing, before the layer is hidden. */
export function returnFocus(layer: HTMLElement): void {
  const keeps = keyboardHold.kvdQxMsgOverlayKeepKeyboardV598
  keyboardHold.kvdQxMsgOverlayKeepKeyboardV598 = false
  if (!layer.contains(document.activeElement)) return
  if (keeps) kvdQxRestoreComposerSelectionForReactionV356()
  else if (cameFrom instanceof HTMLElement) cameFrom.focus({ preventScroll: true })
}
