const soonMs = 350
const nearPx = 24

/** For a button that closes what it stands in: whoever taps it twice doesn't mean what comes to light below it. */
export function ignoreSecondTap({ clientX, clientY }: MouseEvent): void {
  const over = new AbortController()
  const ignore = (event: MouseEvent) => {
    // Keys and scripts press nothing by mistake.
    const isTap = event.isTrusted && event.detail > 0
    if (!isTap || Math.hypot(event.clientX - clientX, event.clientY - clientY) > nearPx) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('click', ignore, { capture: true, signal: over.signal })
  setTimeout(() => over.abort(), soonMs)
}
