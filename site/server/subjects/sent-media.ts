/** The pictures and links that a conversation holds, as a list of their own. */
import { placeOf, type Place } from '../conversations/conversation-access.ts'
import { messageOf, stillThere } from '../conversations/message-access.ts'
import { fileAddress } from '../conversations/message-records.ts'
import { linksIn } from '../conversations/message-text.ts'
import type { Row } from '../ground/database.ts'
import { int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Subject } from '../ground/subject.ts'
import { memberNames } from '../members/members.ts'
import { eraseMessage } from './message-changes.ts'

const mostItems = 1000

export const sentMedia: Subject = {
  migrations: [
    // Somebody may have sent a hundred thousand other files.
    `CREATE INDEX pictures_of_conversation ON messages (conversation_id, id) WHERE file <> '' AND file_mime LIKE 'image/%'
       AND file_mime NOT IN ('image/svg+xml', 'image/avif', 'image/heic', 'image/tiff')`,
  ],

  actions: {
    conversation_media_list(site, { caller, fields }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      const limit = Math.min(int(fields, 'limit') || mostItems, mostItems)
      return text(fields, 'kind') === 'links'
        ? { conversation_id: place.id, links: sentLinks(site, place, limit) }
        : { conversation_id: place.id, images: sentImages(site, place, limit) }
    },
    conversation_media_delete_own(site, { caller, fields }) {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      const messageId = int(fields, 'message_id')
      const found = messageOf(site, caller, messageId)
      if (found && (found.place.id !== place.id || found.message.sender_id !== caller.id))
        throw new Refusal('not_yours')
      if (found) eraseMessage(site, found.message)
      return { conversation_id: place.id, message_id: messageId }
    },
  },
}

/** The index knows them by these very words. */
const isShownPicture = `file <> '' AND file_mime LIKE 'image/%'
  AND file_mime NOT IN ('image/svg+xml', 'image/avif', 'image/heic', 'image/tiff')`

function sentImages(site: Site, place: Place, limit: number): Answer[] {
  const messages = site.db.all(
    `SELECT id, sender_id, created_at, file, file_name, file_mime FROM messages m
     WHERE conversation_id = ? AND id > ? AND ${isShownPicture}
       AND ${stillThere} ORDER BY id DESC LIMIT ?`,
    ...valuesOf(place, limit),
  )
  return described(site, place, messages, (message) => ({
    file_url: fileAddress(message.file),
    file_name: message.file_name,
    file_mime: message.file_mime,
  }))
}

function sentLinks(site: Site, place: Place, limit: number): Answer[] {
  const messages = site.db.all(
    `SELECT m.id, m.sender_id, m.created_at, octet_length(m.body) AS length, m.link_site, m.link_title,
       m.link_description, m.link_image, links.url
     FROM links JOIN messages m ON m.id = links.message_id
     WHERE links.conversation_id = ? AND links.message_id > ? AND ${stillThere}
     ORDER BY links.message_id DESC LIMIT ?`,
    ...valuesOf(place, limit),
  )
  const firstLinks = described(site, place, messages, (message) => ({
    url: message.url,
    site: message.link_site,
    title: message.link_title,
    description: message.link_description,
    image: message.link_image,
  }))
  const texts = newestTexts(site, messages)
  const links: Answer[] = []
  let found = 0
  // The preview is that of the first link; the others follow it with their address alone.
  for (const { id, sender, created_at, can_delete, ...link } of firstLinks) {
    // Also those that lead nowhere: a script writes thousands.
    if (found >= limit) break
    const common = { id, sender, created_at, can_delete }
    const all = linksIn(texts.get(Number(id)) ?? '')
    found += all.length
    const others = all.filter((url) => url !== link.url && URL.canParse(url))
    links.push({ ...common, ...link }, ...others.map((url) => ({ ...common, url })))
  }
  return links.slice(0, limit)
}

/** In bytes, more than people write in a thousand messages: a script's texts would be searched for ten times as long. */
const mostSearched = 500_000

function newestTexts({ db }: Site, messages: Row[]): Map<number, string> {
  let room = mostSearched
  const ids = messages.filter(({ length }) => (room -= length) >= 0).map(({ id }) => id)
  const texts = db.all(
    'SELECT id, body FROM messages WHERE id IN (SELECT value FROM json_each(?))',
    JSON.stringify(ids),
  )
  return new Map(texts.map(({ id, body }) => [id, body]))
}

const valuesOf = (place: Place, limit: number) => [place.id, place.cleared_last_id, place.member_id, limit] as const

/** Adds what all items have in common. */
function described({ db }: Site, place: Place, messages: Row[], content: (message: Row) => Answer): Answer[] {
  const names = memberNames(db)
  return messages.map((message) => ({
    id: message.id,
    sender: names.get(message.sender_id) ?? '',
    created_at: message.created_at,
    can_delete: message.sender_id === place.member_id ? 1 : 0,
    ...content(message),
  }))
}
