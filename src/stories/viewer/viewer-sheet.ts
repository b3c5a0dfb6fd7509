/** The sheet with what members can do with their own story. While it is open the story waits behind a shade. */

interface ViewerSheet {
  readonly isOpen: boolean
  close(): void
}

/** Of another member's story there is none: it stays closed. */
export function followSheet(dialog: HTMLDialogElement, changed: () => void): ViewerSheet {
  const sheet = dialog.querySelector<HTMLElement>('.kvdChatStoryViewerSheet')
  const shade = dialog.querySelector<HTMLElement>('.kvdChatStoryViewerShade')
  const opener = dialog.querySelector<HTMLElement>('.kvdChatStoryViewerActions')

  function set(opens: boolean): void {
    if (!sheet || sheet.hidden !== opens) return
    sheet.hidden = shade!.hidden = !opens
    opener!.ariaExpanded = String(opens)
    changed()
    const next = opens ? sheet.querySelector<HTMLElement>('button:enabled') : opener
    next?.focus({ preventScroll: true })
  }

  opener?.addEventListener('click', () => set(Boolean(sheet?.hidden)))
  shade?.addEventListener('click', () => set(false))
  return {
    get isOpen() {
      return sheet?.hidden === false
    },
    close: () => set(false),
  }
}
