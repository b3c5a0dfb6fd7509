/** Of two quick taps the second one presses nothing that the first has brought to light. */

const soonMs = 350
const nearPx = 24
/** On a slow phone the second tap waits until the first has done its work. */
const heldUpMs = 2000

/** For a button that closes what it stands in: whoever taps it twice doesn't mean what comes to light below it. */
export function ignoreSecondTap({ clientX, clientY, timeStamp }: MouseEvent): void {
  const over = new AbortController()
  const ignore = (event: MouseEvent) => {
    // Keys and scripts press nothing by mistake.
    const isTap = event.isTrusted && event.detail > 0
    const isNear = Math.hypot(event.clientX - clientX, event.clientY - clientY) <= nearPx
    if (!isTap) return
    // Whoever has tapped elsewhere meanwhile comes back on purpose.
    if (!isNear || event.timeStamp - timeStamp > soonMs) return over.abort()
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('click', ignore, { capture: true, signal: over.signal })
  setTimeout(() => over.abort(), heldUpMs)
}

/** The same for whatever changes the screen at this moment, if a tap does it. */
export function ignoreSecondTapNow(): void {
  // The press need not be handed down: the browser knows what it is telling.
  const press = window.event
  if (press instanceof MouseEvent && press.type === 'click' && press.detail > 0) ignoreSecondTap(press)
}
