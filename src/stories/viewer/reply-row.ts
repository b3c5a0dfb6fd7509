/**
 * The reply line is wider than a phone. It is moved with a finger, with a mouse and with its wheel; the story waits for
 * as long as it moves, and moving it presses nothing.
 */

const settleMs = 160
const dragPx = 7

/** Answers whether the line is being moved. */
export function followRow(row: HTMLElement, field: HTMLElement, changed: () => void): () => boolean {
  /** The finger or the mouse that may move it. */
  let press: { x: number; y: number; scrollLeft: number } | undefined
  let isDragged = false
  let settling = 0

  function settle(): void {
    const wasStill = !settling
    clearTimeout(settling)
    settling = window.setTimeout(() => {
      settling = 0
      changed()
    }, settleMs)
    if (wasStill) changed()
  }

  function begin(event: Event, point: { clientX: number; clientY: number }): void {
    isDragged = false
    const isInField = event.target instanceof Node && field.contains(event.target)
    press = isInField ? undefined : { x: point.clientX, y: point.clientY, scrollLeft: row.scrollLeft }
  }

  function end(): void {
    press = undefined
    row.classList.remove('kvdChatStoryReplyDragging')
    if (isDragged) settle()
  }

  row.addEventListener('scroll', () => {
    if (press) isDragged = true
    settle()
  })
  // A finger's scrolling is the browser's, and ends its pointer events.
  row.addEventListener('touchstart', (touch) => begin(touch, touch.touches[0]!), { passive: true })
  for (const event of ['touchend', 'touchcancel']) row.addEventListener(event, end)

  row.addEventListener('pointerdown', (event) => {
    if (event.pointerType === 'mouse' && event.button === 0) begin(event, event)
  })
  row.addEventListener('pointermove', ({ pointerType, pointerId, clientX, clientY }) => {
    if (!press || pointerType !== 'mouse') return
    const [dx, dy] = [clientX - press.x, clientY - press.y]
    if (!isDragged) {
      if (Math.abs(dx) < dragPx || Math.abs(dx) < Math.abs(dy) || row.scrollWidth <= row.clientWidth) return
      isDragged = true
      row.classList.add('kvdChatStoryReplyDragging')
      row.setPointerCapture(pointerId)
    }
    row.scrollLeft = press.scrollLeft - dx
    settle()
  })
  for (const event of ['pointerup', 'pointercancel'] as const) {
    row.addEventListener(event, ({ pointerType }) => pointerType === 'mouse' && end())
  }
  row.addEventListener('pointerleave', ({ pointerType }) => pointerType === 'mouse' && !isDragged && end())
  row.addEventListener('click', (click) => isDragged && click.detail > 0 && swallow(click), true)
  row.addEventListener('wheel', ({ deltaX, deltaY }) => row.scrollBy({ left: deltaX ? 0 : deltaY }), { passive: true })
  return () => settling > 0 || (isDragged && press !== undefined)
}

function swallow(click: Event): void {
  click.preventDefault()
  click.stopImmediatePropagation()
}
