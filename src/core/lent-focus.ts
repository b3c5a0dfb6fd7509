/**
 * A layer that covers the page has the focus while it is open, and a phone's Back. The answer gives both back; the focus
 * only when nobody else has taken it meanwhile.
 */
import { takeBackPresses } from './back-press.ts'
import { hasMouse } from './device-platform.ts'

export function lendFocus(layer: HTMLElement, first = layer): () => void {
  const owner = document.activeElement
  const releaseBack = takeBackPresses(layer)
  first.focus({ preventScroll: true })
  return () => {
    releaseBack()
    const current = document.activeElement
    const isLent = current === document.body || layer.contains(current)
    if (isLent && owner instanceof HTMLElement && !opensKeyboard(owner)) owner.focus({ preventScroll: true })
  }
}

/** On a phone the layer has closed the keyboard, and it stays closed. */
const opensKeyboard = (element: HTMLElement): boolean =>
  element.matches('input, textarea, [contenteditable="true"]') && !hasMouse()
