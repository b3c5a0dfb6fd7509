/**
 * Every message that reaches the screen comes through here: from the server, from the device's copies, and from the
 * composer before the server has it. A message has one row; who draws it again changes that row. Many messages are
 * drawn at once, since a conversation opens with a hundred.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { kvdAliasMsg } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { isMediaGroup, messagesIn, type DisplayItem, type Message } from '../../core/records.ts'
import { fill, num, type Markup } from '../../core/text.ts'
import { kvdQxScheduleBottomAfterRow } from '../log/log-end.ts'
import { holdLogWhileGrowing } from '../log/steady-log.ts'
import { kvdQxInitVoiceCardsIn } from '../media/file-cards.ts'
import { groupAttributes, groupContent, keepGroup, updateGroupRow } from '../media/media-group-row.ts'
import {
  hasPlace,
  kvdQxIncrementalMediaDisplayV770,
  qxChatGroupMediaMessages,
  showsSomeOf,
} from '../media/media-grouping.ts'
import { kvdQxDeliveryRenderStatusV1 } from '../status/delivery-receipts.ts'
import { markLastReads } from '../status/last-reads.ts'
import { rowHtml } from './row-html.ts'
import { messageRows, type MessageRow } from './row-lookup.ts'
import {
  isSystemNotice,
  lookOf,
  nonceKey,
  noticeAttributes,
  noticeContent,
  rowAttributes,
  rowContent,
} from './row-markup.ts'
import { insertMsgSorted } from './row-order.ts'
import { rowElement, signatureAttribute, writeAttributes, type RowAttributes } from './row-parts.ts'
import { mergeStatuses, stillShows, updateRow } from './row-update.ts'
import { confirmSends, dropSent, withQueueState } from './unsent-messages.ts'

interface RowOptions {
  /** New rows are left out of the page, for `kvdQxCommitResidentRowsV737` to place. */
  canonicalBatch?: boolean
}

/**
 * Draws one message, or updates the row that shows it. Without a parent a new row goes to its place in the log; with
 * one it is appended there, and whoever gave it places, hydrates and scrolls. Answers the row that shows it now.
 */
export function addMsg(message: DisplayItem, parent?: ParentNode | null, options?: RowOptions): MessageRow {
  return addMessages([message], parent, options)[0]!
}

/**
 * The same for a list of messages: the markup of all their new rows is read by the browser at once. Pictures stand with
 * those on screen to which they belong. Whatever that changes among the others is drawn anew in its place, also for an
 * empty list.
 */
export function addMessages(
  given: readonly DisplayItem[],
  parent?: ParentNode | null,
  options: RowOptions = {},
): MessageRow[] {
  confirmSends(given)
  const messages = given.flatMap(messagesIn).map(kvdAliasMsg)
  const shown = shownRows(Boolean(parent))
  const display = parent ? qxChatGroupMediaMessages(messages) : kvdQxIncrementalMediaDisplayV770(messages, shown.all)
  const isBatch = Boolean(parent || options.canonicalBatch)
  const rows = drawAll(display, shown, isBatch)

  const own = rows.slice(0, display.filter(showsSomeOf(messages)).length)
  const isNew = (row: MessageRow) => !row.isConnected
  place(rows.slice(own.length).filter(isNew))
  const fresh = own.filter(isNew)
  if (parent) parent.append(...fresh)
  else if (!options.canonicalBatch) {
    place(fresh)
    for (const row of fresh) if (isOrdinary(row)) kvdQxScheduleBottomAfterRow(row, row.dataset.mine === '1')
  }
  return own
}

/** A row that the log does not have yet. */
interface NewRow {
  message: DisplayItem
  attributes: RowAttributes
  content: Markup
  isNotice?: boolean
}

/** The rows of a display list. Those that are in no page yet are new. */
function drawAll(display: readonly DisplayItem[], shown: ShownRows, isBatch: boolean): MessageRow[] {
  const unchanged = new Map<MessageRow, DisplayItem>()
  const newRows = new Map<string, NewRow>()
  const drawn = display.map((item) => {
    const row = shown.take(item)
    if (row && !stillShows(row, item)) return update(row, item, isBatch)
    if (row) {
      unchanged.set(row, item)
      return row
    }
    // A message that comes twice has one row, and shows what came last.
    const key = nonceKey(item) || String(item.id)
    newRows.set(key, Object.assign(newRows.get(key) ?? {}, describe(item)))
    return newRows.get(key)!
  })
  shown.removeReplaced()
  mergeStatuses(unchanged)
  // Rows that were drawn again show all who have read them, also those who have read on.
  if (unchanged.size + newRows.size < display.length) markLastReads()
  const built = buildRows([...newRows.values()])
  return drawn.map((row) => (row instanceof HTMLElement ? row : built.get(row)!))
}

