/**
 * Reactions fly over a story: a badge rises from the picture's lower edge on one of a few lanes, draws a trail behind it,
 * drops a droplet and fades. How they move is the style sheet's business, when they start flight-queue.ts's.
 */
import { build, html } from '../../core/text.ts'
import { kvdStoryGlyph187 } from './story-reactions.ts'

/** Milliseconds: how long a flight takes, how soon the next one starts, and the first one after the picture is seen. */
export const kvdStoryTempo187 = { fullMs: 960, miniMs: 890, stepMs: 240, miniStepMs: 720, leadMs: 760 }

/**
 * In parts of the plane's size: where a flight starts from the left, how far it sweeps to the side and back again, how high
 * it climbs.
 */
type Lane = readonly [launch: number, sweep: number, back: number, rise: number]

const kvdStoryFlightLanes187: readonly Lane[] = [
  [0.205, 0.143, -0.006, 0.428],
  [0.708, 0.127, -0.012, 0.436],
  [0.089, -0.052, 0.04, 0.397],
  [0.975, 0.063, -0.126, 0.305],
  [0.157, 0.071, -0.006, 0.412],
  [0.183, 0.093, -0.091, 0.35],
  [0.411, -0.103, 0.054, 0.421],
  [0.055, -0.047, 0.033, 0.309],
  [0.962, 0.063, -0.125, 0.308],
  [0.727, -0.103, 0.055, 0.408],
  [0.67, 0.028, -0.006, 0.31],
]

const kvdStoryMiniLanes187: readonly Lane[] = [
  [0.503, -0.019, 0.014, 0.502],
  [0.366, 0.005, -0.006, 0.405],
  [0.636, 0.033, -0.015, 0.404],
  [0.431, -0.012, 0.024, 0.446],
  [0.597, 0.021, -0.022, 0.414],
]

const full = {
  lanes: kvdStoryFlightLanes187,
  width: 360,
  head: { width: 0.13, height: 0.115, px: 88 },
  hoverBelow: 0.37,
  timeMs: kvdStoryTempo187.fullMs,
  restY: '78%',
}

const small: typeof full = {
  lanes: kvdStoryMiniLanes187,
  width: 105,
  head: { width: 0.18, height: 0.15, px: 38 },
  hoverBelow: 0.43,
  timeMs: kvdStoryTempo187.miniMs,
  restY: '67%',
}

/** Starts one flight. The slot, the number of flights before it, chooses its lane. */
export function kvdStoryFlight187(
  container: Element | null | undefined,
  key: string,
  slot = 0,
  mini = false,
): HTMLElement | null {
  const glyph = kvdStoryGlyph187(key)
  if (!container || !glyph) return null
  const kind = mini ? small : full
  const number = Number.isSafeInteger(slot) && slot >= 0 ? slot % kind.lanes.length : 0
  const lane = kind.lanes[number]!
  const [launch, , , rise] = lane
  const { width, height } = planeSize(container, kind.width)
  const size = Math.min(width * kind.head.width, height * kind.head.height, kind.head.px)
  const track = trackOf(lane, width, height, size)
  const look = {
    time: `${kind.timeMs}ms`,
    size: `${size.toFixed(2)}px`,
    track: `path('${track}')`,
    'rest-x': `${(Math.min(Math.max(launch, 0.13), 0.87) * 100).toFixed(1)}%`,
    'rest-y': kind.restY,
    'drop-time': `${mini ? 410 : number % 3 ? 505 : 720}ms`,
  }
  const flight = build(html`
    <div class="kvdStoryFlight187" data-reaction="${key}" aria-hidden="true">
      <i class="kvdStoryFlightDrop187"></i>
      <svg class="kvdStoryFlightInk187" focusable="false">
        <path class="kvdStoryFlightBrush187" d="${track}" pathLength="100" />
      </svg>
      <span class="kvdStoryFlightHead187"></span>
    </div>
  `)
  for (const [name, value] of Object.entries(look)) flight.style.setProperty(`--r187-${name}`, value)
  flight.classList.toggle('kvdStoryHoverFlight187', rise < kind.hoverBelow)
  flight.lastElementChild!.append(glyph)
  container.append(flight)
  return flight
}

/** Of one that has no place on the screen: as if it were a usual one. */
function planeSize(plane: Element, usualWidth: number): { width: number; height: number } {
  const box = plane.getBoundingClientRect()
  const width = plane.clientWidth || box.width || usualWidth
  return { width, height: plane.clientHeight || box.height || (width * 16) / 9 }
}

/** The head peeks in at the lower edge, sweeps to the side while it is fast, and comes back as it slows down. */
function trackOf([launch, sweep, back, rise]: Lane, width: number, height: number, size: number): string {
  const below = 0.47 * size
  const y = (progress: number) => height + below - (height * rise + below) * progress
  const start = width * launch
  const bend = start + width * sweep
  const turned = bend + width * back
  const top = turned - width * back * 0.115
  const points = (...places: [x: number, progress: number][]) =>
    places.map(([x, progress]) => `${x.toFixed(2)} ${y(progress).toFixed(2)}`).join(' ')
  return [
    `M${points([start, 0])}`,
    `C${points([start, 0.15], [bend, 0.34], [bend, 0.49])}`,
    `C${points([bend, 0.61], [turned, 0.66], [turned, 0.75])}`,
    `C${points([turned, 0.83], [top, 0.96], [top, 1])}`,
  ].join(' ')
}

/** Flies over a story: in the small preview of the viewers' list, else on the plane over the viewer's picture. */
export function kvdChatStoryFlyReaction(
  surface: Element,
  key: string,
  _button: Element | null = null,
  slot = 0,
): HTMLElement | null {
  if (surface.classList.contains('kvdChatStoryOwnerFrame')) return kvdStoryFlight187(surface, key, slot, true)
  return kvdStoryFlight187(surface.querySelector(':scope > .kvdStoryFlightPlane187') ?? surface, key, slot)
}

/** Takes a flight out of the page when it is over, or at once when it doesn't move, and then tells so once. */
export function kvdChatStoryTrackFlight(flight: Element, finished: () => void = () => {}): void {
  const [life] = flight.getAnimations()
  const end = () => {
    flight.remove()
    finished()
  }
  if (life) void life.finished.then(end, end)
  else end()
}
