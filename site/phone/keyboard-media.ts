/** Pictures that the phone's keyboard puts into the chat: the page fetches them from the app piece by piece. */
import { pageGlobal } from '../../src/core/page.ts'

interface Media {
  name: string
  mime: string
  size: number
  chunks: string[]
}

/** Divisible by three, so that each piece is complete Base64 of its own. */
const chunkBytes = 24_576

const held = new Map<string, Media>()
let newest = ''

export const keyboardMedia = {
  getMeta(token: string): string {
    const media = held.get(token)
    return media ? JSON.stringify({ ...media, chunks: media.chunks.length }) : '{}'
  },
  getChunk: (token: string, index: number): string => held.get(token)?.chunks[index] ?? '',
  forget: (token: string): void => void held.delete(token),
  /** The keyboard names what it inserted by an address that only the app can open: here the picture chosen last. */
  putUri: (): string => (held.has(newest) ? newest : ''),
}

/** Plays a picture chosen on the keyboard. Answers whether the chat took it. */
export async function insertFromKeyboard(file: File): Promise<boolean> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const chunks: string[] = []
  for (let at = 0; at < bytes.length; at += chunkBytes) chunks.push(base64(bytes.subarray(at, at + chunkBytes)))
  newest = `sim-${crypto.randomUUID()}`
  held.set(newest, { name: file.name, mime: file.type, size: file.size, chunks })
  const receive = pageGlobal<(...values: string[]) => Promise<boolean>>('__kvdPelorixNativeKeyboardMediaToken')
  return (await receive?.(newest, file.name, file.type)) ?? false
}

const base64 = (bytes: Uint8Array): string => btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
