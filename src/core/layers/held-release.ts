/**
 * Lifting the finger after a long press may click what has just opened under it. The first such click is swallowed;
 * the next press of the member ends the guard.
 */
export function kvdChatHomeGuardHoldRelease(owns: (target: Element) => boolean): void {
  const ended = new AbortController()
  const swallow = (event: MouseEvent): void => {
    const byKeyboard = event.detail === 0
    if (byKeyboard || !(event.target instanceof Element) || !owns(event.target)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    ended.abort()
  }
  window.addEventListener('click', swallow, { capture: true, signal: ended.signal })
  window.addEventListener('pointerdown', () => ended.abort(), { capture: true, signal: ended.signal })
}
