/** How large a picture is, as its first bytes tell: who waits for one has its place kept free. Nothing is decoded here. */
import { gifFramesIn } from './gif-frames.ts'
import { readFrom, type Read } from './patched-file.ts'
import { orientationIn } from './tiff-notes.ts'

/** Real pictures name their size after a few steps, one with a long story of its making after some hundred. */
const mostSteps = 10_000

interface Size {
  width: number
  height: number
}

/** Of a file that ends before it has a size, and so shows nothing. */
const none: Size = { width: 0, height: 0 }
/** Of one that hides it. */
const endless: Size = { width: Infinity, height: Infinity }

/** `extension`: what kind of picture it is. Width by height as it is shown, 0 for unknown. */
export function pictureRatio(extension: string, path: string): number {
  const { width, height } = sizeOfFile(extension, path)
  const ratio = Math.round((1000 * width) / height) / 1000
  return Number.isFinite(ratio) ? ratio : 0
}

/** As it is shown; 0 by 0 for what shows nothing, endless for what hides its size. */
export const sizeOfFile = (extension: string, path: string): Size => readFrom(path, (read) => sizeOf(extension, read))

export function sizeOf(extension: string, read: Read): Size {
  const head = read(0, 32)
  return (head.length === 32 && sizes[extension]?.(head, read)) || none
}

const sizes: Record<string, (head: Buffer, read: Read) => Size> = {
  // Phones have a form of their own, which begins with something else.
  png: (head) =>
    head.toString('latin1', 12, 16) === 'IHDR'
      ? { width: head.readUInt32BE(16), height: head.readUInt32BE(20) }
      : endless,
  bmp: (head) =>
    head.readUInt32LE(14) === 12
      ? { width: head.readUInt16LE(18), height: head.readUInt16LE(20) }
      : { width: Math.abs(head.readInt32LE(18)), height: Math.abs(head.readInt32LE(22)) },
  webp(head) {
    const kind = head.toString('latin1', 12, 16)
    if (kind === 'VP8X') return { width: head.readUIntLE(24, 3) + 1, height: head.readUIntLE(27, 3) + 1 }
    if (kind === 'VP8 ') return { width: head.readUInt16LE(26) & 0x3fff, height: head.readUInt16LE(28) & 0x3fff }
    const bits = head.readUInt32LE(21)
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  },
  jpg: (_, read) => jpegSize(read),
  gif: gifSize,
}

function jpegSize(read: Read): Size {
  let isOnItsSide: boolean | undefined
  for (let at = 2, steps = 0; steps < mostSteps; steps++) {
    const part = read(at, 9)
    if (part.length < 9) return none
    const kind = part[1]!
    // Between the parts may lie anything, and in front of a part's number any count of 255.
    if (part[0] !== 0xff || kind === 0xff || kind === 0) at++
    // These have no length.
    else if (kind === 1 || (kind >= 0xd0 && kind <= 0xd8)) at += 2
    else if (kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)) {
      const size = { width: part.readUInt16BE(7), height: part.readUInt16BE(5) }
      return isOnItsSide ? { width: size.height, height: size.width } : size
    } else {
      const length = part.readUInt16BE(2)
      // The first notes of the camera count.
      const isNoted = kind === 0xe1 && read(at + 4, 4).toString('latin1') === 'Exif'
      if (isNoted) isOnItsSide ??= orientationIn(read(at + 4, length - 2)) >= 5
      at += 2 + length
    }
  }
  return endless
}

/** The first frame may reach beyond what the file calls its screen: browsers then show both. */
function gifSize(head: Buffer, read: Read): Size {
  const screen = { width: head.readUInt16LE(6), height: head.readUInt16LE(8) }
  const [first] = gifFramesIn(read)
  if (first === Infinity) return endless
  const frame = first ? read(first, 10) : Buffer.alloc(0)
  if (frame.length < 10) return screen
  return {
    width: Math.max(screen.width, frame.readUInt16LE(1) + frame.readUInt16LE(5)),
    height: Math.max(screen.height, frame.readUInt16LE(3) + frame.readUInt16LE(7)),
  }
}
