/** A row that is drawn anew loses the control that had the focus: after the paint the one in its place gets it. */
const controls = 'button, input'

export function keepFocus(list: HTMLElement, paint: () => void): void {
  const focused = document.activeElement
  const row = [...list.children].find((child) => child.contains(focused))
  const place = row ? [...row.querySelectorAll(controls)].findIndex((control) => control === focused) : -1
  paint()
  if (place >= 0 && !focused?.isConnected) {
    row?.querySelectorAll<HTMLElement>(controls)[place]?.focus({ preventScroll: true })
  }
}
