/** The form in which cameras write their notes: lists of numbered entries, whose larger values stand elsewhere. */
import { longestPiece, type PatchedFile, type Read } from './patched-file.ts'

interface Entry {
  tag: number
  /** Where its value stands, and how many bytes it takes. */
  at: number
  length: number
  /** The value itself, if it is a small number. */
  short: number
  long: number
}

const orientation = 0x112
/** What programs have noted, and the list that says where the photo was taken. */
const programs = [0x2bc, 0x83bb, 0x8649]
const place = 0x8825

/** Some write the name of the form in front of it. */
const beginOf = (notes: Buffer): number => (notes.toString('latin1', 0, 6) === 'Exif\0\0' ? 6 : 0)

/** How the picture is turned or mirrored, by a number of the form's own; from 5 on it lies on its side. */
export function orientationIn(notes: Buffer): number {
  const tiff = notes.subarray(beginOf(notes))
  const entries = listsIn((at, length) => tiff.subarray(at, at + length)).first()
  return entries.find(({ tag }) => tag === orientation)?.short ?? 1
}

/** Leaves of the notes at this place nothing but how the picture is turned. */
export function keepOrientation(file: PatchedFile, at: number, length: number): void {
  const notes = file.read(at, Math.min(length, longestPiece))
  const from = beginOf(notes)
  const only = Buffer.from('4d4d002a00000008000101120003000000010000000000000000', 'hex')
  only.writeUInt16BE(orientationIn(notes), 18)
  const kept = notes.length - from < only.length ? notes.subarray(0, 0) : Buffer.concat([notes.subarray(0, from), only])
  file.write(at, kept)
  file.blank(at + kept.length, length - kept.length)
}

/** Of a photo that is itself of this form: all other entries belong to the picture. */
export function forgetTiffNotes(file: PatchedFile): void {
  const lists = listsIn(file.read)
  const entries = lists.first()
  const where = entries.find(({ tag }) => tag === place)
  const notes = [...entries.filter(({ tag }) => programs.includes(tag)), ...(where ? lists.at(where.long) : [])]
  for (const { at, length } of notes) file.blank(at, length)
}

const entryBytes = 12
/** Cameras write some ten, and up to a hundred when the photo itself is of this form. */
const mostEntries = 200
/** Of one value, by its type. */
const valueBytes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4]

/** There are no entries where nothing can be read. */
function listsIn(read: Read): { first(): Entry[]; at(place: number): Entry[] } {
  const head = read(0, 8)
  const isLittle = head.toString('latin1', 0, 2) === 'II'
  const short = (bytes: Buffer, at: number) => (isLittle ? bytes.readUInt16LE(at) : bytes.readUInt16BE(at))
  const long = (bytes: Buffer, at: number) => (isLittle ? bytes.readUInt32LE(at) : bytes.readUInt32BE(at))

  /** `at`: where it stands in the list, which begins at `from`. */
  function entryIn(list: Buffer, at: number, from: number): Entry {
    const length = long(list, at + 4) * (valueBytes[short(list, at + 2)] ?? 1)
    const value = long(list, at + 8)
    return {
      tag: short(list, at),
      at: length > 4 ? value : from + at + 8,
      length,
      short: short(list, at + 8),
      long: value,
    }
  }
  function entriesAt(from: number): Entry[] {
    const count = read(from, 2)
    const list = read(from + 2, count.length < 2 ? 0 : Math.min(short(count, 0), mostEntries) * entryBytes)
    return Array.from({ length: Math.floor(list.length / entryBytes) }, (_, index) =>
      entryIn(list, index * entryBytes, from + 2),
    )
  }
  return { first: () => (head.length < 8 ? [] : entriesAt(long(head, 4))), at: entriesAt }
}
