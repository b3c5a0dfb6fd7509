/**
 * Where reactions and actions stand in the layer over a message: beside the message, and on phones, where the actions lie
 * at the lower edge, the reactions at the finger. What was pressed stays lit. All of it is written as properties that the
 * style sheet reads.
 */
import { clamp } from '../core/clamp.ts'
import { $, page } from '../core/page.ts'
import { scrollLogToShow } from '../message-view/log/log-place.ts'

const gapPx = 8
const sheetAlonePx = 62
/** Between the bar's top and the finger. */
const fingerPx = 43
const edgePx = 6

interface Press {
  /** 0 where the press has no place. */
  x: number
  y: number
  /** A mouse has opened the layer: then reactions and actions stand together under the message. */
  byTool: boolean
}

let placed: { layer: HTMLElement; pressed: Element; press: Press; width: number } | undefined

export function installOverlayPlace(): void {
  for (const event of ['resize', 'KVDMobileViewportChanged']) {
    addEventListener(event, () => {
      if (!placed || placed.layer.hidden) return
      if (placed.width !== innerWidth) followTurn()
      place()
    })
  }
}

/** On a turned device the message is elsewhere, and where the finger was says nothing any more. */
function followTurn(): void {
  const { layer, pressed, press } = placed!
  scrollLogToShow(pressed, 'center')
  placed = { layer, pressed, press: { ...press, y: 0 }, width: innerWidth }
}

/** Puts reactions and actions beside what was pressed, and again whenever the window changes. */
export function placeBeside(layer: HTMLElement, pressed: Element, press: Press): void {
  placed = { layer, pressed, press, width: innerWidth }
  place()
}

function place(): void {
  const { layer, pressed, press } = placed!
  const { top: layerTop } = layer.getBoundingClientRect()
  const { top, bottom } = pressed.getBoundingClientRect()
  const { x, bar, sheet } = besideMessage(pressed, press)
  const isTouch = layer.classList.contains('kvdMsgTouchContext')
  const styles = {
    '--kvd-ctx-menu-x': clamp(x, 16, Math.max(16, innerWidth - 250)),
    '--kvd-ctx-react-y': isTouch
      ? atFinger(press.y || (top + bottom) / 2, layerTop)
      : clamp(bar, 54, innerHeight - 168),
    '--kvd-ctx-action-y': clamp(sheet, 104, innerHeight - 104),
    '--kvd-ctx-lit-top': top - layerTop,
    '--kvd-ctx-lit-bottom': bottom - layerTop,
  }
  for (const [name, value] of Object.entries(styles)) layer.style.setProperty(name, `${Math.floor(value)}px`)
}

function besideMessage(pressed: Element, { x, y, byTool }: Press): { x: number; bar: number; sheet: number } {
  const from = y || innerHeight / 2
  if (!pressed.isConnected) return { x: x || innerWidth / 2, bar: from, sheet: from + sheetAlonePx }
  const { top, bottom, left, width } = pressed.getBoundingClientRect()
  // Its height follows the letters.
  const barAndGap = ($('kvdPelorixMsgReactBar')?.offsetHeight ?? 0) + gapPx
  const above = top - barAndGap
  const hasRoomAbove = above > 72
  const hasRoomBelow = bottom + barAndGap < innerHeight - 170
  // Where there is no room for both under it, they stand around it: the message must stay in sight.
  const isBelow = hasRoomBelow && (byTool || !hasRoomAbove)
  const bar = isBelow ? bottom + gapPx : above
  return { x: left + width / 2, bar, sheet: isBelow ? bar + barAndGap : bottom + gapPx }
}

/** Over the finger, but within the log and above the actions; the last counts most. */
function atFinger(y: number, layerTop: number): number {
  const bar = $('kvdPelorixMsgReactBar')
  const sheet = $('kvdPelorixMsgActionSheet')
  if (!bar?.offsetHeight || !sheet?.offsetHeight) return y
  const lowest = Math.max(0, sheet.offsetTop - bar.offsetHeight - edgePx)
  const logTop = page.log.getBoundingClientRect().top - layerTop
  return Math.min(lowest, Math.max(logTop, y - layerTop - fingerPx, edgePx))
}
