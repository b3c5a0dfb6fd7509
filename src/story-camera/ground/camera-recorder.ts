/** What camera and editor can record, and the pictures that go with it. */
import { withIndex } from '../../core/device/recording-index.ts'
import { scaledCanvas } from './media-size.ts'

const cameraRates = { videoBitsPerSecond: 1_800_000 }
const posterPx = 288
const wanted = ['video/mp4', 'video/webm;codecs=vp8,opus', 'video/webm']

/** Best first; none where a drawing surface can't be filmed. */
export const videoTypesFor = (surface: HTMLCanvasElement): string[] =>
  typeof surface.captureStream === 'function' && typeof MediaRecorder === 'function'
    ? wanted.filter((type) => MediaRecorder.isTypeSupported(type))
    : []

/**
 * A recorder of the first type that it really accepts: some platforms promise one and then refuse it. Firefox waits for
 * the sound that a type names, so a silent stream gets a type without.
 */
export function makeRecorder(
  stream: MediaStream,
  types: readonly string[],
  rates: MediaRecorderOptions = cameraRates,
): MediaRecorder {
  const hasSound = stream.getAudioTracks().length > 0
  for (const type of types)
    try {
      return new MediaRecorder(stream, { mimeType: hasSound ? type : type.replace(',opus', ''), ...rates })
    } catch {
      // The next one may do.
    }
  throw new Error('Nem található használható videokódoló.')
}

/** The recorded pieces as a file, or null when they are no video that the chat takes. */
export async function videoFile(chunks: Blob[], recorder: MediaRecorder, name: string): Promise<File | null> {
  const [type] = (recorder.mimeType || chunks[0]?.type || '').split(';')
  if (!chunks.length || (type !== 'video/mp4' && type !== 'video/webm')) return null
  return new File([await withIndex(new Blob(chunks))], `${name}.${type === 'video/mp4' ? 'mp4' : 'webm'}`, { type })
}

/** Null when the browser can't. */
export const encodeJpeg = (surface: HTMLCanvasElement, quality: number): Promise<Blob | null> =>
  new Promise((resolve) => surface.toBlob(resolve, 'image/jpeg', quality))

/** A small picture of what the surface shows now. */
export function encodePoster(surface: HTMLCanvasElement): Promise<Blob | null> {
  const poster = scaledCanvas(surface, posterPx)
  poster.getContext('2d', { alpha: false })!.drawImage(surface, 0, 0, poster.width, poster.height)
  return encodeJpeg(poster, 0.9)
}
