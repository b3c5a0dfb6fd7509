/**
 * Films and sounds begin with lists of their frames, for which browsers make room before they play the first: a few
 * kilobytes that name a hundred million end the page of whoever opens them.
 */
import { boxesIn, type Box } from './boxes.ts'
import { longestPiece, type Read } from './patched-file.ts'

/** More than a day of film, or of sound. */
const mostFrames = 5_000_000
/** Of boxes and lists: recorders write some ten for each second. */
const mostParts = 50_000
/** How many frames lie side by side changes now and then. */
const mostChanges = 200_000
/** Of sounds that are not packed, browsers take so many as one. */
const soundsInFrame = 1024

export const hasEndlessFrames = (read: Read): boolean => framesIn(read) > mostFrames

function framesIn(read: Read): number {
  let [frames, marks, rows, longestRow, cuts] = [0, 0, 0, 0, 1]
  let [parts, changes] = [0, 0]
  for (const box of allBoxesIn(read)) {
    if (++parts > mostParts) return Infinity
    for (const { name, at, count } of listsIn(read, box)) {
      if (++parts > mostParts) return Infinity
      if (name === 'elst') cuts = Math.max(cuts, count)
      else if (name === 'stco' || name === 'co64') rows += count
      else if (Object.hasOwn(marksAt, name)) marks += count
      else if (name !== 'stsc') frames += count
      else if ((changes += count) > mostChanges) return Infinity
      else longestRow = Math.max(longestRow, longestIn(read, at, count))
    }
  }
  // Each cut may show the whole film again.
  return Math.max(marks, cuts * Math.max(frames, (rows * longestRow) / soundsInFrame))
}

/** Where a box has no possible length, some browsers read on to the end of the file. */
function* allBoxesIn(read: Read): Generator<Box> {
  let end = 0
  for (const box of boxesIn(read, 0, Infinity)) {
    yield box
    end = box.to
  }
  yield { kind: '', at: end, from: end, to: Infinity }
}

/** By their names, how far behind these lists say how much they hold. */
const framesAt = { stsz: 12, stz2: 12, trun: 8, stco: 8, co64: 8, stsc: 8, elst: 8 }
/** They tell more of the same frames. */
const marksAt = { stss: 8, stps: 8, ctts: 8, pssh: 24, iinf: 8 }
const countAt: Record<string, number> = { ...framesAt, ...marksAt }
/** A name may begin in the last letters of another, which is then none. */
const names = new RegExp(`(?=(${Object.keys(countAt).join('|')}))`, 'g')
const longestHead = 28

/** Browsers find them in whatever box they lie, but for the one that holds the film itself. */
function* listsIn(read: Read, { kind, from, to }: Box): Generator<{ name: string; at: number; count: number }> {
  if (kind === 'mdat') return
  const step = longestPiece - longestHead
  for (let start = from; start < to; start += step) {
    // Of a small box no more than it holds: there may be thousands.
    const piece = read(start, Math.min(longestPiece, to - start + longestHead))
    if (!piece.length) return
    for (const { 1: name = '', index } of piece.toString('latin1').matchAll(names)) {
      // What begins at the end of one piece is found in the next.
      if (index >= Math.min(step, to - start)) break
      const count = piece.subarray(index + countAt[name]!).subarray(0, 4)
      if (count.length === 4) yield { name, at: start + index, count: count.readUInt32BE(0) }
    }
  }
}

function longestIn(read: Read, at: number, count: number): number {
  let longest = 0
  for (let entry = at + 12; entry < at + 12 + 12 * count; entry += 12) {
    const frames = read(entry + 4, 4)
    if (frames.length < 4) break
    longest = Math.max(longest, frames.readUInt32BE(0))
  }
  return longest
}
