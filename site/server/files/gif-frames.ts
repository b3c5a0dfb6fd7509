/** A GIF is a row of frames, and of notes between them. Browsers read them all before they show the first. */
import { inPieces, type Read } from './patched-file.ts'

/** Frames and notes. */
const mostParts = 50_000
/** Each comes in pieces of 255 bytes, or less. */
const mostPieces = 500_000
/** Of notes, by their kind: where the first piece is shorter, some browsers read on beyond it. */
const noteBytes: Record<number, number> = { 0x01: 12, 0xf9: 4, 0xff: 11 }

/** Where each frame begins. Infinity stands for those of a file that has no end, or one that only some browsers find. */
export function* gifFramesIn(read: Read): Generator<number> {
  const look = inPieces(read)
  const byte = (at: number) => look(at, 1)[0] ?? 0
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let pieces = 0
  let at = 13 + colours(byte(10))
  for (let parts = 0; parts < mostParts; parts++) {
    const kind = byte(at)
    if (kind === 0x2c) {
      yield at
      at += 11 + colours(byte(at + 9))
    } else if (kind === 0x21) {
      at += 2
      if (byte(at) && byte(at) < (noteBytes[byte(at - 1)] ?? 0)) return yield Infinity
    } else return
    for (let length = byte(at); length; length = byte(at)) {
      if (++pieces > mostPieces) return yield Infinity
      at += 1 + length
    }
    at++
  }
  yield Infinity
}
