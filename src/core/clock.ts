/** Times as members read them, and waits that other rooms share. */

const twoDigits = (value: number): string => String(value).padStart(2, '0')

/** Hour and minute of a Unix second, "" for none. */
export function time(seconds: unknown): string {
  if (!seconds) return ''
  const date = new Date(Number(seconds) * 1000)
  return `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

const dayAndTime = new Intl.DateTimeFormat('hu-HU', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
})

/** Short Hungarian date and time of a Unix second, "" for none. */
export const when = (seconds: unknown): string => (seconds ? dayAndTime.format(new Date(Number(seconds) * 1000)) : '')

export const wait = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms))

/** Runs a step when the browser has nothing better to do, at the latest after `timeout` ms. */
export function whenIdle(step: () => void, timeout: number, otherwise = 0): void {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(step, { timeout })
  else setTimeout(step, otherwise)
}
