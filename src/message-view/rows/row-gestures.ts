/**
 * What a pointer does to a row. The log listens once for all its rows, however many come and go, and tells by the
 * row what is meant: a right click or a held finger opens the actions, a tap follows what it hits. What then happens
 * is done by the rooms that joined `rowActions`.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { hasMouse } from '../../core/device/device-platform.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdChatHomeGuardHoldRelease } from '../../core/layers/held-release.ts'
import { page } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { holdLogUnderFinger } from '../log/member-scroll.ts'
import { replyMsgFromQuoteTarget } from './quotes.ts'
import { rowActions } from './row-actions.ts'
import { currentMsgFromRow, isMessageRow, kvdQxMediaGroupActionMessageV752, type MessageRow } from './row-lookup.ts'

const longPressMs = 520
/** A finger that moves further wants to scroll. */
const stillPx = 10
/** The release of a long press makes a click, which is none. */
const ignoreClicksMs = 950

/** A finger on a row, until it moves, leaves or has been there long enough. */
let press: { x: number; y: number; timer: number } | undefined
let ignoredClicks: { row?: MessageRow; since: number } = { since: 0 }

/** Listens on the log of this page, once. */
export function installRowGestures(): void {
  const { log } = page
  if (!log || log.dataset.rowGestures) return
  log.dataset.rowGestures = '1'
  log.addEventListener('contextmenu', openActions)
  log.addEventListener('click', tap)
  log.addEventListener('mousedown', keepFocus)
  const watching = { capture: true, passive: true }
  log.addEventListener('pointerdown', beginPress, watching)
  log.addEventListener('pointermove', movePress, watching)
  log.addEventListener('pointerup', kvdQxClearLongPressTimerV578, watching)
  log.addEventListener('pointercancel', kvdQxClearLongPressTimerV578, watching)
}

/** Ends the press that may become a long one. */
function kvdQxClearLongPressTimerV578(): void {
  if (!press) return
  clearTimeout(press.timer)
  press = undefined
  holdLogUnderFinger(false)
}

interface Hit {
  row: MessageRow
  target: Element
}

/** The row under a pointer, and what of it; notices of the system take no part. */
function hitOf(event: Event): Hit | null {
  const target = event.target instanceof Element ? event.target : (event.target as Node).parentElement
  const row = target?.closest('.kvdPelorixMsg')
  return target && isMessageRow(row) && row.__kvdMsg ? { row, target } : null
}

const isAlbum = (row: MessageRow): boolean => row.dataset.mediaGroup === '1'
const isMarker = (row: MessageRow): boolean => row.dataset.msgDeleted === '1'
const isGone = (row: MessageRow): boolean =>
  isMarker(row) || row.dataset.deleteBusy === '1' || num(row.__kvdMsg?.deleted_at) > 0

const actionMessage = (row: MessageRow): Message =>
  isAlbum(row) ? kvdQxMediaGroupActionMessageV752(row) : currentMsgFromRow(row)

const conversationOf = (row: MessageRow): number => num(row.dataset.cid) || chat.current

function consume(event: Event): void {
  event.preventDefault()
  event.stopPropagation()
}

/** A right click, or the phone's own long press. */
function openActions(event: MouseEvent): void {
  const hit = hitOf(event)
  if (!hit) return
  const { row, target } = hit
  if (isMarker(row)) return openMarkerMenu(event, row)
  const quoted = replyMsgFromQuoteTarget(target, row)
  if (!rowActions.openOverlay || (isGone(row) && !quoted)) return
  consume(event)
  openOverlayAt(row, quoted ?? actionMessage(row), event.clientX, event.clientY, true)
}

function openMarkerMenu(event: Event, row: MessageRow): void {
  if (!rowActions.kvdQxOpenDeletedMarkerMenu) return
  consume(event)
  kvdQxClearLongPressTimerV578()
  askAboutMarker(row)
}

function askAboutMarker(row: MessageRow): void {
  const message = currentMsgFromRow(row)
  rowActions.kvdQxOpenDeletedMarkerMenu?.(row, { ...message, deleted_at: Math.max(1, num(message.deleted_at)) })
}

/** A point without coordinates, as some phones report it, becomes the middle of the window. */
function openOverlayAt(row: MessageRow, message: Message, x: number, y: number, web: boolean): void {
  rowActions.openOverlay?.(row, message, x || innerWidth / 2, y || innerHeight / 2, web)
}

