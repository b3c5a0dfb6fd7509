/**
 * Safari gives a pressed button no focus. What gets it next, like the first entry of the menu that opens, counts there as
 * reached by keys, and would stand in a focus ring: marked like this it gets none until a key is pressed.
 */
export function installFocusRing(): void {
  const options = { capture: true, passive: true }
  let wasPress = false
  const mark = (element: Element | null) => element?.toggleAttribute('data-pressed', wasPress)
  addEventListener('pointerdown', () => (wasPress = true), options)
  addEventListener('focusin', ({ target }) => target instanceof Element && mark(target), options)
  addEventListener(
    'keydown',
    () => {
      if (!wasPress) return
      wasPress = false
      mark(document.activeElement)
    },
    options,
  )
}
