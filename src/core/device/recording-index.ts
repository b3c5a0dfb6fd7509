/**
 * Firefox writes neither an index nor the length into what it records, and doesn't say that sound can be heard from any
 * moment on. So it can't go to another moment of it, and other browsers play it late or not at all. Here a WebM recording
 * gets what is missing; the index tells when each of its clusters begins, and where.
 */
import { guardAsync } from '../guard.ts'

const segment = 0x18538067
const info = 0x1549a966
const duration = 0x4489
const tracks = 0x1654ae6b
const track = 0xae
const trackNumber = 0xd7
const trackType = 0x83
const index = 0x1c53bb6b
const cluster = 0x1f43b675
const clusterTime = 0xe7
const blockGroup = 0xa0
const simpleBlock = 0xa3
const blocks = [0xa1, simpleBlock]
const containers = [segment, info, tracks, track, cluster, blockGroup]

const sound = 2
const startsHere = 0x80

const headBytes = 12
const entryBytes = 27

/** The recording with an index; as it is when it has one, or is no WebM. */
export const withIndex = (recording: Blob): Promise<Blob> => guardAsync(() => addIndex(recording), recording)

async function addIndex(recording: Blob): Promise<Blob> {
  const file = new DataView(await recording.arrayBuffer())
  const clusters: { at: number; time: number; track: number }[] = []
  let segmentAt = 0
  let durationAt = 0
  let [number, soundTrack, end] = [0, 0, 0]
  for (const { id, at, content, size } of elementsOf(file)) {
    if (id === index) return recording
    // Whoever knows how long it gets has finished the file: an index in its middle would move the rest.
    if (id === segment && size <= file.byteLength) return recording
    if (id === segment) segmentAt = content
    if (id === duration && size === 8) durationAt = content
    if (id === trackNumber) number = file.getUint8(content)
    if (id === trackType && file.getUint8(content) === sound) soundTrack = number
    if (id === cluster) clusters.push({ at, time: 0, track: 0 })
    const last = clusters.at(-1)
    if (last && id === clusterTime) last.time = numberAt(file, content, size)
    if (!last || !blocks.includes(id)) continue
    last.track = file.getUint8(content) & 0x7f
    end = last.time + file.getInt16(content + 1)
    if (id !== simpleBlock || last.track !== soundTrack) continue
    file.setUint8(content + 3, file.getUint8(content + 3) | startsHere)
  }
  if (!segmentAt || !clusters.length) return recording
  if (durationAt && !file.getFloat64(durationAt)) file.setFloat64(durationAt, end)
  const made = new DataView(new ArrayBuffer(headBytes + entryBytes * clusters.length))
  made.setUint32(0, index)
  made.setUint32(4, 0x01000000)
  made.setUint32(8, entryBytes * clusters.length)
  for (const [place, { at, time, track }] of clusters.entries()) {
    const entry = headBytes + entryBytes * place
    // An entry of 25 bytes: the time in 8, then 13 for the track and, in 8, the place in the segment.
    made.setUint32(entry, 0xbb99b388)
    made.setBigUint64(entry + 4, BigInt(time))
    made.setUint32(entry + 12, 0xb78df781)
    made.setUint8(entry + 16, track)
    made.setUint16(entry + 17, 0xf188)
    made.setBigUint64(entry + 19, BigInt(at - segmentAt + made.byteLength))
  }
  const first = clusters[0]!.at
  const [head, rest] = [new Uint8Array(file.buffer, 0, first), new Uint8Array(file.buffer, first)]
  return new Blob([head, made, rest], { type: recording.type })
}

/** Every element, and those in the containers. What was cut off at the end is left out. */
function* elementsOf(file: DataView) {
  let at = 0
  while (at < file.byteLength) {
    const idLength = lengthAt(file, at)
    const sizeAt = at + idLength
    // No WebM has longer ones.
    if (idLength > 4 || sizeAt >= file.byteLength) return
    const id = numberAt(file, at, idLength)
    const sizeLength = lengthAt(file, sizeAt)
    const content = sizeAt + sizeLength
    if (content >= file.byteLength) return
    // The first byte also tells the length of the number.
    const size = numberAt(file, sizeAt, sizeLength, 0xff >> sizeLength)
    const isContainer = containers.includes(id)
    if (!isContainer && content + size > file.byteLength) return
    yield { id, at, content, size }
    at = isContainer ? content : content + size
  }
}

/** Numbers begin with as many zero bits as bytes follow the first. */
const lengthAt = (file: DataView, at: number): number => Math.clz32(file.getUint8(at)) - 23

function numberAt(file: DataView, at: number, length: number, firstBits = 0xff): number {
  let number = file.getUint8(at) & firstBits
  for (let next = at + 1; next < at + length; next++) number = number * 256 + file.getUint8(next)
  return number
}
