/**
 * The elements that the page delivers. They are looked up once, when the client starts, and kept for the page's
 * life; only panel and log are certain, every other may be missing.
 */
import { guard } from './guard.ts'

export const $ = (id: string): HTMLElement | null => document.getElementById(id)

const ids = {
  panel: 'kvdPelorixPanel',
  log: 'kvdPelorixLog',
  // composer
  inp: 'kvdPelorixIn',
  send: 'kvdPelorixSend',
  keyboardToolsToggle: 'kvdPelorixKeyboardToolsToggle',
  fileBtn: 'kvdPelorixFileBtn',
  cameraBtn: 'kvdPelorixCameraBtn',
  micBtn: 'kvdPelorixMicBtn',
  voiceRecBtn: 'kvdPelorixVoiceRecordBtn',
  imageSendBtn: 'kvdPelorixImageSendBtn',
  typingBox: 'kvdPelorixTyping',
  // header
  back: 'kvdPelorixBack',
  mainTitle: 'kvdPelorixMainTitle',
  roomTitle: 'kvdPelorixCurrentRoom',
  roomStatus: 'kvdPelorixHeaderStatus',
  privateNotice: 'kvdPelorixPrivateNotice',
  netStrip: 'kvdQxNetStrip',
  headerRenameBtn: 'kvdPelorixHeaderRenameBtn',
  headerMenuBtn: 'kvdPelorixHeaderMenuBtn',
  voiceHeadBtn: 'kvdPelorixVoiceHeadBtn',
  videoHeadBtn: 'kvdPelorixVideoHeadBtn',
  // main menu
  menuBtn: 'kvdPelorixMenuBtn',
  menuPanel: 'kvdPelorixMenuPanel',
  archivedBtn: 'kvdQxArchivedBtn',
  archivedCount: 'kvdQxArchivedCount',
  blockedBtn: 'kvdQxBlockedBtn',
  blockedCount: 'kvdQxBlockedCount',
  hiddenMembersBtn: 'kvdQxHiddenMembersBtn',
  hiddenMembersCount: 'kvdQxHiddenMembersCount',
  profileOpenBtn: 'kvdPelorixProfileOpenBtn',
  profileAvatarTrigger: 'kvdPelorixProfileAvatarTrigger',
  profileModalAvatar: 'kvdPelorixProfileModalAvatar',
  sosPanel: 'kvdPelorixSosPanel',
  sosList: 'kvdPelorixSosList',
  // dialogs
  kvdQxLoginDevicesModal: 'kvdQxLoginDevicesModal',
  kvdQxHalvoDeviceAuditModal: 'kvdQxHalvoDeviceAuditModal',
} as const

type Name = keyof typeof ids
type Certain = 'panel' | 'log'

type Handles = Record<Certain, HTMLElement> & { [name in Exclude<Name, Certain>]: HTMLElement | null }

export const page = {} as Handles

/** Looks every handle up. False when the page has no chat panel: then the client stays away. */
export function findElements(): boolean {
  for (const name of Object.keys(ids) as Name[]) (page as Record<Name, HTMLElement | null>)[name] = $(ids[name])
  return Boolean(page.panel && page.log)
}

/** The panel shows the home view: the list or another of its pages, no conversation. */
export const inHomeMode = (): boolean => page.panel.classList.contains('home-mode')

export const qxPageVisible = (): boolean => !document.hidden && document.visibilityState !== 'hidden'

/** A story or another dialog of the browser lies over everything that the page shows. */
export const isPageCovered = (): boolean => document.querySelector('dialog:modal') !== null

/** A message or question of the chat lies above everything else: keys and Back are for it. */
export const chatAsks = (): boolean => document.body.classList.contains('kvdPelorixDialogOpen')

/** Writes a text where another one stands: the same again would have the page laid out for nothing. */
export function setText(element: Element | null | undefined, text: string): void {
  if (element && element.textContent !== text) element.textContent = text
}

/** It has its place on the page, in view or not. `checkVisibility` is missing on iPhones that end with iOS 16. */
export const isLaidOut = (element: Element | null): boolean => Boolean(element?.getClientRects().length)

/** Shows or hides an element that is switched by `hidden`, for the eye and for assistive technology alike. */
export function setHidden(element: HTMLElement | null, hidden: boolean): void {
  if (!element) return
  element.hidden = hidden
  element.setAttribute('aria-hidden', String(hidden))
}

/** A function or object that the page or the app may have put on the window. */
export function pageGlobal<T>(name: string): T | undefined {
  return guard(() => (window as unknown as Record<string, T | undefined>)[name])
}

/** Offers something of ours to the page, the app or tests. */
export function publish(name: string, value: unknown): void {
  ;(window as unknown as Record<string, unknown>)[name] = value
}
