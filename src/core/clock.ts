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
