/**
 * Tab goes round within a layer that covers the page: below it, an Enter would press something unseen. In a menu the
 * arrows up and down do the same.
 */
export function tabWithin(layer: Element, press: KeyboardEvent): void {
  const controls = [...layer.querySelectorAll<HTMLElement>('button:enabled, input:enabled, select:enabled, video')]
  const stops = controls.filter((control) => control.tabIndex >= 0 && control.checkVisibility())
  const at = stops.findIndex((stop) => stop === document.activeElement)
  const isBack = press.shiftKey || press.key === 'ArrowUp'
  stops.at(isBack ? Math.max(at, 0) - 1 : (at + 1) % stops.length)?.focus()
  press.preventDefault()
}
