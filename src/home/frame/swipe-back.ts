/** A swipe from the left edge of the screen leaves the open conversation. */
import { chat } from '../../core/chat.ts'
import { inHomeMode, page } from '../../core/page.ts'

const edgePx = 42
const armedLookMs = 180

/** What has gestures of its own, or is pressed rather than swiped over. */
const notFrom = [
  'dialog, input, textarea, select, button, a, label, video, audio, img, iframe, [contenteditable="true"]',
  '.kvdPelorixFoot, .kvdPelorixHead, .kvdQxMediaViewer, .kvdQxGiftPickerOverlay, .kvdPelorixPickedTray',
  '#kvdPelorixSmiles, #kvdQxEmojiPick, #kvdPelorixMsgMenu, #kvdPelorixMsgOverlay, #kvdPelorixImageViewer',
  '#kvdQxMediaViewer2, #kvdQxMediaGallery, #kvdQxGiftPickerOverlay, #kvdPelorixPickedTray',
].join()

interface Swipe {
  x: number
  y: number
  at: number
  moved: boolean
}

let swipe: Swipe | undefined
let lookTimer = 0

/**
 * Follows the first finger. Touch events go on when the browser takes a movement for its own; pointer events would be
 * cancelled then.
 */
export function kvdQxBindThreadSwipeBack(goBack: () => void): void {
  const options = { capture: true, passive: true } as const
  document.addEventListener('touchstart', start, options)
  document.addEventListener('touchmove', ({ touches }) => touches[0] && move(touches[0]), options)
  document.addEventListener('touchcancel', stop, options)
  document.addEventListener(
    'touchend',
    (event) => {
      const [finger] = event.changedTouches
      const leaves = finger && swipedBack(finger)
      stop()
      if (!leaves) return
      event.stopPropagation()
      goBack()
    },
    options,
  )
}

const threadIsOpen = (): boolean => chat.current > 0 && page.panel.isConnected && !inHomeMode()

function start({ target, touches }: TouchEvent): void {
  stop()
  const [finger] = touches
  if (!finger || touches.length > 1 || finger.clientX > edgePx || !threadIsOpen()) return
  if (!(target instanceof Element) || !page.panel.contains(target) || target.closest(notFrom)) return
  swipe = { x: finger.clientX, y: finger.clientY, at: performance.now(), moved: false }
}

function move(finger: Touch): void {
  if (!swipe || !threadIsOpen()) return
  const { dx, dy } = wayOf(finger, swipe)
  if (dx < 0 || (dy > 38 && dy > 1.02 * dx)) return stop()
  if (dx <= 14 || dx <= 1.08 * dy) return
  swipe.moved = true
  showArmed(dx)
}

function swipedBack(finger: Touch): boolean {
  if (!swipe?.moved || !threadIsOpen()) return false
  const { dx, dy } = wayOf(finger, swipe)
  const speed = dx / Math.max(1, performance.now() - swipe.at)
  const farEnough = dx >= 58 || (dx >= 54 && speed >= 0.36)
  return farEnough && dy <= 95 && dx > 1.18 * dy
}

const wayOf = (finger: Touch, { x, y }: Swipe) => ({ dx: finger.clientX - x, dy: Math.abs(finger.clientY - y) })

function stop(): void {
  swipe = undefined
  clearLook()
}

/** The panel gives way a little while the swipe would count. */
function showArmed(dx: number): void {
  page.panel.classList.add('kvdQxSwipeBackArmed')
  page.panel.style.setProperty('--kvd-swipe-back-x', `${Math.min(42, dx / 4)}px`)
  clearTimeout(lookTimer)
  lookTimer = window.setTimeout(clearLook, armedLookMs)
}

function clearLook(): void {
  clearTimeout(lookTimer)
  page.panel.classList.remove('kvdQxSwipeBackArmed')
  page.panel.style.removeProperty('--kvd-swipe-back-x')
}
