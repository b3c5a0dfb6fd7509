/**
 * Where the chat's dialog stands: above everything else, and above the keyboard. dialogs.ts says what it asks.
 */
import { clamp } from '../clamp.ts'
import { kvdQxIsMobileSendLike } from '../device/device-platform.ts'
import { publish } from '../page.ts'

const liftHook = '__kvdDialogViewportLiftSyncV776'
/** iPhones also move the visible area when the keyboard opens. */
const viewportChanges = ['resize', 'scroll']

let released = new AbortController()

/**
 * Puts the overlay where it can be seen and pressed, and keeps it there until it is released: above the keyboard, and
 * above every modal dialog that opens meanwhile. `moved` is told when such a one has come or gone.
 */
export function placeDialog(overlay: HTMLElement, moved: () => void): void {
  released = new AbortController()
  const { signal } = released
  const rise = () => moveTo(topmostModal() ?? document.body, overlay)
  rise()
  // Whoever opens or closes one need not know of this: the browser marks it, and tells before it paints.
  const modals = new MutationObserver(() => rise() && moved())
  modals.observe(document, { attributeFilter: ['open'], subtree: true })
  signal.addEventListener('abort', () => modals.disconnect())
  // A film over the whole screen hides everything else, and has its keys until it is small again.
  const followScreen = () => (document.fullscreenElement ? void document.exitFullscreen() : moved())
  if (document.fullscreenElement) followScreen()
  document.addEventListener('fullscreenchange', followScreen, { signal })
  const follow = () => updateDialogViewportLift(overlay)
  follow()
  for (const change of viewportChanges) visualViewport?.addEventListener(change, follow, { signal })
  // Code of the page that follows the visible area may call it too.
  publish(liftHook, follow)
}

export function releaseDialog(overlay: HTMLElement): void {
  released.abort()
  publish(liftHook, undefined)
  moveTo(document.body, overlay)
}

/**
 * A native modal dialog makes everything outside it inert and lies above it, whatever the style sheet says. Opening
 * one moves the focus into it; without a focus the last in the page is the newest.
 */
export function topmostModal(): HTMLDialogElement | undefined {
  return (
    document.activeElement?.closest<HTMLDialogElement>('dialog:modal') ??
    [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)
  )
}

/** Moving an element costs it its focus and its fading: only when it must. Answers whether it has. */
function moveTo(place: Element, overlay: HTMLElement): boolean {
  if (overlay.parentElement === place) return false
  const focused = overlay.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null
  place.append(overlay)
  focused?.focus({ preventScroll: true })
  return true
}

/** Lifts the card above the keyboard. */
export function updateDialogViewportLift(overlay: HTMLElement): void {
  if (overlay.hidden) return
  const height = window.innerHeight || document.documentElement.clientHeight
  const hidden = visualViewport ? height - visualViewport.height - visualViewport.offsetTop : 0
  const lift = Math.max(0, Math.ceil(hidden), keyboardGuess(overlay, hidden, height))
  overlay.style.setProperty('--kvd-dialog-keyboard-lift', `${lift}px`)
  overlay.classList.toggle('kvdPelorixDialogKeyboard', lift > 50)
}

/** Some phones lay the keyboard over the page without telling anybody. */
function keyboardGuess(overlay: HTMLElement, hidden: number, height: number): number {
  const writes = overlay.dataset.dialogKind === 'prompt' && overlay.contains(document.activeElement)
  return kvdQxIsMobileSendLike() && writes && hidden < 70 ? clamp(Math.round(0.34 * height), 180, 320) : 0
}
