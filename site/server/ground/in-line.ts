/** Work that can't be done in smaller steps: one piece after the other, and other requests have their turn in between. */
import { setImmediate as nextRound } from 'node:timers/promises'

/** Each call settles in a later round than the one before. */
export function inLine(): () => Promise<void> {
  let last = Promise.resolve()
  return () => (last = last.then(() => nextRound()))
}
