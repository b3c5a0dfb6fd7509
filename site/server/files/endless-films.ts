/**
 * Films and sounds that would end the page in which they are opened: before they play the first moment, browsers make
 * room for all that is announced. Of which kind a file is they find out by themselves, whatever its first letters promise.
 */
import { hasEndlessFrames } from './film-frames.ts'
import { inPieces, longestPiece, readFrom, type Read } from './patched-file.ts'

/** Of notes and tracks. */
const mostParts = 50_000

export const isEndless = (path: string): boolean =>
  readFrom(path, (read) => {
    const look = inPieces(read)
    const beginning = look(0, 12).toString('latin1')
    // The name of a box: before it any length is possible.
    if (/^[^]{4}[a-z]{4}/.test(beginning)) return hasEndlessFrames(look)
    if (/^RIFF[^]{4}WAVE/.test(beginning)) return hasEndlessTexts(look)
    return beginning.startsWith(webm) && hasEndlessTracks(look)
  })

/**
 * Chromium and Firefox make room for the texts beside a sound, as long as they say they are: 1.6 GB end the page. All
 * other notes may say what they like.
 */
function hasEndlessTexts(read: Read): boolean {
  for (let at = 12, parts = 0; parts < mostParts; parts++) {
    const head = read(at, 8)
    if (head.length < 8) return false
    const kind = head.toString('latin1', 0, 4)
    const length = head.readUInt32LE(4)
    const end = at + 8 + length
    if (kind === 'LIST' && !read(end - 1, 1).length) return true
    // Whose recorder was cut off has no length.
    if (kind === 'data' && !length) return false
    at = end + (length % 2)
  }
  return true
}

const webm = '\x1aE\xdf\xa3'
const trackList = '\x16T\xaek'
const track = 0xae
/** Films have a few. An empty one takes two bytes of the file and 2 kB of Firefox, which a million end. */
const mostTracks = 1000

/** Lists may stand anywhere, and there may be many. */
function hasEndlessTracks(read: Read): boolean {
  let [parts, tracks] = [0, 0]
  for (let start = 0, piece; (piece = read(start, longestPiece)).length >= 4; start += piece.length - 3) {
    for (let at = piece.indexOf(trackList, 0, 'latin1'); at >= 0; at = piece.indexOf(trackList, at + 4, 'latin1')) {
      const [list] = elementsIn(read, start + at, Infinity)
      for (const { name } of list ? elementsIn(read, list.from, list.to) : []) {
        if (name === track) tracks++
        if (tracks > mostTracks || ++parts > mostParts) return true
      }
      if (++parts > mostParts) return true
    }
  }
  return false
}

/** `name`: its first byte. */
function* elementsIn(read: Read, from: number, to: number): Generator<{ name: number; from: number; to: number }> {
  for (let at = from; at < to;) {
    const head = read(at, 12)
    const [name = 0] = head
    const lengthAt = bytesOfNumber(name)
    const begins = lengthAt + bytesOfNumber(head[lengthAt])
    if (head.length < begins) return
    const [first = 0, ...others] = head.subarray(lengthAt, begins)
    const length = others.reduce((sum, byte) => sum * 256 + byte, first & (0xff >> (begins - lengthAt)))
    yield { name, from: at + begins, to: at + begins + length }
    at += begins + length
  }
}

/** The zeros in front of its first byte tell. */
const bytesOfNumber = (first = 0): number => Math.clz32(first) - 23
