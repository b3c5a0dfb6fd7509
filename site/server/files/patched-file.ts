/**
 * A file that is looked at and changed in its place. Whoever made it may have meant ill: it is read as if every length
 * that it names were possible, and nobody goes through it for ever or holds more than a piece of it.
 */
import { closeSync, fstatSync, openSync, readSync, writeSync } from 'node:fs'

/** So many bytes from a place of the file; fewer at its end. */
export type Read = (at: number, length: number) => Buffer

export interface PatchedFile {
  size: number
  /** No more than `longestPiece`, and none after very many questions. */
  read: Read
  /** The first places where these letters stand. */
  placesOf(letters: string): number[]
  /** No more than `longestPiece`. */
  write(at: number, bytes: Uint8Array): void
  /** Overwrites with zeros, all in all no more than the file has. */
  blank(at: number, length: number): void
}

/** Longer than any list or note of a camera. */
export const longestPiece = 64 * 1024
/** Large pictures come in some thousand pieces. */
const mostReads = 20_000
/** They take longer. A note as large as the file takes 800. */
const mostWrites = 1500
/** Real pictures have a few of whatever is looked for. */
const mostPlaces = 100

const zeros = Buffer.alloc(longestPiece)

/** Reads for as long as `look` takes. */
export function readFrom<T>(path: string, look: (read: Read) => T): T {
  const descriptor = openSync(path, 'r')
  try {
    return look(reader(descriptor))
  } finally {
    closeSync(descriptor)
  }
}

const reader =
  (descriptor: number): Read =>
  (at, length) => {
    const isPlace = at >= 0 && Number.isSafeInteger(at)
    const bytes = Buffer.alloc(isPlace ? Math.max(0, Math.min(length, longestPiece)) : 0)
    if (!isPlace) return bytes
    return bytes.subarray(0, readSync(descriptor, bytes, 0, bytes.length, at))
  }

/** For many small looks that go on through a file: it is asked for a large piece now and then. */
export function inPieces(read: Read): Read {
  let piece: Buffer = Buffer.alloc(0)
  let from = 0
  return (at, length) => {
    if (at < from || at + length > from + piece.length) [piece, from] = [read(at, longestPiece), at]
    return piece.subarray(at - from, at - from + length)
  }
}

export function patchFile(path: string, change: (file: PatchedFile) => void): void {
  const descriptor = openSync(path, 'r+')
  const { size } = fstatSync(descriptor)
  const read = reader(descriptor)
  let readsLeft = mostReads
  let writesLeft = mostWrites
  let zerosLeft = size
  const within = (at: number, length: number) => Math.max(0, Math.min(length, size - at))
  const write = (at: number, bytes: Uint8Array) => {
    const wanted = bytes.subarray(0, within(at, bytes.length))
    // A backup copies anew whatever was written since the last one.
    if (!writesLeft || read(at, wanted.length).equals(wanted)) return
    writesLeft--
    writeSync(descriptor, wanted, 0, wanted.length, at)
  }
  try {
    change({
      size,
      read: (at, length) => read(at, readsLeft-- > 0 ? within(at, length) : 0),
      placesOf: (letters) => placesIn(descriptor, Buffer.from(letters, 'latin1')),
      write,
      blank(at, length) {
        const end = at + Math.min(within(at, length), zerosLeft)
        zerosLeft -= Math.max(0, end - at)
        for (; at < end; at += zeros.length) write(at, zeros.subarray(0, end - at))
      },
    })
  } finally {
    closeSync(descriptor)
  }
}

function placesIn(descriptor: number, letters: Buffer): number[] {
  const places: number[] = []
  const piece = Buffer.alloc(longestPiece)
  // What begins at the end of one piece is found in the next.
  for (let from = 0, length; (length = readSync(descriptor, piece, 0, piece.length, from)) >= letters.length;) {
    const read = piece.subarray(0, length)
    for (let at = read.indexOf(letters); at >= 0; at = read.indexOf(letters, at + letters.length)) {
      places.push(from + at)
      if (places.length === mostPlaces) return places
    }
    from += length - letters.length + 1
  }
  return places
}
