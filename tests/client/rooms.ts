/** Stands for the rooms above the one under test: they do nothing when asked, unless the test says what. */
import { connect, type Ask } from '../../src/core/ask.ts'
import { installWake, onDeparture, onReturn } from '../../src/core/wake.ts'

export function connectRooms(answers: Partial<Ask> = {}): void {
  const quiet = async (): Promise<void> => {}
  connect(new Proxy(answers, { get: (known, name: keyof Ask) => known[name] ?? quiet }) as Ask)
}

let isHeard = false

/** Has rooms hear of the page's returns and departures, as the client's start does. */
export function followPage(back: Parameters<typeof onReturn> = [], away: Parameters<typeof onDeparture> = []): void {
  if (!isHeard) installWake()
  isHeard = true
  onReturn(...back)
  onDeparture(...away)
}
