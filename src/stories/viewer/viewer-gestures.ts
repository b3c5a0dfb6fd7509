/** A finger or a mouse on the story: holding stops it, a tap at either side or a swipe leads to the one beside it. */

type Offset = -1 | 1

const swipePx = 32
/** A press that goes further or lasts longer is no tap. */
const tapPx = 12
const tapMs = 350

interface Followed {
  /** Somebody has begun or ended to hold the story. */
  changed(): void
  step(offset: Offset): void
}

/** Answers whether the story is held. */
export function followHolds(media: HTMLElement, { changed, step }: Followed): () => boolean {
  let hold: { id: number; x: number; y: number; at: number } | undefined

  function offsetOf(release: PointerEvent): Offset | undefined {
    const [dx, dy] = [release.clientX - hold!.x, release.clientY - hold!.y].map(Math.abs) as [number, number]
    if (dx >= swipePx && dx > dy) return release.clientX < hold!.x ? 1 : -1
    if (Math.max(dx, dy) >= tapPx || performance.now() - hold!.at >= tapMs) return undefined
    const { left, width } = media.getBoundingClientRect()
    const place = (release.clientX - left) / width
    return place < 1 / 3 ? -1 : place > 2 / 3 ? 1 : undefined
  }

  media.addEventListener('pointerdown', (press) => {
    if (!press.isPrimary || press.button !== 0) return
    // Beside the field, a tap only ends the writing.
    const field = document.activeElement
    if (field instanceof HTMLInputElement) return field.blur()
    hold = { id: press.pointerId, x: press.clientX, y: press.clientY, at: performance.now() }
    // Released outside the window, too.
    media.setPointerCapture(press.pointerId)
    changed()
  })
  for (const event of ['pointerup', 'pointercancel'] as const) {
    media.addEventListener(event, (release) => {
      if (release.pointerId !== hold?.id) return
      const offset = event === 'pointerup' ? offsetOf(release) : undefined
      hold = undefined
      if (offset) step(offset)
      changed()
    })
  }
  // The browser's menu for a picture that is held would take the finger away.
  media.addEventListener('contextmenu', (menu) => hold && menu.preventDefault())
  media.addEventListener('dragstart', (drag) => drag.preventDefault())
  return () => hold !== undefined
}
