/**
 * For what costs others something, however cheap it is to ask for. Answers false for whoever has done it too often, or
 * has taken too much, since they began. Whoever has any room left may go beyond it once.
 */
export function atMost(most: number, withinMs: number): (who: number | string, amount?: number) => boolean {
  /** Those who began first stand first. */
  const taken = new Map<number | string, { since: number; amount: number }>()
  return (who, amount = 1) => {
    const now = Date.now()
    for (const [other, { since }] of taken) {
      if (Math.abs(now - since) <= withinMs) break
      taken.delete(other)
    }
    const own = taken.get(who) ?? { since: now, amount: 0 }
    taken.set(who, own)
    if (own.amount >= most) return false
    own.amount += amount
    return true
  }
}
