/**
 * Takes out of photos and films what their camera has noted: where they were taken, when, and with what. Nothing is
 * encoded anew: the notes are overwritten in their place, and only how the picture is turned stays.
 */
import { crc32 } from 'node:zlib'
import { forgetFilmNotes, forgetItemNotes } from './boxed-notes.ts'
import { typeByBytes } from './file-types.ts'
import { patchFile, type PatchedFile } from './patched-file.ts'
import { forgetTiffNotes, onlyOrientation } from './tiff-notes.ts'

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

/** Real pictures have a few. */
const mostJpegNotes = 100

const exif = 'Exif\0\0'
/** How they begin, each in a part of its own: those of cameras, and those of programs. */
const jpegNotes = [exif, 'http://ns.adobe.com/xap/', 'http://ns.adobe.com/xmp/', 'Photoshop 3.0\0']
const notedParts = [0xffe1, 0xffed]

/** Phones put more behind the picture, each with notes of its own: a second picture, or a film of the moment. */
function forgetJpegNotes(file: PatchedFile): void {
  const bytes = file.read(0, file.size)
  for (const beginning of jpegNotes) {
    for (const at of placesOf(bytes, beginning)) {
      const part = at - 4
      if (part < 0 || !notedParts.includes(bytes.readUInt16BE(part))) continue
      const note = bytes.subarray(at, part + 2 + bytes.readUInt16BE(part + 2))
      file.write(at, beginning === exif ? onlyOrientation(note) : Buffer.alloc(note.length))
    }
  }
  for (const at of placesOf(bytes, 'ftyp')) {
    // The box that begins a film is short.
    if (at >= 4 && bytes.readUInt32BE(at - 4) < 256) forgetFilmNotes(file, at - 4)
  }
}

function placesOf(bytes: Buffer, text: string): number[] {
  const places: number[] = []
  let at = bytes.indexOf(text, 0, 'latin1')
  for (; at >= 0 && places.length < mostJpegNotes; at = bytes.indexOf(text, at + text.length, 'latin1')) places.push(at)
  return places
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
    if (pngNotes.includes(kind) && at + 12 + length <= file.size) {
      const isExif = kind === 'eXIf'
      const note = isExif ? onlyOrientation(file.read(at + 8, length)) : Buffer.alloc(length)
      const chunk = Buffer.concat([Buffer.from(isExif ? kind : nothing), note, Buffer.alloc(4)])
      chunk.writeUInt32BE(crc32(chunk.subarray(0, -4)), chunk.length - 4)
      file.write(at + 4, chunk)
    }
    at += 12 + length
  }
}

function forgetWebpNotes(file: PatchedFile): void {
  for (let at = 12; ;) {
    const head = file.read(at, 8)
    if (head.length < 8) return
    const length = head.readUInt32LE(4)
    const kind = head.toString('latin1', 0, 4)
    if (kind === 'EXIF') file.write(at + 8, onlyOrientation(file.read(at + 8, length)))
    if (kind === 'XMP ') file.blank(at + 8, length)
    at += 8 + length + (length % 2)
  }
}
