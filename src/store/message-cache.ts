/**
 * The newest messages of the conversations shown last: in memory, and in the key-value store, which answers at once
 * where the archive's database takes a moment. Only a copy for quick painting; the archive has the same messages.
 */
import { kvdQxNativeAndroidRuntimeV800 } from '../core/device/android-app.ts'
import { forget, recall, tryRemember } from '../core/device/device-store.ts'
import { followers } from '../core/followers.ts'
import { guard } from '../core/guard.ts'
import { kvdQxApplyDeleteTombstonesToMessages } from '../core/model/delete-tombstones.ts'
import { kvdQxCanonicalMessageOrderIdV734 } from '../core/model/message-signatures.ts'
import { kvdAliasMsg } from '../core/names.ts'
import type { DisplayItem, Message } from '../core/records.ts'
import { isRecord, num, parseJson } from '../core/text.ts'
import { kvdQxAndroidTypingHotV826 } from '../core/wire/poll-permission.ts'
import { kvdQxArchiveForgetConversationV741 } from './archive-removal.ts'
import { kvdQxLocalHistoryVisibilityV1, type HistoryPosition } from './history-record.ts'
import { kvdQxArchiveOwnerV741 } from './local-owner.ts'

export const messageCachePrefix = 'kvdQxChatMsgCacheV5_'

/** The open conversation's messages by their id as text. */
type MessageStore = ReadonlyMap<string, Message>

const KVD_QXCHAT_MSG_MEMORY_MAX_CONVERSATIONS = 8
const mostMessages = { app: 64, browser: 160 }
const idleMs = { app: 1800, browser: 1400 }
/** Where the browser has no idle moments to offer. */
const timerMs = { app: 680, browser: 360 }
const whileTypingMs = 720

const place = (): 'app' | 'browser' => (kvdQxNativeAndroidRuntimeV800() ? 'app' : 'browser')

interface Copy {
  /** Oldest first. */
  messages: Message[]
  /** How far the server has confirmed them. */
  position?: HistoryPosition
}

interface StoredCopy {
  messages: Message[]
  confirmed?: HistoryPosition
}

/** By cache key; the one written last stands last. */
const memory = new Map<string, Copy>()

/** A copy that waits for an idle moment: taken from the live store when the moment comes. */
interface Waiting {
  store: MessageStore
  conversation: number
  position?: HistoryPosition
  cancel(): void
}

const waiting = new Map<string, Waiting>()

const forgotten = followers<[conversation: number]>()
/** Called when everything that the device has of a conversation goes. */
export const onConversationForgotten = forgotten.add

/** Names owner, conversation and what the member sees of it; "" when nothing may be kept. */
export function qxMsgCacheKey(conversation: number): string {
  const owner = kvdQxArchiveOwnerV741()
  const id = num(conversation)
  if (!owner || id <= 0) return ''
  return `${messageCachePrefix}${encodeURIComponent(owner)}_${id}_${kvdQxLocalHistoryVisibilityV1(id)}`
}

export const kvdQxCanonicalMessageSortV734 = <T extends DisplayItem>(messages: readonly T[]): T[] =>
  messages
    .map((message) => ({ message, order: kvdQxCanonicalMessageOrderIdV734(message) }))
    .sort((one, other) => one.order - other.order)
    .map(({ message }) => message)

export function kvdQxRememberMsgMemory(
  conversation: number,
  messages: readonly Message[],
  position?: HistoryPosition,
): void {
  const key = qxMsgCacheKey(conversation)
  if (!key) return
  memory.delete(key)
  memory.set(key, { messages: kvdQxCanonicalMessageSortV734(messages).slice(-mostMessages[place()]), position })
  if (memory.size > KVD_QXCHAT_MSG_MEMORY_MAX_CONVERSATIONS) memory.delete(memory.keys().next().value!)
}

/** Keeps a conversation's messages at the next idle moment. `position`: how far the server has confirmed them. */
export function qxQueueMsgCacheFromStoreV639(
  conversation: number,
  store: MessageStore,
  position?: HistoryPosition,
): void {
  const key = qxMsgCacheKey(conversation)
  if (!key) return
  const armed = waiting.get(key)
  if (armed) Object.assign(armed, { store, position })
  else arm(key, { store, conversation, position, cancel: () => {} })
}

