/**
 * The message box. It is an editable element, since keyboards and clipboards put pictures into it; this file makes it
 * behave like a text field for the rest of the client: a plain text `value`, a `placeholder` and a `readOnly` switch. How
 * much goes into it, incoming-text.ts says.
 */
import { page } from '../../core/page.ts'
import { visibleText } from '../../core/text.ts'

export type ComposerInput = HTMLElement & { value: string; placeholder: string; readOnly: boolean }

/** The box, null on a page without one. */
export const composerInput = (): ComposerInput | null => page.inp && fieldLike(page.inp)

export function fieldLike(element: HTMLElement): ComposerInput {
  if ('placeholder' in element) return element as ComposerInput
  return Object.defineProperties(element, {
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
  }) as ComposerInput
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

/** A text's lines, with their breaks between them. */
export function nodesOf(text: string): (Node | string)[] {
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
