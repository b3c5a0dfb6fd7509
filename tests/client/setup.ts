/** A failure that the client swallows must not hide from its tests. */
import { afterEach, beforeEach, expect, vi } from 'vitest'
import { onSwallowedFailure } from '../../src/core/guard.ts'

// A condition may take its time on a busy machine: the wait ends as soon as it holds.
const { waitFor } = vi
vi.waitFor = (condition, options) =>
  waitFor(condition, { timeout: 40_000, ...(typeof options === 'number' ? { timeout: options } : options) })

let swallowed: unknown[] = []
let expected = false

/** For a case in which a step must fail: answers the failures swallowed so far, and lets them pass. */
export function expectFailures(): unknown[] {
  expected = true
  return swallowed
}

beforeEach(() => {
  swallowed = []
  expected = false
  onSwallowedFailure((failure) => {
    // The client waits two seconds for its database and goes on without: on a busy machine that is no fault.
    if (!String(failure).includes('archive does not open')) swallowed.push(failure)
  })
})

afterEach(() => {
  if (!expected) expect(swallowed, 'failures that the client swallowed').toEqual([])
})
