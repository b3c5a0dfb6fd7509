/** Stands for the rooms above the one under test: they do nothing when asked, unless the test says what. */
import { connect, type Ask } from '../../src/core/ask.ts'

export function connectRooms(answers: Partial<Ask> = {}): void {
  const quiet = async (): Promise<void> => {}
  connect(new Proxy(answers, { get: (known, name: keyof Ask) => known[name] ?? quiet }) as Ask)
}
