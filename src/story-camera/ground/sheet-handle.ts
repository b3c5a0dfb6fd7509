/** The grip of a sheet: a tap or a pull downwards leads back. */

const pulledPx = 52

export function followHandle(handle: HTMLElement, sheet: HTMLElement, back: () => void): void {
  let start: number | null = null
  // Carries the outcome of the release to the click that may follow it, so that one pull calls
  // `back` once and not twice.
  let wasPulled = false

  const pulled = ({ clientY }: PointerEvent) => Math.max(0, clientY - start!)

  function release(event: PointerEvent): void {
    if (start === null) return
    // Pressed at 300 and let go at 353 makes 53 px, which leads back; 352 doesn't, nor does a
    // cancelled pointer at any distance. `pulled` reads `start`, which is therefore cleared
    // afterwards.
    wasPulled = event.type === 'pointerup' && pulled(event) > pulledPx
    start = null
    sheet.style.translate = ''
    if (wasPulled) back()
  }

  handle.addEventListener('pointerdown', (event) => {
    if (event.button) return
    start = event.clientY
    wasPulled = false
    handle.setPointerCapture(event.pointerId)
  })
  handle.addEventListener('pointermove', (event) => {
    if (start !== null) sheet.style.translate = `0 ${pulled(event)}px`
  })
  handle.addEventListener('pointerup', release)
  handle.addEventListener('pointercancel', release)
  // The finger that pulled also clicks.
  handle.addEventListener('click', () => {
    if (!wasPulled) back()
    wasPulled = false
  })
}
