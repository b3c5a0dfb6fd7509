/**
 * Finding the row that shows a message, and the message that a row stands for. Rows are direct children of the log;
 * everything that a row knows about its message is on the element.
 */
import { chat } from '../../core/chat.ts'
import { page } from '../../core/page.ts'
import type { DisplayItem, Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'

/** A message's element in the log. Its attributes are what lookups and the style sheet read. */
export interface MessageRow extends HTMLElement {
  /** The message or album drawn last; none on a system notice. */
  __kvdMsg?: DisplayItem
  /** An album's pictures. */
  _mediaItems?: Message[]
}

/** What the actions on an album work on: its first picture, and all of them. */
export interface GroupActionMessage extends Message {
  reaction_target_id: number
  seen_target_id: number
  items: Message[]
}

export const isMessageRow = (element: Element | null | undefined): element is MessageRow =>
  Boolean(element?.classList.contains('kvdPelorixMsg') && element.hasAttribute('data-mid'))

/** The rows of the log, oldest first. */
export function messageRows(): MessageRow[] {
  const rows: MessageRow[] = []
  for (let child = page.log?.firstElementChild; child; child = child.nextElementSibling) {
    if (isMessageRow(child)) rows.push(child)
  }
  return rows
}

/** The next row after (direction above 0) or before this one, whatever stands between. */
export function kvdQxDateAdjacentMessageV1(row: Element, direction: number): MessageRow | null {
  const step = (element: Element) => (direction > 0 ? element.nextElementSibling : element.previousElementSibling)
  let other = step(row)
  while (other && !isMessageRow(other)) other = step(other)
  return other
}

/** Those of which the member sees something. */
export function rowsOnScreen(): MessageRow[] {
  const { top, bottom } = page.log.getBoundingClientRect()
  return messageRows().filter((row) => {
    const place = row.getBoundingClientRect()
    return place.bottom > top && place.top < bottom
  })
}

const onlyDigits = (id: unknown): string => {
  const text = String(id ?? '').trim()
  return /^\d+$/.test(text) ? text : ''
}

/** Looks from the newest row back: most questions are about the newest. */
export function findRow(fits: (row: MessageRow) => boolean): MessageRow | null {
  for (let child = page.log?.lastElementChild; child; child = child.previousElementSibling) {
    if (isMessageRow(child) && fits(child)) return child
  }
  return null
}

/** The log holds messages. */
export const kvdQxLogHasRealChatRows = (): boolean => findRow(() => true) !== null

/** The row with this id: a message's number, a temporary id or a group's id. */
export function kvdQxRowByMid(id: number | string | null | undefined): MessageRow | null {
  const wanted = String(id ?? '').replace(/[^\w:-]/g, '')
  return wanted ? findRow((row) => row.getAttribute('data-mid') === wanted) : null
}

/** The ids of the pictures that a group row shows, none for any other row. */
export const groupItemIds = (row: HTMLElement): number[] =>
  (row.dataset.mediaItemIds ?? '')
    .split(',')
    .map((id) => num(id.replace(/\D/g, '')))
    .filter((id) => id > 0)

/** The album that shows a picture. */
export function kvdQxFindMediaGroupContainingId(id: number | string): MessageRow | null {
  const wanted = num(onlyDigits(id))
  return wanted ? findRow((row) => row.hasAttribute('data-media-group') && groupItemIds(row).includes(wanted)) : null
}

/**
 * The oldest message on screen, else the oldest loaded one, 0 for none. It need not be in the first row: an album stands
 * where its newest picture does.
 */
export function kvdQxOldestVisibleMessageId(): number {
  const shown = messageRows().flatMap((row) =>
    row.hasAttribute('data-media-group') ? groupItemIds(row) : num(row.getAttribute('data-mid')),
  )
  return smallest(shown) || smallest([...chat.msgStore.keys()].map((key) => num(onlyDigits(key))))
}

function smallest(ids: number[]): number {
  const confirmed = ids.filter((id) => id > 0)
  return confirmed.length ? confirmed.reduce((least, id) => Math.min(least, id)) : 0
}

/** The newest rows, oldest first. */
export const kvdQxRecentMessageRowsV737 = (limit = 80): MessageRow[] => messageRows().slice(-Math.max(1, limit))

/** The message to which a row's seen avatars or reactions belong, 0 for none. An album has one for each. */
export function kvdQxRowStatusMessageIdV752(row: HTMLElement, kind: 'seen' | 'reaction'): number {
  if (row.dataset.mediaGroup !== '1') return num(row.dataset.mid)
  const ids = groupItemIds(row)
  return kind === 'seen'
    ? num(row.dataset.seenTargetId) || (ids.at(-1) ?? 0)
    : num(row.dataset.reactionTargetId) || (ids[0] ?? 0)
}

/** A row's message as the actions on it see it. */
export function currentMsgFromRow(row: MessageRow): Message {
  const message = (row.__kvdMsg ?? {}) as Message
  const { mid, cid, sender, body, sourceDevice, msgDeleted } = row.dataset
  return {
    ...message,
    id: mid || message.id,
    conversation_id: num(cid) || message.conversation_id || chat.current,
    sender: sender || message.sender,
    body: body || message.body,
    source_device: sourceDevice || message.source_device,
    deleted_at: msgDeleted === '1' ? 1 : num(message.deleted_at),
  }
}

/** The same for an album. */
export function kvdQxMediaGroupActionMessageV752(row: MessageRow): GroupActionMessage {
  const group = (row.__kvdMsg ?? {}) as Partial<GroupActionMessage>
  const items = row._mediaItems ?? (Array.isArray(group.items) ? group.items : [])
  const reactionTarget = kvdQxRowStatusMessageIdV752(row, 'reaction')
  return {
    ...(group as Message),
    id: reactionTarget || group.reaction_target_id || 0,
    conversation_id: num(row.dataset.cid) || group.conversation_id || chat.current,
    sender: row.dataset.sender || group.sender || '',
    body: row.dataset.body || group.body || '',
    reaction_target_id: reactionTarget,
    seen_target_id: kvdQxRowStatusMessageIdV752(row, 'seen'),
    items,
  }
}
