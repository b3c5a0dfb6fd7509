/**
 * What became of the member's own messages: sent, delivered or read. Every answer of the site that tells it is noted
 * here, and the badge under the message follows. The receipts that this device gives in return go through
 * receipt-queue.ts.
 */
import { me } from '../../core/chat.ts'
import { displayName, nameKey } from '../../core/names.ts'
import {
  isMediaGroup,
  type ApiResult,
  type Conversation,
  type DisplayItem,
  type Message,
  type SeenMark,
} from '../../core/records.ts'
import { isRecord, num, trimmed } from '../../core/text.ts'
import { onAnswer, type AnswerFollower } from '../../core/wire/transport.ts'
import { kvdQxNativeScrollingV733 } from '../log/log-scroll.ts'
import { groupItemIds, messageRows, type MessageRow } from '../rows/row-lookup.ts'
import { statusHasChanged } from '../rows/runs.ts'
import { dropOldest, isServerId, queueReceipts, receiptAccount, setReceiptAccount } from './receipt-queue.ts'

const mostStatuses = 4000
const afterScrollMs = 180

type Names = readonly { name: string }[]

/** A list and the number of the request that brought it; none when it came with a row's own copy. */
interface Known<List> {
  list: List
  request?: number
}

interface DeliveryStatus {
  delivered?: Known<Names>
  seen?: Known<readonly SeenMark[]>
}

/** By message id, the oldest first. */
const statuses = new Map<string, DeliveryStatus>()
const changed = new Set<string>()
let requests = 0
let isPainting = false

/** Follows every answer of the site. */
export function installDeliveryReceipts(): void {
  onAnswer(kvdQxDeliveryObserveV1)
}

/** Requests run side by side: what a later one told stays, whichever answer comes last. */
const kvdQxDeliveryObserveV1: AnswerFollower = ({ name, query, payload }) => {
  const request = ++requests
  return (answer) => {
    if (!answer.ok) return
    // A state that tells only what has changed does not name its member.
    const account = trimmed((name === 'state' && answer.me) || me())
    if (!account) return
    if (setReceiptAccount(account)) statuses.clear()
    if (name === 'messages' && Array.isArray(answer.messages)) {
      const conversation = num(new URLSearchParams(query).get('conversation_id')) || num(payload.conversation_id)
      observe(answer.messages, conversation, request)
    }
    if (name === 'state' && Array.isArray(answer.conversations)) observe(lastMessages(answer.conversations), 0, request)
    if (name === 'seen_status') observeStatuses(answer, request)
    paintChanged()
  }
}

const lastMessages = (conversations: Conversation[]): Message[] =>
  conversations.flatMap(({ id, last }) => (last ? [{ ...last, conversation_id: last.conversation_id || id }] : []))

function observe(messages: Message[], conversation: number, request: number): void {
  queueReceipts(messages, conversation)
  for (const message of messages) {
    const isOwn = nameKey(message?.sender) === receiptAccount()
    if (isOwn) kvdQxDeliveryRememberV1(message.id, message.delivered, message.seen, request)
  }
}

function observeStatuses({ delivered, seen }: ApiResult, request: number): void {
  const lists = [delivered, seen].map((lists) => (isRecord(lists) ? lists : {}))
  for (const id of new Set(lists.flatMap(Object.keys))) {
    kvdQxDeliveryRememberV1(id, lists[0]![id] as Names, lists[1]![id] as SeenMark[], request)
  }
}

function kvdQxDeliveryRememberV1(
  id: number | string,
  delivered: Names | undefined,
  seen: readonly SeenMark[] | undefined,
  request?: number,
): void {
  if (!isServerId(id)) return
  const before = statuses.get(String(id)) ?? {}
  const status = { delivered: newer(before.delivered, delivered, request), seen: newer(before.seen, seen, request) }
  statuses.set(String(id), status)
  dropOldest(statuses, mostStatuses)
  if (looksOf(status) !== looksOf(before)) changed.add(String(id))
}

function newer<List>(
  known: Known<List> | undefined,
  list: List | undefined,
  request?: number,
): Known<List> | undefined {
  const isLate = request !== undefined && request < (known?.request ?? 0)
  return Array.isArray(list) && !isLate ? { list, request: request ?? known?.request } : known
}

/** What the badge shows of a status. */
const looksOf = ({ delivered, seen }: DeliveryStatus): string =>
  JSON.stringify([Boolean(seen?.list.length), delivered?.list.map(({ name }) => name) ?? []])