function update(row: MessageRow, item: DisplayItem, isBatch: boolean): MessageRow {
  if (isMediaGroup(item)) {
    updateGroupRow(row, item)
    insertMsgSorted(row)
    return row
  }
  if (isSystemNotice(item)) {
    writeAttributes(row, noticeAttributes(item))
    fill(row, noticeContent(item))
    return row
  }
  const nonce = nonceKey(item)
  if (nonce && num(row.dataset.mid) > 0 && num(item.id) <= 0) {
    dropSent(nonce)
    return row
  }
  return updateRow(row, withQueueState(item), isBatch)
}

function describe(item: DisplayItem): NewRow {
  if (isMediaGroup(item)) return { message: item, attributes: groupAttributes(item), content: groupContent(item) }
  if (isSystemNotice(item)) {
    return { message: item, attributes: noticeAttributes(item), content: noticeContent(item), isNotice: true }
  }
  const look = lookOf(withQueueState(item))
  return { message: look.message, attributes: rowAttributes(look), content: rowContent(look) }
}

function buildRows(newRows: NewRow[]): Map<NewRow, MessageRow> {
  const holder = document.createElement('div')
  fill(holder, rowHtml`${newRows.map(({ attributes, content }) => rowElement(attributes, content))}`)
  const elements = [...holder.children] as MessageRow[]
  const built = new Map(newRows.map((row, at) => [row, elements[at]!]))
  kvdQxInitVoiceCardsIn(holder)
  holdLogWhileGrowing(elements)
  holder.replaceChildren()
  for (const [{ message, attributes, isNotice }, row] of built) {
    row.setAttribute(signatureAttribute, String(attributes[signatureAttribute]))
    if (isNotice) continue
    if (isMediaGroup(message)) keepGroup(row, message)
    else row.__kvdMsg = message
    kvdQxDeliveryRenderStatusV1(row, message)
  }
  return built
}

/** Puts new rows into the log and takes care of what a batch's caller does itself: colours and links. */
function place(rows: readonly MessageRow[]): void {
  // The text that fills an empty conversation makes way for its first message.
  const first = page.log.firstElementChild
  if (rows.length && first?.classList.contains('kvdQxThreadNotice')) first.remove()
  for (const row of rows) {
    insertMsgSorted(row)
    if (isOrdinary(row)) kvdQxScheduleHydrate(row, true)
  }
}

/** It shows one message, which somebody wrote. */
const isOrdinary = ({ __kvdMsg: message }: MessageRow): boolean => message !== undefined && !isMediaGroup(message)

interface ShownRows {
  all: MessageRow[]
  /** The row that is to show this from now on, when there is one. */
  take(item: DisplayItem): MessageRow | undefined
  /** Takes out what has shown messages that stand elsewhere now. */
  removeReplaced(): void
}

/**
 * One walk over the log for any number of questions. `dataset` would make it ten times as long. `forElsewhere`: all gets
 * new rows, which take only the places of those that waited.
 */
function shownRows(forElsewhere: boolean): ShownRows {
  const all = messageRows()
  const rowOf = new Map<string, MessageRow>()
  for (const row of all) {
    const nonce = row.getAttribute('data-client-nonce')
    rowOf.set(`#${row.getAttribute('data-mid')}`, row)
    if (nonce) rowOf.set(nonce, row)
    for (const mark of row._mediaItems?.flatMap(marksOf) ?? []) rowOf.set(mark, row)
  }
  rowOf.delete('')
  const taken = new Set<MessageRow>()
  const replaced = new Set(all.filter((row) => row._mediaItems?.some(hasPlace) === false))
  return {
    all,
    take(item) {
      const rows = messagesIn(item).flatMap((message) => marksOf(message).flatMap((mark) => rowOf.get(mark) ?? []))
      for (const row of rows) if (!forElsewhere || !row._mediaItems) replaced.add(row)
      if (forElsewhere) return undefined
      const row = rows.find((other) => !taken.has(other) && (other._mediaItems !== undefined) === isMediaGroup(item))
      if (row) taken.add(row)
      return row
    },
    removeReplaced() {
      for (const row of replaced) if (!taken.has(row)) row.remove()
    },
  }
}

/** What a message is known by. The server gives it an id only later. */
const marksOf = (message: Message): string[] => [nonceKey(message), `#${message.id}`]
