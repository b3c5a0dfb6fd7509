/**
 * What the dialogs about the account have in common. The page delivers them; each covers it while it is open, keeps the
 * keyboard to itself and gives the focus back.
 */
import { onNewIntent } from '../core/intent.ts'
import { lendFocus } from '../core/lent-focus.ts'
import { setHidden } from '../core/page.ts'
import { tabWithin } from '../core/tab-within.ts'

export interface AccountDialog {
  open(): void
  close(): void
  /** The pressed button has gone with its row: the focus stays in the dialog. */
  keepFocus(): void
}

/** The line in which a dialog with a list says how things go. */
export function tellStatus(line: HTMLElement, type: 'ok' | 'err' | '', text: string): void {
  line.className = `kvdQxLoginDevicesStatus ${type}`.trim()
  line.textContent = text
}

/** `closers` are what closes it when pressed; the first is its button. `closed` hears of every end. */
export function accountDialog(root: HTMLElement, closers: string, closed?: () => void): AccountDialog {
  let returnFocus: (() => void) | undefined

  function close(): void {
    if (root.hidden) return
    returnFocus?.()
    setHidden(root, true)
    closed?.()
  }

  root.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest(closers)) close()
  })
  document.addEventListener('keydown', (press) => {
    if (root.hidden || press.defaultPrevented) return
    if (press.key === 'Tab') tabWithin(root, press)
    if (press.key !== 'Escape') return
    press.preventDefault()
    close()
  })
  onNewIntent(close)

  return {
    open() {
      if (!root.hidden) return
      setHidden(root, false)
      returnFocus = lendFocus(root, root.querySelector<HTMLElement>('button') ?? root)
    },
    close,
    keepFocus() {
      if (document.activeElement === document.body) root.querySelector('button')?.focus({ preventScroll: true })
    },
  }
}
