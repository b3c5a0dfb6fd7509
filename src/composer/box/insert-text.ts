/** Puts a text in where the member writes, also when something else has got the focus since. */
import { onNewIntent } from '../../core/model/intent.ts'
import { page } from '../../core/page.ts'
import { composerMaxLength, pasteText } from './incoming-text.ts'
import { composerInput, kvdQxMoveCaretToEnd } from './rich-input.ts'

/** The caret in the message box, or what is selected there; null while it is elsewhere. */
export function composerSelection(): Range | null {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  return range && page.inp?.contains(range.commonAncestorContainer) ? range.cloneRange() : null
}

/** Where the member wrote last. */
let lastPlace: Range | null = null

export const rememberPlace = (): void => void (lastPlace = composerSelection() ?? lastPlace)

/** WebKit has lost the place by the time the box loses the focus: what leads away from there comes earlier. */
export function followPlace(box: HTMLElement): void {
  box.addEventListener('blur', rememberPlace)
  box.addEventListener('keydown', ({ key }) => key === 'Tab' && rememberPlace())
  document.addEventListener('pointerdown', rememberPlace, true)
  onNewIntent(() => void (lastPlace = null))
}

/** Answers whether the place still lies in the box. */
export function selectInComposer(place: Range | null): boolean {
  if (!place || !page.inp?.contains(place.commonAncestorContainer)) return false
  getSelection()?.removeAllRanges()
  getSelection()?.addRange(place)
  return true
}

/**
 * Takes the place of what was selected; where nobody has written yet it goes to the end. False when the box has no room
 * for it.
 */
export function kvdQxInsertComposerText(text: string): boolean {
  const box = composerInput()
  if (!box || box.readOnly) return false
  const place = composerSelection() ?? lastPlace
  box.focus({ preventScroll: true })
  if (!selectInComposer(place)) kvdQxMoveCaretToEnd(box)
  const replaced = String(getSelection()).length
  if (box.value.length - replaced + text.length > composerMaxLength()) return false
  pasteText(text)
  return true
}
