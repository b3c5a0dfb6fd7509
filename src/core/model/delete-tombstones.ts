/**
 * Messages that the member has just deleted. Answers that were on their way and copies on the device may still hold
 * them; whatever brings messages to the screen or keeps them asks here first.
 */
import { sinceMs } from '../clock.ts'
import type { Message } from '../records.ts'
import { num } from '../text.ts'

const tombstoneMs = 90_000

interface Tombstone {
  /** In ms. */
  since: number
  /** What stands in the message's place; without one it is gone. */
  marker?: Message
}

/** By message id. Whoever deletes takes them back when the server refuses. */
export const kvdQxDeleteTombstones = new Map<number, Tombstone>()

/** In mode "marker" a marker of the given message takes its place, in any other it is not shown at all. */
export function kvdQxRememberDeleteTombstones(ids: readonly unknown[], mode: string, deleted?: Message): void {
  const since = Date.now()
  for (const id of ids.map(num)) {
    if (id <= 0) continue
    const marker = mode === 'marker' && deleted ? { ...kvdQxDeletedMarkerClone(deleted), id } : undefined
    kvdQxDeleteTombstones.set(id, { since, marker })
  }
}

export function kvdQxApplyDeleteTombstonesToMessages(messages: readonly Message[]): Message[] {
  for (const [id, { since }] of kvdQxDeleteTombstones)
    if (sinceMs(since) > tombstoneMs) kvdQxDeleteTombstones.delete(id)
  if (!kvdQxDeleteTombstones.size) return [...messages]
  return messages.flatMap((message) => {
    const tombstone = kvdQxDeleteTombstones.get(num(message.id))
    if (!tombstone || (tombstone.marker && isEmptied(message))) return message
    const { marker } = tombstone
    if (!marker) return []
    const { conversation_id, sender, created_at } = message
    return {
      ...marker,
      conversation_id: conversation_id || marker.conversation_id,
      sender: sender || marker.sender,
      created_at: created_at || marker.created_at,
    }
  })
}

const isEmptied = ({ deleted_at, body, file_url, link_url }: Message): boolean =>
  num(deleted_at) > 0 || !(body || file_url || link_url)

/** What is left of a message that was deleted for everybody. */
export const kvdQxDeletedMarkerClone = (message: Message): Message => ({
  ...message,
  body: '',
  file_url: '',
  file_name: '',
  file_mime: '',
  file_size: 0,
  link_url: '',
  link_title: '',
  link_description: '',
  link_image: '',
  link_site: '',
  reactions: {},
  edited_at: 0,
  deleted_at: num(message.deleted_at) > 0 ? message.deleted_at : Math.floor(Date.now() / 1000),
})
