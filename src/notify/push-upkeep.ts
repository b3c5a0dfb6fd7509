/**
 * Subscriptions get lost: browsers renew them, servers forget them. Whenever the page comes back to life, the page's
 * reconciler is asked to look after this browser's; when it really runs is its own business.
 */
import {
  kvdPelorixIsIOS,
  kvdPelorixIsStandalone,
  kvdQxAndroidWebPushForbidden,
} from '../core/device/device-platform.ts'
import { $, pageGlobal, publish } from '../core/page.ts'
import { onReturn } from '../core/wake.ts'
import { kvdQxSetPushButtonStateV769 } from './push-bell.ts'
import { kvdQxPushRegister, kvdQxPushSaveExistingSubscription, waitForReady, type PushResult } from './web-push.ts'

export interface KVDPushReconciler {
  shouldAutoReconcile(facts: {
    isIOS: boolean
    standalone: boolean
    permission: string
    online: boolean
    nativeAndroid: boolean
  }): boolean
  createPushReconciler(ways: {
    canRun(): boolean
    waitForReady(ms?: number): Promise<ServiceWorkerRegistration | undefined>
    saveExisting(reason: string): Promise<PushResult>
    registerGranted(): Promise<PushResult>
    onSuccess(): void
  }): { schedule(reason: string, force: boolean): void }
}

const leastWaitMs = 1000

export function installPushUpkeep(): void {
  const offered = pageGlobal<KVDPushReconciler>('KVDPushReconciler')
  if (typeof offered?.createPushReconciler !== 'function') return
  const reconciler = offered.createPushReconciler({
    canRun: () =>
      offered.shouldAutoReconcile({
        isIOS: kvdPelorixIsIOS(),
        standalone: kvdPelorixIsStandalone(),
        permission: 'Notification' in window ? Notification.permission : '',
        online: navigator.onLine,
        nativeAndroid: kvdQxAndroidWebPushForbidden(),
      }),
    waitForReady: async (ms = 3500) => waitForReady(Math.max(leastWaitMs, ms)),
    saveExisting: kvdQxPushSaveExistingSubscription,
    registerGranted: () => kvdQxPushRegister(),
    onSuccess: () => kvdQxSetPushButtonStateV769($('kvdPelorixPushBtn'), 'Web push: bekapcsolva ✓', true),
  })
  const soon = (reason: string, force: unknown = false) => reconciler.schedule(reason, Boolean(force))
  publish('kvdQxPushReconcileSoon', soon)

  soon('ios_load_reconcile')
  onReturn((reason) => soon(`ios_${reason}_reconcile`, reason === 'online'))
  addEventListener('kvd-pelorix-install-state', () => {
    if (pageGlobal('__kvdPelorixSwReady') === true) soon('ios_sw_ready_reconcile', true)
  })
  navigator.serviceWorker?.addEventListener('controllerchange', () => soon('ios_sw_controllerchange_reconcile', true))
}
