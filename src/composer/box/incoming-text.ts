/**
 * What comes into the message box, and how much of it: texts that are typed, pasted, dropped or put in by a keyboard. Of
 * one that is too long the beginning comes in; what the member had written stays.
 */
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { page } from '../../core/page.ts'
import { esc, num, withoutHalfSign } from '../../core/text.ts'
import { composerInput, fieldLike, kvdQxRichComposerPlainText, nodesOf, type ComposerInput } from './rich-input.ts'

const defaultMaxLength = 1200

/** Whoever types sees where the letters end; the end of a pasted text goes unseen. */
const longestUnnoticedLoss = 20

/** An edit that is measured while the phone's keyboard composes would disturb it. */
const appLengthCheckDelayMs = 140

/** Sets the box up, once; does nothing for an element that isn't editable. */
export function kvdQxInitRichComposerInput(element: HTMLElement | null): void {
  if (!element || element.dataset.kvdRichInput) return
  element.dataset.kvdRichInput = '1'
  if (element.contentEditable !== 'true' && !element.classList.contains('kvdPelorixRichInput')) return
  limitLength(fieldLike(element))
}

export const composerMaxLength = (): number => maxLengthOf(page.inp)

const maxLengthOf = (element: HTMLElement | null): number =>
  Math.trunc(num(element?.dataset.maxlength)) || defaultMaxLength

/** The words of a clipboard, without their fonts and colours. */
export const wordsOf = (clipboard: DataTransfer | null): string =>
  clipboard?.getData('text/plain') || wordsIn(clipboard?.getData('text/html') ?? '')

/** Some programs copy nothing but markup. In a document of its own nothing of it loads or runs. */
function wordsIn(markup: string): string {
  const { body } = new DOMParser().parseFromString(markup.replace(/\s+/g, ' '), 'text/html')
  for (const unread of body.querySelectorAll('style, script, template')) unread.remove()
  return kvdQxRichComposerPlainText(body).trim()
}

let pastes = false

/** Safari announces the line breaks of a pasted text like an Enter. */
export const isPasting = (): boolean => pastes

/** Puts a text in at the caret, as if the browser had pasted it. Of one that is too long, as much as there is room for. */
export function pasteText(pasted: string): void {
  const box = composerInput()!
  const text = pasted.replace(/\r\n?/g, '\n')
  const fitting = fittingPart(text, box)
  const below = box.scrollHeight - box.scrollTop
  pastes = true
  // Commands alone leave the box's undo in order. That for texts takes seconds for some hundred lines.
  if (fitting.includes('\n')) document.execCommand('insertHTML', false, markupOf(fitting, box))
  else if (fitting) document.execCommand('insertText', false, fitting)
  pastes = false
  // The caret stays in view: browsers see to that only while somebody types.
  box.scrollTop = box.scrollHeight - below
  tellOfLoss(text.length - fitting.length, maxLengthOf(box))
}

function markupOf(text: string, box: HTMLElement): string {
  const markup = esc(text).replaceAll('\n', '<br>')
  const behind = document.createRange()
  behind.selectNodeContents(box)
  const selection = getSelection()!
  if (selection.rangeCount) behind.setStart(selection.getRangeAt(0).endContainer, selection.getRangeAt(0).endOffset)
  // The last line break of a box shows no line of its own.
  return text.endsWith('\n') && !behind.toString() ? `${markup}<br>` : markup
}

function fittingPart(text: string, box: ComposerInput): string {
  const greatest = maxLengthOf(box)
  const replaced = String(getSelection())
  const letters = (part: string) => part.replaceAll('\n', '').length
  if (box.textContent!.length - letters(replaced) + letters(text) <= greatest) return text
  return withoutHalfSign(text.slice(0, Math.max(0, greatest - box.value.length + replaced.length)))
}

/** What arrives as a whole may be too long; it is cut after it has landed. Safari announces our pastes as typed. */
const arrivesAsAWhole = ({ inputType }: InputEvent): boolean =>
  pastes || /^insertFrom(Paste|Drop)|^insertReplacement/.test(inputType)

function limitLength(box: ComposerInput): void {
  if (kvdQxNativeAndroidRuntimeV800()) {
    let timer = 0
    const checkSoon = () => {
      clearTimeout(timer)
      timer = window.setTimeout(() => cutToLength(box), appLengthCheckDelayMs)
    }
    box.addEventListener('input', checkSoon, { capture: true, passive: true })
    return
  }
  const refuseTooMuch = (event: InputEvent) => {
    if (!event.data || arrivesAsAWhole(event)) return
    if (box.textContent!.length + event.data.length > maxLengthOf(box)) event.preventDefault()
  }
  box.addEventListener('beforeinput', refuseTooMuch, true)
  box.addEventListener('input', () => cutToLength(box), true)
}

/**
 * Takes away what is too much: from before the caret, where it has just come in, and not the member's own last words.
 * Line breaks alone never lead to a cut: the quick look at the length doesn't count them.
 */
function cutToLength(box: ComposerInput): void {
  const greatest = maxLengthOf(box)
  if (box.textContent!.length <= greatest) return
  const text = box.value
  const tooMuch = text.length - greatest
  if (tooMuch <= 0) return
  const caret = textBeforeCaret(box).length
  const end = caret < tooMuch ? text.length : caret
  const kept = nodesOf(withoutHalfSign(text.slice(0, end - tooMuch)))
  box.replaceChildren(...kept, ...nodesOf(text.slice(end)))
  box.focus()
  getSelection()?.collapse(box, kept.length)
  tellOfLoss(tooMuch, greatest)
}

function textBeforeCaret(box: HTMLElement): string {
  const { focusNode: node, focusOffset: offset } = getSelection()!
  if (!node || !box.contains(node)) return ''
  const range = document.createRange()
  range.setStart(box, 0)
  range.setEnd(node, offset)
  const before = document.createElement('div')
  before.append(range.cloneContents())
  return kvdQxRichComposerPlainText(before)
}

function tellOfLoss(letters: number, greatest: number): void {
  if (letters < longestUnnoticedLoss) return
  void kvdAlert(`Egy üzenetbe ${greatest} karakter fér. A szöveg vége kimaradt.`)
}
