/**
 * A picture of the log opens among all pictures of its conversation: at once among those of the loaded messages, and
 * with the site's answer among the whole history, while the member looks on.
 */
import { kvdQxThreadHistoryOwnsV1, kvdQxThreadHistoryScopeV1 } from '../conversation/history/confirmed-position.ts'
import { chat } from '../core/chat.ts'
import { guardAsync } from '../core/guard.ts'
import { num } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import { rowActions, type Media } from '../message-view/rows/row-actions.ts'
import { messageRows, type MessageRow } from '../message-view/rows/row-lookup.ts'
import { mediaViewer, openMediaViewer, setMediaViewerPosition } from './media-viewer.ts'

export function installConversationPhotos(): void {
  Object.assign(rowActions, { openConversationPhoto })
}

/** Opens the picture that a card of this row shows. */
function openConversationPhoto(card: HTMLElement, row: MessageRow): void {
  const pressed = photoFromMessageLink(card, row)
  if (!pressed.file_url) return
  const loaded = messageRows().flatMap((each) => (each === row ? pressed : photosOf(each)))
  const at = loaded.indexOf(pressed)
  openMediaViewer(at < 0 ? [pressed] : loaded, at)
  const conversation = chat.current
  if (conversation && num(pressed.id) > 0) void guardAsync(() => addHistory(conversation))
}

function photoFromMessageLink(card: HTMLElement, row: MessageRow): Media {
  const { imageUrl, imageName, imageMime } = card.dataset
  return {
    id: num(row.dataset.mid),
    file_url: imageUrl ?? '',
    file_name: imageName || 'kép',
    file_mime: imageMime || 'image/jpeg',
  }
}

function photosOf(row: MessageRow): readonly Media[] {
  if (row.dataset.mediaGroup === '1') return row._mediaItems ?? []
  const card = row.querySelector<HTMLElement>('.kvdPelorixFileCard.is-image[data-image-url]')
  return card ? [photoFromMessageLink(card, row)] : []
}

async function addHistory(conversation: number): Promise<void> {
  const opened = mediaViewer.items
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  const answer = await api<{ images: Media[] }>('conversation_media_list', {
    conversation_id: conversation,
    kind: 'images',
    limit: 1000,
  })
  const { ok, conversation_id, images } = answer
  if (!ok || conversation_id !== conversation || !Array.isArray(images)) return
  // Closed or opened anew meanwhile, it has another list.
  if (mediaViewer.items !== opened || !kvdQxThreadHistoryOwnsV1(scope)) return
  const shown = conversationPhotoKey(opened[mediaViewer.index]!)
  const all = merged(images, opened)
  setMediaViewerPosition(
    all,
    all.findIndex((item) => conversationPhotoKey(item) === shown),
  )
}

const conversationPhotoKey = ({ id, file_url }: Media): number | string => Math.max(0, num(id)) || (file_url ?? '')

/** In the order of their messages; what has no number yet is the newest. */
function merged(images: readonly Media[], loaded: readonly Media[]): Media[] {
  const byKey = new Map<number | string, Media>()
  const photos = images.filter((image) => image.file_url && !isSticker(image))
  for (const item of [...photos, ...loaded]) byKey.set(conversationPhotoKey(item), item)
  const rank = ({ id }: Media): number => (num(id) > 0 ? num(id) : Number.MAX_SAFE_INTEGER)
  return [...byKey.values()].sort((one, other) => rank(one) - rank(other))
}

const isSticker = ({ file_name, file_url }: Media): boolean =>
  file_name === 'Matrica.png' && /\/sticker_\d+_[0-9a-f]{24}\.png($|[?#])/i.test(file_url ?? '')
