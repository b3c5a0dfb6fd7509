/**
 * How often a browser goes through a picture before, or while, it shows it: once for each pass of a photo that grows
 * clearer while it loads, and once for each frame of what moves. Of endless files it answers Infinity.
 */
import { gifFramesIn } from './gif-frames.ts'
import { inPieces, longestPiece, type Read } from './patched-file.ts'

/** 1 for kinds that have but one. */
export const roundsIn = (extension: string, read: Read): number => rounds[extension]?.(read) ?? 1

const rounds: Record<string, (read: Read) => number> = {
  jpg: jpegPasses,
  gif: gifFrames,
  png: pngFrames,
  webp: webpFrames,
}

/** Photos have some hundred. */
const mostMarks = 2000
/** In the picture all others stand for its own bytes, or are passed over: their length is none. */
const markOfPart = /\xff[\xc0-\xcf\xd9-\xdd\xe0-\xef\xfe]/
const [beginOfPass, endOfPicture] = [0xda, 0xd9]

/** Begins a part that leads to pictures behind the end. */
export const pictureList = 'MPF\0'

/**
 * Behind the end phones put more pictures, and films. They don't count: what leads browsers there is taken out of every
 * photo that comes in (`camera-notes.ts`). Where it still stands, somebody has hidden it.
 */
function jpegPasses(read: Read): number {
  let passes = 0
  let marks = 0
  for (let at = 2; marks < mostMarks;) {
    const piece = read(at, longestPiece)
    if (piece.length < 8) return passes
    const found = piece.toString('latin1').search(markOfPart)
    if (found < 0 || found + 8 > piece.length) {
      // The last bytes may begin one.
      at += found < 0 ? piece.length - 1 : found
      continue
    }
    const mark = piece[found + 1]
    if (mark === endOfPicture) return passes
    if (piece.toString('latin1', found + 4, found + 8) === pictureList) return Infinity
    if (mark === beginOfPass) passes++
    marks++
    at += found + 2 + piece.readUInt16BE(found + 2)
  }
  return Infinity
}

/** Frames, and notes between them: browsers read them all. */
const mostParts = 50_000

function gifFrames(read: Read): number {
  const frames = [...gifFramesIn(read)]
  return frames.includes(Infinity) ? Infinity : frames.length
}

/** What doesn't say in front of its picture that it moves stands still. */
function pngFrames(read: Read): number {
  const look = inPieces(read)
  let moves = false
  let frames = 0
  for (let at = 8, parts = 0; parts < mostParts; parts++) {
    const head = look(at, 8)
    const kind = head.toString('latin1', 4)
    if (head.length < 8 || kind === 'IEND' || (kind === 'IDAT' && !moves)) return frames
    if (kind === 'acTL') moves = true
    if (kind === 'fcTL') frames++
    at += 12 + head.readUInt32BE(0)
  }
  return Infinity
}

function webpFrames(read: Read): number {
  const look = inPieces(read)
  const end = 8 + look(4, 4).readUInt32LE(0)
  let frames = 0
  for (let at = 12, parts = 0; parts < mostParts; parts++) {
    const head = look(at, 8)
    if (head.length < 8 || at >= end) return frames
    if (head.toString('latin1', 0, 4) === 'ANMF') frames++
    const length = head.readUInt32LE(4)
    at += 8 + length + (length % 2)
  }
  return Infinity
}
