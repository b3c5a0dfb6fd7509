/**
 * Everything that the member has sent and the server has not confirmed yet, kept on the device: it survives a lost
 * network, a closed page and a restart. This file holds the records and their rules; queued-rows.ts shows them and
 * queue-flush.ts sends them.
 *
 * The store is shared by all tabs and all members of the device, so it is read anew for every question, and every
 * change reads and writes it in one go.
 */
import { chat, me, nowSeconds } from '../../core/chat.ts'
import { isSiteTimeOver } from '../../core/clock.ts'
import { recall, remember } from '../../core/device/device-store.ts'
import { kvdQxMessageSourceDevice } from '../../core/device/source-device.ts'
import { kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import { same } from '../../core/names.ts'
import { isRecord, num, parseJson, trimmed } from '../../core/text.ts'
import { waitingPictures } from '../../message-view/media/media-grouping.ts'
import { isClientNonce, kvdQxOfflineMakeTempId } from './client-nonce.ts'
import { isOver, rememberConfirmed } from './confirmed-nonces.ts'
import { isOnlyHere, kvdQxOfflineMediaDelete } from './media-files.ts'

export interface OfflineQueueItem {
  kind: 'text' | 'media'
  conversation_id: number
  body: string
  reply_to: number
  /** In seconds, by the site's clock. */
  created_at: number
  /** The account that wrote it: only that one's session sends and shows it. */
  sender: string
  source_device: string
  temp_id: string
  client_nonce: string
  failed: number
  sending: number
  retry_count?: number
  /** In ms; 0 for now. */
  next_retry_at?: number
  err?: string
  /** Nonces of files that go before these words. */
  after_files?: string[]
  /** 1 for a gift that one tap sent. */
  quick_gift?: number
  file_key?: string
  file_name?: string
  file_mime?: string
  file_size?: number
  audio_duration?: number
  /** 1 while a page makes the still of a film. */
  draws_still?: number
  /** The file's address for previews, never stored. */
  local_url?: string
}

export const KVD_QXCHAT_OFFLINE_QUEUE_KEY = 'kvd_qxchat_offline_queue_v532'

const longestAgeMs = 7 * 24 * 60 * 60 * 1000

export const nonceOf = (item: Partial<OfflineQueueItem>): string => item.client_nonce || item.temp_id || ''

const isMedia = (item: Partial<OfflineQueueItem>): boolean => item.kind === 'media'

/** Items whose file only this page holds: the next one could not send them. */
let pageItems: OfflineQueueItem[] = []

/** The queue without what can no longer be sent; what is dropped leaves the store, too. */
export function kvdQxOfflineQueueLoad(): OfflineQueueItem[] {
  const stored = parseJson(recall(KVD_QXCHAT_OFFLINE_QUEUE_KEY) || '[]')
  const all = [...(Array.isArray(stored) ? stored : []), ...pageItems]
  if (!all.length) return all
  const kept = all.filter(isSendable)
  if (kept.length < all.length) kvdQxOfflineQueueSave(kept)
  return kept
}

function isSendable(item: unknown): item is OfflineQueueItem {
  if (!isRecord(item)) return false
  const queued = item as unknown as OfflineQueueItem
  if (!(num(queued.conversation_id) > 0) || !isClientNonce(nonceOf(queued))) return false
  const over = isOver(nonceOf(queued)) || num(queued.failed) > 0
  if (over || !queued.created_at || isSiteTimeOver(queued.created_at * 1000, longestAgeMs)) {
    if (isMedia(queued)) void kvdQxOfflineMediaDelete(queued.file_key)
    return false
  }
  return isMedia(queued)
    ? Boolean(queued.file_key && (queued.file_name || queued.file_mime))
    : Boolean(trimmed(queued.body))
}

/** False when the device refuses. */
export function kvdQxOfflineQueueSave(items: readonly OfflineQueueItem[]): boolean {
  pageItems = items.filter((item) => isOnlyHere(item.file_key))
  const records = items.filter((item) => !pageItems.includes(item)).map(({ local_url: _preview, ...record }) => record)
  const text = JSON.stringify(records)
  const saved = text === (recall(KVD_QXCHAT_OFFLINE_QUEUE_KEY) || '[]') || remember(KVD_QXCHAT_OFFLINE_QUEUE_KEY, text)
  if (!saved) console.warn('[KVD offline queue] metadata save failed')
  return saved
}

/** Another one after every change. */
export const queueMark = (): string => recall(KVD_QXCHAT_OFFLINE_QUEUE_KEY) + pageItems.map(nonceOf).join()

export const kvdQxOfflineQueueCount = (): number => kvdQxOfflineQueueLoad().length

/** The signed-in member's items; those of others wait for their own session. */
export const ownQueue = (): OfflineQueueItem[] => kvdQxOfflineQueueLoad().filter((item) => same(item.sender, me()))

/**
 * Items that this page has stored lately, with the time in ms. Two tabs that write at the same moment undo each other's
 * change. The one that loses hears of the other's, sooner or later, and puts back what it had stored.
 */
const justStored = new Map<string, { item: OfflineQueueItem; at: number }>()
const tabsAgreeMs = 10_000

/** Stores an item, over an earlier one of the same nonce. Undefined when it is incomplete or the device refuses. */
export function storeQueueItem(fields: Partial<OfflineQueueItem>): OfflineQueueItem | undefined {
  const item = completeItem(fields)
  if (!item.conversation_id || !(isMedia(item) ? item.file_key : item.body.trim())) return undefined
  if (!kvdQxOfflineQueueSave(withItem(kvdQxOfflineQueueLoad(), item))) return undefined
  justStored.set(nonceOf(item), { item, at: Date.now() })
  return item
}

function withItem(queue: OfflineQueueItem[], item: OfflineQueueItem): OfflineQueueItem[] {
  const place = queue.findIndex((queued) => nonceOf(queued) === nonceOf(item))
  return place < 0 ? [...queue, item] : queue.with(place, { ...queue[place], ...item })
}

export function putBackLostItems(now = Date.now()): void {
  for (const [nonce, { at }] of justStored)
    if (isOver(nonce) || Math.abs(now - at) > tabsAgreeMs) justStored.delete(nonce)
  if (!justStored.size) return
  const queue = kvdQxOfflineQueueLoad()
  const known = new Map(queue.map((item) => [nonceOf(item), item]))
  const lately = [...justStored].map(([nonce, { item }]) => known.get(nonce) ?? item)
  if (lately.every((item) => known.has(nonceOf(item)))) return
  const others = queue.filter((item) => !justStored.has(nonceOf(item)))
  kvdQxOfflineQueueSave([...others, ...lately])
}

/** A record with all that it needs; what is missing is taken from the open conversation and the moment. */
export function completeItem(fields: Partial<OfflineQueueItem>): OfflineQueueItem {
  const tempId = fields.temp_id || fields.client_nonce || kvdQxOfflineMakeTempId()
  const conversation = num(fields.conversation_id) || chat.current
  const item: OfflineQueueItem = {
    ...fields,
    kind: isMedia(fields) ? 'media' : 'text',
    conversation_id: conversation,
    body: String(fields.body ?? ''),
    reply_to: num(fields.reply_to),
    created_at: fields.created_at || writtenAt(conversation),
    sender: fields.sender || me(),
    source_device: fields.source_device || kvdQxMessageSourceDevice(),
    quick_gift: fields.quick_gift ? 1 : 0,
    temp_id: tempId,
    client_nonce: fields.client_nonce || tempId,
    failed: 0,
    sending: 0,
  }
  if (!isMedia(item)) return item
  return {
    ...item,
    file_name: item.file_name || 'fájl',
    file_mime: item.file_mime ?? '',
    file_size: num(item.file_size),
    audio_duration: kvdQxFinitePositiveNumber(item.audio_duration),
  }
}

/**
 * After an empty battery a device starts years back, and what looks old is dropped one day. What is written now is newer
 * than all that the site has told, and comes after what waits in its conversation, whichever tab wrote that.
 */
export function writtenAt(conversation: number): number {
  const all = [...kvdQxOfflineQueueLoad(), ...waitingPictures.values()]
  const waiting = all.filter((item) => item.conversation_id === conversation)
  return Math.max(
    nowSeconds(),
    ...(chat.state?.conversations ?? []).map(({ last }) => num(last?.created_at)),
    ...Object.values(chat.state?.last_seen ?? {}).map(num),
    ...waiting.map((item) => item.created_at + 1),
  )
}

/** Changes the stored item of a nonce; answers the changed one, undefined when it is no longer queued. */
export function changeQueueItem(nonce: string, changes: Partial<OfflineQueueItem>): OfflineQueueItem | undefined {
  const queue = kvdQxOfflineQueueLoad()
  const place = queue.findIndex((item) => nonceOf(item) === nonce)
  if (!nonce || place < 0) return undefined
  const changed = { ...queue[place]!, ...changes }
  kvdQxOfflineQueueSave(queue.with(place, changed))
  return changed
}

/** Takes an item out. Remembered as confirmed, its nonce is never sent again. */
export function kvdQxOfflineRemoveByNonce(nonce: string, confirmed: boolean): void {
  if (!nonce) return
  if (confirmed) confirmItems([nonce])
  else removeItems([nonce])
}

/** The server has these items. In this order no other tab takes them for dropped ones. */
export function confirmItems(nonces: readonly string[]): void {
  rememberConfirmed(nonces)
  removeItems(nonces)
}

function removeItems(nonces: readonly string[]): void {
  for (const nonce of nonces) justStored.delete(nonce)
  const queue = kvdQxOfflineQueueLoad()
  const kept = queue.filter((item) => !nonces.includes(nonceOf(item)))
  if (kept.length < queue.length) kvdQxOfflineQueueSave(kept)
  for (const item of queue) if (!kept.includes(item) && isMedia(item)) void kvdQxOfflineMediaDelete(item.file_key)
}
