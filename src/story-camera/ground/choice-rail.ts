/** A row of buttons of which the one in the middle is chosen: by a tap, with the arrow keys or by swiping. */

interface ChoiceRail {
  /** Shows a choice in the middle. Does nothing while the rail is hidden. */
  fit(value: string): void
}

/** The buttons carry their values as `data-value`. */
export function choiceRail(rail: HTMLElement, choose: (value: string) => void): ChoiceRail {
  const buttons = () => [...rail.querySelectorAll<HTMLButtonElement>('[data-value]')]
  let chosen = ''
  /** Where the rail is being taken: what passes the middle on the way isn't chosen. */
  let target: HTMLButtonElement | null = null

  function press(button: HTMLButtonElement): void {
    const value = button.dataset.value!
    if (value === chosen) return
    mark(value)
    choose(value)
  }

  function mark(value: string): void {
    chosen = value
    for (const button of buttons()) button.ariaPressed = String(button.dataset.value === value)
  }

  function scrollTo(button: HTMLButtonElement, behavior: ScrollBehavior): void {
    target = button
    rail.scrollTo({ left: button.offsetLeft + (button.offsetWidth - rail.clientWidth) / 2, behavior })
  }

  function take(button: HTMLButtonElement): void {
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    scrollTo(button, isCalm ? 'instant' : 'smooth')
    press(button)
  }

  function nearest(): HTMLButtonElement {
    const middle = rail.scrollLeft + rail.clientWidth / 2
    const away = ({ offsetLeft, offsetWidth }: HTMLElement) => Math.abs(offsetLeft + offsetWidth / 2 - middle)
    return buttons().reduce((best, button) => (away(button) < away(best) ? button : best))
  }

  rail.addEventListener('click', ({ target: pressed }) => {
    const button = (pressed as Element).closest<HTMLButtonElement>('[data-value]')
    if (button) take(button)
  })
  rail.addEventListener('keydown', (event) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const next = step && buttons()[buttons().indexOf(event.target as HTMLButtonElement) + step]
    if (!next) return
    event.preventDefault()
    next.focus({ preventScroll: true })
    take(next)
  })
  rail.addEventListener(
    'wheel',
    ({ deltaX, deltaY }) => {
      target = null
      if (!deltaX) rail.scrollBy({ left: deltaY })
    },
    { passive: true },
  )
  rail.addEventListener('pointerdown', () => (target = null))
  rail.addEventListener('scroll', () => {
    if (!rail.clientWidth) return
    const button = nearest()
    if (!target) press(button)
    else if (button === target) target = null
  })

  return {
    fit(value) {
      const button = rail.clientWidth && buttons().find((each) => each.dataset.value === value)
      if (!button) return
      mark(value)
      scrollTo(button, 'instant')
    },
  }
}
