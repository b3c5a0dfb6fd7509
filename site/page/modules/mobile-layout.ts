/**
 * Keeps the chat inside what a phone really shows. When the keyboard opens, most browsers leave the page as high as it
 * was and only show less of it; this controller measures the visible box and hands it to the style sheet, so that the
 * composer stands above the keyboard. On a desktop it writes nothing.
 */
import { kvdQxIsMobileSendLike } from '../../../src/core/device/device-platform.ts'
import { $, pageGlobal, publish } from '../../../src/core/page.ts'
import { inAndroidApp } from './device.ts'

/** What the member sees of the page, in px from the top of the layout. */
interface Box {
  top: number
  height: number
  keyboardOpen: boolean
}

/** A browser's own bars come and go with fewer px than this; a keyboard takes more. */
const leastKeyboardHeight = 80

const phoneMark = 'kvd-qxchat-v780-single-owner'

let box: Box = { top: 0, height: 0, keyboardOpen: false }

export function installMobileLayout(): void {
  const sync = () => fit(measure())
  publish('KVDMobileLayoutControllerV780', { sync, snapshot, isNativeAndroid: inAndroidApp })
  window.visualViewport?.addEventListener('resize', sync)
  window.visualViewport?.addEventListener('scroll', sync)
  window.addEventListener('resize', sync)
  window.addEventListener('PelorixNativeInsets', sync)
  sync()
}

function snapshot() {
  const { top, height, keyboardOpen } = measure()
  return {
    keyboardOpen,
    focused: kvdQxIsMobileSendLike() && Boolean($('kvdPelorixIn')?.contains(document.activeElement)),
    native: inAndroidApp(),
    viewportHeight: height,
    viewportOffsetTop: top,
  }
}

function measure(): Box {
  const view = window.visualViewport
  // A page that is zoomed in shows less of itself, but no keyboard took the rest.
  if (view && Math.abs(view.scale - 1) > 0.01 && box.height) return box
  const height = Math.round(view?.height ?? window.innerHeight)
  return {
    top: Math.max(0, Math.round(view?.offsetTop ?? 0)),
    height,
    keyboardOpen:
      kvdQxIsMobileSendLike() && (appSaysKeyboardOpen() ?? window.innerHeight - height > leastKeyboardHeight),
  }
}

/** The app resizes the whole page for its keyboard, so that only the app itself can tell. */
const appSaysKeyboardOpen = (): boolean | undefined =>
  pageGlobal<{ keyboardOpen?: boolean }>('__PELORIX_NATIVE_INSETS')?.keyboardOpen

/** Writes the visible box for the style sheet. It runs after every paint of the list: what is unchanged costs nothing. */
function fit(next: Box): void {
  const root = document.documentElement
  const phone = kvdQxIsMobileSendLike()
  if (same(next, box) && root.classList.contains(phoneMark) === phone) return
  box = next
  root.classList.toggle(phoneMark, phone)
  for (const [name, value] of Object.entries(variables(next))) {
    if (phone) root.style.setProperty(name, value)
    else root.style.removeProperty(name)
  }
  window.dispatchEvent(new Event('KVDMobileViewportChanged'))
}

const same = (one: Box, other: Box): boolean =>
  one.top === other.top && one.height === other.height && one.keyboardOpen === other.keyboardOpen

const variables = ({ top, height, keyboardOpen }: Box): Record<string, string> => ({
  '--kvd-pelorix-vvt': `${top}px`,
  '--kvd-pelorix-vvh': `${height}px`,
  '--kvd-v780-system-top': 'env(safe-area-inset-top, 0px)',
  // The lower bar lies behind an open keyboard.
  '--kvd-v780-system-bottom': keyboardOpen ? '0px' : 'env(safe-area-inset-bottom, 0px)',
  '--kvd-menu-top': `calc(${top}px + var(--kvd-v780-system-top))`,
  '--kvd-menu-end': `calc(${top + height}px - var(--kvd-v780-system-bottom))`,
})
