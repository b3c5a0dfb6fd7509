/**
 * Layers that cover the page. While one is open it has the focus, and Tab, Escape and a phone's Back; of several, the one
 * that opened last. All go with the view over which they opened.
 */
import { hasMouse } from '../device/device-platform.ts'
import { guardEach } from '../guard.ts'
import { chatAsks, setHidden } from '../page.ts'
import { takeBackPresses } from './back-press.ts'
import { tabWithin } from './layer-keys.ts'
import { ignoreSecondTapNow } from './second-tap.ts'

interface OpenLayer {
  layer: HTMLElement
  /** What Escape does, and a phone's Back, which is no key. */
  leave(isKey: boolean): void
  end(): void
  /** Who had the focus before. */
  owner: Element | null
  takesFocus: boolean
  releaseBack(): void
}

const open: OpenLayer[] = []

/** The one that has the keys now. */
export const topLayer = (): HTMLElement | undefined => open.at(-1)?.layer

/** What is typed now is not for the page below. It is, while there are only menus that have left the focus there. */
export const layerTakesLetters = (): boolean => open.some(({ takesFocus }) => takesFocus)

/**
 * Shows it. The focus goes to `first`; with null it stays where it is until a key moves it. `end` is for a layer that has
 * something else to do than to leave when another conversation opens, or the list, or the session ends.
 */
export function openLayer(
  layer: HTMLElement,
  leave: OpenLayer['leave'],
  first: HTMLElement | null = layer,
  end = () => leave(false),
): void {
  closeLayer(layer)
  const takesFocus = first !== null
  open.push({ layer, leave, end, owner: document.activeElement, takesFocus, releaseBack: takeBackPresses(layer) })
  document.addEventListener('keydown', pressKey)
  setHidden(layer, false)
  // Below a question of the chat, which came while this one was on its way, the next key would press something unseen.
  if (!chatAsks()) first?.focus({ preventScroll: true })
}

/** Hides it. The focus goes back to where it was, unless somebody else has taken it meanwhile. */
export function closeLayer(layer: HTMLElement): void {
  const closed = open.find((one) => one.layer === layer)
  if (!closed) return
  open.splice(open.indexOf(closed), 1)
  ignoreSecondTapNow()
  closed.releaseBack()
  const current = document.activeElement as HTMLElement
  if (current === document.body || layer.contains(current)) {
    current.blur()
    if (closed.owner instanceof HTMLElement && !opensKeyboard(closed.owner)) closed.owner.focus({ preventScroll: true })
  }
  setHidden(layer, true)
}

export function endLayers(): void {
  guardEach(...open.toReversed().map(({ end }) => end))
}

const menus = '[role="menu"], .kvdPelorixMenuItem'

function pressKey(press: KeyboardEvent): void {
  const top = open.at(-1)
  if (!top || press.defaultPrevented || press.isComposing) return
  const isArrow = ['ArrowUp', 'ArrowDown'].includes(press.key)
  if (press.key === 'Tab' || (isArrow && top.layer.querySelector(menus))) return tabWithin(top.layer, press)
  if (press.key !== 'Escape') return
  press.preventDefault()
  // Back comes as an Escape of our own.
  top.leave(press.isTrusted)
}

/** On a phone the layer has closed the keyboard, and it stays closed. */
const opensKeyboard = (element: HTMLElement): boolean =>
  element.matches('input, textarea, [contenteditable="true"]') && !hasMouse()
