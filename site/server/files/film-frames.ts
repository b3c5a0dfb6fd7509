/**
 * Films and sounds begin with lists of their frames, and browsers make room for all that a list announces before they
 * read it: a few hundred bytes end the page of whoever presses play. Each limit stands beside the browser that needs it,
 * tried with Chromium 156 and Firefox 153. WebKit, on Linux, takes no harm.
 */
import { boxesIn, type Box } from './boxes.ts'
import { longestPiece, type Read } from './patched-file.ts'

/** More than a day of sound has. Firefox takes 150 bytes for each, so twice as many cost more than a phone has. */
const mostFrames = 5_000_000
/** At boxes, lists and rows: recorders write some ten for each second. */
const mostLooks = 100_000

/** The lists, and how far behind its name each says how much it holds. */
const countAt: Record<string, number> = {
  // Sizes. One number is enough for frames of the same size: 100 million end Chromium.
  stsz: 12,
  // The frames of a fragment, which may all be alike: 12 million end Firefox.
  trun: 8,
  // Frames at which a film can be entered, and those shown later than they stand: 400 million end Chromium.
  stss: 8,
  stps: 8,
  ctts: 8,
  // Names of notes, and the bytes of a key: 200 million and 2 billion end Chromium.
  keys: 8,
  pssh: 24,
  // Rows of frames, and how many lie in each: one row of 19 million ends Firefox, 75 of 2 billion end Chromium.
  stco: 8,
  co64: 8,
  stsc: 8,
  // Cuts, of which each may show the whole film again: 100 in a film of a million frames end Chromium.
  elst: 8,
}

export function hasEndlessFrames(read: Read): boolean {
  let looksLeft = mostLooks
  const look: Read = (at, length) => read(at, looksLeft-- > 0 ? length : 0)
  let frames = 0
  for (const part of partsIn(look, 0, Infinity)) frames += framesIn(look, part)
  return frames > mostFrames || looksLeft < 0
}

const wayToNotes = ['moov', 'udta', 'meta', 'ilst']

/**
 * The film itself, and the notes of songs, which browsers take for words or a cover whatever they hold. There the names of
 * lists stand by chance: "Turkeys" has one.
 */
const hasNoLists =
  /^(mdat|covr|chpl|\xa9...|----|aART|so(nm|ar|aa|al|co|sn)|desc|ldes|cprt|keyw|tvsh|titl|auth|perf|albm|dscp)$/s

/** Whatever lists may stand in, each track by itself. Chromium finds them in many kinds of boxes. */
function* partsIn(read: Read, from: number, to: number, [next, ...further] = wayToNotes): Generator<Box> {
  let end = from
  for (const box of boxesIn(read, from, to)) {
    end = box.to
    if (hasNoLists.test(box.kind)) continue
    const isNotes = box.kind === 'meta'
    const begins = isNotes ? box.from + 4 : box.from
    // Chromium reads notes only from their 'hdlr' on: where it stands later, the boxes before it are none.
    const isAsWritten = !isNotes || read(begins + 4, 4).toString() === 'hdlr'
    if (box.kind === next && isAsWritten) yield* partsIn(read, begins, box.to, further)
    else yield box
  }
  // Where a box has no possible length, Chromium reads on to the end.
  yield { kind: '', at: end, from: end, to }
}

function framesIn(read: Read, part: Box): number {
  let [frames, rows, cuts] = [0, 0, 1]
  const rowLists: List[] = []
  for (const list of listsIn(read, part)) {
    if (list.name === 'elst') cuts = Math.max(cuts, list.count)
    else if (list.name === 'stsc') rowLists.push(list)
    else if (list.name === 'stco' || list.name === 'co64') rows += list.count
    else frames += list.count
  }
  for (const list of rowLists) frames = Math.max(frames, framesInRows(read, list, rows))
  return cuts * frames
}

interface List {
  name: string
  at: number
  count: number
}

/** A name may begin in the last letters of another, which is then none. */
const names = new RegExp(`(?=(${Object.keys(countAt).join('|')}))`, 'g')

function* listsIn(read: Read, { at: begins, to }: Box): Generator<List> {
  // What begins at the end of one piece is found in the next.
  const step = longestPiece - 3
  for (let start = begins; start < to; start += step) {
    // Of a small box no more than it holds: there may be thousands.
    const piece = read(start, Math.min(longestPiece, to - start))
    for (const { 1: name = '', index } of piece.toString('latin1').matchAll(names)) {
      // Before the name stands the length of the list, or a 1: then it follows, with 8 bytes.
      const isLong = read(start + index - 4, 4).toString() === '\0\0\0\x01'
      const at = start + index + (isLong ? 8 : 0)
      const count = read(at + countAt[name]!, 4)
      if (count.length === 4) yield { name, at, count: count.readUInt32BE() }
    }
    if (piece.length < longestPiece) return
  }
}

/** Each entry tells from which row on how many frames lie in a row. */
function framesInRows(read: Read, { at, count }: List, rows: number): number {
  let [frames, first, inRow] = [0, 0, 0]
  for (let entry = 0; entry < count; entry++) {
    const numbers = read(at + 12 + 12 * entry, 8)
    if (numbers.length < 8) break
    const next = numbers.readUInt32BE(0)
    // Of entries that go back Chromium takes other numbers than they hold.
    if (next <= first) return Infinity
    frames += (next - first) * inRow
    ;[first, inRow] = [next, numbers.readUInt32BE(4)]
  }
  return frames + Math.max(0, rows + 1 - first) * inRow
}
