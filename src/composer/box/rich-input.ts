/**
 * The message box. It is an editable element, since keyboards and clipboards put pictures into it; this file makes it
 * behave like a text field for the rest of the client: a plain text `value`, a `placeholder`, a `readOnly` switch and
 * a greatest length.
 */
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { page } from '../../core/page.ts'
import { esc, num, visibleText } from '../../core/text.ts'

export type ComposerInput = HTMLElement & { value: string; placeholder: string; readOnly: boolean }

const defaultMaxLength = 1200

/** Whoever types sees where the letters end; the end of a pasted text goes unseen. */
const longestUnnoticedLoss = 20

/** An edit that is measured while the phone's keyboard composes would disturb it. */
const appLengthCheckDelayMs = 140

/** The box, null on a page without one. */
export function composerInput(): ComposerInput | null {
  const box = page.inp as ComposerInput | null
  if (box && !('placeholder' in box)) makeFieldLike(box)
  return box
}

/** Sets the box up, once; does nothing for an element that isn't editable. */
export function kvdQxInitRichComposerInput(element: HTMLElement | null): void {
  if (!element || element.dataset.kvdRichInput) return
  element.dataset.kvdRichInput = '1'
  if (element.contentEditable !== 'true' && !element.classList.contains('kvdPelorixRichInput')) return
  if (!('placeholder' in element)) makeFieldLike(element)
  limitLength(element as ComposerInput)
}

function makeFieldLike(element: HTMLElement): void {
  Object.defineProperties(element, {
    value: {
      get: () => kvdQxRichComposerPlainText(element),
      set(text: unknown) {
        kvdQxRichComposerSetPlainText(element, String(text ?? ''))
      },
    },
    placeholder: {
      get: () => element.dataset.placeholder ?? '',
      set(text: unknown) {
        element.dataset.placeholder = String(text ?? '')
      },
    },
    readOnly: {
      get: () => element.getAttribute('contenteditable')?.toLowerCase() === 'false',
      set(readOnly: boolean) {
        element.setAttribute('contenteditable', String(!readOnly))
        element.setAttribute('aria-readonly', String(readOnly))
      },
    },
  })
}

const blocks = new Set(['DIV', 'P', 'LI', 'SECTION', 'ARTICLE', 'HEADER', 'FOOTER', 'BLOCKQUOTE'])

/** The text as a member reads it: a line for each line break and block, nothing for pictures. */
export function kvdQxRichComposerPlainText(element: Element): string {
  let text = ''
  const breakLine = () => {
    if (text && !text.endsWith('\n')) text += '\n'
  }
  const read = (parent: Node): void => {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue
      else if (node.nodeName === 'BR') text += '\n'
      else if (blocks.has(node.nodeName)) {
        breakLine()
        read(node)
        breakLine()
      } else read(node)
    }
  }
  read(element)
  return text
    .replace(/\u00a0/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/\n$/, '')
}

const kvdQxRichComposerSetPlainText = (element: Element, text: string): void =>
  element.replaceChildren(...nodesOf(text))

function nodesOf(text: string): (Node | string)[] {
  const nodes: (Node | string)[] = []
  for (const [index, line] of text.split('\n').entries()) {
    if (index) nodes.push(document.createElement('br'))
    if (line) nodes.push(line)
  }
  return nodes
}

export const kvdQxComposerRawText = (): string => composerInput()?.value ?? ''

/** Without visible letters it is empty. */
export const kvdQxComposerText = (): string => (composerShowsText() ? kvdQxComposerRawText().trim() : '')

/** Quick enough to be asked at every key press. */
export const composerShowsText = (): boolean => visibleText(page.inp?.textContent) !== ''

/** Gives the box the focus, with the caret behind the last character. */
export function kvdQxMoveCaretToEnd(element: HTMLElement): void {
  element.focus()
  getSelection()?.selectAllChildren(element)
  getSelection()?.collapseToEnd()
}

export const composerMaxLength = (): number => maxLengthOf(page.inp)

const maxLengthOf = (element: HTMLElement | null): number =>
  Math.trunc(num(element?.dataset.maxlength)) || defaultMaxLength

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

/** An emoji takes two units of text; one alone would be a broken sign. */
export const withoutHalfSign = (text: string): string => text.replace(/[\ud800-\udbff]$/, '')
