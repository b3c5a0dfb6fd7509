/** Nothing sounds or moves for a member who has left the page, or put it in the background. */
export function whenPageRests(rest: () => void, signal: AbortSignal): void {
  document.addEventListener('visibilitychange', () => document.hidden && rest(), { signal })
  window.addEventListener('pagehide', rest, { signal })
}
