/**
 * The notes in films, and in the photos of newer phones: what stands in their boxes is overwritten, and the box renamed
 * to one that readers pass over.
 */
import { boxesIn, type Box } from './boxes.ts'
import type { PatchedFile } from './patched-file.ts'

/** By the box that holds them, the boxes in which notes may lie. The film itself has no name. */
const holders: Record<string, string[]> = { film: ['moov'], moov: ['trak', 'udta'], trak: ['udta'] }

/** The place, as some phones write it and as others do; and what programs add. */
const noted = ['\xa9xyz', 'loci', 'XMP_']
const programsMark = Buffer.from('be7acfcb97a942e89c71999491e3afac', 'hex')

/** `from`: where the film begins, when it stands behind a picture. */
export function forgetFilmNotes(file: PatchedFile, from = 0): void {
  forgetNotesIn(file, 'film', from, file.size)
}

function forgetNotesIn(file: PatchedFile, holder: string, from: number, to: number): void {
  for (const box of boxesIn(file.read, from, to)) {
    if (holders[holder]?.includes(box.kind)) forgetNotesIn(file, box.kind, box.from, box.to)
    else if (isNote(file, box)) {
      file.write(box.at + 4, Buffer.from('free'))
      file.blank(box.from, box.to - box.from)
    }
  }
}

/** Songs have their titles in a box of the same name as a camera's notes, but in another form. */
const isNote = (file: PatchedFile, { kind, from }: Box): boolean =>
  noted.includes(kind) ||
  (kind === 'meta' && file.read(from, 40).includes('mdta')) ||
  (kind === 'uuid' && file.read(from, 16).equals(programsMark))

/** A photo's notes are items beside the picture: one list names all items, another tells where each stands. */
export function forgetItemNotes(file: PatchedFile): void {
  for (const { kind, from, to } of boxesIn(file.read, 0, file.size)) {
    if (kind !== 'meta') continue
    const lists = new Map([...boxesIn(file.read, from + 4, to)].map((box) => [box.kind, box]))
    const [names, places] = [lists.get('iinf'), lists.get('iloc')]
    if (!names || !places) return
    const notes = noteItems(file, names)
    for (const { item, isInside, at, length } of itemPlaces(file.read(places.from, places.to - places.from))) {
      if (notes.has(item)) file.blank(isInside ? (lists.get('idat')?.from ?? 0) + at : at, length)
    }
    // There is one such box, and readers look at no other.
    return
  }
}

/** The cameras' notes, and those of programs. */
function noteItems(file: PatchedFile, { from, to }: Box): Set<number> {
  const version = file.read(from, 1)[0]
  const items = [...boxesIn(file.read, from + (version ? 8 : 6), to)].map((box) => file.read(box.from, 16))
  const named = items.map((entry) => {
    const isWide = entry[0] === 3
    return { item: entry.readUIntBE(4, isWide ? 4 : 2), kind: entry.toString('latin1', isWide ? 10 : 8).slice(0, 4) }
  })
  return new Set(named.filter(({ kind }) => kind === 'Exif' || kind === 'mime').map(({ item }) => item))
}

interface ItemPlace {
  item: number
  /** In the list's own store, not in the file. */
  isInside: boolean
  at: number
  length: number
}

/** A large photo has some hundred tiles. */
const mostPlaces = 4000

/** How many bytes each number takes is part of the list. With none at all, no list would ever end. */
function itemPlaces(list: Buffer): ItemPlace[] {
  const version = list[0]!
  let at = 4
  const number = (bytes: number) => {
    const value = [...list.subarray(at, at + bytes)].reduce((sum, byte) => sum * 256 + byte, 0)
    at += bytes
    return value
  }
  const sizes = number(2)
  const [offsetBytes, lengthBytes, baseBytes, indexBytes] = [12, 8, 4, 0].map((shift) => (sizes >> shift) & 15) as [
    number,
    number,
    number,
    number,
  ]
  const places: ItemPlace[] = []
  const isMore = () => at < list.length && places.length < mostPlaces
  for (let items = number(version < 2 ? 2 : 4); items > 0 && isMore(); items--) {
    const item = number(version < 2 ? 2 : 4)
    const isInside = version > 0 && (number(2) & 15) === 1
    number(2)
    const base = number(baseBytes)
    for (let pieces = number(2); pieces > 0 && isMore(); pieces--) {
      if (version > 0) number(indexBytes)
      const offset = number(offsetBytes)
      places.push({ item, isInside, at: base + offset, length: number(lengthBytes) })
    }
  }
  return places
}
