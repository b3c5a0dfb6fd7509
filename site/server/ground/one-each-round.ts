/** Work that can't be done in smaller steps: one piece after the other, and other requests have their turn in between. */
import { setImmediate as nextRound } from 'node:timers/promises'

/**
 * Each call settles in a later round than the one before. Of a member who is named only the first call stands in the
 * line, and the next one goes to its end: everybody has their turn, however much one asks for.
 */
export function oneEachRound(): (memberId?: number) => Promise<void> {
  let last = Promise.resolve()
  const step = () => (last = last.then(() => nextRound()))
  const ofMembers = new Map<number, Promise<void>>()
  return async (memberId) => {
    if (memberId === undefined) return step()
    const turn = (ofMembers.get(memberId) ?? Promise.resolve()).then(step)
    ofMembers.set(memberId, turn)
    await turn
    if (ofMembers.get(memberId) === turn) ofMembers.delete(memberId)
  }
}
