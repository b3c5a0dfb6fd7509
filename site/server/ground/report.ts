/** What goes wrong on the server is told in its output: the place and the failure, never an address, which holds tokens. */

export function reportFailure(place: string, failure: unknown): void {
  console.error(place, failure instanceof Error ? (failure.stack ?? failure.message) : String(failure))
}

/** For work that no request waits for: one failed round of it must not end the server. */
export function guarded(place: string, step: () => void): () => void {
  return () => {
    try {
      step()
    } catch (failure) {
      reportFailure(place, failure)
    }
  }
}
