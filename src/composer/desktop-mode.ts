/**
 * Whether the chat runs on a desktop or on something like a phone, and whether in a window of its own. The composer
 * goes by it (on a desktop Enter sends), and the style sheet by the classes on the root.
 */
import { bridges, chatBridges, kvdQxNativeAndroidRuntimeV800 } from '../core/android-app.ts'
import { guard } from '../core/guard.ts'
import { page, pageGlobal } from '../core/page.ts'

const phones = /Android|iPhone|iPad|iPod|Mobile|Opera Mini|IEMobile/i
const widestTouchScreenPx = 940

const root = document.documentElement

const coarsePointer = (): boolean => matchMedia('(pointer: coarse)').matches

/** Asks a function that the page may bring. */
const pageSays = (name: string): boolean => {
  const answer = pageGlobal<() => unknown>(name)
  return typeof answer === 'function' && guard(answer) === true
}

const inAndroidApp = (): boolean => pageSays('kvdQxChatIsNativeAndroidApp')

export const isIos = (): boolean => pageSays('kvdQxIsIOSV321')

function likeAPhone(): boolean {
  if (inAndroidApp() || phones.test(navigator.userAgent)) return true
  return coarsePointer() && Math.min(innerWidth || 9999, screen.width || 9999) <= widestTouchScreenPx
}

/** Enter sends, the send button shows no arrow, and the attach buttons fold away while writing. */
export function kvdQxIsDesktopWebComposer(): boolean {
  const { classList } = root
  return (
    (classList.contains('kvd-qxchat-desktop-web') && !classList.contains('kvd-qxchat-mobile-like')) || !likeAPhone()
  )
}

/** Tells the style sheet which of the two it is; a page that has a rule of its own decides alone. */
export function kvdQxChatSyncDesktopWebComposerClass(): void {
  const pageDecides = pageGlobal<() => void>('kvdQxChatApplyDesktopWebComposerMode')
  if (pageDecides) return void guard(pageDecides)
  const phone = likeAPhone()
  root.classList.toggle('kvd-qxchat-desktop-web', !phone)
  root.classList.toggle('kvd-qxchat-mobile-like', phone)
}

/** An installed app and a pop-up have no browser bars around them. */
function inOwnWindow(): boolean {
  if (inAndroidApp() || bridges(chatBridges).length || /\bwv\b/.test(navigator.userAgent)) return false
  const installed =
    matchMedia('(display-mode: standalone), (display-mode: window-controls-overlay)').matches ||
    (navigator as { standalone?: boolean }).standalone === true ||
    document.referrer.startsWith('android-app://')
  const popup =
    new URLSearchParams(location.search).get('qxchat_popup') === '1' ||
    (Boolean(window.opener) && window.name === 'kvdPelorixPopup')
  return installed || popup
}

function syncWindowMode(): void {
  const own = inOwnWindow()
  for (const element of [root, document.body, page.panel]) element.classList.toggle('kvd-qxchat-webapp-window', own)
  if (own) root.classList.add('kvd-qxchat-standalone')
  kvdQxChatSyncDesktopWebComposerClass()
}

/** A window that is being opened reports its kind late; hence the second looks. */
export function installWindowMode(): void {
  syncWindowMode()
  if (kvdQxNativeAndroidRuntimeV800()) return
  for (const delay of [80, 350, 1200]) setTimeout(syncWindowMode, delay)
  addEventListener('resize', syncWindowMode, { passive: true })
  addEventListener('orientationchange', syncWindowMode, { passive: true })
}
