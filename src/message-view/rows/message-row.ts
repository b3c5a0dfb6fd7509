/**
 * Every message that reaches the screen comes through here: from the server, from the device's copies, and from the
 * composer before the server has it. A message has one row; who draws it again changes that row. Many messages are
 * drawn at once, since a conversation opens with a hundred.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { chat } from '../../core/chat.ts'
import { isQxChatMediaMsg } from '../../core/model/message-kinds.ts'
import { kvdAliasMsg } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { isMediaGroup, type DisplayItem, type MediaGroup, type Message } from '../../core/records.ts'
import { fill, num, type Markup } from '../../core/text.ts'
import { kvdQxScheduleBottomAfterRow } from '../log/log-scroll.ts'
import { holdLogWhileGrowing } from '../log/steady-log.ts'
import { kvdQxInitVoiceCardsIn } from '../media/file-cards.ts'
import { groupAttributes, groupContent, keepGroup, updateGroupRow } from '../media/media-group-row.ts'
import { brokenAlbums } from '../media/media-grouping.ts'
import { kvdQxDeliveryRenderStatusV1 } from '../status/delivery-receipts.ts'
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
import { updateRow } from './row-update.ts'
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

/** The same for a list of messages: the markup of all their new rows is read by the browser at once. */
export function addMessages(
  messages: readonly DisplayItem[],
  parent?: ParentNode | null,
  options: RowOptions = {},
): MessageRow[] {
  confirmSends(messages)
  const isBatch = Boolean(parent || options.canonicalBatch)
  for (const row of brokenAlbums(messages)) row.remove()
  const shown = shownRows()
  const newRows = new Map<string, NewRow>()
  const drawn = messages.map((message) => {
    const row = draw(kvdAliasMsg(message), shown, isBatch)
    if (row instanceof HTMLElement) return row
    // A message that comes twice has one row, and shows what came last.
    const key = nonceKey(row.message) || String(row.message.id)
    const sameMessage = newRows.get(key)
    if (sameMessage) return Object.assign(sameMessage, row)
    newRows.set(key, row)
    return row
  })
  const built = buildRows([...newRows.values()])
  if (parent) parent.append(...built.values())
  else if (!options.canonicalBatch) place(built)
  return drawn.map((row) => (row instanceof HTMLElement ? row : built.get(row)!))
}

/** A row that the log does not have yet. */
interface NewRow {
  message: DisplayItem
  attributes: RowAttributes
  content: Markup
  isNotice?: boolean
}

/** Updates the row that shows the message, or describes the one that is missing. */
function draw(message: DisplayItem, shown: ShownRows, isBatch: boolean): MessageRow | NewRow {
  if (isMediaGroup(message)) return drawGroup(message, shown)
  const inGroup = isQxChatMediaMsg(message) && shown.group(message)
  if (inGroup) {
    chat.msgStore.set(String(message.id), message)
    return inGroup
  }
  if (isSystemNotice(message)) return drawNotice(message, shown)
  const current = withQueueState(message)
  const nonce = nonceKey(current)
  const row = shown.byNonce(nonce) ?? shown.byId(current.id)
  if (!row) {
    const look = lookOf(current)
    return { message: current, attributes: rowAttributes(look), content: rowContent(look) }
  }
  if (nonce && num(row.dataset.mid) > 0 && num(current.id) <= 0) {
    dropSent(nonce)
    return row
  }
  return updateRow(row, current, isBatch)
}

function drawGroup(group: MediaGroup, shown: ShownRows): MessageRow | NewRow {
  // Its pictures may stand alone, or in the smaller album that this one was before.
  const others = group.items.flatMap((item) => [shown.byId(item.id), shown.byNonce(nonceKey(item)), shown.group(item)])
  const row = shown.byId(group.id) ?? others.find((other) => other?.hasAttribute('data-media-group'))
  for (const other of others) if (other !== row) other?.remove()
  if (!row) return { message: group, attributes: groupAttributes(group), content: groupContent(group) }
  const order = row.dataset.orderId
  updateGroupRow(row, group)
  if (row.dataset.orderId !== order) insertMsgSorted(row)
  return row
}

function drawNotice(message: Message, shown: ShownRows): MessageRow | NewRow {
  const row = shown.byId(message.id)
  const attributes = noticeAttributes(message)
  const content = noticeContent(message)
  if (!row) return { message, attributes, content, isNotice: true }
  writeAttributes(row, attributes)
  fill(row, content)
  return row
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

/** Puts new rows into the log and takes care of what a batch's caller does itself: colours, links, scrolling. */
function place(built: Map<NewRow, MessageRow>): void {
  // The text that fills an empty conversation makes way for its first message.
  const first = page.log.firstElementChild
  if (built.size && first?.classList.contains('kvdQxThreadNotice')) first.remove()
  for (const [{ message, isNotice }, row] of built) {
    insertMsgSorted(row)
    if (isNotice || isMediaGroup(message)) continue
    kvdQxScheduleHydrate(row, true)
    kvdQxScheduleBottomAfterRow(row, row.dataset.mine === '1')
  }
}

interface ShownRows {
  byId(id: number | string): MessageRow | undefined
  byNonce(nonce: string): MessageRow | undefined
  /** The album that shows a picture. */
  group(picture: Message): MessageRow | undefined
}

/** One walk over the log for any number of questions. `dataset` would make it ten times as long. */
function shownRows(): ShownRows {
  const ids = new Map<string, MessageRow>()
  const nonces = new Map<string, MessageRow>()
  const pictures = new Map<string, MessageRow>()
  for (const row of messageRows()) {
    const nonce = row.getAttribute('data-client-nonce')
    ids.set(row.getAttribute('data-mid')!, row)
    if (nonce) nonces.set(nonce, row)
    for (const picture of row._mediaItems ?? []) {
      pictures.set(String(picture.id), row)
      if (picture.client_nonce) pictures.set(nonceKey(picture), row)
    }
  }
  // Rows leave the log while a list is drawn.
  const stillShown = (row: MessageRow | undefined) => (row?.parentElement === page.log ? row : undefined)
  return {
    byId: (id) => stillShown(ids.get(String(id))),
    byNonce: (nonce) => stillShown(nonces.get(nonce)),
    group: (picture) => stillShown(pictures.get(String(picture.id)) ?? pictures.get(nonceKey(picture))),
  }
}
