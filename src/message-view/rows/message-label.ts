/** A message in one line: above its answer, above the composer while answering, and while it is edited. */
import { kvdQxGiftLabel, kvdQxParseGift } from '../../appearance/gift-messages.ts'
import { me } from '../../core/chat.ts'
import {
  isPictureType,
  kvdQxIsAudioFileMessage,
  kvdQxIsGifMedia,
  kvdQxIsVideoMessage,
} from '../../core/model/message-kinds.ts'
import { same } from '../../core/names.ts'
import type { Message, QuotedMessage } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'

export const deletedWords = 'Visszavont egy üzenetet'

export function kvdQxMessageUiLabel(message: Message | QuotedMessage | null | undefined, fallback = ''): string {
  if (num(message?.deleted_at) > 0) return deletedWords
  const body = trimmed(message?.body)
  const gift = kvdQxParseGift(body)
  if (gift) return `${gift.icon} ${kvdQxGiftLabel(gift, same(message?.sender, me()))}`
  if (body) return body
  if (kvdQxIsAudioFileMessage(message)) return 'Hangüzenet érkezett'
  if (kvdQxIsVideoMessage(message)) return 'Videót küldött'
  if (kvdQxIsGifMedia(message)) return 'GIF-et küldött'
  if (message?.file_url) return isPictureType(message.file_mime) ? 'Képet küldött' : 'Fájlt küldött'
  return fallback || 'média/fájl'
}
