/** The system's file chooser over a gallery. Some phones close it without telling the page. */
import { qxPageVisible } from '../../core/page.ts'

/** So long after the page has come back a chosen file would be there. */
const answerMs = 250

interface Place {
  isCurrent(): boolean
  changed(): void
  chosen(file: File | undefined): void
  /** Of the gallery. */
  signal: AbortSignal
}

export interface FileChooser {
  readonly isOpen: boolean
  /** `prepare` tells the phone app what its chooser should answer. One at a time. */
  open(prepare: () => void): void
}

export function fileChooser(input: HTMLInputElement, { isCurrent, changed, chosen, signal }: Place): FileChooser {
  let isOpen = false
  let hasLeftPage = false

  function set(open: boolean): void {
    isOpen = open
    hasLeftPage = false
    changed()
  }

  function leavePage(): void {
    hasLeftPage = isOpen
  }

  function comeBack(): void {
    if (!hasLeftPage) return
    setTimeout(() => hasLeftPage && isCurrent() && qxPageVisible() && set(false), answerMs)
  }

  input.addEventListener('change', () => {
    const [file] = input.files ?? []
    set(false)
    chosen(file)
  })
  input.addEventListener('cancel', () => set(false))
  window.addEventListener('blur', leavePage, { signal })
  window.addEventListener('focus', comeBack, { signal })
  document.addEventListener('visibilitychange', () => qxPageVisible() || leavePage(), { signal })
  return {
    get isOpen() {
      return isOpen
    },
    open(prepare) {
      if (isOpen || !isCurrent()) return
      set(true)
      input.value = ''
      prepare()
      input.click()
    },
  }
}
