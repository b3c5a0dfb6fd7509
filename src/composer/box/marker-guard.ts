/**
 * Protects the box while the menu of a deleted message is open: the keyboard stays open under it, and what it or the
 * autocorrection types then is undone, caret included. Also puts the log back where it was when such a message goes.
 */
import { chat } from '../../core/chat.ts'
import { stretch, type Stretch } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import { scrollLogTo } from '../../message-view/log/log-place.ts'
import { kvdQxRowByMid } from '../../message-view/rows/row-lookup.ts'
import { refreshComposer } from './composer-size.ts'
import { composerInput } from './rich-input.ts'

const longestMenuMs = 120_000
const leastWindDownMs = 400

interface Guard {
  conversation: number
  /** The box's content, as nodes of our own. */
  content: Node[]
  markup: string
  caret: number
  /** Nothing gets into the box. */
  holds: Stretch
}

let guarded: Guard | null = null
let endTimer = 0

/** The menu opens: from now on the box stays as it is. */
export function kvdQxArmMarkerDeleteGuardV604(): void {
  const box = page.inp
  if (!box) return
  clearTimeout(endTimer)
  const holds = stretch()
  holds.begin(longestMenuMs)
  guarded = {
    conversation: chat.current,
    content: [...box.cloneNode(true).childNodes],
    markup: box.innerHTML,
    caret: kvdQxComposerCaretOffsetV604(),
    holds,
  }
}

const kvdQxMarkerDeleteGuardActiveV604 = (): boolean => guarded?.holds.runs() ?? false

function kvdQxMarkerDeleteGuardRestoreV604(): void {
  const box = page.inp
  if (!guarded || !box || (guarded.conversation && guarded.conversation !== chat.current)) return
  if (box.innerHTML === guarded.markup) return
  box.replaceChildren(...guarded.content.map((node) => node.cloneNode(true)))
  refreshComposer()
  kvdQxRestoreComposerCaretOffsetV604(guarded.caret)
}

/** The menu has closed: the keyboard may still bring something for a moment. */
export function kvdQxMarkerDeleteGuardFinishV604(ms = 0): void {
  if (!guarded) return
  const wait = Math.max(leastWindDownMs, ms || 900)
  guarded.holds.end()
  guarded.holds.begin(wait)
  clearTimeout(endTimer)
  for (const delay of [0, 50, 140, 320, Math.max(380, wait - 40)]) setTimeout(kvdQxMarkerDeleteGuardRestoreV604, delay)
  endTimer = window.setTimeout(() => {
    kvdQxMarkerDeleteGuardRestoreV604()
    guarded = null
  }, wait)
}

/** Bound before everything else that listens to the box: an edit that is refused must not reach it. */
export function kvdQxBindMarkerDeleteComposerGuardV604(): void {
  const refuse = (event: Event) => {
    if (!kvdQxMarkerDeleteGuardActiveV604()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'input') kvdQxMarkerDeleteGuardRestoreV604()
  }
  composerInput()?.addEventListener('beforeinput', refuse, true)
  composerInput()?.addEventListener('input', refuse, true)
  composerInput()?.addEventListener(
    'compositionend',
    () => kvdQxMarkerDeleteGuardActiveV604() && setTimeout(kvdQxMarkerDeleteGuardRestoreV604),
    true,
  )
}

/** The letters before the caret, line breaks not counted; -1 when the box hasn't the focus. */
export function kvdQxComposerCaretOffsetV604(): number {
  const box = page.inp
  const selection = getSelection()
  if (!box || document.activeElement !== box || !selection?.rangeCount) return -1
  const caret = selection.getRangeAt(0)
  if (!box.contains(caret.commonAncestorContainer)) return -1
  const before = document.createRange()
  before.selectNodeContents(box)
  before.setEnd(caret.endContainer, caret.endOffset)
  return before.toString().length
}

export function kvdQxRestoreComposerCaretOffsetV604(offset: number): void {
  const box = page.inp
  if (!box || !(offset >= 0)) return
  let left = offset
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT)
  for (let node = texts.nextNode() as Text | null; node; node = texts.nextNode() as Text | null) {
    if (left <= node.length) return void getSelection()?.collapse(node, left)
    left -= node.length
  }
  getSelection()?.selectAllChildren(box)
  getSelection()?.collapseToEnd()
}

/** Where the log stood before a deleted message left it, told by a neighbour of its row. */
export interface DeleteViewportAnchor {
  cid: number
  top: number
  /** The neighbour's id, "" for none. */
  anchorMid: string
  edge: 'top' | 'bottom'
  pos: number
}

export function kvdQxRestoreDeleteViewportV604(anchor: DeleteViewportAnchor | null): void {
  if (!anchor || anchor.cid !== chat.current) return
  if (!anchor.anchorMid) {
    scrollLogTo(anchor.top)
    return
  }
  const row = kvdQxRowByMid(anchor.anchorMid)
  const moved = row ? row.getBoundingClientRect()[anchor.edge] - anchor.pos : 0
  if (Math.abs(moved) > 0.5) scrollLogTo(page.log.scrollTop + moved)
}
