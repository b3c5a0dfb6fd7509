/** Steps that wait until the browser has drawn what was changed before them. */

const shortestWaitMs = 48

/** Runs a step after two animation frames: the first still belongs to the change. */
export function raf2(step: () => void): void {
  requestAnimationFrame(() => requestAnimationFrame(step))
}

/**
 * Runs a step once, when the next paint is over or the time is up, whichever comes first. A hidden page paints
 * nothing: there the step runs on the next tick.
 */
export function kvdQxAfterPaintOrTimeoutV685(step: () => void, timeoutMs = 140): void {
  if (document.hidden) return void setTimeout(step)
  let isDue = true
  const run = () => {
    if (!isDue) return
    isDue = false
    clearTimeout(limit)
    step()
  }
  const limit = setTimeout(run, Math.max(shortestWaitMs, timeoutMs))
  // A busy browser draws the next frame before anything else: the step shall not hold that up, too.
  raf2(() => setTimeout(run))
}
