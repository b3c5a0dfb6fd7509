/**
 * The chat goes on when one step fails: a full store, a missing bridge, a broken answer cost the member one
 * thing, not the page. This is the only place that swallows failures, and it hands each one to a listener, so
 * that tests and the console still see it.
 */

type FailureListener = (failure: unknown) => void

let listener: FailureListener = (failure) => console.warn('[chat]', failure)

/** Gives every swallowed failure to `next` from now on; returns the listener it replaces. */
export function onSwallowedFailure(next: FailureListener): FailureListener {
  const before = listener
  listener = next
  return before
}

/** Runs a step; when it throws, reports the failure and answers the fallback. */
export function guard<T>(step: () => T): T | undefined
export function guard<T>(step: () => T, fallback: T): T
export function guard<T>(step: () => T, fallback?: T): T | undefined {
  try {
    return step()
  } catch (failure) {
    listener(failure)
    return fallback
  }
}

/** Runs steps in their order. One that fails costs the member that step: the next ones run all the same. */
export function guardEach(...steps: (() => void)[]): void {
  for (const step of steps) guard(step)
}

/** The same for work that takes time: the promise always fulfils. */
export function guardAsync<T>(step: () => Promise<T> | T): Promise<T | undefined>
export function guardAsync<T>(step: () => Promise<T> | T, fallback: T): Promise<T>
export async function guardAsync<T>(step: () => Promise<T> | T, fallback?: T): Promise<T | undefined> {
  try {
    return await step()
  } catch (failure) {
    listener(failure)
    return fallback
  }
}
