/**
 * A finger on a large picture: it takes the picture along, and a swipe leads to the one beside it. Two fingers zoom the
 * page, as everywhere; a page that is zoomed in is moved by the browser.
 */
type Offset = 1 | -1

const farEnoughPx = 44
/** So much more across than up or down. */
const acrossRatio = 1.25
/** Where no picture follows, the finger meets resistance. */
const resistance = 4

interface Swiped {
  canSwipe(): boolean
  hasNeighbour(offset: Offset): boolean
  step(offset: Offset): void
}

export function followSwipes(stage: HTMLElement, { canSwipe, hasNeighbour, step }: Swiped): void {
  let finger: { id: number; x: number; y: number } | undefined

  const across = ({ clientX, clientY }: PointerEvent): number => {
    const dx = clientX - finger!.x
    return Math.abs(dx) > acrossRatio * Math.abs(clientY - finger!.y) ? dx : 0
  }
  const letGo = () => {
    finger = undefined
    Object.assign(stage.style, { translate: '', transition: '' })
  }
  const moveTo = (x: number) => Object.assign(stage.style, { translate: `${x}px`, transition: 'none' })

  stage.addEventListener('pointerdown', ({ pointerId, pointerType, isPrimary, clientX, clientY }) => {
    letGo()
    if (pointerType === 'touch' && isPrimary && canSwipe() && !isZoomed()) {
      finger = { id: pointerId, x: clientX, y: clientY }
    }
  })
  stage.addEventListener('pointermove', (event) => {
    if (event.pointerId !== finger?.id) return
    const dx = across(event)
    moveTo(hasNeighbour(offsetOf(dx)) ? dx : dx / resistance)
  })
  stage.addEventListener('pointerup', (event) => {
    if (event.pointerId !== finger?.id) return
    const dx = across(event)
    const offset = offsetOf(dx)
    if (Math.abs(dx) >= farEnoughPx && hasNeighbour(offset)) {
      step(offset)
      // From where the finger had brought it; the picture before leaves on the other side.
      moveTo(dx + offset * stage.offsetWidth)
      // Measured, the place is where the transition begins.
      stage.getBoundingClientRect()
    }
    letGo()
  })
  stage.addEventListener('pointercancel', letGo)
  window.visualViewport?.addEventListener('resize', () => stage.classList.toggle('is-zoomed', isZoomed()))
}

const offsetOf = (dx: number): Offset => (dx < 0 ? 1 : -1)

const isZoomed = (): boolean => (window.visualViewport?.scale ?? 1) > 1.01
