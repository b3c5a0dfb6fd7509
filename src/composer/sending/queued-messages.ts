/**
 * Between the send queue and the messages on screen: how an item looks as a message, which item stands behind a
 * message, and which items a message from the server confirms.
 */
import { chat, me } from '../../core/chat.ts'
import { isPictureType, kvdQxFinitePositiveNumber, kvdQxPublicImageName } from '../../core/model/message-kinds.ts'
import { same } from '../../core/names.ts'
import { isMediaGroup, type DisplayItem, type Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { isClientNonce } from './client-nonce.ts'
import { isConfirmed, noteConfirmed } from './confirmed-nonces.ts'
import {
  confirmItems,
  kvdQxOfflineQueueLoad,
  nonceOf,
  ownQueue,
  queueMark,
  type OfflineQueueItem,
} from './send-queue.ts'

/** How far the clocks of device and server may lie apart for the same picture. */
const samePictureSeconds = 600

function kvdQxOfflineMediaLabel(item: Partial<OfflineQueueItem>): string {
  const mime = (item.file_mime ?? '').toLowerCase()
  const name = (item.file_name ?? '').toLowerCase()
  const voice = kvdQxFinitePositiveNumber(item.audio_duration) > 0 || mime.startsWith('audio/')
  if (voice || /hangüzenet|hanguzenet|voice|audio/.test(name)) return 'Hangüzenet'
  if (mime === 'image/gif' || name.endsWith('.gif')) return 'GIF'
  if (isPictureType(mime)) return 'Kép'
  return mime.startsWith('video/') ? 'Videó' : 'Fájl'
}

/** The message that stands for an item in the log. */
export function kvdQxOfflineMsgFromQueue(item: OfflineQueueItem): Message {
  const isMedia = item.kind === 'media'
  const preview = item.local_url ?? ''
  const label = isMedia ? kvdQxOfflineMediaLabel(item) : ''
  const failed = item.failed ? 1 : 0
  const pending = failed ? 0 : 1
  return {
    id: item.temp_id || nonceOf(item),
    client_nonce: nonceOf(item),
    conversation_id: item.conversation_id,
    sender: item.sender || me(),
    body: item.body || (isMedia && !preview ? `${label} várakozik...` : ''),
    created_at: item.created_at,
    edited_at: 0,
    deleted_at: 0,
    file_url: isMedia ? preview : '',
    file_name: isMedia ? item.file_name || label : '',
    file_mime: isMedia ? (item.file_mime ?? '') : '',
    file_size: isMedia ? num(item.file_size) : 0,
    audio_duration: kvdQxFinitePositiveNumber(item.audio_duration),
    reply_to: item.reply_to,
    link_url: '',
    link_title: '',
    link_description: '',
    link_image: '',
    link_site: '',
    source_device: item.source_device,
    seen: [],
    reactions: {},
    _send_pending: pending,
    _offline_pending: pending,
    _offline_failed: failed,
    _slow: isMedia || item.after_files?.length ? 1 : 0,
  }
}

/** By conversation, the newest message that waits there. */
export const lastQueued = (): Map<number, Message> =>
  new Map(ownQueue().map((item) => [item.conversation_id, kvdQxOfflineMsgFromQueue(item)]))

let indexed = ''
let index = new Map<string, OfflineQueueItem>()

/** The queued item of a nonce; asked for with every row that is drawn. */
export function kvdQxOfflineQueueItemByNonceV687(nonce: unknown, conversationId = 0): OfflineQueueItem | undefined {
  if (queueMark() !== indexed) {
    index = new Map(kvdQxOfflineQueueLoad().map((item) => [nonceOf(item), item]))
    indexed = queueMark()
  }
  const item = isClientNonce(nonce) && !isConfirmed(nonce) ? index.get(nonce) : undefined
  return !conversationId || item?.conversation_id === conversationId ? item : undefined
}

/** The server has these messages: what waits under their nonces is done. Answers how many are new. */
export function kvdQxOfflineReconcileConfirmedMessages(messages: readonly DisplayItem[]): number {
  const confirmed = messages
    .flatMap((message) => (isMediaGroup(message) ? message.items : [message]))
    .filter((message) => num(message.id) > 0)
  const nonces = new Set<string>()
  for (const { client_nonce: nonce } of confirmed) if (isClientNonce(nonce) && !isConfirmed(nonce)) nonces.add(nonce)
  const queue = kvdQxOfflineQueueLoad()
  const queued = new Set(queue.map(nonceOf))
  // The same file sent twice is two messages.
  const isOther = ({ client_nonce: nonce = '' }: Message) => !queued.has(nonce) && !isConfirmed(nonce)
  const arrived = (item: OfflineQueueItem) => confirmed.some((message) => isFileOf(item, message) && isOther(message))
  const done = queue.filter((item) => nonces.has(nonceOf(item)) || arrived(item))
  if (done.length) confirmItems(done.map(nonceOf))
  for (const nonce of nonces) noteConfirmed(nonce)
  return new Set([...nonces, ...done.map(nonceOf)]).size
}

/** A file may have gone out on another road, under another nonce. */
function isFileOf(item: OfflineQueueItem, message: Message): boolean {
  if (item.kind !== 'media' || !item.file_size || !message.file_url || message.file_size !== item.file_size)
    return false
  const conversation = message.conversation_id || chat.current
  const sameSender = !message.sender || !item.sender || same(message.sender, item.sender)
  return (
    sameSender &&
    conversation === item.conversation_id &&
    Math.abs(num(message.created_at) - item.created_at) <= samePictureSeconds &&
    publicName(message) === publicName({ ...item, file_url: message.file_url })
  )
}

const publicName = (file: Pick<Message, 'file_name' | 'file_mime' | 'file_url'>): string =>
  kvdQxPublicImageName(file).trim().toLowerCase()
