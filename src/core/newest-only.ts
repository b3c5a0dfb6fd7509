/**
 * Late answers. An asynchronous job begins before it waits, and asks after every wait whether it is still the newest;
 * whoever begins a newer one, or ends them all, makes older answers worthless.
 */
export interface NewestOnly {
  /** Begins a job. The answer tells, at any later moment, whether no newer one has begun. */
  begin(): () => boolean
  /** Joins the job that runs. The answer tells whether it is still the newest. */
  join(): () => boolean
  /** Voids the job that runs. */
  end(): void
}

export function newestOnly(): NewestOnly {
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
