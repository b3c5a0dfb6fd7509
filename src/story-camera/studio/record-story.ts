/** Records a story while it plays: one frame after the other is drawn, and the recorder takes what it sees and hears. */
import { withIndex } from '../../core/device/recording-index.ts'
import { largestFile, largestFileBytes } from '../../core/largest-file.ts'
import { makeRecorder } from '../ground/camera-recorder.ts'
import { framePace } from '../ground/frame-pace.ts'

const framesPerSecond = 25

const recordedTypes = [
  'video/mp4;codecs=avc1.42E01E,mp4a.40.2',
  'video/mp4',
  'video/webm;codecs=vp8,opus',
  'video/webm',
]
const rates = { videoBitsPerSecond: 2_600_000, audioBitsPerSecond: 96_000 }
/** With less, encoders no longer keep to what is asked, and little is left of the picture. */
const fewestBitsPerSecond = 500_000
/** They keep to it roughly, and the file has parts of its own. */
const usableBits = 0.88 * 8 * largestFileBytes
const sliceMs = 250
const watchMs = 500
const stallMs = 18_000

const tooLong = `Ez a történet így túl hosszú: legfeljebb ${largestFile} osztható meg.`

/** A long story gets fewer bits a second. Throws when even the fewest would be more than can be shared. */
export function makeStoryRecorder(stream: MediaStream, seconds: number): MediaRecorder {
  const affordable = Math.floor(usableBits / seconds) - rates.audioBitsPerSecond
  if (affordable < fewestBitsPerSecond) throw new Error(tooLong)
  const videoBitsPerSecond = Math.min(rates.videoBitsPerSecond, affordable)
  return makeRecorder(stream, recordedTypes, { ...rates, videoBitsPerSecond })
}

export const aborted = () => new DOMException('Megszakítva', 'AbortError')

interface Recording {
  recorder: MediaRecorder
  /** Plays along; null for a still picture. */
  video: HTMLVideoElement | null
  /** The story's length. */
  seconds: number
  /** Starts the sound. */
  start(): void
  draw(elapsedMs: number): void
  signal: AbortSignal
  progress?: (percent: number) => void
}

export function recordStory({ recorder, video, seconds, signal, progress, ...job }: Recording): Promise<Blob> {
  const chunks: Blob[] = []
  let size = 0
  const over = new AbortController()
  const whileRecording = { signal: over.signal }
  return new Promise<void>((resolve, reject) => {
    const fail = (text: string) => () => reject(new Error(text))
    let stopAsked = false
    let percent = -1
    const isDue = framePace(framesPerSecond)

    recorder.addEventListener('dataavailable', keep, whileRecording)
    recorder.addEventListener('error', fail('A videokódoló leállt. Próbáld újra.'), whileRecording)
    recorder.addEventListener(
      'stop',
      () => (stopAsked ? resolve() : reject(new Error('A videó mentése megszakadt.'))),
      whileRecording,
    )
    video?.addEventListener('ended', stop, whileRecording)
    video?.addEventListener('error', fail('A videó lejátszása megszakadt.'), whileRecording)
    signal.addEventListener('abort', () => reject(aborted()), whileRecording)

    recorder.start(sliceMs)
    job.start()
    const startedAt = performance.now()
    video?.play().catch(reject)
    let frame = requestAnimationFrame(drawFrame)
    const watchdog = setInterval(watch, watchMs)
    let position = 0
    let advancedAt = startedAt
    over.signal.addEventListener('abort', () => {
      cancelAnimationFrame(frame)
      clearInterval(watchdog)
    })

    function keep({ data }: BlobEvent): void {
      if (data.size) chunks.push(data)
      size += data.size
      // Some pictures take more bits than were asked for.
      if (size > largestFileBytes) reject(new Error(tooLong))
    }

    function drawFrame(now: number): void {
      const played = video ? video.currentTime : Math.max(0, now - startedAt) / 1000
      try {
        if (isDue(now)) job.draw(played * 1000)
      } catch (failure) {
        return reject(failure)
      }
      report(Number.isFinite(seconds) ? Math.min(99, Math.round((played / seconds) * 100)) : 0)
      if (!video && played >= seconds) stop()
      else frame = requestAnimationFrame(drawFrame)
    }

    function report(next: number): void {
      if (next === percent) return
      percent = next
      progress?.(next)
    }

    function stop(): void {
      if (stopAsked) return
      stopAsked = true
      cancelAnimationFrame(frame)
      if (recorder.state === 'inactive') reject(new Error('A felvétel megszakadt.'))
      else recorder.stop()
    }

    /** A hidden page draws no frames: the recording would stand still. */
    function watch(): void {
      if (document.hidden) return reject(new Error('A mentés megszakadt a háttérbe lépéskor. Próbáld újra.'))
      if (!video) return
      if (video.currentTime > position) advancedAt = performance.now()
      else if (performance.now() - advancedAt > stallMs) reject(new Error('A videó beolvasása megakadt.'))
      position = video.currentTime
    }
  })
    .then(() => withIndex(new Blob(chunks, { type: recorder.mimeType.split(';')[0] })))
    .finally(() => over.abort())
}
