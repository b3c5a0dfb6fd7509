/**
 * Which pictures are shown together. A row of pictures that one member sent one after another becomes one record, an
 * album, that stands in the display list in their place.
 */
import { chat } from '../../core/chat.ts'
import { isQxChatMediaMsg } from '../../core/model/message-kinds.ts'
import { kvdQxCanonicalMessageOrderIdV734 } from '../../core/model/message-signatures.ts'
import { nameKey, same } from '../../core/names.ts'
import { messagesIn, type DisplayItem, type MediaGroup, type Message } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'
import { currentMsgFromRow, messageRows, type MessageRow } from '../rows/row-lookup.ts'

/** Pictures of one member belong together when each follows the one before within this time. */
const longestPauseSeconds = 20

/** Files sent together carry the same nonce, each with its own number at the end. */
const kvdQxMediaBatchKeyV770 = (message: Message): string =>
  /^(media_batch_[a-z0-9]+)_\d+$/i.exec(trimmed(message.client_nonce))?.[1] ?? ''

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
  for (const message of withWholeSends(messages)) {
    const isPicture = isQxChatMediaMsg(message)
    if (!isPicture || (run.length && !continues(run.at(-1)!, message))) endRun()
    if (isPicture) run.push(message)
    else display.push(message)
  }
  endRun()
  return display
}

/** Words that reached the server between the pictures of one send stand above them all. */
function withWholeSends(messages: readonly Message[]): Message[] {
  const sends = new Map<string, Message[]>()
  for (const message of messages) {
    const send = sendOf(message)
    if (send) sends.set(send, [...(sends.get(send) ?? []), message])
  }
  return messages.flatMap((message) => {
    const pictures = sends.get(sendOf(message)) ?? [message]
    return message === pictures.at(-1) ? pictures : []
  })
}

/** "" for what was sent alone. The nonce is the sender's word, which must not move what others have sent. */
function sendOf(message: Message): string {
  const batch = isQxChatMediaMsg(message) && kvdQxMediaBatchKeyV770(message)
  return batch ? [batch, nameKey(message.sender), num(message.reply_to)].join() : ''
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
 * What has to be drawn when messages join those on screen, or change there: first what shows them, then whatever stands
 * with other pictures now, or alone. It is always all the messages that tell which pictures belong together, so that an
 * album is the same however it has come about.
 */
export function kvdQxIncrementalMediaDisplayV770(messages: readonly Message[], rows = messageRows()): DisplayItem[] {
  const known = new Map<string, Message>()
  const waitingWords: Message[] = []
  for (const message of [...rows.flatMap(shownBy), ...messages]) {
    if (hasPlace(message)) known.set(markOf(message), message)
    else if (message._send_pending === 1 && !isQxChatMediaMsg(message)) waitingWords.push(message)
  }
  // The server's copy takes the place of the one that waited.
  for (const message of known.values()) if (num(message.id) > 0) known.delete(message.client_nonce ?? '')

  const order = kvdQxCanonicalMessageOrderIdV734
  // Words on their way stand between the pictures that the server has and those that wait, unless they wait for these.
  // Of these, one that is sent again stands among the others as it was written.
  const inOrder = [...known.values(), ...waitingWords].sort(
    (one, other) =>
      order(one) - order(other) || num(one._slow) - num(other._slow) || num(one.created_at) - num(other.created_at),
  )
  const display = qxChatGroupMediaMessages(inOrder).filter((item) => messagesIn(item).some(hasPlace))
  const drawn = new Set(rows.map((row) => row.getAttribute('data-mid')))
  const isWanted = showsSomeOf(messages)
  return [
    ...messages.filter((message) => !hasPlace(message)),
    ...display.filter(isWanted),
    ...display.filter((item) => !isWanted(item) && !drawn.has(String(item.id))),
  ]
}

export function showsSomeOf(messages: readonly Message[]): (item: DisplayItem) => boolean {
  const wanted = new Set(messages)
  return (item) => messagesIn(item).some((message) => wanted.has(message))
}

/** A row's messages as they are now: who reacted to the second picture of an album, for example, no row tells. */
const shownBy = (row: MessageRow): Message[] =>
  (row._mediaItems ?? [(row.__kvdMsg as Message | undefined) ?? currentMsgFromRow(row)]).map(
    (message) => chat.msgStore.get(String(message.id)) ?? message,
  )

/** Of what the server doesn't have yet, only pictures on their way stand with others. */
export const hasPlace = ({ id, client_nonce: nonce }: Message): boolean =>
  num(id) > 0 || waitingPictures.has(nonce ?? '')

/** What a message is known by: its nonce, until the server has given it an id. No nonce looks like the mark of an id. */
const markOf = ({ id }: Message): string => (num(id) > 0 ? `#${id}` : String(id))
