/** For what costs others something, however cheap it is to ask for. Answers false for whoever has done it too often. */
export function atMost(times: number, withinMs: number): (who: number) => boolean {
  const counts = new Map<number, number>()
  let startedAt = 0
  return (who) => {
    const now = Date.now()
    if (Math.abs(now - startedAt) > withinMs) {
      startedAt = now
      counts.clear()
    }
    const count = (counts.get(who) ?? 0) + 1
    counts.set(who, count)
    return count <= times
  }
}
