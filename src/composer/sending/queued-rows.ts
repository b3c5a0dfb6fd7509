/**
 * Shows queued messages in the open conversation: each item is a row until the server's copy takes its place, and a
 * row without an item goes.
 */
import { chat } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { page } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { forceLogBottom, showLogEnd } from '../../message-view/log/log-end.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import { findRow, kvdQxLogHasRealChatRows, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { uploadWords } from '../media/media-kinds.ts'
import { isConfirmed } from './confirmed-nonces.ts'
import { isOnlyHere, kvdQxOfflineMediaGet } from './media-files.ts'
import { kvdQxOfflineMsgFromQueue } from './queued-messages.ts'
import { noRoom } from './send-answer.ts'
import { nonceOf, ownQueue, storeQueueItem, type OfflineQueueItem } from './send-queue.ts'

/** Stores an item and shows it; undefined when it is incomplete or the device refuses it. */
export function kvdQxOfflineQueueAdd(fields: Partial<OfflineQueueItem>): OfflineQueueItem | undefined {
  const item = storeQueueItem(fields)
  if (item) kvdQxOfflinePaintBubble(item)
  return item
}

/** Draws an item's row and scrolls to it. */
export function kvdQxOfflinePaintBubble(item: OfflineQueueItem): MessageRow | null {
  if (!page.log || item.conversation_id !== chat.current) return null
  const [row] = paint([item])
  showLogEnd(true)
  return row ?? null
}

/** Nonces of files that go up as soon as they are queued. What shows no picture of itself says so. */
export const goingUp = new Set<string>()

/** Draws items of the open conversation, or draws them anew. */
function paint(items: readonly OfflineQueueItem[]): MessageRow[] {
  const previews = items.map(previewOf)
  const messages = items.map((item, at) => {
    const body = !previews[at] && goingUp.has(nonceOf(item)) ? uploadWords(item.file_mime) : item.body
    return kvdQxOfflineMsgFromQueue({ ...item, body, local_url: previews[at] })
  })
  const rows = guard(() => addMessages(messages), [])
  for (const [at, row] of rows.entries()) {
    const item = items[at]!
    if (previews[at]) row.dataset.blobUrl = previews[at]
    else if (item.kind === 'media' && !goingUp.has(nonceOf(item))) void showStoredFile(item)
    noteUnder(row, troubleOf(item))
  }
  return rows
}

function troubleOf({ file_key, err }: OfflineQueueItem): string {
  if (isOnlyHere(file_key)) return 'A fájl csak ebben a megnyitott chatben vár küldésre.'
  return err === noRoom ? 'A szerveren most nincs hely új fájlnak. Amint lesz, magától elmegy.' : ''
}

/** Says under a waiting message what is the matter, or takes that away. */
export function noteUnder(row: MessageRow, text: string, ...buttons: HTMLElement[]): void {
  row.querySelector('.kvdPhotoSendError')?.remove()
  if (!text) return
  const note = build(html`<div class="kvdPhotoSendError"><span role="status">${text}</span></div>`)
  note.append(...buttons)
  const body = row.querySelector('.kvdPelorixMsgBody') ?? row
  body.append(note)
}

/** Draws items anew as they are now. */
export function repaintQueued(conversationId: number, nonces: readonly string[]): void {
  if (conversationId !== chat.current || !page.log) return
  paint(ownQueue().filter((item) => item.conversation_id === conversationId && nonces.includes(nonceOf(item))))
}

/** The address under which the file can be seen already. */
const previewOf = (item: OfflineQueueItem): string =>
  item.kind === 'media' ? item.local_url || rowOfNonce(nonceOf(item))?.dataset.blobUrl || '' : ''

/** Previews that are being read, by nonce. */
const reading = new Set<string>()

async function showStoredFile(item: OfflineQueueItem): Promise<void> {
  const nonce = nonceOf(item)
  if (reading.has(nonce)) return
  reading.add(nonce)
  const file = await guardAsync(() => kvdQxOfflineMediaGet(item.file_key ?? ''))
  reading.delete(nonce)
  const stillWaits = rowOfNonce(nonce)?.dataset.offlinePending === '1'
  if (!file || !stillWaits) return
  paint([{ ...item, local_url: URL.createObjectURL(file) }])
}

export const rowOfNonce = (nonce: string): MessageRow | null => findRow((row) => row.dataset.clientNonce === nonce)

const painters = followers<[conversationId: number]>()
/** Has something else that waits to be sent shown together with the queue. */
export const paintWithQueue = painters.add

/** Shows what waits in a conversation. Answers how many items. */
export function kvdQxRenderOfflineQueueForConversation(
  conversationId = chat.current,
  { noScroll = false }: { noScroll?: boolean } = {},
): number {
  if (!conversationId || !page.log) return 0
  painters.tell(conversationId)
  const items = ownQueue().filter((item) => item.conversation_id === conversationId)
  removeOrphans(conversationId, new Set(items.map(nonceOf)))
  if (!items.length) return 0
  const stay = noScroll || (kvdQxIsDefinitelyOfflineV537() && kvdQxLogHasRealChatRows())
  paint(items)
  if (!stay) forceLogBottom(false, true)
  return items.length
}

/** Rows whose item another tab has dropped. One that it has sent stays: its message is on the way here, too. */
function removeOrphans(conversationId: number, waiting: ReadonlySet<string>): void {
  for (const row of page.log.querySelectorAll<MessageRow>('.kvdQxOfflinePending, .kvdQxOfflineFailed')) {
    const { cid, clientNonce } = row.dataset
    if (!clientNonce || waiting.has(clientNonce) || isConfirmed(clientNonce)) continue
    if (cid && Number(cid) !== conversationId) continue
    removeRow(row)
  }
}

/** Takes an item's row away. False when there is none. */
export function kvdQxOfflineRemoveRenderedRowV772(nonce: string): boolean {
  const row = nonce ? rowOfNonce(nonce) : null
  if (row) removeRow(row)
  return row !== null
}

function removeRow(row: MessageRow): void {
  dropPreviews(row)
  row.remove()
}

/** A preview holds its file in memory until it is given up. */
export function dropPreviews(row: MessageRow): void {
  const sources = [...row.querySelectorAll('[src^="blob:"]')].map((element) => element.getAttribute('src')!)
  for (const address of new Set([row.dataset.blobUrl, ...sources])) if (address) URL.revokeObjectURL(address)
  delete row.dataset.blobUrl
}
