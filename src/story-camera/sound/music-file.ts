/** What a music file tells about itself, and how its readers get at the bytes. */

export interface MusicFileTags {
  name: string
  artist: string
  cover?: Blob
}

export const bytesOf = async (file: Blob, from: number, to: number): Promise<Uint8Array<ArrayBuffer>> =>
  new Uint8Array(await file.slice(from, to).arrayBuffer())

/** Windows-1252, unless told otherwise. */
export const textOf = (bytes: Uint8Array, encoding = 'windows-1252'): string => new TextDecoder(encoding).decode(bytes)

/** The first byte counts most. Some sizes use only seven bits of each byte: their base is 128. */
export const numberOf = (bytes: Uint8Array, base = 256): number =>
  bytes.reduce((number, byte) => number * base + byte, 0)
