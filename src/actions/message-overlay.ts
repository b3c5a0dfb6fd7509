/**
 * The layer over a pressed message: reactions above it, actions below it, and the sheets that take their place. Here it
 * opens and closes; where its parts stand is in overlay-place.ts, and what its buttons do in the files beside these.
 */
import { kvdQxIsGiftBody } from '../appearance/gift-messages.ts'
import { kvdQxIsMobileComposerSurfaceV780 } from '../composer/box/keyboard.ts'
import { kvdQxMarkerDeleteGuardFinishV604 } from '../composer/box/marker-guard.ts'
import { composerInput } from '../composer/box/rich-input.ts'
import { chat, me } from '../core/chat.ts'
import { moveByArrow } from '../core/layers/layer-keys.ts'
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { same } from '../core/names.ts'
import { $, pageGlobal, setHidden } from '../core/page.ts'
import { isMediaGroup, type Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { holdLogUnderMenu } from '../message-view/log/member-scroll.ts'
import { rowActions } from '../message-view/rows/row-actions.ts'
import type { MessageRow } from '../message-view/rows/row-lookup.ts'
import { focusShownPart, kvdQxMsgOverlayBeginKeyboardV598, returnKeyboard } from './overlay-keyboard.ts'
import { installOverlayPlace, placeBeside } from './overlay-place.ts'
import { kvdQxRowIsDeleting } from './pending-deletes.ts'

const parts = {
  reactBar: 'kvdPelorixMsgReactBar',
  reactionSheet: 'kvdPelorixReactionSheet',
  actionSheet: 'kvdPelorixMsgActionSheet',
  moreSheet: 'kvdPelorixMsgMoreSheet',
  deleteSheet: 'kvdPelorixMsgDeleteSheet',
  question: 'kvdPelorixDeleteConfirm',
} as const

type Part = keyof typeof parts

export const messageOverlay = {
  /** What the layer is open for; null while it is closed. */
  overlayMsg: null as Message | null,
  /** The row that was pressed: of the message itself, or of one that quotes it. */
  overlayRow: null as MessageRow | null,
}

const guardEndsMs = 900

const overlay = (): HTMLElement | null => $('kvdPelorixMsgOverlay')

export const overlayPart = (part: Part): HTMLElement | null => $(parts[part])

export const isOwn = (message: Message): boolean => same(message.sender, me())

const isGone = (message: Message): boolean => num(message.deleted_at) > 0
/** The site knows nothing yet of a message that still waits to be sent. */
const isStored = (message: Message): boolean => num(message.id) > 0
/** Of a message that is only quoted here: whether its picture belongs to an album, for example, is not known. */
const hasKnownText = ({ id, body }: Message): boolean => Boolean(body) || chat.msgStore.has(String(id))
/** In a locked conversation nothing can be answered or edited. */
const canWrite = (): boolean => !composerInput()?.readOnly

export const canEdit = (message: Message): boolean =>
  isOwn(message) &&
  isStored(message) &&
  !isGone(message) &&
  !isMediaGroup(message) &&
  !kvdQxIsGiftBody(message.body) &&
  hasKnownText(message) &&
  canWrite()

export function installMessageOverlay(): void {
  const layer = overlay()
  if (!layer) return
  Object.assign(rowActions, { openOverlay, closeOverlay })
  layer.addEventListener('keydown', (press) => moveByArrow(layer, press))
  installOverlayPlace()
  for (const press of ['click', 'contextmenu']) {
    layer.querySelector('.kvdPelorixMsgOverlayShade')?.addEventListener(press, (event) => {
      event.preventDefault()
      closeOverlay()
    })
  }
}

/**
 * Opens it for a message of the row, or one that the row quotes, at a point of the window. With `byTool` a mouse has
 * opened it: then reactions and actions stand together under the message.
 */
export function openOverlay(row: MessageRow, message: Message, x = 0, y = 0, byTool = false): void {
  const layer = overlay()
  if (!layer || kvdQxRowIsDeleting(row, message)) return
  setHidden(actionButton('reply'), !isStored(message) || !canWrite())
  setHidden(actionButton('translate'), !isStored(message))
  setHidden(actionButton('edit'), !canEdit(message))
  setHidden(actionButton('delete'), !isStored(message) || isGone(message))
  setHidden(actionButton('more'), !isStored(message))
  markOwnReaction(message)
  if (isStored(message)) show(layer, row, message, 'reactBar', 'actionSheet')
  else show(layer, row, message, 'actionSheet')
  const bubble = row.querySelector('.kvdPelorixBubble, .kvdPelorixVideoShell, .kvdPelorixMediaGroup')
  placeBeside(layer, message._reply_quote_el ?? bubble ?? row, { x, y, byTool })
}

/** Opens it with the question that a deleted message's marker asks, and nothing else. */
export function openOverlayQuestion(row: MessageRow, message: Message): void {
  const layer = overlay()
  if (layer) show(layer, row, message, 'question')
}

const actionButton = (action: string): HTMLElement | null =>
  overlayPart('actionSheet')?.querySelector<HTMLElement>(`[data-overlay-action="${action}"]`) ?? null

function markOwnReaction({ reactions }: Message): void {
  for (const button of overlayPart('reactBar')?.querySelectorAll<HTMLElement>('[data-overlay-react]') ?? []) {
    button.setAttribute('aria-pressed', String(button.dataset.overlayReact === reactions?.[me()]))
  }
}

function show(layer: HTMLElement, row: MessageRow, message: Message, ...shown: Part[]): void {
  Object.assign(messageOverlay, { overlayMsg: message, overlayRow: row })
  kvdQxMsgOverlayBeginKeyboardV598()
  holdLogUnderMenu(true)
  layer.classList.toggle('kvdMsgTouchContext', kvdQxIsMobileComposerSurfaceV780())
  kvdQxSetMessageOverlayHidden(layer, false)
  showParts(...shown)
}

/** Shows these parts and hides the others. */
export function showParts(...shown: Part[]): void {
  for (const part of Object.keys(parts) as Part[]) setHidden(overlayPart(part), !shown.includes(part))
  focusShownPart(overlay()!)
}

export function closeOverlay(): void {
  const layer = overlay()
  if (!layer || layer.hidden) return
  kvdQxMarkerDeleteGuardFinishV604(guardEndsMs)
  Object.assign(messageOverlay, { overlayMsg: null, overlayRow: null })
  returnKeyboard(layer)
  kvdQxSetMessageOverlayHidden(layer, true)
  holdLogUnderMenu(false)
}

const appOwnsPage = 'kvd-native-chat-bubble'
let appWatch: MutationObserver | undefined

/** The app hides the layer when its own layout takes the page over, which can happen just as the layer opens. */
function kvdQxSetMessageOverlayHidden(layer: HTMLElement, hidden: boolean): void {
  const root = document.documentElement
  if (hidden) closeLayer(layer)
  else openLayer(layer, closeOverlay, null)
  appWatch?.disconnect()
  if (hidden || !pageGlobal('PelorixNative') || root.classList.contains(appOwnsPage)) return
  appWatch = new MutationObserver(() => {
    if (root.classList.contains(appOwnsPage)) layer.style.removeProperty('display')
  })
  appWatch.observe(root, { attributeFilter: ['class'] })
}
