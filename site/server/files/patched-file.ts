/**
 * A file that is changed in its place. Whoever made it may have meant ill: it is read as if every length that it names
 * were possible, and nobody goes through it for ever.
 */
import { closeSync, fstatSync, openSync, readSync, writeSync } from 'node:fs'

export interface PatchedFile {
  size: number
  /** Fewer bytes at the end of the file, and none after very many questions. */
  read(at: number, length: number): Buffer
  write(at: number, bytes: Uint8Array): void
  /** Overwrites with zeros, all in all no more than the file has. */
  blank(at: number, length: number): void
}

/** Large pictures come in some thousand pieces. */
const mostReads = 20_000

export function patchFile(path: string, change: (file: PatchedFile) => void): void {
  const descriptor = openSync(path, 'r+')
  const { size } = fstatSync(descriptor)
  let readsLeft = mostReads
  let zerosLeft = size
  const within = (at: number, length: number) => Math.max(0, Math.min(length, size - at))
  const write = (at: number, bytes: Uint8Array) => void writeSync(descriptor, bytes, 0, within(at, bytes.length), at)
  try {
    change({
      size,
      read(at, length) {
        const bytes = Buffer.alloc(readsLeft-- > 0 ? within(at, length) : 0)
        return bytes.subarray(0, readSync(descriptor, bytes, 0, bytes.length, at))
      },
      write,
      blank(at, length) {
        const zeros = Math.min(within(at, length), zerosLeft)
        zerosLeft -= zeros
        write(at, Buffer.alloc(zeros))
      },
    })
  } finally {
    closeSync(descriptor)
  }
}
