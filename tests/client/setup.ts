/** A failure that the client swallows must not hide from its tests. */
import { afterEach, beforeEach, expect } from 'vitest'
import { onSwallowedFailure } from '../../src/core/guard.ts'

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
  onSwallowedFailure((failure) => swallowed.push(failure))
})

afterEach(() => {
  if (!expected) expect(swallowed, 'failures that the client swallowed').toEqual([])
})
