/**
 * Tells from its first bytes what a file is. What the sender says decides only between types that look the same inside:
 * a sound and a film in one container, the many documents that are zip archives, plain texts.
 */
import { closeSync, openSync, readSync } from 'node:fs'
import { costlyPicture } from '../../../src/core/model/message-kinds.ts'
import type { Upload } from '../ground/subject.ts'
import { isCostly } from './costly-pictures.ts'
import { isEndless } from './endless-films.ts'

export interface FileType {
  extension: string
  mime: string
}

const type = (extension: string, mime: string): FileType => ({ extension, mime })

const jpg = type('jpg', 'image/jpeg')
const png = type('png', 'image/png')
const gif = type('gif', 'image/gif')
const webp = type('webp', 'image/webp')

/** Films and sounds that would end the page in which they are opened. Clients know a film by its name, too. */
const endlessFilm = type('bin', 'application/octet-stream')

/** Pictures that every browser shows and that cannot hold a script. */
export const plainPictures = [jpg, png, gif, webp]

/** How files begin, byte by byte; "." stands for any byte. The first that fits counts. */
const beginnings: [beginning: string, type: FileType][] = [
  ['\xff\xd8\xff', jpg],
  ['\x89PNG\r\n\x1a\n', png],
  ['GIF8', gif],
  ['RIFF....WEBP', webp],
  ['BM....\0\0\0\0', type('bmp', 'image/bmp')],
  ['II*\0', type('tif', 'image/tiff')],
  ['MM\0*', type('tif', 'image/tiff')],
  ['....ftypavi', type('avif', 'image/avif')],
  ['....ftyphe', type('heic', 'image/heic')],
  ['....ftypmif1', type('heic', 'image/heic')],
  ['....ftypM4A', type('m4a', 'audio/mp4')],
  ['....ftypqt', type('mov', 'video/quicktime')],
  ['....ftyp3g', type('3gp', 'video/3gpp')],
  ['....ftyp', type('mp4', 'video/mp4')],
  ['\x1aE\xdf\xa3', type('webm', 'video/webm')],
  ['RIFF....AVI ', type('avi', 'video/x-msvideo')],
  ['RIFF....WAVE', type('wav', 'audio/wav')],
  ['OggS', type('ogg', 'audio/ogg')],
  ['fLaC', type('flac', 'audio/flac')],
  ['#!AMR', type('amr', 'audio/amr')],
  ['ID3', type('mp3', 'audio/mpeg')],
  ['\xff\xfb', type('mp3', 'audio/mpeg')],
  ['\xff\xfa', type('mp3', 'audio/mpeg')],
  ['\xff\xf3', type('mp3', 'audio/mpeg')],
  ['\xff\xf2', type('mp3', 'audio/mpeg')],
  ['\xff\xf1', type('aac', 'audio/aac')],
  ['\xff\xf9', type('aac', 'audio/aac')],
  ['%PDF-', type('pdf', 'application/pdf')],
  ['{\\rtf', type('rtf', 'application/rtf')],
  ['Rar!\x1a\x07', type('rar', 'application/vnd.rar')],
  ['7z\xbc\xaf\x27\x1c', type('7z', 'application/x-7z-compressed')],
  ['\x1f\x8b', type('gz', 'application/gzip')],
  ['PK\x03\x04', type('zip', 'application/zip')],
  ['PK\x05\x06', type('zip', 'application/zip')],
  ['\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1', type('ole', 'application/x-ole-storage')],
]

const office = 'application/vnd.openxmlformats-officedocument'
const openDocument = 'application/vnd.oasis.opendocument'

/** The documents that only their names tell apart, by what they all look like. */
const namedTypes: Record<string, Record<string, string>> = {
  zip: {
    docx: `${office}.wordprocessingml.document`,
    xlsx: `${office}.spreadsheetml.sheet`,
    pptx: `${office}.presentationml.presentation`,
    odt: `${openDocument}.text`,
    ods: `${openDocument}.spreadsheet`,
    odp: `${openDocument}.presentation`,
    apk: 'application/vnd.android.package-archive',
  },
  ole: { doc: 'application/msword', xls: 'application/vnd.ms-excel', ppt: 'application/vnd.ms-powerpoint' },
  txt: {
    txt: 'text/plain',
    csv: 'text/csv',
    json: 'application/json',
    xml: 'application/xml',
    svg: 'image/svg+xml',
  },
}

const mediaEndings = new Set(
  `jpg jpeg jfif png gif webp bmp tif tiff avif heic heif mp4 m4v mov 3gp webm mkv avi ogv mp3 m4a aac wav ogg oga opus
   flac amr`.split(/\s+/),
)

/** The name that others read and under which they save the file: it never promises another kind than there is. */
export function honestName(name: string, { extension, mime }: FileType): string {
  const ending = endingOf(name)
  const isMedia = /^(image|video|audio)\//.test(mime) && !mime.includes('svg')
  return ending === extension || (isMedia && mediaEndings.has(ending)) ? name : `${name}.${extension}`
}

const endingOf = (name: string): string => /\.([a-z0-9]{1,12})$/i.exec(name)?.[1]?.toLowerCase() ?? ''

/** Null for what members may not send. */
export function fileTypeOf(file: Pick<Upload, 'path' | 'name' | 'mime'>, isVoice = false): FileType | null {
  const head = headOf(file.path)
  const found = typeByBytes(head)
  if (found && /^(video|audio)\//.test(found.mime)) {
    if (isEndless(file.path)) return endlessFilm
    return isVoice || file.mime.startsWith('audio/') ? asSound(found) : asFilm(found, file.mime)
  }
  if (found?.mime.startsWith('image/') && isCostly(found.extension, file.path)) {
    return type(found.extension, costlyPicture)
  }
  if (!found && !isText(head)) return null
  const alike = namedTypes[found?.extension ?? 'txt'] ?? {}
  const extension = endingOf(file.name)
  if (Object.hasOwn(alike, extension)) return type(extension, alike[extension]!)
  return (
    found ?? (/^(text\/(plain|csv|xml)|application\/(json|xml))/.test(file.mime) ? type('txt', 'text/plain') : null)
  )
}

/** Only texts of two bytes a letter hold zeros, and they begin with a mark. */
const isText = (head: Buffer): boolean =>
  !head.includes(0) || /^(\xff\xfe|\xfe\xff)/.test(head.toString('latin1', 0, 2))

/** The type that shows in the first bytes alone. */
export const typeByBytes = (head: Buffer): FileType | undefined =>
  beginnings.find(([beginning]) =>
    [...beginning].every((letter, index) => letter === '.' || head[index] === letter.charCodeAt(0)),
  )?.[1]

const asSound = ({ extension, mime }: FileType): FileType => ({ extension, mime: mime.replace('video/', 'audio/') })

/** An Ogg file may hold a film too. */
const asFilm = (found: FileType, sentMime: string): FileType =>
  found.extension === 'ogg' && sentMime.startsWith('video/') ? type('ogv', 'video/ogg') : found

const headBytes = 512

function headOf(path: string): Buffer {
  const file = openSync(path, 'r')
  try {
    const head = Buffer.alloc(headBytes)
    return head.subarray(0, readSync(file, head, 0, headBytes, 0))
  } finally {
    closeSync(file)
  }
}
