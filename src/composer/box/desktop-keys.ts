/**
 * The keyboard of a desktop. Whatever is typed while nothing else takes it lands in the message box, and from the empty
 * box the arrows lead through the messages, whose actions open with Enter.
 */
import { layerTakesLetters } from '../../core/layers/layers.ts'
import { chatAsks, inHomeMode, page } from '../../core/page.ts'
import { scrollByPage } from '../../message-view/log/member-scroll.ts'
import { kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { focusComposer } from './keyboard.ts'
import { composerShowsText, kvdQxMoveCaretToEnd } from './rich-input.ts'

export function installDesktopKeys(): void {
  document.addEventListener('keydown', (press) => writes(press) && focusIdleComposer())
  page.panel.addEventListener('keydown', goThroughMessages)
}

/** What has been pressed keeps the focus, but has no use for letters. */
const idle =
  'body, .kvdPelorixHeadBtn, .kvdPelorixFoot > button, .kvdPelorixInputWrap > button, .kvdPelorixMsg :is(a, button, input)'

/** Whoever else has the focus keeps it. What lies above the box has lost it after a press on mere words. */
export function focusIdleComposer(): void {
  const isIdle = document.activeElement?.matches(idle) && !inHomeMode() && !chatAsks() && !layerTakesLetters()
  if (isIdle && page.inp && kvdQxIsDesktopWebComposer()) kvdQxMoveCaretToEnd(page.inp)
}

/** The browser puts the character, or what is pasted, where the focus is after the press. */
const writes = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  ctrlKey || metaKey ? key === 'v' : !altKey && /^\S$/u.test(key)

function goThroughMessages(press: KeyboardEvent): void {
  const { key, target } = press
  const isInBox = target === page.inp
  const direction = { PageUp: -1, PageDown: 1 }[key]
  if (isInBox && direction && page.inp!.scrollHeight <= page.inp!.clientHeight) {
    press.preventDefault()
    return scrollByPage(direction)
  }
  if (!['ArrowUp', 'ArrowDown', 'Escape'].includes(key)) return
  if (isInBox && (key !== 'ArrowUp' || composerShowsText())) return
  const buttons = [...page.log.querySelectorAll<HTMLElement>('[data-msg-more]')]
  const at = isInBox ? buttons.length : buttons.indexOf(target as HTMLElement)
  if (at < 0) return
  press.preventDefault()
  const next = key === 'Escape' ? undefined : buttons[at + (key === 'ArrowUp' ? -1 : 1)]
  if (next) focusMessage(next)
  else if (key !== 'ArrowUp') focusComposer()
}

/** Whoever listens hears whose button it is. The button shows an icon in place of its own text. */
function focusMessage(button: HTMLElement): void {
  const row = button.closest<HTMLElement>('.kvdPelorixMsg')!
  button.ariaDescription = row.innerText.replace(button.innerText, '')
  button.focus()
}
