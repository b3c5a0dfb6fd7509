/**
 * What kind of thing a message carries: a picture, a film, a voice, a sticker. Pure tests on its fields, so that
 * rows, lists, notices and the device's copies agree.
 */
import type { Message } from '../records.ts'
import { trimmed } from '../text.ts'

/** The fields that decide; quoted messages have them as well. */
type FileFields = Pick<Message, 'file_url' | 'file_name' | 'file_mime' | 'audio_duration'>
type Maybe = FileFields | null | undefined

const lower = (value: unknown): string => String(value ?? '').toLowerCase()
const withoutQuery = (address: unknown): string => lower(address).split('?', 1)[0]!

const pictureEnding = /\.(jpe?g|png|webp|gif|heic|heif|bmp|avif)$/
const videoEnding = /\.(mp4|mov|webm|mkv|avi|3gp|m4v)(?=$|[?#])/
const audioEnding = /\.(mp3|wav|ogg|m4a|aac|flac)$/
const voiceName = /hang[uü]zenet|voice|audio[ _-]?message/

/**
 * What pages show as a picture. A vector picture is a file: a few lines of one can keep a browser drawing for hours, and
 * so can a few kilobytes of AVIF, which may name the same large picture a thousand times. What iPhones and scanners make
 * is one, too, since most browsers can't show it.
 */
export const isPictureType = (mime: string | null | undefined): boolean =>
  /^\s*image\/(?!svg|avif|hei[cf]|tiff)/i.test(mime ?? '')

/** The type of pictures that would take too much of a reader's memory or time: they are files like any other. */
export const costlyPicture = 'application/x-large-picture'

export function kvdQxIsVideoMessage(message: Maybe): boolean {
  if (!message?.file_url) return false
  return lower(message.file_mime).startsWith('video/') || videoEnding.test(lower(message.file_name || message.file_url))
}

/** Sound files and voice messages; a recorder's voice may sit in a film's container and still is a voice. */
export function kvdQxIsAudioFileMessage(message: Maybe): boolean {
  if (!message) return false
  if (kvdQxFinitePositiveNumber(message.audio_duration) || lower(message.file_mime).startsWith('audio/')) return true
  const name = lower(message.file_name)
  const files = [name, withoutQuery(message.file_url)]
  if (files.some((file) => audioEnding.test(file))) return true
  return voiceName.test(name) && files.some((file) => file.endsWith('.webm'))
}

export function kvdQxIsGifMedia(message: Maybe): boolean {
  if (!message) return false
  if (lower(message.file_mime) === 'image/gif') return true
  return lower(message.file_name).endsWith('.gif') || withoutQuery(message.file_url).endsWith('.gif')
}

/** A sticker of the chat's own: a bare picture, told by the nonce that its sender gave it. */
export const kvdQxIsChatSticker = (
  message: Pick<Message, 'client_nonce' | 'file_mime' | 'file_url'> | null | undefined,
): boolean =>
  Boolean(message?.file_url) &&
  message?.file_mime === 'image/png' &&
  /^sticker\.[0-9a-f]{32}$/.test(message.client_nonce ?? '')

/** A picture without words, which may stand in one row with its neighbours. */
export const isQxChatMediaMsg = (message: Message | null | undefined): boolean =>
  Boolean(message?.file_url) &&
  !trimmed(message?.body) &&
  isPictureType(message?.file_mime) &&
  !kvdQxIsGifMedia(message) &&
  !kvdQxIsChatSticker(message)

/** The name decides only where nobody has looked into the file. */
export function isPictureFile(message: Maybe): boolean {
  if (!message?.file_url) return false
  const mime = lower(message.file_mime)
  if (mime && mime !== 'application/octet-stream') return isPictureType(mime)
  return [message.file_name, message.file_url].some((name) => pictureEnding.test(withoutQuery(name)))
}

/** How a file message is called in lists and notices. */
export const kvdQxPublicImageName = (message: Maybe): string =>
  isPictureFile(message) ? 'Képet küldött' : message?.file_name || 'fájl'

/** A length or a time from outside; 0 for everything that is none. */
export function kvdQxFinitePositiveNumber(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : 0
}
