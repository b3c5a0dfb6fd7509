/**
 * Moving a story's layers with one finger, pinching and turning them with two, throwing them away, and the same with
 * keys and wheel. Whose layer it is and what a move means stays with the stage.
 */
import { kvdChatHomeGuardHoldRelease } from '../../core/layers/held-release.ts'
import { build, html } from '../../core/text.ts'
import type { LayerPlacement, StoryLayer } from '../story-layer.ts'

interface Gestures {
  frame: HTMLElement
  plane: HTMLElement
  signal: AbortSignal
  layerOf(node: Element): StoryLayer | undefined
  selected(): StoryLayer | null
  select(layer: StoryLayer | null): void
  move(layer: StoryLayer, to: LayerPlacement): void
  /** A tap, or Enter. */
  edit(layer: StoryLayer): void
  throwAway(layer: StoryLayer): void
}

interface Point {
  x: number
  y: number
}

interface Baseline extends Point {
  distance: number
  angle: number
  layer: LayerPlacement
}

const tapRangePx = 4
const pinchRangePx = 2
const keySteps: Record<string, number> = { '+': 1.12, '-': 0.89 }
const wheelStep = 0.005

export function followGestures({ frame, plane, signal, layerOf, selected, select, ...act }: Gestures): void {
  const trash = build(html`<div class="studio-trash" role="img" aria-label="Törlés" hidden>🗑</div>`)
  const pointers = new Map<number, Point>()
  let baseline: Baseline | null = null
  let moved = false
  frame.append(trash)
  signal.addEventListener('abort', () => trash.remove())

  // The plane lets through what doesn't touch a layer: a tap beside them all arrives at the frame.
  frame.addEventListener('pointerdown', press, { signal })
  plane.addEventListener('pointermove', drag, { signal })
  plane.addEventListener('pointerup', lift, { signal })
  for (const event of ['pointercancel', 'lostpointercapture'] as const)
    plane.addEventListener(event, ({ pointerId }) => pointers.has(pointerId) && end(), { signal })
  plane.addEventListener('keydown', pressKey, { signal })
  plane.addEventListener('focusin', ({ target }) => pointers.size || select(touched(target)), { signal })
  plane.addEventListener('wheel', turnWheel, { signal, passive: false })

  function touched(target: EventTarget | null): StoryLayer | null {
    const node = (target as Element).closest('.studio-layer')
    return (node && layerOf(node)) ?? null
  }

  function press(event: PointerEvent): void {
    if (event.button !== 0 || pointers.size > 1) return
    // Most layers are smaller than two fingers: the second may land beside it.
    const layer = pointers.size ? selected() : touched(event.target)
    if (!layer) return select(null)
    event.preventDefault()
    event.stopPropagation()
    moved = pointers.size > 0
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    if (!moved) {
      select(layer)
      layer.node!.focus({ preventScroll: true })
    }
    plane.setPointerCapture(event.pointerId)
    takeBaseline()
  }

  function takeBaseline(): void {
    const layer = selected()
    baseline = layer && { ...geometry(), layer: { x: layer.x, y: layer.y, scale: layer.scale, angle: layer.angle } }
  }

  function geometry() {
    const [first, second] = [...pointers.values()] as [Point, Point?]
    if (!second) return { ...first, distance: 0, angle: 0 }
    const [across, down] = [second.x - first.x, second.y - first.y]
    return {
      x: (first.x + second.x) / 2,
      y: (first.y + second.y) / 2,
      distance: Math.hypot(across, down),
      angle: Math.atan2(down, across),
    }
  }

  function drag(event: PointerEvent): void {
    const layer = selected()
    if (!pointers.has(event.pointerId) || !baseline || !layer) return
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    const now = geometry()
    const [across, down] = [now.x - baseline.x, now.y - baseline.y]
    if (!moved && Math.hypot(across, down) < tapRangePx) return
    moved = true
    frame.classList.add('is-moving')
    trash.hidden = false
    const to = { ...baseline.layer }
    to.x += across / plane.clientWidth
    to.y += down / plane.clientHeight
    if (pointers.size > 1 && baseline.distance > pinchRangePx) {
      to.scale *= now.distance / baseline.distance
      to.angle += now.angle - baseline.angle
    }
    act.move(layer, to)
    trash.classList.toggle('target', pointers.size === 1 && isOverTrash(event))
  }

  function isOverTrash({ clientX, clientY }: PointerEvent): boolean {
    if (trash.hidden) return false
    const { left, right, top, bottom } = trash.getBoundingClientRect()
    return clientX >= left - 12 && clientX <= right + 12 && clientY >= top - 14 && clientY <= bottom + 14
  }

  function lift(event: PointerEvent): void {
    if (!pointers.delete(event.pointerId)) return
    if (pointers.size) return takeBaseline()
    const layer = selected()
    const wasTap = !moved
    const thrownAway = moved && isOverTrash(event)
    end()
    if (!layer) return
    if (thrownAway) act.throwAway(layer)
    if (!wasTap) return
    // The tap has yet to click, and would press what opens under the finger.
    kvdChatHomeGuardHoldRelease(() => true)
    act.edit(layer)
  }

  function end(): void {
    pointers.clear()
    baseline = null
    frame.classList.remove('is-moving')
    trash.hidden = true
    trash.classList.remove('target')
  }

  function pressKey(event: KeyboardEvent): void {
    const layer = selected()
    if (!layer || pointers.size) return
    const { key } = event
    if (key === 'Delete' || key === 'Backspace') act.throwAway(layer)
    else if (key === 'Enter') act.edit(layer)
    else if (keySteps[key]) act.move(layer, { ...layer, scale: layer.scale * keySteps[key] })
    else return
    event.preventDefault()
  }

  function turnWheel(event: WheelEvent): void {
    const layer = touched(event.target)
    if (!layer || layer !== selected()) return
    event.preventDefault()
    act.move(layer, { ...layer, scale: layer.scale * Math.exp(-event.deltaY * wheelStep) })
  }
}
