/** Which files members can send. The server judges by itself; here the member learns at once what it would refuse. */
import { largestFile, largestFileBytes } from '../../core/largest-file.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { isPictureType, kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import type { VoiceFile } from '../sending/send-request.ts'

const mostReasonsShown = 4

const pictureEndings = ['jpg', 'jpeg', 'png', 'webp', 'gif', 'heic', 'heif', 'bmp', 'avif']
const videoEndings = ['mp4', 'mov', 'webm', 'mkv', '3gp', 'avi', 'm4v']
const soundEndings = ['mp3', 'wav', 'ogg', 'm4a', 'aac', 'flac']
const mediaEndings = [...pictureEndings, ...videoEndings, ...soundEndings]

const documentEndings = 'pdf txt csv rtf doc docx xls xlsx ppt pptx odt ods odp zip rar 7z gz json xml apk'.split(' ')
const documentTypes = [
  'application/pdf',
  'text/plain',
  'text/csv',
  'text/rtf',
  'application/rtf',
  'application/msword',
  'application/vnd.openxmlformats-officedocument.',
  'application/vnd.ms-',
  'application/vnd.oasis.opendocument.',
  'application/zip',
  'application/x-zip-compressed',
  'application/vnd.rar',
  'application/x-rar-compressed',
  'application/x-7z-compressed',
  'application/gzip',
  'application/json',
  'application/xml',
  'text/xml',
  'application/vnd.android.package-archive',
]

/** The files that can be sent, in their order; an alert tells which others can't, and why. */
export function kvdQxValidMediaFiles(files: Iterable<File>): File[] {
  const all = [...files]
  const refused = all.filter(kvdQxUploadFileRejectReason)
  const lines = refused.map((file) => `${file.name || 'fájl'} — ${kvdQxUploadFileRejectReason(file)}`)
  if (lines.length > mostReasonsShown) lines.splice(mostReasonsShown, Infinity, '…')
  if (lines.length) void kvdAlert(lines.join('\n'))
  return all.filter((file) => !refused.includes(file))
}

function kvdQxUploadFileRejectReason(file: File): string {
  if (!kvdQxIsMediaUploadFile(file) && !kvdQxIsAllowedDownloadFile(file)) {
    return 'Ezt a fájltípust nem engedem feltölteni.'
  }
  // Photos are made smaller on the way.
  return file.size > largestFileBytes && !kvdPhotoIsImage(file) ? `A fájl max ${largestFile} lehet.` : ''
}

/** Phones and keyboards often leave either the type or the ending out. */
const kvdQxIsMediaUploadFile = (file: File): boolean =>
  /^(image|video|audio)\//i.test(file.type) || mediaEndings.includes(kvdQxUploadExt(file.name))

const kvdQxIsAllowedDownloadFile = (file: File): boolean =>
  documentEndings.includes(kvdQxUploadExt(file.name)) ||
  documentTypes.some((type) => file.type.toLowerCase().startsWith(type))

/** The ending of a file's name in small letters, "" without one. */
export const kvdQxUploadExt = (name: string): string =>
  /\.([a-z0-9]{1,12})(?=$|[?#])/.exec(name.toLowerCase())?.[1] ?? ''

/** A voice may come in a film's container: its length gives it away, or its name. */
const kvdQxTempMediaIsVoiceAudio = (file: VoiceFile): boolean =>
  kvdQxFinitePositiveNumber(file._kvdVoiceDuration) > 0 ||
  /^audio\//i.test(file.type) ||
  /(hang[uü]zenet|voice).*\.webm$/i.test(file.name)

/** A still or moving picture, also when only its name says so. */
export function kvdPhotoIsImage(file: File): boolean {
  if (kvdQxTempMediaIsVoiceAudio(file)) return false
  const isNameless = !file.type || file.type === 'application/octet-stream'
  return /^image\/(?!svg)/i.test(file.type) || (isNameless && pictureEndings.includes(kvdQxUploadExt(file.name)))
}

/** What a row says while a file of this type goes up that can't be shown yet. */
export function uploadWords(type = ''): string {
  if (/^video\//i.test(type)) return 'Videó feltöltése...'
  return isPictureType(type) ? 'Kép küldése…' : 'Fájl feltöltése...'
}

const mostPreviewBytes = 1024 * 1024

/** Large pictures would take the phone's memory just when it reads them for the upload. */
export const canPreview = (file: VoiceFile): boolean =>
  isSound(file) || (isPictureType(file.type) && file.size <= mostPreviewBytes)

const isSound = (file: VoiceFile): boolean =>
  kvdQxTempMediaIsVoiceAudio(file) || soundEndings.includes(kvdQxUploadExt(file.name))
