/** Fingers and the mouse on a story's layers: move, size and turn one, drop it into the trash, or tap it. */
import type { StoryOverlay } from '../lists/story-model.ts'
import { keptPlace, keptScale, keptTurn, type EditedLayer } from './overlay-layer.ts'

interface LayerDesk {
  dialog: HTMLElement
  stage: HTMLElement
  plane: HTMLElement
  trash: HTMLElement
  /** The layer to which an element belongs. */
  layerAt(target: EventTarget | null): EditedLayer | undefined
  selected(): EditedLayer | undefined
  select(layer?: EditedLayer): void
  change(layer: EditedLayer, value: Partial<StoryOverlay>): void
  remove(layer: EditedLayer): void
  /** A tap on the layer that was selected already. */
  edit(layer: EditedLayer): void
  /** While the member writes or chooses an emoji the layers don't move. */
  rests(): boolean
}

/** Where the pointers hold the layer: their middle, how far they are apart, and how they lie. */
interface Hold {
  x: number
  y: number
  distance: number
  angle: number
}

interface Gesture {
  layer: EditedLayer
  wasSelected: boolean
  hasMoved: boolean
  /** To go back to when the gesture is broken off. */
  before: StoryOverlay
  /** The layer as it was when the present pointers took hold of it. */
  from: StoryOverlay
  origin: Hold
}

const dragThreshold = 4
/** Fingers closer than this say nothing about size and angle. */
const pinchThreshold = 2

export function moveLayers(desk: LayerDesk): void {
  const { dialog, stage, plane, trash } = desk
  const pointers = new Map<number, { x: number; y: number }>()
  let gesture: Gesture | undefined

  function hold(): Hold {
    const [first, second = first] = [...pointers.values()]
    const [across, down] = [second!.x - first!.x, second!.y - first!.y]
    return {
      x: first!.x + across / 2,
      y: first!.y + down / 2,
      distance: Math.hypot(across, down),
      angle: (Math.atan2(down, across) * 180) / Math.PI,
    }
  }

  function press(event: PointerEvent): void {
    if (event.button !== 0 || pointers.size > 1 || desk.rests()) return
    const layer = gesture?.layer ?? desk.layerAt(event.target)
    if (!layer) return desk.select()
    const wasSelected = gesture?.wasSelected ?? desk.selected() === layer
    const before = gesture?.before ?? { ...layer.value }
    desk.select(layer)
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    gesture = { layer, wasSelected, before, hasMoved: pointers.size > 1, from: { ...layer.value }, origin: hold() }
    showTrash(false)
    stage.setPointerCapture(event.pointerId)
  }

  function move(event: PointerEvent): void {
    if (!gesture || !pointers.has(event.pointerId)) return
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    const { layer, from, origin } = gesture
    const present = hold()
    const [across, down] = [present.x - origin.x, present.y - origin.y]
    if (!gesture.hasMoved && Math.hypot(across, down) < dragThreshold) return
    gesture.hasMoved = true
    if (pointers.size === 1) showTrash(true, event)
    const { clientWidth, clientHeight } = plane
    if (!clientWidth || !clientHeight) return
    const turns = origin.distance > pinchThreshold && present.distance > pinchThreshold
    desk.change(layer, {
      x: keptPlace(from.x + across / clientWidth),
      y: keptPlace(from.y + down / clientHeight),
      ...(turns && {
        scale: keptScale(from.kind, (from.scale * present.distance) / origin.distance),
        rotation: keptTurn(from.rotation + present.angle - origin.angle),
      }),
    })
  }

  function lift(event: PointerEvent): void {
    if (!gesture || !pointers.delete(event.pointerId)) return
    if (pointers.size) {
      gesture = { ...gesture, hasMoved: true, from: { ...gesture.layer.value }, origin: hold() }
      return showTrash(false)
    }
    const { layer, hasMoved, wasSelected } = gesture
    const isThrown = !trash.hidden && isOver(trash, event)
    end()
    if (isThrown) desk.remove(layer)
    else if (!hasMoved && wasSelected) desk.edit(layer)
  }

  /** A release ends with a lost capture, too; its pointer is forgotten by then. */
  function breakOff(event: PointerEvent): void {
    if (!gesture || !pointers.has(event.pointerId)) return
    desk.change(gesture.layer, gesture.before)
    pointers.clear()
    end()
  }

  function end(): void {
    showTrash(false)
    gesture = undefined
  }

  function showTrash(isShown: boolean, event?: PointerEvent): void {
    trash.hidden = !isShown
    dialog.classList.toggle('kvdStoryDragging', isShown)
    const isTarget = isShown && isOver(trash, event!)
    trash.classList.toggle('is-over', isTarget)
    gesture?.layer.element.classList.toggle('is-over-trash', isTarget)
  }

  stage.addEventListener('pointerdown', press)
  stage.addEventListener('pointermove', move)
  stage.addEventListener('pointerup', lift)
  stage.addEventListener('pointercancel', breakOff)
  stage.addEventListener('lostpointercapture', breakOff)
  // The browser would drag the picture itself along.
  stage.addEventListener('dragstart', (event) => event.preventDefault())
  // The mouse events that follow a tap would take the focus from the text field that the tap has opened.
  stage.addEventListener('touchend', (event) => {
    if (event.cancelable && desk.layerAt(event.target)) event.preventDefault()
  })
}

function isOver(element: HTMLElement, { clientX, clientY }: PointerEvent): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
}
