/**
 * What a JPEG picture says of itself, without decoding it: the size that it will have in memory, and notes of the camera
 * about when and where it was taken.
 */
interface Jpeg {
  width: number
  height: number
  /** The picture without those notes. */
  plain: Buffer
}

const begins = 0xffd8
const pixelsFollow = 0xda
/** Notes of cameras and programs, and comments. */
const notes = [0xe1, 0xed, 0xfe]

/** Three numbers of this row stand for tables; all others begin a picture of some size. */
const hasSize = (kind: number): boolean => kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)

/** Null for everything that is no whole JPEG picture. */
export function readJpeg(file: Buffer): Jpeg | null {
  if (file.length < 4 || file.readUInt16BE(0) !== begins) return null
  const kept = [file.subarray(0, 2)]
  let size = { width: 0, height: 0 }
  let at = 2
  while (at + 9 < file.length && file[at] === 0xff) {
    const kind = file[at + 1]!
    const end = at + 2 + file.readUInt16BE(at + 2)
    if (hasSize(kind)) size = { width: file.readUInt16BE(at + 7), height: file.readUInt16BE(at + 5) }
    if (kind === pixelsFollow) {
      return size.width && size.height ? { ...size, plain: Buffer.concat([...kept, file.subarray(at)]) } : null
    }
    if (!notes.includes(kind)) kept.push(file.subarray(at, end))
    at = end
  }
  return null
}
