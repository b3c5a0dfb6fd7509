/** Lets reactions fly one after the other, while somebody can see them, and tells when the last one has landed. */
import { isRecord } from '../../core/text.ts'
import { kvdChatStoryTrackFlight, kvdStoryTempo187 } from './reaction-flights.ts'
import { isStoryReaction, type StoryReaction } from './story-reactions.ts'

/** So many reactions of one kind, one after the other. */
export interface ReactionRun {
  key: StoryReaction
  count: number
}

export interface FlightQueue {
  /** Adds reactions; `resume` lets them fly. */
  append(runs: readonly ReactionRun[]): void
  resume(): void
  /** Flights in the air freeze unseen until `resume`; detached ones are gone. */
  pause(detach?: boolean): void
  stop(): void
  /** Something is waiting or in the air. */
  readonly busy: boolean
}

type Fly = (key: StoryReaction, slot: number) => HTMLElement | null

const { stepMs, miniStepMs, leadMs } = kvdStoryTempo187
const miniLeadMs = 210
/** The opening burst comes quickly, what follows at an uneven pace. */
const burstMs = [80, 100, 125]
const unevenMs = [0, 65, -30, 75, 115]

/** The valid rows of a server's list. */
export function kvdStoryRuns187(reactions: unknown): ReactionRun[] {
  if (!Array.isArray(reactions)) return []
  return reactions.flatMap((row) => {
    if (!isRecord(row) || !isStoryReaction(row.key)) return []
    const count = row.count ?? 1
    return Number.isSafeInteger(count) && Number(count) > 0 ? [{ key: row.key, count: Number(count) }] : []
  })
}

/** A share of the reactions, as mixed as all of them and in their order. */
export function fewerRuns(runs: readonly ReactionRun[], most: number): ReactionRun[] {
  const total = runs.reduce((sum, { count }) => sum + count, 0)
  let passed = 0
  let taken = 0
  const shares = runs.map(({ key, count }) => {
    const before = taken
    passed += count
    taken = Math.round(Math.min(1, most / total) * passed)
    return { key, count: taken - before }
  })
  return shares.filter(({ count }) => count > 0)
}

export function kvdStoryFlightQueue187(
  visible: () => boolean,
  fly: Fly,
  drained: () => void,
  mini = false,
): FlightQueue {
  let waiting: ReactionRun[] = []
  let isBusy = false
  let launched = 0
  let next: number | undefined
  let seenSince: number | undefined
  const inAir = new Set<HTMLElement>()

  function append(runs: readonly ReactionRun[]): void {
    for (const run of runs) {
      const last = waiting.at(-1)
      if (last?.key === run.key) last.count += run.count
      else waiting.push({ ...run })
    }
    if (waiting.length) isBusy = true
  }

  function resume(): void {
    if (!visible()) return
    seenSince ??= performance.now()
    for (const flight of inAir) flight.classList.remove('is-held')
    if (!waiting.length) return tellWhenDrained()
    const lead = (mini ? miniLeadMs : leadMs) - (performance.now() - seenSince)
    const pause = mini ? miniStepMs : 0
    next ??= window.setTimeout(launch, launched ? pause : Math.max(0, lead))
  }

  function launch(): void {
    next = undefined
    const [run] = waiting
    if (!run || !visible()) return
    const flight = fly(run.key, launched++)
    if (!--run.count) waiting.shift()
    if (waiting.length) next = window.setTimeout(launch, mini ? miniStepMs : gapAfter(launched))
    if (!flight) return tellWhenDrained()
    inAir.add(flight)
    kvdChatStoryTrackFlight(flight, () => {
      inAir.delete(flight)
      tellWhenDrained()
    })
  }

  function tellWhenDrained(): void {
    if (!isBusy || waiting.length || inAir.size || !visible()) return
    isBusy = false
    drained()
  }

  function pause(detach = false): void {
    clearTimeout(next)
    next = undefined
    for (const flight of inAir)
      if (detach) flight.remove()
      else flight.classList.add('is-held')
    if (detach) inAir.clear()
  }

  function stop(): void {
    isBusy = false
    waiting = []
    pause(true)
  }

  return {
    append,
    resume,
    pause,
    stop,
    get busy() {
      return isBusy
    },
  }
}

const gapAfter = (launched: number): number =>
  burstMs[launched - 1] ?? stepMs + unevenMs[(launched - 1) % unevenMs.length]!

/** Plays collected reactions as small flights. They stay collected, so they can be played again. */
export function kvdChatStoryReactionPlayback(
  runs: readonly ReactionRun[],
  visible: () => boolean,
  fly: Fly,
  finished: () => void,
): FlightQueue {
  const queue = kvdStoryFlightQueue187(visible, fly, finished, true)
  queue.append(runs)
  return queue
}
