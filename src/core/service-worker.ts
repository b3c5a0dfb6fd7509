/** Messages to the site's service worker, which keeps pictures and shows notifications. Nothing waits for an answer. */
import { guardAsync } from './guard.ts'

/** To the worker that serves this page; on a page that has none yet, to the one that will serve the next. */
export function tellServiceWorker(message: { type: string; [field: string]: unknown }): void {
  const workers = navigator.serviceWorker
  if (!workers) return
  if (workers.controller) workers.controller.postMessage(message)
  else void guardAsync(async () => (await workers.ready).active?.postMessage(message))
}
