/**
 * Work that would keep everybody waiting is done a little at a time, and requests have their turn in between. What has
 * to be done stands in the tables, so that it goes on after a restart.
 */
import type { Database } from './database.ts'
import { guarded } from './report.ts'
import type { Chores } from './site.ts'

/** Nobody notices so short a wait. */
const sliceMs = 8
const betweenSlicesMs = 16
/** The disk may be full, or another program hold the database. */
const afterFailureMs = 60_000

export function createChores(db: Database): Chores {
  const underWay = new Set<string>()

  /** Most are done within the first slice, before whoever has asked for it gets an answer. */
  function begin(name: string, step: () => number | undefined): void {
    if (underWay.has(name)) return
    underWay.add(name)
    let pauseMs: number | undefined = afterFailureMs
    guarded(name, () => void (pauseMs = db.write(() => workFor(sliceMs, step))))()
    const goOn = () => {
      underWay.delete(name)
      begin(name, step)
    }
    if (pauseMs === undefined) underWay.delete(name)
    else setTimeout(goOn, Math.max(pauseMs, betweenSlicesMs)).unref()
  }

  return { begin }
}

/** Answers what the last step did. */
function workFor(ms: number, step: () => number | undefined): number | undefined {
  const end = performance.now() + ms
  for (;;) {
    const pauseMs = step()
    if (pauseMs !== 0 || performance.now() > end) return pauseMs
  }
}
