/**
 * Taps beside the message box that must not close the keyboard: reactions, message menu, reply bar, links. On a phone
 * the browser gives the focus to what is pressed, so such a press is taken away from it and, when it was a tap,
 * repeated as a click of our own. Everything listens on the document, before the controls themselves.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs, stretch } from '../../core/clock.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { $, page, publish } from '../../core/page.ts'
import { isIos } from './desktop-mode.ts'
import {
  keyboardHold,
  kvdQxArmReactionKeyboardLeaseV793,
  kvdQxComposerInteractionActiveV780,
  kvdQxComposerReallyFocusedV780,
  kvdQxIsMobileComposerSurfaceV780,
  kvdQxReactionAndroidOwnerV793,
} from './keyboard.ts'
import { kvdQxComposerHasSendPayloadV671 } from './send-button.ts'

const longestTapMs = 1800
const farthestTapPx = 28
const nativeClickMs = 650

const fields = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'
const messageRow = '.kvdPelorixMsg[data-mid]'

interface Point {
  clientX: number
  clientY: number
}

/** A press on a command, until it turns out to be a tap or not. */
interface Tap {
  target: HTMLElement
  x: number
  y: number
  at: number
  pointerId?: number
  touchId?: number
}

/** A link without its address: the Android browser focuses links that are held. */
interface HeldLink {
  link: HTMLAnchorElement
  address: string
  tabIndex: string | null
  pointerId?: number
  touchId?: number
}

let tap: Tap | null = null
let heldLink: HeldLink | null = null
let lastClicked: HTMLElement | null = null
/** After a click of ours. */
const awaitsNativeClick = stretch()
let clicking = false

/** The member is writing on a phone. */
const writing = (): boolean => kvdQxIsMobileComposerSurfaceV780() && kvdQxComposerReallyFocusedV780()

const elementOf = (event: Event): Element | null => (event.target instanceof Element ? event.target : null)

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

export function kvdQxBindReactionKeepKeyboardV355(): void {
  publish('kvdQxCancelReactionKeyboardHoldV553', kvdQxCancelReactionKeyboardHoldV553)
  const active = { capture: true, passive: false }
  document.addEventListener('pointerdown', onPointerDown, active)
  document.addEventListener('touchstart', onTouchStart, { capture: true, passive: true })
  document.addEventListener('pointerup', onPointerUp, active)
  document.addEventListener('touchend', onTouchEnd, active)
  document.addEventListener('pointercancel', onPointerCancel, true)
  document.addEventListener('touchcancel', dropHolds, true)
  document.addEventListener('mousedown', onMouseDown, active)
  document.addEventListener('click', onClick, true)
  document.addEventListener('contextmenu', onContextMenu, active)
}

/** The conversation is left: nothing is held any more. */
export function kvdQxCancelReactionKeyboardHoldV553(): void {
  tap = null
  awaitsNativeClick.end()
  keyboardHold.selection = null
}

/** The reaction control under a touch. */
function kvdQxReactionTouchTargetV355(element: Element | null): HTMLElement | null {
  if (!element || element.closest(fields)) return null
  const control = element.closest<HTMLElement>(
    `[data-overlay-react], [data-overlay-more-react], [data-reaction-pick], [data-reaction-customize],
     [data-react-pill], [data-reply-react-pill], button[data-msg-more], .kvdPelorixWebTool.react`,
  )
  if (!control || control.matches('.kvdReactionSheetClose')) return null
  if (control.matches('button[data-msg-more]') && !opensReactions(control)) return null
  const place = '#kvdPelorixMsgReactBar, #kvdPelorixReactionSheet, .kvdPelorixMsg, .kvdPelorixReplyQuote'
  return control.closest(place) ? control : null
}

const opensReactions = (button: HTMLElement): boolean => {
  const tool = button.dataset.webtool
  return (!tool || tool === 'react') && (tool === 'react' || button.classList.contains('react'))
}

/** A control whose tap keeps the keyboard. */
function commandUnder(element: Element | null): HTMLElement | null {
  if (!element) return null
  const closeReply = $('kvdPelorixReplyDraftClose')
  if (closeReply?.contains(element) && !$('kvdPelorixReplyDraft')?.hidden) return closeReply
  if (page.send?.contains(element) && sendsReplyOnIos(page.send)) return page.send
  return kvdQxReactionTouchTargetV355(element) ?? menuCommandUnder(element)
}

const sendsReplyOnIos = (button: HTMLElement): boolean =>
  !(button as HTMLButtonElement).disabled && chat.replyTo > 0 && isIos() && kvdQxComposerHasSendPayloadV671()

/** The message menu, while it is shown. */
const openMenu = (): HTMLElement | null => {
  const menu = $('kvdPelorixMsgOverlay')
  return menu && !menu.hidden ? menu : null
}

const menuOfTouch = (): HTMLElement | null => {
  const menu = openMenu()
  return menu?.classList.contains('kvdMsgTouchContext') ? menu : null
}

const menuCommandUnder = (element: Element): HTMLElement | null =>
  menuOfTouch()?.contains(element)
    ? element.closest(
        '.kvdPelorixMsgActionBtn, .kvdPelorixMsgMoreBtn, .kvdReactionSheetClose, .kvdPelorixMsgOverlayShade',
      )
    : null

function beginTap(target: HTMLElement, point: Point, ids: Pick<Tap, 'pointerId' | 'touchId'>): void {
  kvdQxArmReactionKeyboardLeaseV793()
  tap = { target, x: point.clientX, y: point.clientY, at: Date.now(), ...ids }
}

