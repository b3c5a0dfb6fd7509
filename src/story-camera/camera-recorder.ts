/** What the camera can record, and the pictures that go with it. */

const bitsPerSecond = 1_800_000
const wanted = ['video/mp4', 'video/webm;codecs=vp8,opus', 'video/webm']

/** Best first; none where a drawing surface can't be filmed. */
export const videoTypesFor = (surface: HTMLCanvasElement): string[] =>
  typeof surface.captureStream === 'function' && typeof MediaRecorder === 'function'
    ? wanted.filter((type) => MediaRecorder.isTypeSupported(type))
    : []

/** A recorder of the first type that it really accepts; throws when it accepts none. */
export function makeCameraRecorder(stream: MediaStream, types: readonly string[]): MediaRecorder {
  let refusal: unknown = new Error('Nothing can be recorded here')
  for (const mimeType of types)
    try {
      return new MediaRecorder(stream, { mimeType, videoBitsPerSecond: bitsPerSecond })
    } catch (failure) {
      refusal = failure
    }
  throw refusal
}

/** The recorded pieces as a file, or null when they are no video that the chat takes. */
export function videoFile(chunks: Blob[], recorder: MediaRecorder, name: string): File | null {
  const [type] = (recorder.mimeType || chunks[0]?.type || '').split(';')
  if (!chunks.length || (type !== 'video/mp4' && type !== 'video/webm')) return null
  return new File(chunks, `${name}.${type === 'video/mp4' ? 'mp4' : 'webm'}`, { type })
}

/** Null when the browser can't. */
export const encodeJpeg = (surface: HTMLCanvasElement, quality: number): Promise<Blob | null> =>
  new Promise((resolve) => surface.toBlob(resolve, 'image/jpeg', quality))

/** A small picture of what the surface shows now, its longer side 288 pixels. */
export function encodePoster(surface: HTMLCanvasElement): Promise<Blob | null> {
  const scale = 288 / Math.max(surface.width, surface.height)
  const poster = document.createElement('canvas')
  poster.width = Math.round(surface.width * scale)
  poster.height = Math.round(surface.height * scale)
  poster.getContext('2d', { alpha: false })!.drawImage(surface, 0, 0, poster.width, poster.height)
  return encodeJpeg(poster, 0.9)
}
