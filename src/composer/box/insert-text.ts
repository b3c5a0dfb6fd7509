/** Puts a text in where the member writes, also when something else has got the focus since. */
import { page } from '../../core/page.ts'
import { composerMaxLength, pasteText } from './incoming-text.ts'
import { composerInput, kvdQxMoveCaretToEnd } from './rich-input.ts'

/** The caret in the message box, or what is selected there; null while it is elsewhere. */
export function composerSelection(): Range | null {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  return range && page.inp?.contains(range.commonAncestorContainer) ? range.cloneRange() : null
}

/** Answers whether the place still lies in the box. */
export function selectInComposer(place: Range | null): boolean {
  if (!place || !page.inp?.contains(place.commonAncestorContainer)) return false
  getSelection()?.removeAllRanges()
  getSelection()?.addRange(place)
  return true
}

/** Takes the place of what was selected; without a place it goes to the end. False when the box has no room for it. */
export function kvdQxInsertComposerText(text: string, place: Range | null): boolean {
  const box = composerInput()
  if (!box || box.readOnly) return false
  box.focus({ preventScroll: true })
  if (!selectInComposer(place)) kvdQxMoveCaretToEnd(box)
  const replaced = String(getSelection()).length
  if (box.value.length - replaced + text.length > composerMaxLength()) return false
  pasteText(text)
  return true
}
