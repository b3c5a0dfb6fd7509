/** The time after which the outro leaves by itself. It rests while the member is looking for a picture. */
import { qxPageVisible } from '../../core/page.ts'

const outroMs = 6000
const scrollRestMs = 450

interface Outro {
  /** Fills as the time passes. */
  bar: HTMLElement
  grid: HTMLElement
  isHeld(): boolean
  over(): void
  signal: AbortSignal
}

/** Answers what is to be called when `isHeld` may have changed. */
export function startCountdown({ bar, grid, isHeld, over, signal }: Outro): () => void {
  const time = bar.animate({ transform: ['scaleX(0)', 'scaleX(1)'] }, { duration: outroMs, fill: 'forwards' })
  let scrollTimer = 0

  function sync(): void {
    const isUsed = scrollTimer > 0 || grid.querySelector(':focus-visible') !== null
    if (isUsed || isHeld() || !qxPageVisible()) time.pause()
    else time.play()
  }

  function restAfterScroll(): void {
    clearTimeout(scrollTimer)
    scrollTimer = window.setTimeout(() => {
      scrollTimer = 0
      sync()
    }, scrollRestMs)
    sync()
  }

  time.onfinish = over
  grid.addEventListener('scroll', restAfterScroll, { passive: true })
  grid.addEventListener('focusin', sync)
  // The focus is on its way to somewhere else.
  grid.addEventListener('focusout', () => setTimeout(sync))
  document.addEventListener('visibilitychange', sync, { signal })
  signal.addEventListener('abort', () => time.cancel())
  sync()
  return sync
}
