/**
 * Takes out of photos and films what their camera has noted: where they were taken, when, and with what. Nothing is
 * encoded anew: the notes are overwritten in their place, and only how the picture is turned stays.
 */
import { crc32 } from 'node:zlib'
import { forgetFilmNotes, forgetItemNotes } from './boxed-notes.ts'
import { typeByBytes } from './file-types.ts'
import { longestPiece, patchFile, type PatchedFile } from './patched-file.ts'
import { pictureList } from './picture-rounds.ts'
import { forgetTiffNotes, keepOrientation } from './tiff-notes.ts'

/** Leaves alone what is no photo or film. */
export function forgetCameraNotes(path: string): void {
  try {
    patchFile(path, (file) => notesIn[typeByBytes(file.read(0, 64))?.extension ?? '']?.(file))
  } catch (failure) {
    // A broken one names places that it does not have.
    if (!(failure instanceof RangeError)) throw failure
  }
}

const notesIn: Record<string, (file: PatchedFile) => void> = {
  jpg: forgetJpegNotes,
  png: forgetPngNotes,
  webp: forgetWebpNotes,
  tif: forgetTiffNotes,
  heic: forgetItemNotes,
  avif: forgetItemNotes,
  mp4: forgetFilmNotes,
  mov: forgetFilmNotes,
  '3gp': forgetFilmNotes,
  m4a: forgetFilmNotes,
}

const exif = 'Exif\0\0'
/**
 * How they begin, each in a part of its own: those of cameras, and those of programs. The first leads to the pictures
 * behind: browsers would decode one of them too, for screens that shine brighter.
 */
const jpegNotes = [pictureList, exif, 'http://ns.adobe.com/xap/', 'http://ns.adobe.com/xmp/', 'Photoshop 3.0\0']
const notedParts = [0xffe1, 0xffe2, 0xffed]

/** Phones put more behind the picture, each with notes of its own: a second picture, or a film of the moment. */
function forgetJpegNotes(file: PatchedFile): void {
  for (const beginning of jpegNotes) {
    for (const at of file.placesOf(beginning)) {
      const part = file.read(at - 4, 4)
      if (!notedParts.includes(part.readUInt16BE(0))) continue
      const length = part.readUInt16BE(2) - 2
      if (beginning === exif) keepOrientation(file, at, length)
      else file.blank(at, length)
    }
  }
  for (const at of file.placesOf('ftyp')) {
    // The box that begins a film is short.
    if (file.read(at - 4, 4).readUInt32BE(0) < 256) forgetFilmNotes(file, at - 4)
  }
}

const pngNotes = ['eXIf', 'tEXt', 'zTXt', 'iTXt', 'tIME']
/** A kind of our own, which readers pass over. */
const nothing = 'noTe'

function forgetPngNotes(file: PatchedFile): void {
  for (let at = 8; ;) {
    const head = file.read(at, 8)
    if (head.length < 8) return
    const length = head.readUInt32BE(0)
    const kind = head.toString('latin1', 4)
    const end = at + 8 + length
    if (pngNotes.includes(kind) && end + 4 <= file.size) {
      if (kind === 'eXIf') keepOrientation(file, at + 8, length)
      else {
        file.write(at + 4, Buffer.from(nothing))
        file.blank(at + 8, length)
      }
      file.write(end, checksum(file, at + 4, end))
    }
    at = end + 4
  }
}

/** Readers refuse the picture when that of a chunk is wrong. */
function checksum(file: PatchedFile, from: number, end: number): Buffer {
  let sum = 0
  for (let at = from; at < end; at += longestPiece) sum = crc32(file.read(at, Math.min(longestPiece, end - at)), sum)
  const written = Buffer.alloc(4)
  written.writeUInt32BE(sum)
  return written
}

function forgetWebpNotes(file: PatchedFile): void {
  for (let at = 12; ;) {
    const head = file.read(at, 8)
    if (head.length < 8) return
    const length = head.readUInt32LE(4)
    const kind = head.toString('latin1', 0, 4)
    if (kind === 'EXIF') keepOrientation(file, at + 8, length)
    if (kind === 'XMP ') file.blank(at + 8, length)
    at += 8 + length + (length % 2)
  }
}