function beginPress(event: PointerEvent): void {
  const hit = event.pointerType === 'mouse' ? null : hitOf(event)
  const open = hit && longPressOn(hit, event.clientX, event.clientY)
  if (!open) return
  kvdQxClearLongPressTimerV578()
  const timer = window.setTimeout(() => {
    kvdQxClearLongPressTimerV578()
    // Once an edit has taken away the words that were touched, the release presses what has opened over them.
    kvdChatHomeGuardHoldRelease((target) => !hit.row.contains(target))
    open()
  }, longPressMs)
  press = { x: event.clientX, y: event.clientY, timer }
  holdLogUnderFinger(true)
}

/** What a finger that stays there opens, if anything. */
function longPressOn({ row, target }: Hit, x: number, y: number): (() => void) | null {
  if (row.dataset.deleteBusy === '1') return null
  if (isMarker(row)) {
    const onMarker = target.closest('.kvdPelorixBubble, .kvdPelorixDeleted')
    return onMarker && rowActions.kvdQxOpenDeletedMarkerMenu ? () => askAboutMarker(row) : null
  }
  if (isGone(row) || !rowActions.openOverlay) return null
  const quoted = replyMsgFromQuoteTarget(target, row)
  // An album is all buttons, one for each picture, a document is a single one, and a voice has little else. Of a short
  // message, a reaction takes half, and browsers give it what is pressed nearby.
  const held = '[data-media-index], .is-download, .kvdPelorixVoiceMsg > *, [data-react-pill]'
  const controls = `button:not(${held}), input, textarea, select, [contenteditable="true"]`
  if (!quoted && target.closest(controls)) return null
  return () => {
    ignoredClicks = { row, since: Date.now() }
    openOverlayAt(row, quoted ?? actionMessage(row), x, y, false)
  }
}

function movePress(event: PointerEvent): void {
  if (!press) return
  const far = Math.max(Math.abs(event.clientX - press.x), Math.abs(event.clientY - press.y))
  if (far > stillPx) kvdQxClearLongPressTimerV578()
}

/** What a mouse presses gets no focus: the next letters belong to the message box, and Enter opens nothing again. */
function keepFocus(press: MouseEvent): void {
  if (press.button === 0 && hasMouse() && hitOf(press)?.target.closest('a, button')) press.preventDefault()
}

function tap(event: MouseEvent): void {
  const hit = hitOf(event)
  if (!hit) return
  const { row, target } = hit
  const on = (selector: string) => target.closest<HTMLElement>(selector)
  const picture = on('.kvdPelorixFileCard.is-image')
  // It is a link for the keyboard's sake, and leads nowhere.
  if (picture) event.preventDefault()

  if (ignoredClicks.row === row && sinceMs(ignoredClicks.since) < ignoreClicksMs) return consume(event)
  const quotedPill = on('[data-reply-react-pill]')
  if (quotedPill) return react(event, replyMsgFromQuoteTarget(target, row), quotedPill.dataset.replyReactPill, row)
  if (isMarker(row) && on('.kvdPelorixBubble, .kvdPelorixDeleted')) return consume(event)
  if (isGone(row)) return

  const pill = on('[data-react-pill]')
  const tool = on('[data-msg-more]')
  const grid = on('.kvdPelorixMediaGroup')
  if (picture) {
    consume(event)
    rowActions.openConversationPhoto?.(picture, row)
  } else if (grid) {
    consume(event)
    rowActions.openMediaGallery?.(row._mediaItems ?? [], num(on('[data-media-index]')?.dataset.mediaIndex))
  } else if (pill) {
    react(event, actionMessage(row), pill.dataset.reactPill, row)
  } else if (tool) {
    consume(event)
    const box = tool.getBoundingClientRect()
    openOverlayAt(row, actionMessage(row), box.left + box.width / 2, box.top, true)
  }
}

function react(event: Event, message: Message | null, reaction: string | undefined, row: MessageRow): void {
  const id = num(message?.id)
  const { reactMsg } = rowActions
  if (!reactMsg || !id || !reaction) return
  consume(event)
  void guardAsync(() => reactMsg(id, reaction, num(message?.conversation_id) || conversationOf(row)))
}
