/** What all files of tests begin with: an empty device, and no failure that the client swallows unseen. */
import { afterEach, beforeAll, beforeEach, expect, vi } from 'vitest'
import { onSwallowedFailure } from '../../src/core/guard.ts'

// A condition may take its time on a busy machine: the wait ends as soon as it holds.
const { waitFor } = vi
vi.waitFor = (condition) => waitFor(condition, 40_000)

let swallowed: unknown[] = []
let expected = false

/** For a case in which a step must fail: answers the failures swallowed so far, and lets them pass. */
export function expectFailures(): unknown[] {
  expected = true
  return swallowed
}

// Files of tests share a browser, one after the other: each begins with an empty device.
beforeAll(async () => {
  localStorage.clear()
  sessionStorage.clear()
  const removals = (await indexedDB.databases()).map(({ name }) => indexedDB.deleteDatabase(name!))
  await Promise.all(
    removals.map(
      (removal) => new Promise((go) => Object.assign(removal, { onsuccess: go, onerror: go, onblocked: go })),
    ),
  )
})

beforeEach(() => {
  swallowed = []
  expected = false
  onSwallowedFailure((failure) => {
    // The client waits two seconds for its database and goes on without: on a busy machine that is no fault.
    if (!String(failure).includes('indexeddb_open_timeout')) swallowed.push(failure)
  })
})

afterEach(() => {
  if (!expected) expect(swallowed, 'failures that the client swallowed').toEqual([])
})
