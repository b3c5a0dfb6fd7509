/** What the server tells in its output: when it starts and stops, and what goes wrong; never an address, which holds tokens. */

export const report = (text: string): void => console.log(time(), text)

export function reportFailure(place: string, failure: unknown): void {
  console.error(time(), place, failure instanceof Error ? (failure.stack ?? failure.message) : String(failure))
}

/** "2027-01-01 23:59:59" */
const time = () => new Date().toLocaleString('sv-SE')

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
