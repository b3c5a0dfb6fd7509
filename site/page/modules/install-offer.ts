/**
 * The browser offers to install the site as an app once, often before the client listens. The offer is kept on the
 * window until the member presses the menu's install button.
 */
import { publish } from '../../../src/core/page.ts'

export function installInstallOffer(): void {
  window.addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    publish('__kvdPelorixInstallPrompt', event)
    announceInstallState()
  })
}

/** Tells the client that the offer or the service worker's readiness changed. */
export const announceInstallState = (): boolean => window.dispatchEvent(new Event('kvd-pelorix-install-state'))
