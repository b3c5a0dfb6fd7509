/** Films, and the photos of newer phones, are boxes in boxes, each with its length and a name of four letters. */
import type { Read } from './patched-file.ts'

export interface Box {
  kind: string
  at: number
  /** What it holds. */
  from: number
  to: number
}

/** Ends where a box would be longer than what holds it. */
export function* boxesIn(read: Read, from: number, to: number): Generator<Box> {
  for (let at = from; at + 8 <= to;) {
    const head = read(at, 16)
    if (head.length < 8) return
    const short = head.readUInt32BE(0)
    const isLong = short === 1 && head.length === 16
    const begins = at + (isLong ? 16 : 8)
    const ends = at + (isLong ? Number(head.readBigUInt64BE(8)) : short || to - at)
    if (ends < begins || ends > to) return
    yield { kind: head.toString('latin1', 4, 8), at, from: begins, to: ends }
    at = ends
  }
}
