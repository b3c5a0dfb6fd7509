/**
 * How large a picture becomes in the memory of whoever looks at it, as its first bytes tell: a file of a few kilobytes
 * may unfold to gigabytes. Nothing is decoded here.
 */
import { closeSync, openSync, readSync } from 'node:fs'

/** So many bytes from a place of the file; fewer at its end. */
type Read = (at: number, length: number) => Buffer

/** A little more than phones make whose cameras are sold with 50 megapixels. */
const mostPixels = 52_000_000

/** Real pictures name their size after a few steps, one with a long story of its making after some hundred. */
const mostSteps = 10_000

/** `extension`: what kind of picture it is. */
export const isTooLarge = (extension: string, bytes: Buffer): boolean =>
  pixels(extension, (at, length) => bytes.subarray(at, at + length)) > mostPixels

export function isTooLargeFile(extension: string, path: string): boolean {
  const file = openSync(path, 'r')
  const read: Read = (at, length) => {
    const bytes = Buffer.alloc(length)
    return bytes.subarray(0, readSync(file, bytes, 0, length, at))
  }
  try {
    return pixels(extension, read) > mostPixels
  } finally {
    closeSync(file)
  }
}

/** 0 for a file that ends before it has a size, and so shows nothing; endless for one that hides it. */
function pixels(extension: string, read: Read): number {
  const head = read(0, 32)
  if (head.length < 32) return 0
  return sizes[extension]?.(head, read) ?? 0
}

const sizes: Record<string, (head: Buffer, read: Read) => number> = {
  png: (head) => head.readUInt32BE(16) * head.readUInt32BE(20),
  bmp: (head) =>
    head.readUInt32LE(14) === 12
      ? head.readUInt16LE(18) * head.readUInt16LE(20)
      : Math.abs(head.readInt32LE(18) * head.readInt32LE(22)),
  webp(head) {
    const kind = head.toString('latin1', 12, 16)
    if (kind === 'VP8X') return (head.readUIntLE(24, 3) + 1) * (head.readUIntLE(27, 3) + 1)
    if (kind === 'VP8 ') return (head.readUInt16LE(26) & 0x3fff) * (head.readUInt16LE(28) & 0x3fff)
    const bits = head.readUInt32LE(21)
    return ((bits & 0x3fff) + 1) * (((bits >>> 14) & 0x3fff) + 1)
  },
  jpg: (_, read) => jpegPixels(read),
  gif: gifPixels,
  avif: (_, read) => boxedPixels(read),
  heic: (_, read) => boxedPixels(read),
}

function jpegPixels(read: Read): number {
  for (let at = 2, steps = 0; steps < mostSteps; steps++) {
    const part = read(at, 9)
    if (part.length < 9) return 0
    const kind = part[1]!
    // Between the parts may lie anything, and in front of a part's number any count of 255.
    if (part[0] !== 0xff || kind === 0xff || kind === 0) at++
    // These have no length.
    else if (kind === 1 || (kind >= 0xd0 && kind <= 0xd8)) at += 2
    else if (kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)) {
      return part.readUInt16BE(5) * part.readUInt16BE(7)
    } else at += 2 + part.readUInt16BE(2)
  }
  return Infinity
}

/** The first frame may be larger than what the file calls its screen: browsers then take the frame's size. */
function gifPixels(head: Buffer, read: Read): number {
  const screen = head.readUInt16LE(6) * head.readUInt16LE(8)
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let at = 13 + colours(head[10]!)
  for (let steps = 0; steps < mostSteps; steps++) {
    const block = read(at, 10)
    if (block.length < 10) return screen
    if (block[0] === 0x2c) {
      const [left, top, width, height] = [1, 3, 5, 7].map((place) => block.readUInt16LE(place)) as [
        number,
        number,
        number,
        number,
      ]
      return Math.max(screen, (left + width) * (top + height))
    }
    if (block[0] !== 0x21) return screen
    // An extension: pieces with their length in front, and an empty one at the end.
    at += 2
    for (let length = block[2]!; length && steps < mostSteps; steps++) {
      at += 1 + length
      length = read(at, 1)[0] ?? 0
    }
    at++
  }
  return Infinity
}

const boxedHeadBytes = 64 * 1024

/** The sizes of the picture, its tiles and its preview stand in boxes of one name; the largest is its own. */
function boxedPixels(read: Read): number {
  const head = read(0, boxedHeadBytes)
  let most = 0
  for (let at = head.indexOf('ispe'); at >= 0 && at + 16 <= head.length; at = head.indexOf('ispe', at + 4)) {
    most = Math.max(most, head.readUInt32BE(at + 8) * head.readUInt32BE(at + 12))
  }
  return most || (head.length < boxedHeadBytes ? 0 : Infinity)
}
