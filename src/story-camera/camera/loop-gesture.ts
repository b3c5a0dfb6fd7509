/** Holding the shutter records a boomerang: with a finger, a mouse button, Space or Enter. */
import { recordBoomerang } from './boomerang.ts'
import { cancelLoop, isFilmingLoop, isLocked, type Camera, type LoopGesture } from './camera.ts'

/** When it happened, on the page's monotonic clock. */
const timeOf = ({ timeStamp }: Event): number => {
  const now = performance.now()
  // A timestamp of zero or one later than now can't be used, so the current time stands in. With
  // now at 5000, an event stamped 4980 keeps 4980, while one stamped 9000 counts as 5000.
  return timeStamp > 0 && timeStamp <= now ? timeStamp : now
}

const isOnShutter = ({ part }: Camera, { target }: Event): boolean => {
  const shutter = part.effects.querySelector<HTMLButtonElement>('[data-role="capture"]')
  // The target may be something inside the button, such as its icon, hence contains rather than a
  // plain comparison.
  return shutter !== null && !shutter.disabled && target instanceof Node && shutter.contains(target)
}

export function installLoopGesture(camera: Camera): void {
  const { effects: rail } = camera.part
  // In the capture phase the window hears the event before the elements beneath it, so a handler
  // there can't stop it first. The signal removes these listeners when the camera closes.
  const early = { capture: true, signal: camera.closed }
  const mayBegin = (event: Event) => camera.mode === 'loop' && !isLocked(camera) && isOnShutter(camera, event)
  const begin = (event: Event, gesture: LoopGesture) => void recordBoomerang(camera, gesture, timeOf(event))
  // Without a loop, or with one held by a key, the pointer is undefined and equals no pointerId,
  // so stray pointers leave a keyboard loop alone.
  const isOurs = ({ pointerId }: PointerEvent) => camera.loop?.gesture.pointer === pointerId
  const cancel = () => {
    // Letting go also releases the pointer capture, so lostpointercapture follows a normal
    // pointerup. Without the check of released, that would cancel a film which has just been
    // finished.
    if (isFilmingLoop(camera) && !camera.loop!.gesture.released) cancelLoop(camera)
  }

  rail.addEventListener('pointerdown', (event) => {
    if (!event.isPrimary || event.button !== 0 || !mayBegin(event)) return
    event.preventDefault()
    begin(event, { pointer: event.pointerId, captured: takePointer(rail, event.pointerId) })
  })
  const follow = (event: PointerEvent) => {
    if (!isOurs(event)) return
    const { gesture, finish } = camera.loop!
    if (gesture.released) return
    const isReleased = event.type === 'pointerup'
    // Noted before the filming check, so a release that comes while no film is running still marks
    // the gesture.
    if (isReleased) gesture.released = true
    if (!isFilmingLoop(camera)) return
    // A gesture that had the capture and lost it is cancelled, even if this event is the release.
    // Where capture was never obtained there is nothing to compare, and the window listeners alone
    // follow the pointer.
    if (gesture.captured && !rail.hasPointerCapture(event.pointerId)) cancelLoop(camera)
    else if (isReleased) finish(timeOf(event))
  }
  window.addEventListener('pointermove', follow, early)
  window.addEventListener('pointerup', follow, early)
  window.addEventListener('pointercancel', (event) => isOurs(event) && cancel(), early)
  rail.addEventListener('lostpointercapture', (event) => isOurs(event) && cancel())
  window.addEventListener('blur', cancel, { signal: camera.closed })
  rail.addEventListener('contextmenu', (event) => {
    if (camera.mode === 'loop' && (camera.loop || isOnShutter(camera, event))) event.preventDefault()
  })

  rail.addEventListener('keydown', (event) => {
    const { key } = event
    if (key !== ' ' && key !== 'Enter') return
    const isHeld = camera.loop?.gesture.key === key
    // The key that holds the loop is swallowed even if focus has left the shutter; otherwise its
    // repeats would scroll the page or press another button.
    if (!isHeld && (camera.mode !== 'loop' || !isOnShutter(camera, event))) return
    event.preventDefault()
    // Repeats of a held key never begin a loop, so after one ends the key must be pressed anew.
    if (!event.repeat && mayBegin(event)) begin(event, { key })
  })
  window.addEventListener(
    'keyup',
    (event) => {
      if (camera.loop?.gesture.key !== event.key) return
      // Some browsers press the button only now.
      event.preventDefault()
      camera.loop.gesture.released = true
      if (isFilmingLoop(camera)) camera.loop.finish(timeOf(event))
    },
    early,
  )
}

/** Answers whether the element has the pointer now. */
function takePointer(element: HTMLElement, pointer: number): boolean {
  try {
    element.setPointerCapture(pointer)
    return element.hasPointerCapture(pointer)
  } catch {
    return false
  }
}
