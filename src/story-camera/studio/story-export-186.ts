/**
 * Renders an edited story into the file that is published: a picture when nothing in it moves or sounds, else a video
 * that is recorded while the story plays once.
 */
import { encodeJpeg, encodePoster } from '../ground/camera-recorder.ts'
import { makeSurface } from '../ground/drawing-surface.ts'
import { soundForRecording } from '../ground/late-sound.ts'
import { longerSide, mediaSize } from '../ground/media-size.ts'
import { keepScreenOn } from '../ground/screen-light.ts'
import { createStoryAudioMix, storyStillDuration, type StoryMix } from '../sound/audio-mix.ts'
import type { StageSource, StoryStage } from '../story-layer.ts'
import { aborted, makeStoryRecorder, recordStory } from './record-story.ts'

export interface StoryExport {
  file: Blob
  /** The first frame, small: friends see it in the size of a face. */
  poster: Blob
  name: string
}

interface StoryExportJob {
  media: HTMLImageElement | HTMLVideoElement
  stage: StoryStage
  mix: StoryMix
  signal: AbortSignal
  /** Whole percents, while a video records. */
  progress?: (percent: number) => void
}

const videoLimitPx = 1280
const pictureLimitPx = 2048
const jpegQuality = 0.94
const firstFrameMs = 18_000
const farBeyondSeconds = 1e9

export async function exportStory(job: StoryExportJob): Promise<StoryExport> {
  const { media, stage, mix, signal } = job
  const hasSound = Boolean(mix.music || mix.voice)
  const moves = Boolean(stage.effect?.animated) || stage.layers.some((layer) => layer.animated)
  const isVideo = media instanceof HTMLVideoElement
  if (!mediaSize(media).every(Boolean)) throw new Error('Várd meg a média betöltését.')
  const surface = outputSurface(media, isVideo || hasSound || moves ? videoLimitPx : pictureLimitPx)
  if (signal.aborted) throw aborted()
  if (isVideo || hasSound || moves) return exportVideo(job, surface, isVideo || hasSound)
  stage.draw(surface, 0, media)
  const file = await saved(encodeJpeg(surface, jpegQuality))
  return { file, poster: await saved(encodePoster(surface)), name: 'tortenet.jpg' }
}

/** Video encoders want even sides. */
function outputSurface(media: StageSource, limit: number): HTMLCanvasElement {
  const ratio = Math.min(1, limit / longerSide(media))
  const [width, height] = mediaSize(media).map((side) => Math.max(2, Math.round((side * ratio) / 2) * 2))
  return makeSurface(width!, height!).canvas
}

async function saved(encoding: Promise<Blob | null>): Promise<Blob> {
  const picture = await encoding
  if (!picture?.size) throw new Error('A kép mentése nem sikerült.')
  return picture
}

async function exportVideo(job: StoryExportJob, surface: HTMLCanvasElement, hasSound: boolean): Promise<StoryExport> {
  const { media, stage, mix, signal, progress } = job
  if (!('MediaRecorder' in window) || !surface.captureStream)
    throw new Error('Ez a WebView nem tud szerkesztett videót menteni.')
  const releases = [keepScreenOn()]
  try {
    const context = hasSound ? new AudioContext() : null
    if (context) {
      releases.push(() => void (context.state !== 'closed' && context.close()))
      await unlessAborted(context.resume(), signal)
    }
    let video: HTMLVideoElement | null = null
    if (media instanceof HTMLVideoElement) {
      video = document.createElement('video')
      releases.push(() => unload(video!))
      Object.assign(video, { playsInline: true, preload: 'auto', src: media.currentSrc || media.src })
      await mediaReady(video, signal)
      if (video.duration === Infinity) await learnLength(video, signal)
    }
    const source = video ?? media
    stage.draw(surface, 0, source)
    const poster = await saved(encodePoster(surface))
    // Every frame that is drawn: at a pace of its own the stream would miss some.
    const stream = surface.captureStream()
    releases.push(() => stream.getTracks().forEach((track) => track.stop()))
    const sound = context && (await addSound(context, mix, video, stream))
    if (sound) releases.push(() => sound.stop())
    if (signal.aborted) throw aborted()
    const seconds = video?.duration ?? storyStillDuration(mix)
    const recorder = makeStoryRecorder(stream, seconds)
    releases.push(() => recorder.state !== 'inactive' && recorder.stop())
    const file = await recordStory({
      recorder,
      video,
      seconds,
      start: () => sound?.start(context!.currentTime),
      draw: (elapsed) => stage.draw(surface, elapsed, source),
      signal,
      progress,
    })
    if (!file.size) throw new Error('Üres videó készült.')
    progress?.(100)
    return { file, poster, name: file.type === 'video/mp4' ? 'tortenet.mp4' : 'tortenet.webm' }
  } finally {
    for (const release of releases.reverse()) release()
  }
}

/** The video's own sound goes into the recording only: nobody hears the export. */
async function addSound(context: AudioContext, mix: StoryMix, video: HTMLVideoElement | null, stream: MediaStream) {
  const { node, tracks } = soundForRecording(context)
  const original = video && context.createMediaElementSource(video)
  const sound = await createStoryAudioMix(context, mix, original, node)
  for (const track of tracks) stream.addTrack(track)
  return sound
}

function unload(video: HTMLVideoElement): void {
  video.pause()
  video.removeAttribute('src')
  video.load()
}

function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(aborted())
    signal.addEventListener('abort', () => reject(aborted()), { once: true })
    work.then(resolve, reject)
  })
}

/** Many recorders leave the length out: the browser finds it at the end. */
async function learnLength(video: HTMLVideoElement, signal: AbortSignal): Promise<void> {
  for (const seconds of [farBeyondSeconds, 0]) {
    video.currentTime = seconds
    await mediaReady(video, signal)
  }
}

/** Settles when the video has the frame of its moment. */
function mediaReady(video: HTMLVideoElement, signal: AbortSignal): Promise<void> {
  const settled = new AbortController()
  const frame = new Promise<void>((resolve, reject) => {
    if (video.readyState >= video.HAVE_CURRENT_DATA && !video.seeking) return resolve()
    const late = setTimeout(() => reject(new Error('A videó előnézete nem töltődött be.')), firstFrameMs)
    settled.signal.addEventListener('abort', () => clearTimeout(late))
    const { signal } = settled
    for (const event of ['loadeddata', 'seeked']) video.addEventListener(event, () => resolve(), { signal })
    video.addEventListener('error', () => reject(new Error('Ez a videó nem olvasható.')), { signal })
  })
  return unlessAborted(frame, signal).finally(() => settled.abort())
}
