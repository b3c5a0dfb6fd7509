/** Whether files are on their way up: beside them other requests may starve, which says nothing about the network. */

let running = 0

export function uploadBegins(): void {
  running++
}

export function uploadEnds(): void {
  running--
}

export const uploadRuns = (): boolean => running > 0