function onPointerDown(press: PointerEvent): void {
  if (press.pointerType === 'mouse' || !press.isPrimary || !writing()) return
  const element = elementOf(press)
  if (inRow(element) && kvdQxReactionAndroidOwnerV793() && !element?.closest(`button, video, audio, ${fields}`)) {
    press.preventDefault()
  }
  holdLink(element, press.pointerId)
  const command = commandUnder(element)
  if (!command) return
  beginTap(command, press, { pointerId: press.pointerId })
  // The send button has listeners of its own for the press, and a message whose reaction is held opens its menu.
  if (command === page.send || command.matches('[data-react-pill], [data-reply-react-pill]')) press.preventDefault()
  else swallow(press)
}

function onTouchStart(event: TouchEvent): void {
  if (event.touches.length !== 1) return dropHolds()
  if (!writing()) return
  const touch = event.changedTouches[0]!
  const element = elementOf(event)
  if (!heldLink) holdLink(element)
  if (element && heldLink?.link.contains(element)) heldLink.touchId = touch.identifier
  const command = commandUnder(element)
  if (!command) return
  if (tap?.target === command) tap.touchId = touch.identifier
  else beginTap(command, touch, { touchId: touch.identifier })
}

function onPointerUp(release: PointerEvent): void {
  if (heldLink?.pointerId === release.pointerId && heldLink.touchId === undefined) releaseLink()
  if (tap?.pointerId === release.pointerId && tap.touchId === undefined) finishTap(release, tap, release)
}

function onTouchEnd(event: TouchEvent): void {
  const ended = (id?: number): Touch | undefined => [...event.changedTouches].find((touch) => touch.identifier === id)
  // First of all, so that a short tap still follows the link.
  if (ended(heldLink?.touchId)) releaseLink()
  if (heldUntilMenuOpened(elementOf(event))) {
    tap = null
    if (event.cancelable) event.preventDefault()
  } else if (tap?.touchId !== undefined) {
    const touch = ended(tap.touchId)
    if (touch) finishTap(event, tap, touch)
  }
}

/** A message that was held until its menu opened must not click into the menu. */
function heldUntilMenuOpened(element: Element | null): boolean {
  const row = element?.closest(messageRow)
  return Boolean(row && openMenu() && (keyboardHold.kvdQxMsgOverlayKeepKeyboardV598 || menuOfTouch()))
}

function finishTap(release: Event, pressed: Tap, point: Point): void {
  tap = null
  const moved = Math.max(Math.abs(point.clientX - pressed.x), Math.abs(point.clientY - pressed.y))
  const late = sinceMs(pressed.at) > longestTapMs
  if (!release.cancelable || !pressed.target.isConnected || late || moved > farthestTapPx) return
  swallow(release)
  lastClicked = pressed.target
  awaitsNativeClick.begin(nativeClickMs)
  kvdQxDispatchReactionClickV552(pressed.target)
  kvdQxComposerLayoutSyncV780('reaction-tap')
}

/** Clicks for the member. False when the control has left the page. */
function kvdQxDispatchReactionClickV552(element: Element): boolean {
  if (!element.isConnected) return false
  clicking = true
  element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true, detail: 1 }))
  clicking = false
  return true
}

function onPointerCancel(event: PointerEvent): void {
  if (heldLink?.pointerId === event.pointerId) releaseLink()
  if (tap?.pointerId === event.pointerId) tap = null
}

function dropHolds(): void {
  releaseLink()
  tap = null
}

/** Phones still send the mouse events of old. */
function onMouseDown(press: MouseEvent): void {
  if (writing() && commandUnder(elementOf(press))) press.preventDefault()
}

/** The browser's own click after ours would do the same thing twice. */
function onClick(click: MouseEvent): void {
  if (clicking || click.detail === 0 || !awaitsNativeClick.runs()) return
  if (lastClicked?.contains(elementOf(click))) swallow(click)
}

const inRow = (element: Element | null): boolean => Boolean(element && page.log.contains(element.closest(messageRow)))

function holdLink(element: Element | null, pointerId?: number): void {
  const link = element?.closest<HTMLAnchorElement>('a[href]')
  if (!link || !inRow(link)) return
  releaseLink()
  heldLink = { link, address: link.getAttribute('href')!, tabIndex: link.getAttribute('tabindex'), pointerId }
  link.removeAttribute('href')
  link.removeAttribute('tabindex')
}

function releaseLink(): void {
  if (!heldLink) return
  const { link, address, tabIndex } = heldLink
  if (!link.hasAttribute('href')) link.setAttribute('href', address)
  if (tabIndex !== null && !link.hasAttribute('tabindex')) link.setAttribute('tabindex', tabIndex)
  heldLink = null
}

const menuParts =
  '#kvdPelorixMsgReactBar, #kvdPelorixReactionSheet, #kvdPelorixMsgActionSheet, #kvdPelorixMsgMoreSheet, #kvdPelorixMsgDeleteSheet, #kvdPelorixDeleteConfirm'
const media =
  'a[href], .kvdPelorixFileCard.is-image, .kvdPelorixFileImage, video, audio, #kvdQxMediaViewer2, #kvdQxImageViewer'
const bubble =
  '.kvdPelorixBubble, .kvdPelorixBubblePack, .kvdPelorixMsgBody, .kvdPelorixMsgInner, .kvdPelorixText, .kvdPelorixMediaGroupPack, .kvdPelorixReplyQuote'

/** The browser's own menu on a held bubble would take the focus; the chat opens its own. */
function onContextMenu(event: MouseEvent): void {
  const element = elementOf(event)
  if (!element?.closest(bubble) || !inRow(element) || element.closest(`${fields}, ${menuParts}, ${media}`)) return
  if (!kvdQxComposerInteractionActiveV780()) return
  event.preventDefault()
  kvdQxComposerLayoutSyncV780()
}
