/** Small pictures, sounds and videos, made on the spot. */

export function surfaceOf(width: number, height: number, colour = '#0000'): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  // The size comes before the painting, because setting it empties a canvas. With the default
  // colour, which is fully transparent, the fill leaves nothing visible.
  Object.assign(canvas, { width, height })
  const surface = canvas.getContext('2d')!
  surface.fillStyle = colour
  surface.fillRect(0, 0, width, height)
  return canvas
}

/**
 * toBlob gives null for a canvas without area, so both sides must be above zero.
 */
export const blobOf = (canvas: HTMLCanvasElement): Promise<Blob> =>
  new Promise((resolve) => canvas.toBlob((blob) => resolve(blob!)))

export const picture = (width: number, height: number, colour: string): Promise<Blob> =>
  blobOf(surfaceOf(width, height, colour))

/** A tone of 440 Hz as WAV. */
export const soundFile = (seconds: number, rate = 8000): Blob =>
  wavOf(
    Float32Array.from({ length: seconds * rate }, (_, at) => 0.49 * Math.sin((at / rate) * 2 * Math.PI * 440)),
    rate,
  )

/** Sound of one channel, from -1 to 1. */
export function wavOf(sound: Float32Array, rate: number): Blob {
  // 1 becomes 32,767. Larger values are not held back but wrap around: 1.1 would turn into about
  // -29,493.
  const samples = Int16Array.from(sound, (sample) => 32_767 * sample)
  const head = new DataView(new ArrayBuffer(44))
  const text = (at: number, letters: string) =>
    [...letters].forEach((letter, i) => head.setUint8(at + i, letter.charCodeAt(0)))
  text(0, 'RIFF')
  // The size that follows RIFF leaves out the first 8 bytes: the 44 of the header less 8 make 36,
  // plus the samples. The true makes the numbers little-endian, as WAV wants them.
  head.setUint32(4, 36 + samples.byteLength, true)
  text(8, 'WAVEfmt ')
  head.setUint32(16, 16, true)
  head.setUint16(20, 1, true)
  head.setUint16(22, 1, true)
  head.setUint32(24, rate, true)
  // Bytes per second: one channel of two bytes a sample, so 16,000 at a rate of 8000.
  head.setUint32(28, rate * 2, true)
  head.setUint16(32, 2, true)
  head.setUint16(34, 16, true)
  text(36, 'data')
  head.setUint32(40, samples.byteLength, true)
  return new Blob([head, samples], { type: 'audio/wav' })
}

/** Some 0.8 seconds without sound. */
export async function videoFile(width = 90, height = 160): Promise<Blob> {
  const canvas = surfaceOf(width, height, '#00aa00')
  const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
  const chunks: Blob[] = []
  recorder.ondataavailable = ({ data }) => chunks.push(data)
  recorder.start()
  // A captured canvas gives a new frame only when it is painted, so it is painted every 40 ms, in
  // step with the 25 frames a second asked for above.
  const painting = setInterval(() => canvas.getContext('2d')!.fillRect(0, 0, Math.random() * 90, 40), 40)
  await new Promise((resolve) => setTimeout(resolve, 800))
  clearInterval(painting)
  recorder.stop()
  // The last data arrives before the stop event, so the chunks are complete here. Setting the
  // handler after stop() is in time, as the event comes later.
  await new Promise((resolve) => (recorder.onstop = resolve))
  return new Blob(chunks, { type: 'video/webm' })
}
