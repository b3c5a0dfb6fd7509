/** Times as members read them, and waits that other rooms share. */

const twoDigits = (value: number): string => String(value).padStart(2, '0')

/** The date of a Unix second from outside; null for none. */
export function dateOf(seconds: unknown): Date | null {
  const date = new Date(Number(seconds || NaN) * 1000)
  return Number.isNaN(date.getTime()) ? null : date
}

/** Hour and minute of a Unix second, "" for none. */
export function time(seconds: unknown): string {
  const date = dateOf(seconds)
  return date ? `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}` : ''
}

const dayAndTime = new Intl.DateTimeFormat('hu-HU', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
})

/** Short Hungarian date and time of a Unix second, "" for none. */
export function when(seconds: unknown): string {
  const date = dateOf(seconds)
  return date ? dayAndTime.format(date) : ''
}

/** How far the site's clock is ahead of this device's, which may be wrong by hours. */
let siteAheadMs = 0
const clockPutRightMs = 60_000
/** What the site said last, and when by the page's own count, which goes on evenly whatever becomes of the clock. */
let told = { ms: NaN, at: 0 }

/** Takes the site's time from an answer. It comes late, never early: the largest difference is the nearest. */
export function noteSiteTime(seconds: unknown): void {
  const ms = Number(seconds || NaN) * 1000
  if (Number.isNaN(ms)) return
  told = { ms, at: performance.now() }
  const aheadMs = ms - Date.now()
  if (aheadMs > siteAheadMs || aheadMs < siteAheadMs - clockPutRightMs) siteAheadMs = aheadMs
}

/** The site's time at a moment of this device's clock, both in ms. */
export const siteTime = (deviceMs = Date.now()): number => deviceMs + siteAheadMs

/** Whether a moment of the site's clock is longer ago. Never before the site has told its time, nor by one clock alone. */
export const isSiteTimeOver = (ms: number, ago: number): boolean =>
  Math.min(Date.now(), told.ms + performance.now() - told.at) - ms > ago

/** The time since a moment. A clock that was put back since must not hold up for hours what repeats every few seconds. */
export const sinceMs = (moment: number): number => Math.abs(Date.now() - moment)

/** The time left until a moment that was set at most so far ahead. None when it is further off: the clock was put back. */
export function msUntil(moment: number, longest: number): number {
  const left = moment - Date.now()
  return left > 0 && left <= longest ? left : 0
}

/**
 * For what may happen again only after a while. The answer tells whether it may now, and counts it when it may; what is
 * forced always may.
 */
export function atMostEvery(ms: number): (force?: boolean) => boolean {
  let last = 0
  return (force = false) => {
    if (!force && sinceMs(last) < ms) return false
    last = Date.now()
    return true
  }
}

export interface Stretch {
  /** Lasts from now on for so long; one that would last longer stays. */
  begin(ms: number): void
  end(): void
  runs(): boolean
  leftMs(): number
}

/** A stretch of time in which something holds. */
export function stretch(): Stretch {
  let begunAt = 0
  let lastsMs = 0
  const leftMs = (): number => Math.max(0, lastsMs - sinceMs(begunAt))
  return {
    begin(ms) {
      if (ms <= leftMs()) return
      begunAt = Date.now()
      lastsMs = ms
    },
    end() {
      lastsMs = 0
    },
    runs: () => leftMs() > 0,
    leftMs,
  }
}

export const wait = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms))

/** Gives a request up that takes longer than it may. */
export async function inTime<T>(ms: number, abort: AbortController, request: () => Promise<T>): Promise<T> {
  const limit = setTimeout(() => abort.abort(), ms)
  try {
    return await request()
  } finally {
    clearTimeout(limit)
  }
}

/** Runs a step when the browser has nothing better to do, at the latest after `timeout` ms. */
export function whenIdle(step: () => void, timeout: number, otherwise = 0): void {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(step, { timeout })
  else setTimeout(step, otherwise)
}
