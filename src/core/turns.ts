/**
 * Late answers. An asynchronous job begins a turn before it waits and asks after every wait whether the turn is
 * still its own; whoever begins a newer one, or ends them all, makes older answers worthless.
 */
export interface Turns {
  /** Begins a turn. The answer tells, at any later moment, whether no newer one has begun. */
  begin(): () => boolean
  /** Voids the turn that runs. */
  end(): void
}

export function turns(): Turns {
  let newest = 0
  return {
    begin() {
      const mine = ++newest
      return () => mine === newest
    },
    end() {
      newest++
    },
  }
}
