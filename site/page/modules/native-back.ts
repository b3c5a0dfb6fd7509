/**
 * The Back key of the Android app. The app asks this hook first and goes back in its own history only when nothing on
 * the page answered. One press closes one layer: dialog, overlay, menu, conversation, folder. Layers that need more
 * (stories, the camera) put a hook of their own in front of this one while they are open.
 */
import { $, pageGlobal, publish } from '../../../src/core/page.ts'

export function installNativeBack(): void {
  publish('kvdPelorixHandleNativeBack', () => (closeTopmost() ? 'thread_closed' : 'not_handled'))
}

const closeTopmost = (): boolean =>
  closeBrowserDialog() || pressEscape() || pressCloseButton() || closeMenu() || leaveConversation() || leaveFolder()

/** The browser's own dialogs lie above everything, except for a question of the chat that stands inside one. */
function closeBrowserDialog(): boolean {
  const dialog = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1)
  if (!dialog || isShown(dialog.querySelector('#kvdPelorixDialogOverlay'))) return false
  if (dialog.dispatchEvent(new Event('cancel', { cancelable: true }))) dialog.close()
  return true
}

const layers = [
  '[role="dialog"]',
  '#kvdPelorixDialogOverlay',
  '#kvdPelorixMsgOverlay',
  '#kvdQxThreadMenuOverlay',
  '#kvdQxMediaGallery',
  '#kvdQxMediaViewer2',
].join()

const openLayers = (): Element[] => [...document.querySelectorAll(layers)].filter(isShown)

function pressEscape(): boolean {
  const before = openLayers()
  const escape = new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true })
  const consumed = !document.dispatchEvent(escape)
  return consumed || !before.every(isShown)
}

/** Some layers leave Escape unanswered: what a finger would press closes them. */
const closeButtons = [
  '#kvdPelorixMsgOverlay .kvdPelorixMsgOverlayShade',
  '#kvdQxGroupCancel',
  '#kvdQxLoginDevicesClose',
  '#kvdQxHalvoDeviceAuditClose',
  '#kvdQxHalvoMemberAccessClose',
  '#kvdQxGiftPermissionsClose',
]

function pressCloseButton(): boolean {
  return closeButtons.some((button) => press(document.querySelector<HTMLElement>(button)))
}

/** The client's menus tell whether they are open, and close when asked. */
function closeMenu(): boolean {
  if (pageGlobal<() => boolean>('kvdQxIsHeaderThreadMenuOpenV304')?.()) {
    pageGlobal<() => void>('kvdQxCloseHeaderThreadMenuV304')?.()
    return true
  }
  if (pageGlobal<() => boolean>('kvdQxIsMainHambiOpenV304')?.()) {
    pageGlobal<(open: boolean) => void>('kvdQxSetMainHambiMenuV304')?.(false)
    return true
  }
  return false
}

const leaveConversation = (): boolean =>
  !$('kvdPelorixPanel')?.classList.contains('home-mode') && press($('kvdPelorixBack'))

const leaveFolder = (): boolean => press(document.querySelector<HTMLElement>('.kvdQxArchiveBackBtn'))

function press(button: HTMLElement | null): boolean {
  if (!button || !isShown(button)) return false
  button.click()
  return true
}

/** Closed layers are hidden from assistive technology too, however the style sheet hides them. */
const isShown = (element: Element | null): boolean =>
  Boolean(element?.checkVisibility({ visibilityProperty: true }) && !element.closest('[aria-hidden="true"]'))
