/**
 * For what costs others something, however cheap it is to ask for. Answers false for whoever has done it too often, or
 * has taken too much.
 */
export function atMost(most: number, withinMs: number): (who: number, amount?: number) => boolean {
  const counts = new Map<number, number>()
  let startedAt = 0
  return (who, amount = 1) => {
    const now = Date.now()
    if (Math.abs(now - startedAt) > withinMs) {
      startedAt = now
      counts.clear()
    }
    const count = (counts.get(who) ?? 0) + amount
    counts.set(who, count)
    return count <= most
  }
}
