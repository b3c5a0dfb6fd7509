/** Messages that every service worker of the site must hear, not only the one that serves this page. */
import { guard, guardAsync } from '../core/guard.ts'

export interface WorkerMessage {
  type: string
  [field: string]: unknown
}

/** One worker may hear the message more than once. */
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
