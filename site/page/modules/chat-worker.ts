/** Registers the site's service worker, which starts the chat without a network and shows its notifications. */
import { guardAsync } from '../../../src/core/guard.ts'
import { pageGlobal, publish } from '../../../src/core/page.ts'
import { announceInstallState } from './install-offer.ts'

let registering: Promise<ServiceWorkerRegistration> | undefined

export function installChatWorker(): void {
  publish('kvdQxEnsureChatServiceWorker', ensure)
  if (!workers()) return
  publish('__kvdPelorixSwRegisterStartedAtV707', Date.now())
  void guardAsync(() => ensure())
}

/** Answers the registration, or null where the browser has no workers; `force` looks for a newer script too. */
async function ensure(force = false): Promise<ServiceWorkerRegistration | null> {
  if (!workers()) return null
  registering ??= register()
  const registration = await registering
  if (force) await registration.update()
  return registration
}

async function register(): Promise<ServiceWorkerRegistration> {
  try {
    const scope = pageGlobal<string>('__kvdPelorixPwaScope') || '/chat/'
    const registration = await navigator.serviceWorker.register(`${scope}?pwa=sw`, { scope, updateViaCache: 'none' })
    void navigator.serviceWorker.ready.then(announceInstallState)
    return registration
  } catch (failure) {
    // The next caller tries again: a registration fails for good only where it is forbidden.
    registering = undefined
    throw failure
  }
}

/** Absent on addresses that are neither https nor this machine. */
const workers = (): boolean => 'serviceWorker' in navigator
