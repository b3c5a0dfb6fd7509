/**
 * The message box. It is an editable element, since keyboards and clipboards put pictures into it; this file makes it
 * behave like a text field for the rest of the client: a plain text `value`, a `placeholder`, a `readOnly` switch and
 * a greatest length.
 */
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { page } from '../../core/page.ts'
import { num } from '../../core/text.ts'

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

function kvdQxRichComposerSetPlainText(element: Element, text: string): void {
  const nodes: (Node | string)[] = []
  for (const [index, line] of text.split('\n').entries()) {
    if (index) nodes.push(document.createElement('br'))
    if (line) nodes.push(line)
  }
  element.replaceChildren(...nodes)
}

export const kvdQxComposerRawText = (): string => composerInput()?.value ?? ''

export const kvdQxComposerText = (): string => kvdQxComposerRawText().trim()

/** Text that can be seen: keyboards leave invisible characters behind. */
export const visibleText = (text: string | null | undefined): string =>
  (text ?? '').replace(/[\u200b-\u200d\u2060\ufeff]/g, '').trim()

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

/** Puts a text in at the caret, as if the browser had pasted it. */
export function pasteText(text: string): void {
  const box = page.inp!
  const below = box.scrollHeight - box.scrollTop
  pastes = true
  // The only way that leaves the box's undo in order.
  document.execCommand('insertText', false, text)
  pastes = false
  // The caret stays in view: browsers see to that only while somebody types.
  box.scrollTop = box.scrollHeight - below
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

/** Line breaks alone never lead to a cut: the quick look at the length doesn't count them. */
function cutToLength(box: ComposerInput): void {
  const greatest = maxLengthOf(box)
  if (box.textContent!.length <= greatest) return
  const text = box.value
  if (text.length <= greatest) return
  box.value = withoutHalfSign(text.slice(0, greatest))
  kvdQxMoveCaretToEnd(box)
  if (text.length - greatest < longestUnnoticedLoss) return
  void kvdAlert(`Egy üzenetbe ${greatest} karakter fér. A szöveg vége kimaradt.`)
}

/** An emoji takes two units of text; one alone would be a broken sign. */
export const withoutHalfSign = (text: string): string => text.replace(/[\ud800-\udbff]$/, '')
