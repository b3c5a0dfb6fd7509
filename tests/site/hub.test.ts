/*
 * Connects twelve members to a hub and moves fake timers on to see when each is told of a change.
 * The database given to it runs each step after a write at once, so only the hub's own timers
 * delay anything.
 */
import { expect, test, vi } from 'vitest'
import type { Database } from '../../site/server/ground/database.ts'
import { createHub } from '../../site/server/ground/hub.ts'

test('what changes for everybody is told to each once, and not to all at the same moment', () => {
  vi.useFakeTimers()
  const hub = createHub({ afterWrite: (step: () => void) => step() } as Database)
  const told: number[] = []
  const everybody = Array.from({ length: 12 }, (_, id) => id)
  const connections = everybody.map((id) => ({
    memberId: id,
    sessionId: id,
    send: () => void told.push(id),
    close: () => {},
  }))
  connections.forEach(hub.connect)
  hub.announceToAll()
  hub.announceToAll()
  vi.advanceTimersByTime(2000)
  expect(told.length).toBeLessThan(12)
  hub.disconnect(connections[11]!)
  vi.runAllTimers()
  expect(told).toEqual(everybody.slice(0, 11))

  // Whoever has heard of the change before hears of the next one too.
  hub.announceToAll()
  vi.advanceTimersByTime(2000)
  hub.announceToAll()
  vi.advanceTimersByTime(1000)
  // Eleven of each of the first two rounds; the third, announced a second ago, has told nobody
  // yet.
  expect(told, 'the next one gathers first').toHaveLength(22)
  vi.runAllTimers()
  expect(told).toHaveLength(33)
  vi.useRealTimers()
})
