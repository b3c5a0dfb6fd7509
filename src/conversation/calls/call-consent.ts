/**
 * The phone app rings only for a page whose client and call module both speak its consent protocol, and that names the
 * signed-in member. A call module from an older release can't; then the page reloads itself once for each release.
 */
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { callBridge, type Bridge } from '../../core/device/android-app.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { pageGlobal, publish } from '../../core/page.ts'
import { trimmed } from '../../core/text.ts'
import { type Return } from '../../core/wake.ts'
import { loadCallModule } from './call-bridge.ts'

const protocol = 1
const retryMs = 200
const patienceMs = 2000
const longestMs = 45_000

const isSecureApp = (): boolean => /PelorixSecureBridge\/\S/.test(navigator.userAgent)

export function kvdQxCallConsentBootstrapV148(): void {
  publish('__kvdQxCallConsentAppProtocolV148', protocol)
  publish('__kvdQxConfirmCallConsentProtocolV148', confirm)
  if (!isSecureApp()) return
  void checkCallModule()
  void confirmSoon()
}

export function wakeCallConsent(reason: Return): void {
  if (reason !== 'online' || !isSecureApp()) return
  refreshTried = false
  void checkCallModule()
  confirm()
}

const speaksProtocol = (side: 'App' | 'Voice'): boolean =>
  pageGlobal(`__kvdQxCallConsent${side}ProtocolV148`) === protocol

/** Called after every new state, too: the app learns whom the calls are for. */
function confirm(): boolean {
  const { state } = chat
  const member = trimmed(state?.me)
  if (!isSecureApp() || !speaksProtocol('App') || !speaksProtocol('Voice')) return false
  if (!state || state._offline_cached || !member) return false
  const bridge = pageGlobal<Bridge>('PelorixNative')
  return (
    typeof bridge?.bindNativeAuthOwner === 'function' &&
    typeof bridge.confirmCallSecurityProtocol === 'function' &&
    callBridge(bridge, 'bindNativeAuthOwner', member) === true &&
    callBridge(bridge, 'confirmCallSecurityProtocol', protocol) === true
  )
}

async function checkCallModule(): Promise<void> {
  const isLoaded = await loadCallModule('call-consent-protocol')
  if (!isLoaded || (!confirm() && !speaksProtocol('Voice'))) await refreshRelease()
}

async function confirmSoon(): Promise<void> {
  const startedAt = Date.now()
  while (!confirm()) {
    const age = Date.now() - startedAt
    if (age >= patienceMs) void refreshRelease()
    if (age >= longestMs) return
    await wait(retryMs)
  }
}

/** One attempt until the network comes back. */
let refreshTried = false

async function refreshRelease(): Promise<void> {
  if (refreshTried || !navigator.onLine) return
  refreshTried = true
  const release = await guardAsync(askRelease, '')
  if (!/^[\w.:-]{1,160}$/.test(release) || !isFirstReload(release)) return
  const query = new URLSearchParams(location.search)
  query.set('auth_transition', 'release_refresh')
  query.set('_release', release)
  location.replace(`${location.pathname}?${query}${location.hash}`)
}

async function askRelease(): Promise<string> {
  const address = `${location.pathname}?pwa=release&_=${Date.now()}`
  const response = await fetch(address, { cache: 'no-store', credentials: 'same-origin' })
  return response.ok ? (await response.text()).trim() : ''
}

/** A tab that can't remember it must not reload: it would do so for ever. */
const isFirstReload = (release: string): boolean =>
  guard(() => {
    const key = `kvd_call_consent_refresh_v148_${release}`
    if (sessionStorage.getItem(key) === '1') return false
    sessionStorage.setItem(key, '1')
    return true
  }, false)
