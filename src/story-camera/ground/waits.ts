/** Waits of the camera. None of them fails: an aborted one just ends, and whoever waited asks whether it still counts. */

/** Until a time of the page's monotonic clock. */
export async function waitUntil(time: number, signal: AbortSignal): Promise<void> {
  while (!signal.aborted && performance.now() < time) await pause(time - performance.now(), signal)
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal.aborted) return resolve()
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, ms)
    signal.addEventListener('abort', end)
  })
}

/** Until the camera shows its next picture. */
export async function nextCameraFrame(video: HTMLVideoElement, signal: AbortSignal): Promise<void> {
  if (!video.requestVideoFrameCallback) return pause(65, signal)
  let request = 0
  const shown = new Promise<void>((resolve) => {
    request = video.requestVideoFrameCallback(() => resolve())
  })
  await Promise.race([shown, pause(200, signal)])
  video.cancelVideoFrameCallback(request)
}

/** Until the signal aborts. */
export const aborted = (signal: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    if (signal.aborted) resolve()
    else signal.addEventListener('abort', () => resolve(), { once: true })
  })
