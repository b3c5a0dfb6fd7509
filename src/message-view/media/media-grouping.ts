/**
 * Which pictures are shown together. A row of pictures that one member sent one after another becomes one record, an
 * album, that stands in the display list in their place.
 */
import { chat } from '../../core/chat.ts'
import { isQxChatMediaMsg } from '../../core/model/message-kinds.ts'
import { kvdQxCanonicalMessageOrderIdV734, unconfirmedOrder } from '../../core/model/message-signatures.ts'
import { same } from '../../core/names.ts'
import { isMediaGroup, type DisplayItem, type MediaGroup, type Message } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'
import { messageRows, type MessageRow } from '../rows/row-lookup.ts'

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
  const sendOf = (message: Message) => (isQxChatMediaMsg(message) && kvdQxMediaBatchKeyV770(message)) || undefined
  for (const message of messages) {
    const send = sendOf(message)
    if (send) sends.set(send, [...(sends.get(send) ?? []), message])
  }
  return messages.flatMap((message) => {
    const pictures = sends.get(sendOf(message) ?? '') ?? [message]
    return message === pictures.at(-1) ? pictures : []
  })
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
 * The display list of some messages among all that are loaded: an album is the same however its pictures have arrived.
 * One of several sends ends where words stand between them. Whoever stood in an album that changes is in the list, too.
 * `first`: a whole page that begins here tells everything after.
 */
export function kvdQxIncrementalMediaDisplayV770(
  messages: readonly Message[],
  conversation: number,
  first = unconfirmedOrder,
): DisplayItem[] {
  const wanted = new Set(messages.flatMap(marksOf))
  const changed = albumRows().filter(({ _mediaItems: pictures = [] }) => {
    const ids = pictures.map(({ id }) => num(id)).filter(Boolean)
    const [oldest, newest] = [Math.min(...ids), Math.max(...ids)]
    const isBetween = ({ id }: Message) => num(id) > oldest && num(id) < newest
    return pictures.some((picture) => wanted.has(markOf(picture))) || messages.some(isBetween)
  })
  if (!changed.length && !messages.some(isQxChatMediaMsg)) return [...messages]
  for (const { _mediaItems: pictures = [] } of changed) for (const picture of pictures) wanted.add(markOf(picture))

  const loaded = [...chat.msgStore.values()].filter(({ id }) => num(id) > 0 && num(id) < first)
  const known = new Map<string, Message>()
  for (const message of [...waitingPictures.values(), ...loaded, ...messages]) {
    if (num(message.conversation_id || conversation) === conversation) known.set(markOf(message), message)
  }
  // The server's copy takes the place of the one that waited.
  for (const message of known.values()) if (num(message.id) > 0) known.delete(message.client_nonce ?? '')

  const isWanted = (message: Message): boolean => marksOf(message).some((mark) => wanted.has(mark))
  const order = kvdQxCanonicalMessageOrderIdV734
  const inOrder = [...known.values()].sort((one, other) => order(one) - order(other))
  return qxChatGroupMediaMessages(inOrder).filter((item) => messagesOf(item).some(isWanted))
}

/** Albums on screen whose pictures a list shows apart, since something has come between them. */
export function brokenAlbums(list: readonly DisplayItem[]): MessageRow[] {
  const albums = albumRows()
  if (!albums.length) return []
  const places = new Map(
    list.flatMap((item) =>
      messagesOf(item)
        .flatMap(marksOf)
        .map((mark) => [mark, item] as const),
    ),
  )
  return albums.filter(({ _mediaItems: pictures = [] }) => {
    const now = new Set(pictures.map((picture) => places.get(markOf(picture))))
    return now.size > 1 && !now.has(undefined)
  })
}

const albumRows = (): MessageRow[] => messageRows().filter((row) => row._mediaItems)

const messagesOf = (item: DisplayItem): Message[] => (isMediaGroup(item) ? item.items : [item])

/** What a message is known by: its nonce, until the server has given it an id. No nonce looks like the mark of an id. */
const markOf = ({ id }: Message): string => (num(id) > 0 ? `#${id}` : String(id))

/** What it may have been known by, too. */
const marksOf = (message: Message): string[] => [markOf(message), message.client_nonce || markOf(message)]
