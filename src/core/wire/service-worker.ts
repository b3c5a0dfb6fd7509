/** Messages to the site's service worker, which keeps pictures and shows notifications. Nothing waits for an answer. */
import { guard, guardAsync } from '../guard.ts'

interface WorkerMessage {
  type: string
  [field: string]: unknown
}

/** To the worker that serves this page; on a page that has none yet, to the one that will serve the next. */
export function tellServiceWorker(message: WorkerMessage): void {
  const workers = navigator.serviceWorker
  if (!workers) return
  if (workers.controller) workers.controller.postMessage(message)
  else void guardAsync(async () => (await workers.ready).active?.postMessage(message))
}

/** To all that the site has. One worker may hear the message more than once. */
export function kvdQxPostToAllServiceWorkersV635(message: WorkerMessage): void {
  const { serviceWorker } = navigator
  if (!serviceWorker) return
  guard(() => serviceWorker.controller?.postMessage(message))
  void guardAsync(async () => tellAll(await serviceWorker.ready, message))
  void guardAsync(async () => {
    for (const registration of await serviceWorker.getRegistrations()) tellAll(registration, message)
  })
}

function tellAll({ active, waiting, installing }: ServiceWorkerRegistration, message: WorkerMessage): void {
  for (const worker of [active, waiting, installing]) guard(() => worker?.postMessage(message))
}
