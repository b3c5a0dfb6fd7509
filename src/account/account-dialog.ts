/**
 * What the dialogs about the account have in common. The page delivers them; each covers it while it is open, keeps the
 * keyboard to itself and gives the focus back.
 */
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { $ } from '../core/page.ts'

export interface AccountDialog {
  open(): void
  close(): void
  /** The pressed button has gone with its row: the focus stays in the dialog. */
  keepFocus(): void
}

/** Writes the line in which a dialog says how things go. */
export const statusLine =
  (id: string) =>
  (type: 'ok' | 'err' | '', text: string): void => {
    const line = $(id)
    if (!line) return
    for (const kind of ['ok', 'err']) line.classList.toggle(kind, kind === type)
    line.textContent = text
  }

/** `closers` are what closes it when pressed; the first is its button. `closed` hears of every end. */
export function accountDialog(root: HTMLElement, closers: string, closed?: () => void): AccountDialog {
  function close(): void {
    if (root.hidden) return
    closeLayer(root)
    closed?.()
  }

  root.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest(closers)) close()
  })

  return {
    open() {
      if (root.hidden) openLayer(root, close, root.querySelector('button'))
    },
    close,
    keepFocus() {
      if (document.activeElement === document.body) root.querySelector('button')?.focus({ preventScroll: true })
    },
  }
}
