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

/** In letters: a thousand ordinary ones. To search a thousand full of links would hold up everybody for 0.2 s. */
const mostSearched = 200_000

function sentLinks(site: Site, place: Place, limit: number): Answer[] {
  const messages = site.db.all(
    `SELECT m.*, links.url FROM links JOIN messages m ON m.id = links.message_id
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
  const links: Answer[] = []
  let searched = 0
  // The preview is that of the first link; the others follow it with their address alone.
  for (const [at, { id, sender, created_at, can_delete, ...link }] of firstLinks.entries()) {
    if (links.length >= limit) break
    const common = { id, sender, created_at, can_delete }
    const { body } = messages[at]!
    searched += body.length
    const found = searched > mostSearched ? [] : linksIn(body)
    const others = found.filter((url) => url !== link.url && URL.canParse(url))
    links.push({ ...common, ...link }, ...others.map((url) => ({ ...common, url })))
  }
  return links.slice(0, limit)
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
