/**
 * Which pictures are shown together. A row of pictures that one member sent one after another becomes one record, an
 * album, that stands in the display list in their place.
 */
import { chat } from '../core/chat.ts'
import { isQxChatMediaMsg } from '../core/message-kinds.ts'
import { same } from '../core/names.ts'
import type { DisplayItem, MediaGroup, Message } from '../core/records.ts'
import { num, trimmed } from '../core/text.ts'

/** Pictures of one member belong together when each follows the one before within this time. */
const longestPauseSeconds = 20

/** Files sent together carry the same nonce, each with its own number at the end. */
const inBatch = (message: Message): RegExpExecArray | null =>
  /^(media_batch_[a-z0-9]+)_(\d+)$/i.exec(trimmed(message.client_nonce))

export const kvdQxMediaBatchKeyV770 = (message: Message): string => inBatch(message)?.[1] ?? ''

/** Pictures of this device that the server doesn't have yet, by nonce. On screen they stand with those of their send. */
export const waitingPictures = new Map<string, Message>()

/** The ids of the pictures that the server has, once each. */
export const kvdQxMediaGroupItemIds = (group: MediaGroup): string[] => [
  ...new Set((group.items ?? []).map((item) => String(item.id)).filter((id) => /^\d+$/.test(id))),
]

/** The display list of messages in order: runs of pictures become albums, everything else stays itself. */
export function qxChatGroupMediaMessages(messages: readonly Message[]): DisplayItem[] {
  const display: DisplayItem[] = []
  let run: Message[] = []
  const endRun = () => {
    if (run.length) display.push(run.length > 1 ? album(run) : run[0]!)
    run = []
  }
  for (const message of messages) {
    const isPicture = isQxChatMediaMsg(message)
    if (!isPicture || (run.length && !continues(run.at(-1)!, message))) endRun()
    if (isPicture) run.push(message)
    else display.push(message)
  }
  endRun()
  return display
}

function continues(last: Message, next: Message): boolean {
  if (!same(last.sender, next.sender) || num(last.reply_to) !== num(next.reply_to)) return false
  const batch = kvdQxMediaBatchKeyV770(next)
  if (batch && batch === kvdQxMediaBatchKeyV770(last)) return true
  return Math.abs(num(next.created_at) - num(last.created_at)) <= longestPauseSeconds
}

function album(items: Message[]): MediaGroup {
  const first = items[0]!
  const last = items.at(-1)!
  const firstUnread = items.find((item) => item.was_unread_for_me === 1)
  return {
    _media_group: 1,
    id: `grp_${items.map((item) => item.id).join('_')}`,
    conversation_id: num(first.conversation_id) || num(last.conversation_id),
    sender: first.sender,
    body: '',
    created_at: last.created_at || first.created_at,
    edited_at: 0,
    deleted_at: 0,
    reaction_target_id: num(first.id),
    seen_target_id: num(last.id),
    reactions: first.reactions ?? {},
    seen: last.seen ?? [],
    was_unread_for_me: firstUnread ? 1 : 0,
    first_unread_id: num(firstUnread?.id),
    items,
  }
}

/**
 * The display list of a page that may hold only the latest pictures of a send whose earlier ones are on screen: each
 * such send is grouped anew with all its loaded pictures.
 */
export function kvdQxIncrementalMediaDisplayV770(page: readonly Message[], conversation: number): DisplayItem[] {
  const batchOf = (message: Message) => (isQxChatMediaMsg(message) ? kvdQxMediaBatchKeyV770(message) : '')
  const wanted = new Set(page.map(batchOf).filter(Boolean))
  if (!wanted.size) return qxChatGroupMediaMessages(page)

  const known = [...waitingPictures.values(), ...chat.msgStore.values(), ...page]
  const batches = batchMembers(known, conversation, (message) => {
    const batch = batchOf(message)
    return wanted.has(batch) ? batch : ''
  })
  const display: DisplayItem[] = []
  let plain: Message[] = []
  const endPlain = () => {
    display.push(...qxChatGroupMediaMessages(plain))
    plain = []
  }
  for (const message of page) {
    const batch = batchOf(message)
    if (!batch) {
      plain.push(message)
      continue
    }
    endPlain()
    display.push(...qxChatGroupMediaMessages(batches.get(batch) ?? []))
    batches.delete(batch)
  }
  endPlain()
  return display
}

/** All known pictures of each send, once each and in order. */
function batchMembers(
  messages: Message[],
  conversation: number,
  batchOf: (message: Message) => string,
): Map<string, Message[]> {
  const batches = new Map<string, Map<string, Message>>()
  for (const message of messages) {
    const batch = batchOf(message)
    const elsewhere = conversation > 0 && num(message.conversation_id || conversation) !== conversation
    if (!batch || elsewhere) continue
    const members = batches.get(batch) ?? new Map<string, Message>()
    members.set(message.client_nonce!, message)
    batches.set(batch, members)
  }
  return new Map([...batches].map(([batch, members]) => [batch, [...members.values()].sort(inOrder)]))
}

const inOrder = (one: Message, other: Message): number => num(inBatch(one)?.[2]) - num(inBatch(other)?.[2])
