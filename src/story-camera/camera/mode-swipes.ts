/** A swipe across the camera's picture changes between loop, photo and video. */
import { clamp } from '../../core/clamp.ts'

const startPx = 8
/** Across this many times more than up or down: else the member scrolls. */
const slant = 1.25
const panLimitPx = 85
const switchPx = 28
const quietMs = 300

export function followModeSwipes(stage: HTMLElement, modes: HTMLElement): void {
  const buttons = [...modes.querySelectorAll<HTMLButtonElement>('button[data-mode]')]
  let swipe: { pointer: number; x: number; y: number; isDragging: boolean } | null = null
  let quietUntil = 0

  stage.addEventListener('pointerdown', (event) => {
    quietUntil = 0
    const { pointerId: pointer, clientX: x, clientY: y } = event
    // A second finger, another mouse button, hidden modes or modes that are all disabled start no
    // swipe.
    if (!event.isPrimary || event.button !== 0 || modes.hidden || buttons.every((button) => button.disabled)) return
    if (startsSwipe(event.target as Element)) swipe = { pointer, x, y, isDragging: false }
  })

  stage.addEventListener('pointermove', (event) => {
    if (swipe?.pointer !== event.pointerId) return
    const across = event.clientX - swipe.x
    if (!swipe.isDragging) {
      const down = Math.abs(event.clientY - swipe.y)
      // Undecided until the pointer has gone 8 pixels in either direction, so a slightly shaky tap
      // stays a tap.
      if (Math.abs(across) < startPx && down < startPx) return
      // With 10 pixels across and 9 down, 1.25 * 9 = 11.25 is more than 10, so the swipe is given
      // up until the next press.
      if (Math.abs(across) < slant * down) return end()
      swipe.isDragging = true
      // From here the stage gets the moves and the release even when the pointer leaves it.
      stage.setPointerCapture(event.pointerId)
      modes.classList.add('is-dragging')
    }
    modes.style.setProperty('--mode-pan', `${clamp(across, -panLimitPx, panLimitPx)}px`)
  })

  stage.addEventListener('pointerup', (event) => {
    if (swipe?.pointer !== event.pointerId) return
    const { isDragging, x } = swipe
    const across = event.clientX - x
    // Clears the swipe before anything else, so the lostpointercapture that follows finds none to
    // break off. What is still needed was read above.
    end()
    if (!isDragging) return
    quietUntil = performance.now() + quietMs
    if (Math.abs(across) < switchPx) return
    const pressed = buttons.findIndex((button) => button.ariaPressed === 'true')
    // A swipe to the left chooses the button after the pressed one: across = -40 has the sign -1,
    // and pressed - -1 is pressed + 1. Past either end the index finds nothing and the mode stays.
    const next = pressed < 0 ? undefined : buttons[pressed - Math.sign(across)]
    // A click made by script is not trusted, so the filter below lets it through although the
    // quiet time has just begun.
    if (next && !next.disabled) next.click()
  })

  const breakOff = ({ pointerId }: PointerEvent) => swipe?.pointer === pointerId && end()
  stage.addEventListener('pointercancel', breakOff)
  // What lies under the finger loses the pointer, too: to the stage, as the swipe begins.
  stage.addEventListener('lostpointercapture', (event) => event.target === stage && breakOff(event))

  // The click that ends a swipe would press what lies under the finger.
  stage.addEventListener(
    'click',
    (event) => {
      // A click from the keyboard has a detail of 0 and passes. A new press sets quietUntil back
      // to 0, so a quick tap after a swipe isn't lost.
      if (!event.isTrusted || !event.detail || performance.now() >= quietUntil) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )

  function end(): void {
    swipe = null
    modes.classList.remove('is-dragging')
    modes.style.removeProperty('--mode-pan')
  }
}

function startsSwipe(target: Element): boolean {
  if (target.closest('[data-role="output"], [data-role="modes"]')) return true
  // On the selection a swipe may begin only beside its buttons, which keep their own presses.
  return Boolean(target.closest('[data-role="selection"]')) && !target.closest('button')
}
