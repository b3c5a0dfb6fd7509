/**
 * Keys that move the focus within a layer: Tab goes round, the arrows go where they point, since a layer may hold more
 * controls than anybody wants to go through with Tab.
 */
import { isLaidOut } from '../page.ts'

/**
 * Tab goes round within a layer that covers the page: below it, an Enter would press something unseen. In a menu the
 * arrows up and down do the same.
 */
export function tabWithin(layer: Element, press: KeyboardEvent): void {
  const controls = [...layer.querySelectorAll<HTMLElement>('button:enabled, input:enabled, select:enabled, video')]
  const stops = controls.filter((control) => control.tabIndex >= 0 && isLaidOut(control))
  const at = stops.findIndex((stop) => stop === document.activeElement)
  const isBack = press.shiftKey || press.key === 'ArrowUp'
  stops.at(isBack ? Math.max(at, 0) - 1 : (at + 1) % stops.length)?.focus()
  press.preventDefault()
}

const arrows = ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']
/** Controls of one row stand less apart from above to below. */
const sameRowPx = 24

export const shownControls = (layer: Element): HTMLElement[] =>
  [...layer.querySelectorAll<HTMLElement>('button, input')].filter(isLaidOut)

export function moveByArrow(layer: Element, press: KeyboardEvent): void {
  const from = press.target as HTMLElement
  const isText = from.matches('input')
  if (!arrows.includes(press.key) || (isText && /Left|Right/.test(press.key))) return
  neighbour(from, shownControls(layer), press.key)?.focus()
  press.preventDefault()
}

/** The next control in the direction of an arrow: in the same row, or the nearest one of the row above or below. */
function neighbour(from: HTMLElement, all: HTMLElement[], arrow: string): HTMLElement | undefined {
  const forward = arrow === 'ArrowRight' || arrow === 'ArrowDown'
  if (/Left|Right/.test(arrow)) return all[all.indexOf(from) + (forward ? 1 : -1)]
  const start = centreOf(from)
  // Under the search the best match comes first.
  if (from.matches('input')) start.x = 0
  const ways = all.map((element) => {
    const { x, y } = centreOf(element)
    const rows = Math.round((forward ? y - start.y : start.y - y) / sameRowPx)
    return { element, rows, length: rows * 10_000 + Math.abs(x - start.x) }
  })
  return ways.filter(({ rows }) => rows > 0).sort((one, other) => one.length - other.length)[0]?.element
}

function centreOf(element: HTMLElement): { x: number; y: number } {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + height / 2 }
}