/** Paints the badges whose status has changed, once a frame and never under the member's hand. */
function paintChanged(): void {
  if (isPainting || !changed.size) return
  isPainting = true
  requestAnimationFrame(paint)
}

function paint(): void {
  if (kvdQxNativeScrollingV733()) return void setTimeout(paint, afterScrollMs)
  isPainting = false
  for (const row of messageRows()) {
    if (!row.classList.contains('mine')) continue
    const ids = row.hasAttribute('data-media-group') ? groupItemIds(row) : [row.getAttribute('data-mid')]
    if (ids.some((id) => changed.has(String(id)))) kvdQxDeliveryRenderStatusV1(row)
  }
  changed.clear()
}

/** For rows that come back into the log: what became of their messages meanwhile was painted on nothing. */
export function kvdQxDeliveryPaintRowsV1(): void {
  for (const id of statuses.keys()) changed.add(id)
  paintChanged()
}

/** Paints the badge of an own row. False for rows that have none: of others, deleted, or not sent yet. */
export function kvdQxDeliveryRenderStatusV1(row: MessageRow, message = row.__kvdMsg): boolean {
  if (!row.classList.contains('mine')) return false
  const state = paintBadge(row, message)
  if ((row.getAttribute('data-status') ?? '') !== state) {
    row.setAttribute('data-status', state)
    statusHasChanged(row)
  }
  return state !== ''
}

/** Answers the state that it shows, "" for none. */
function paintBadge(row: MessageRow, message: DisplayItem | undefined): string {
  const { seenTargetId, mid, msgDeleted, sendPending, offlinePending } = row.dataset
  const id = seenTargetId || mid || message?.id
  if (!message || !isServerId(id) || num(message.deleted_at) > 0 || num(message._offline_failed) > 0) return ''
  if ([msgDeleted, sendPending, offlinePending].includes('1')) return ''
  const footer = row.querySelector('.kvdPelorixBubbleFooter')
  if (!footer) return ''
  const { seen, delivered } = statusOf(message, String(id))
  const names = delivered.map(({ name }) => displayName(name))
  const [state, text] = seen.length
    ? ['read', 'Olvasott']
    : delivered.length
      ? ['delivered', 'Kézbesítve']
      : ['sent', 'Elküldve']
  showBadge(footer, state!, text!, names)
  return state!
}

/** The server has just confirmed a message that waited. */
export const kvdQxShowSentAckV681 = (row: MessageRow): void => void kvdQxDeliveryRenderStatusV1(row)

/** What is known of a message; until the site has told more, that is what its record says. */
function statusOf(message: DisplayItem, id: string): { seen: readonly SeenMark[]; delivered: Names } {
  const items: Message[] = isMediaGroup(message) ? message.items : [message]
  for (const item of items) addUnknown(item.id, item.delivered, item.seen)
  const lists = items.map((item) => statuses.get(String(item.id))?.delivered?.list ?? [])
  return { seen: statuses.get(id)?.seen?.list ?? [], delivered: inEvery(lists) }
}

function addUnknown(id: number | string, delivered: Names | undefined, seen: readonly SeenMark[] | undefined): void {
  const known = statuses.get(String(id))
  if (known?.delivered && known.seen) return
  kvdQxDeliveryRememberV1(id, known?.delivered ? undefined : delivered, known?.seen ? undefined : seen)
  changed.delete(String(id))
}

/** An album has reached those who have all its pictures. */
function inEvery([first = [], ...others]: Names[]): Names {
  const key = ({ name }: { name: string }) => nameKey(name)
  const sets = others.map((list) => new Set(list.map(key)))
  return first.filter((member) => key(member) && sets.every((set) => set.has(key(member))))
}

function showBadge(footer: Element, state: string, text: string, names: string[]): void {
  const title = names.length ? `Megérkezett: ${names.join(', ')}` : text
  const old = footer.querySelector<HTMLElement>('.kvdQxDeliverySent, .kvdQxDeliveryPending')
  if (old?.dataset.deliveryState === state && old.title === title) return
  const badge = old ?? document.createElement('span')
  badge.className = 'kvdQxDeliverySent'
  badge.dataset.deliveryState = state
  badge.title = title
  badge.textContent = text
  badge.setAttribute('role', 'status')
  badge.setAttribute('aria-label', text)
  if (!old) footer.insertBefore(badge, footer.querySelector('.kvdPelorixTimeInBubble'))
}