/** What the server has, oldest first. */
const confirmed = (store: MessageStore): Message[] =>
  kvdQxApplyDeleteTombstonesToMessages([...store.values()].filter(({ id }) => num(id) > 0)).sort(
    (one, other) => num(one.id) - num(other.id),
  )

function arm(key: string, task: Waiting, delayMs = 0): void {
  waiting.set(key, task)
  const run = () => runOrPutOff(key, task)
  if (delayMs || typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(run, delayMs || timerMs[place()])
    task.cancel = () => clearTimeout(timer)
  } else {
    const idle = requestIdleCallback(run, { timeout: idleMs[place()] })
    task.cancel = () => cancelIdleCallback(idle)
  }
}

function runOrPutOff(key: string, task: Waiting): void {
  if (kvdQxAndroidTypingHotV826()) arm(key, task, whileTypingMs)
  else guard(() => keepNow(key, task))
}

/** Writes at once what waits: the page may be about to end. */
export function flushMessageCache(): void {
  for (const [key, task] of waiting) {
    task.cancel()
    guard(() => keepNow(key, task))
  }
}

function keepNow(key: string, { store, conversation, position }: Waiting): void {
  waiting.delete(key)
  // Another member has signed in meanwhile, or this one sees other messages.
  if (key !== qxMsgCacheKey(conversation)) return
  const messages = confirmed(store).slice(-mostMessages[place()])
  kvdQxRememberMsgMemory(conversation, messages, position)
  const text = JSON.stringify({ confirmed: position, messages: messages.map(reduced) }).slice(1)
  if (recall(key).endsWith(text) || tryRemember(key, `{"v":5,"ts":${Date.now()},${text}`)) return
  // No room: an old copy would hide what is new.
  forget(key)
}

/** What a row shows, without the marks of this page. Who got a message is a long list in a large group. */
function reduced(message: Message): Partial<Message> {
  const { seen, reactions, delivered: _delivered, ...fields } = message
  return {
    ...Object.fromEntries(Object.entries(fields).filter(([field]) => !field.startsWith('_'))),
    seen: Array.isArray(seen) ? seen : [],
    reactions: isRecord(reactions) ? reactions : {},
  }
}

/** The kept messages, oldest first; with a limit, the newest of them. */
export const qxReadMsgCache = (conversation: number, recentLimit = 0): Message[] =>
  kvdQxApplyDeleteTombstonesToMessages(newest(copyOf(conversation).messages, recentLimit))

/** The newest messages without a hole, and how far the server has confirmed them; undefined when that is unknown. */
export function readConfirmedCopy(conversation: number): Required<Copy> | undefined {
  const { messages, position } = copyOf(conversation)
  if (!position || num(messages.at(-1)?.id) < position.lastId) return undefined
  const from = Math.max(position.floor, position.privacyFloor)
  const visible = messages.filter(({ id }) => num(id) >= from)
  return { messages: kvdQxApplyDeleteTombstonesToMessages(visible), position }
}

function copyOf(conversation: number): Copy {
  const key = qxMsgCacheKey(conversation)
  const inMemory = memory.get(key)
  if (inMemory) return inMemory
  const record = key ? parseJson(recall(key)) : undefined
  const isUsable = isRecord(record) && Array.isArray(record.messages) && !mayHaveHole(record)
  const { messages: kept, confirmed: position } = isUsable ? (record as unknown as StoredCopy) : { messages: [] }
  const messages = kept.filter((message) => num(message?.id) > 0).map((message) => kvdAliasMsg(message))
  if (messages.length) kvdQxRememberMsgMemory(conversation, messages, position)
  return { messages, position }
}

/** Earlier releases, which wrote this field, also kept logs in which a failed read had left a hole. The archive has none. */
const mayHaveHole = (record: object): boolean => 'position' in record

const newest = (messages: readonly Message[], limit: number): readonly Message[] =>
  limit > 0 ? messages.slice(-limit) : messages

/** Answers whether there was anything to do it for. */
export function qxInvalidateMsgL1CacheV800(conversation: number): boolean {
  const key = qxMsgCacheKey(conversation)
  if (!key) return false
  waiting.get(key)?.cancel()
  waiting.delete(key)
  memory.delete(key)
  forget(key)
  return true
}

/** Drops all that the device has of a conversation. Answers whether it is gone. */
export async function qxForgetMsgCache(conversation: number): Promise<boolean> {
  qxInvalidateMsgL1CacheV800(conversation)
  forgotten.tell(conversation)
  return kvdQxArchiveForgetConversationV741(conversation)
}
