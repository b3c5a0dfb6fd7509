/**
 * The Back key of the Android app. The app asks this hook first and goes back in its own history only when nothing on
 * the page answered. One press closes one layer: dialog, overlay, menu, conversation, folder. Layers that need more
 * (stories, the camera) put a hook of their own in front of this one while they are open.
 */
import { chatHistoryState } from '../../../src/conversation/opening/browser-history.ts'
import { pressEscape } from '../../../src/core/layers/back-press.ts'
import { topmostModal } from '../../../src/core/layers/dialog-place.ts'
import { $, chatAsks, publish } from '../../../src/core/page.ts'

export function installNativeBack(): void {
  publish('kvdPelorixHandleNativeBack', () => (closeTopmost() ? 'thread_closed' : 'not_handled'))
}

const closeTopmost = (): boolean =>
  closeBrowserDialog() || pressEscape(document) || endEdit() || leaveConversation() || leaveFolder()

/** The browser's own dialogs lie above everything, except for a question of the chat. */
function closeBrowserDialog(): boolean {
  const dialog = topmostModal()
  if (!dialog || chatAsks()) return false
  if (dialog.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  return true
}

/** The message box hears only its own keys. */
const endEdit = (): boolean => pressEscape($('kvdPelorixIn') ?? document)

function leaveConversation(): boolean {
  if ($('kvdPelorixPanel')?.classList.contains('home-mode')) return false
  if (!chatHistoryState()?.parentHome) return press($('kvdPelorixBack'))
  // The button would leave an entry behind, on which the next Back would seem to do nothing.
  history.back()
  return true
}

const leaveFolder = (): boolean => press(document.querySelector<HTMLElement>('.kvdQxArchiveBackBtn'))

function press(button: HTMLElement | null): boolean {
  if (!button || !isShown(button)) return false
  button.click()
  return true
}

/**
 * Closed layers are hidden from assistive technology too, however the style sheet hides them. Web views of before 2024
 * know what is asked about `visibility` by this name only.
 */
const isShown = (element: Element | null): boolean =>
  Boolean(element?.checkVisibility({ checkVisibilityCSS: true }) && !element.closest('[aria-hidden="true"]'))
