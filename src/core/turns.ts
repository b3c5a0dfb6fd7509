/**
 * Late answers. An asynchronous job begins a turn before it waits and asks after every wait whether the turn is
 * still its own; whoever begins a newer one, or ends them all, makes older answers worthless.
 */
export interface Turns {
  /** Begins a turn. The answer tells, at any later moment, whether no newer one has begun. */
  begin(): () => boolean
  /** Joins the turn that runs. The answer tells whether it is still the newest. */
  join(): () => boolean
  /** Voids the turn that runs. */
  end(): void
}

export function turns(): Turns {
  let newest = 0
  const join = () => {
    const mine = newest
    return () => mine === newest
  }
  return {
    begin() {
      newest++
      return join()
    },
    join,
    end() {
      newest++
    },
  }
}
