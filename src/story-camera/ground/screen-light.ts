/** Keeps the screen on while something is recorded that a dark screen would end; until the answer is called. */
export function keepScreenOn(): () => void {
  const lock = navigator.wakeLock?.request('screen').catch(() => undefined)
  return () => void lock?.then((held) => held?.release())
}
