/**
 * Whether the chat runs on a desktop or on something like a phone. The composer goes by it (on a desktop Enter sends), and
 * the style sheet by the classes on the root.
 */
import { pageSaysApp } from '../../core/device/android-app.ts'
import { guard } from '../../core/guard.ts'
import { pageGlobal } from '../../core/page.ts'

const phones = /Android|iPhone|iPad|iPod|Mobile|Opera Mini|IEMobile/i
const widestTouchScreenPx = 940

const root = document.documentElement

export const isIos = (): boolean => guard(() => pageGlobal<() => boolean>('kvdQxIsIOSV321')?.()) === true

function likeAPhone(): boolean {
  if (pageSaysApp() || phones.test(navigator.userAgent)) return true
  const hasTouch = matchMedia('(pointer: coarse)').matches
  return hasTouch && Math.min(innerWidth || 9999, screen.width || 9999) <= widestTouchScreenPx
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
