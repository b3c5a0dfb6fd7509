/**
 * The film of a boomerang: forwards as it is recorded live, then backwards from pictures kept on the way. One recorder
 * takes it all from a surface that first follows the camera and then plays back.
 */
import { encodeJpeg, encodePoster, makeRecorder } from '../ground/camera-recorder.ts'
import { makeSurface, type Surface } from '../ground/drawing-surface.ts'
import { waitUntil } from '../ground/waits.ts'

export const longestMs = 3000
/** After a mere tap it films on for so long: fewer pictures would not move. */
export const shortestMs = 500
const framesPerSecond = 15
const slotMs = 1000 / framesPerSecond

export interface LoopFilm {
  source: HTMLCanvasElement
  playback: Surface
  poster: Promise<Blob | null>
  stream: MediaStream
  recorder: MediaRecorder
  chunks: Blob[]
  started: Promise<unknown>
  stopped: Promise<unknown>
}

interface LoopFrame {
  /** Since the start, in milliseconds. */
  at: number
  /** Compressed: three seconds of raw pictures would be too much for a phone. */
  picture: Blob
}

export function startFilm(source: HTMLCanvasElement, types: readonly string[], onError: () => void): LoopFilm {
  const playback = makeSurface(432, 768, { alpha: false })
  const { canvas } = playback
  canvas.dataset.role = 'loop-playback'
  canvas.setAttribute('role', 'img')
  canvas.ariaLabel = 'Boomerang visszajátszása'
  playback.drawImage(source, 0, 0, canvas.width, canvas.height)
  const poster = encodePoster(canvas)
  const stream = canvas.captureStream(framesPerSecond)
  const recorder = makeRecorder(stream, types)
  const happened = (event: string) => new Promise((resolve) => recorder.addEventListener(event, resolve))
  const [started, stopped] = [happened('start'), happened('stop')]
  const chunks: Blob[] = []
  recorder.ondataavailable = ({ data }) => data.size && chunks.push(data)
  recorder.onerror = onError
  recorder.start()
  return { source, playback, poster, stream, recorder, chunks, started, stopped }
}

/** Has the browser record what is drawn next, where it would otherwise take a frame when it likes. */
function announceFrame({ stream }: LoopFilm): void {
  const [track] = stream.getVideoTracks() as Partial<CanvasCaptureMediaStreamTrack>[]
  track?.requestFrame?.()
}

/** Films what the camera shows now, and keeps it for the way back. */
export function takeFrame(film: LoopFilm): Promise<Blob | null> {
  const { source, playback } = film
  announceFrame(film)
  playback.drawImage(source, 0, 0, playback.canvas.width, playback.canvas.height)
  return encodeJpeg(playback.canvas, 0.82)
}

export function filled(picture: Blob | null): Blob {
  if (!picture?.size) throw new Error('A picture of the boomerang is empty')
  return picture
}

/** One picture a slot until the signal ends it or the time is up; slots missed while encoding are not caught up. */
export async function filmForwards(film: LoopFilm, startedAt: number, over: AbortSignal): Promise<LoopFrame[]> {
  const frames = [{ at: 0, picture: filled(await takeFrame(film)) }]
  let slot = 1
  while (!over.aborted) {
    await waitUntil(startedAt + Math.min(slot * slotMs, longestMs), over)
    const at = performance.now() - startedAt
    if (over.aborted || at >= longestMs) break
    frames.push({ at, picture: filled(await takeFrame(film)) })
    slot = Math.max(slot + 1, Math.ceil((performance.now() - startedAt) / slotMs))
  }
  return frames
}

/** Takes as long as the way forwards; late pictures are left out. The last frame is the moment at which it turned. */
export async function playBackwards(
  film: LoopFilm,
  frames: LoopFrame[],
  turnedAt: number,
  cancelled: AbortSignal,
): Promise<void> {
  const { playback } = film
  const end = turnedAt + frames.at(-1)!.at
  const dueAt = (i: number) => end - ((frames[i + 1] ?? frames[i]!).at + frames[i]!.at) / 2
  for (let i = frames.length - 1; i >= 0; i--) {
    if (i > 0 && performance.now() > dueAt(i - 1)) continue
    const picture = await createImageBitmap(frames[i]!.picture)
    await waitUntil(dueAt(i), cancelled)
    if (!cancelled.aborted) {
      announceFrame(film)
      playback.drawImage(picture, 0, 0)
    }
    picture.close()
    if (cancelled.aborted) return
  }
  await waitUntil(end, cancelled)
}
