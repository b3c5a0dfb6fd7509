/** Choosing the excerpt by hand: on the line of the whole track, on the timeline, or with the arrow keys. */
import { clamp } from '../../core/clamp.ts'
import type { ExcerptPlayer } from './excerpt-player.ts'
import { centerView, editEdge, lengthOf, moveTo, type Excerpt, type Handle } from './excerpt.ts'

interface Drag {
  pointer: number
  /** `whole`: on the line of the whole track. `outside`: on the timeline, beside the excerpt. */
  kind: Handle | 'whole' | 'outside'
  wasPlaying: boolean
  x: number
  left: number
  width: number
  /** As all was when the drag began. */
  before: Excerpt
  /** What the movement counts from. */
  value: number
  hasMoved: boolean
}

interface Host {
  excerpt: Excerpt
  player: ExcerptPlayer
  layout: HTMLElement
  isSaving(): boolean
  render(): void
  /** Changes the excerpt at once, and plays on from its start. */
  rearrange(change: () => void): void
}

/** A finger never rests quite still. */
const tapPixels = 2

/**
 * Both areas share one `drag`, so a second press is ignored until the first has ended. Moves
 * change the excerpt directly and then call `render`; the keys go through `rearrange` instead.
 */
export function followGestures({ excerpt, player, layout, isSaving, render, rearrange }: Host): { drop(): void } {
  const overview = layout.querySelector<HTMLElement>('.me-overview')!
  const timeline = layout.querySelector<HTMLElement>('.me-wave')!
  const hint = layout.querySelector<HTMLElement>('.me-time-hint')!
  let drag: Drag | null = null

  for (const area of [overview, timeline]) {
    area.addEventListener('pointerdown', pointerDown)
    area.addEventListener('pointermove', pointerMove)
    area.addEventListener('pointerup', (event) => pointerEnd(event, true))
    area.addEventListener('pointercancel', (event) => pointerEnd(event, false))
    // This also fires after an ordinary release, but `pointerEnd` has cleared `drag` by then and
    // ignores it.
    area.addEventListener('lostpointercapture', (event) => pointerEnd(event, false))
  }
  timeline.addEventListener('keydown', pressKey)

  return {
    // Forgets the drag without putting the excerpt back or playing on.
    drop() {
      drag = null
      hint.hidden = true
    },
  }

  function pointerDown(event: PointerEvent): void {
    const target = event.target as HTMLElement
    if (event.button || !event.isPrimary || isSaving() || drag || target.closest('.me-highlight')) return
    event.preventDefault()
    const area = event.currentTarget as HTMLElement
    const { left, width } = area.getBoundingClientRect()
    const handle = target.closest<HTMLElement>('.me-handle')?.dataset.handle as Handle | undefined
    const kind = area === overview ? 'whole' : (handle ?? 'outside')
    // Read before `pause()`, after which it would be false. The jump has to come after the pause
    // too, as pausing stores the position reached and would overwrite the 0.
    const wasPlaying = player.isPlaying
    player.pause()
    player.jump(0)
    area.setPointerCapture(event.pointerId)
    const before = { ...excerpt }
    drag = {
      pointer: event.pointerId,
      kind,
      wasPlaying,
      x: event.clientX,
      left,
      width,
      before,
      value: 0,
      hasMoved: false,
    }
    if (kind === 'whole') centreOnWhole(drag, event.clientX)
    // A press beside the excerpt brings its middle there at once. With a view from 0 to 20 s and
    // an excerpt of 9.2 s, a press at a quarter of the width means 5 s, so the start becomes 0.4
    // s.
    if (kind === 'outside') moveTo(excerpt, timeAt(drag, event.clientX) - lengthOf(excerpt) / 2)
    // Taken after the excerpt may have jumped to the pointer, so that the movement continues from
    // its new place.
    drag.value = kind === 'end' ? excerpt.end : excerpt.start
    hint.hidden = false
    render()
  }

  function pointerMove({ pointerId, clientX }: PointerEvent): void {
    if (drag?.pointer !== pointerId) return
    // Once past the limit it stays true, so the pointer can come back to where it started and
    // still count as dragging.
    drag.hasMoved ||= Math.abs(clientX - drag.x) > tapPixels
    if (!drag.hasMoved) return
    const { kind, value, x, width, before } = drag
    if (kind === 'whole') centreOnWhole(drag, clientX)
    else editEdge(excerpt, kind === 'outside' ? 'move' : kind, value + ((clientX - x) / width) * before.span)
    render()
  }

  function pointerEnd({ pointerId, clientX }: PointerEvent, isDone: boolean): void {
    if (drag?.pointer !== pointerId) return
    const { kind, before, hasMoved, wasPlaying } = drag
    // An interrupted drag puts the old range back. A tap on the excerpt itself leaves the range
    // alone and moves the playing position to the moment under the pointer.
    if (!isDone) Object.assign(excerpt, { start: before.start, end: before.end })
    else if (kind === 'move' && !hasMoved)
      player.jump(clamp(timeAt(drag, clientX) - excerpt.start, 0, lengthOf(excerpt)))
    drag = null
    hint.hidden = true
    // During a drag on the timeline the view stands still, which keeps pixels and seconds in step;
    // only now does it centre on the new range.
    centerView(excerpt)
    render()
    if (wasPlaying) void player.play()
  }

  function centreOnWhole({ left, width }: Drag, x: number): void {
    moveTo(excerpt, ((x - left) / width) * excerpt.duration - lengthOf(excerpt) / 2)
    centerView(excerpt)
  }

  function pressKey(event: KeyboardEvent): void {
    const handle = (event.target as HTMLElement).dataset.handle as Handle | undefined
    if (!handle || isSaving()) return
    const value = handle === 'end' ? excerpt.end : excerpt.start
    const step = event.shiftKey ? 1 : 0.1
    const times: Record<string, number> = {
      ArrowLeft: value - step,
      ArrowRight: value + step,
      Home: 0,
      End: excerpt.duration,
    }
    // Times out of range are fine here, since `editEdge` clamps them: End on the middle handle
    // asks for the recording's end and gets the last start that fits. Keys outside the table keep
    // their usual effect.
    const time = times[event.key]
    if (time === undefined) return
    event.preventDefault()
    rearrange(() => editEdge(excerpt, handle, time))
  }
}

/**
 * Uses the view from before the drag, with `left` and `width` measured at the press.
 */
const timeAt = ({ left, width, before }: Drag, x: number): number => before.from + ((x - left) / width) * before.span
