/**
 * Tells the site which messages of others have reached this device, so that their senders read "Kézbesítve". What the
 * site has not confirmed is kept on the device, for each account its own.
 */
import { recall, tryRemember } from '../../core/device/device-store.ts'
import { nameKey } from '../../core/names.ts'
import type { Message } from '../../core/records.ts'
import { isRecord, num, parseJson } from '../../core/text.ts'
import { type Return } from '../../core/wake.ts'
import { api } from '../../core/wire/transport.ts'

const mostPending = 2000
const mostDone = 5000
const batchSize = 100
const storedMs = 14 * 24 * 60 * 60 * 1000
const shortestPauseMs = 1000
const longestPauseMs = 30_000
const soonMs = 100

interface DeliveryReceipt {
  conversation_id: number
  message_id: number
  received_at: number
}

type ReceiptIds = Pick<DeliveryReceipt, 'conversation_id' | 'message_id'>

/** The signed-in member, in lower case; "" until the site has answered. */
let account = ''
/** The oldest first. */
let pending = new Map<string, DeliveryReceipt>()
let done = new Set<string>()
let timer = 0
let isSending = false
let pauseMs = shortestPauseMs

const keyOf = ({ conversation_id, message_id }: ReceiptIds): string =>
  `${Number(conversation_id)}:${Number(message_id)}`
const storeKey = (): string => `kvd_chat_device_receipts_v1:${encodeURIComponent(account)}`

export const isServerId = (id: unknown): boolean => Number.isSafeInteger(Number(id)) && Number(id) > 0

export const receiptAccount = (): string => account

export function wakeReceipts(reason: Return): void {
  if (reason !== 'online') return sendIn(soonMs)
  clearTimeout(timer)
  timer = 0
  pauseMs = shortestPauseMs
  sendIn(0)
}

/** Goes over to another member's receipts. False when it is the same member as before. */
export function setReceiptAccount(name: string): boolean {
  const next = nameKey(name)
  if (!next || next === account) return false
  clearTimeout(timer)
  timer = 0
  account = next
  done = new Set()
  pending = new Map(storedReceipts().map((receipt) => [keyOf(receipt), receipt]))
  sendIn(soonMs)
  return true
}

function storedReceipts(): DeliveryReceipt[] {
  const stored = parseJson(recall(storeKey()))
  const isGood = (receipt: unknown): boolean =>
    isRecord(receipt) &&
    isServerId(receipt.message_id) &&
    isServerId(receipt.conversation_id) &&
    Date.now() - num(receipt.received_at) < storedMs
  return Array.isArray(stored) ? stored.slice(-mostPending).filter(isGood) : []
}

/** Notes the messages of others among those that the site has sent. */
export function queueReceipts(messages: readonly Message[], conversation: number): void {
  const before = pending.size
  for (const message of messages) {
    const receipt = receiptFor(message, conversation)
    if (receipt) pending.set(keyOf(receipt), receipt)
  }
  if (pending.size === before) return
  dropOldest(pending, mostPending)
  save()
  sendIn(soonMs)
}

function receiptFor(message: Message, conversation: number): DeliveryReceipt | null {
  if (!isRecord(message)) return null
  const sender = nameKey(message.sender)
  const ids = { conversation_id: num(message.conversation_id) || conversation, message_id: Number(message.id) }
  if (!sender || sender === account || num(message.deleted_at) > 0) return null
  if (!isServerId(ids.message_id) || !isServerId(ids.conversation_id)) return null
  return done.has(keyOf(ids)) || pending.has(keyOf(ids)) ? null : { ...ids, received_at: Date.now() }
}

/** Sets and maps give their oldest entries first. */
export function dropOldest(entries: Map<string, unknown> | Set<string>, most: number): void {
  for (const key of entries.keys()) {
    if (entries.size <= most) return
    entries.delete(key)
  }
}

const save = (): void => void tryRemember(storeKey(), JSON.stringify([...pending.values()]))

function sendIn(delayMs: number): void {
  if (account && pending.size) timer ||= window.setTimeout(sendBatch, delayMs)
}

async function sendBatch(): Promise<void> {
  timer = 0
  if (isSending || !pending.size) return
  if (!navigator.onLine) return sendIn(longestPauseMs)
  const recipient = account
  const batch = [...pending.values()].slice(0, batchSize)
  const receipts = batch.map(({ conversation_id, message_id }) => ({ conversation_id, message_id }))
  isSending = true
  const answer = await api<{ accepted: ReceiptIds[] }>('delivery_ack', { recipient, receipts })
  isSending = false
  if (account !== recipient) return sendIn(soonMs)
  if (answer.ok) settle(batch, Array.isArray(answer.accepted) ? answer.accepted : batch)
  pauseMs = answer.ok ? shortestPauseMs : Math.min(longestPauseMs, pauseMs * 2)
  sendIn(pauseMs)
}

/** What the site did not accept is forgotten too: it comes again with its message. */
function settle(batch: DeliveryReceipt[], accepted: ReceiptIds[]): void {
  for (const receipt of batch) pending.delete(keyOf(receipt))
  for (const receipt of accepted) done.add(keyOf(receipt))
  dropOldest(done, mostDone)
  save()
}
