/** Title, artist and cover from the tags at the start of MP3 files, versions 2.2 to 2.4. */
import { bytesOf, numberOf, textOf, type MusicFileTags } from './music-file.ts'

/**
 * A longer tag is read only up to this many bytes; the frame that is cut off then ends the walk in
 * framesOf.
 */
const longestTag = 16 * 1024 * 1024
/**
 * The base for sizes whose bytes carry seven bits each: the bytes 0, 0, 2, 1 give 2 * 128 + 1 =
 * 257.
 */
const sevenBits = 128
const frontCover = 3
const encodings = ['windows-1252', 'utf-16le', 'utf-16be']
const shortFormats: Record<string, string> = { PNG: 'image/png', JPG: 'image/jpeg' }
const pictureTypes = ['image/jpeg', 'image/png', 'image/webp']

/**
 * Expects at least the file's first ten bytes in `head`. An empty text frame leaves the earlier
 * value standing, and of several filled ones the last wins.
 */
export async function readId3(file: Blob, head: Uint8Array, tags: MusicFileTags): Promise<void> {
  const version = head[3]!
  const flags = head[5]!
  if (version < 2 || version > 4) return
  const size = Math.min(numberOf(head.subarray(6, 10), sevenBits), longestTag)
  let body = await bytesOf(file, 10, 10 + size)
  // A zero after 0xff was put in when the tag was written: ff 00 e0 becomes ff e0. It must go
  // before the walk, or the frame sizes would point too short. The test looks at the bytes before
  // filtering, so ff 00 00 loses one zero only.
  if (version < 4 && flags & 0x80) body = body.filter((byte, at) => byte || body[at - 1] !== 0xff)
  const hasMoreHead = version > 2 && flags & 0x40 && body.length >= 4
  for (const [id, frame] of framesOf(body, version, hasMoreHead ? moreHead(body, version) : 0)) {
    if (id === 'TIT2' || id === 'TT2') tags.name = textFrame(frame) || tags.name
    else if (id === 'TPE1' || id === 'TP1') tags.artist = textFrame(frame) || tags.artist
    else if (id === 'APIC' || id === 'PIC') takePicture(frame, version, tags)
  }
}

/**
 * Version 4 counts the four size bytes in the size, version 3 does not: there a size of 6 means 10
 * bytes to skip.
 */
const moreHead = (body: Uint8Array, version: number): number =>
  version === 4 ? numberOf(body.subarray(0, 4), sevenBits) : 4 + numberOf(body.subarray(0, 4))

/**
 * Yields each frame's id and content, in file order. Version 2 has three-byte ids and sizes and no
 * flags, the later ones four-byte ids and sizes and two bytes of flags.
 */
function* framesOf(body: Uint8Array<ArrayBuffer>, version: number, start: number) {
  const letters = version === 2 ? 3 : 4
  const headBytes = version === 2 ? 6 : 10
  let at = start
  while (at + headBytes <= body.length) {
    const id = textOf(body.subarray(at, at + letters))
    const size = numberOf(body.subarray(at + letters, at + letters * 2), version === 4 ? sevenBits : 256)
    const content = at + headBytes
    // Padding reads as size zero, so it ends the walk, as does a frame that would run past the
    // tag.
    if (!size || size > body.length - content || !/^[A-Z0-9]+$/.test(id)) return
    yield [id, body.subarray(content, content + size)] as const
    at = content + size
  }
}

function textFrame(frame: Uint8Array): string {
  const [encoding, first, second] = frame
  // Encoding 1 begins with a byte order mark, and fe ff means that the high byte comes first.
  const isTurned = encoding === 1 && first === 0xfe && second === 0xff
  const name = isTurned ? 'utf-16be' : (encodings[encoding!] ?? 'utf-8')
  return textOf(frame.subarray(1), name).replace(/\0+$/, '').trim()
}

function takePicture(frame: Uint8Array<ArrayBuffer>, version: number, tags: MusicFileTags): void {
  if (frame.length < 8) return
  // Version 2 writes a format of three letters without an ending, the later ones a type that ends
  // with a zero.
  const typeEnd = version === 2 ? 4 : frame.indexOf(0, 1)
  if (typeEnd < 0) return
  const written = textOf(frame.subarray(1, typeEnd))
  const type = version === 2 ? shortFormats[written] : written.toLowerCase().replace('image/jpg', 'image/jpeg')
  if (!type || !pictureTypes.includes(type)) return
  const kindAt = version === 2 ? typeEnd : typeEnd + 1
  const data = frame.subarray(descriptionEnd(frame, kindAt + 1))
  // The first usable picture stands until a front cover comes along.
  if (data.length && (!tags.cover || frame[kindAt] === frontCover)) tags.cover = new Blob([data], { type })
}

/** Wide encodings end their text with two zeros, where a letter would begin. */
function descriptionEnd(frame: Uint8Array, start: number): number {
  const isWide = frame[0] === 1 || frame[0] === 2
  // When no zero is found, -1 + 1 is 0, so the frame's length is returned and no picture data
  // remains.
  if (!isWide) return frame.indexOf(0, start) + 1 || frame.length
  for (let at = start; at < frame.length; at += 2) if (!frame[at] && !frame[at + 1]) return at + 2
  return frame.length
}
