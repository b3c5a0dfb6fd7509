/** One opening of the story camera: what its files share. It ends for good when `closed` aborts. */
import { newestOnly, type NewestOnly } from '../../core/newest-only.ts'
import { setText } from '../../core/page.ts'
import type { EffectRenderer, PreparedEffect } from '../effects/effect-renderer.ts'
import { builtInEffects, natural, type StoryEffect } from '../effects/packaged-effects.ts'
import type { Surface } from '../ground/drawing-surface.ts'
import type { CameraParts } from './camera-dialog.ts'

export interface StoryCameraOptions {
  /** Whose story it is: keeps the bookmarks of members apart. */
  owner?: string
  onCapture(file: File, poster?: Blob | null): void
  onGallery(): void
  onClose(): void
}

export type CameraMode = 'loop' | 'photo' | 'video'

export interface VideoClip {
  stream: MediaStream
  recorder: MediaRecorder
  /** A slow device needs seconds before it records. What is ended before that would be empty. */
  begun: Promise<unknown>
  /** When that was; endless until then. */
  startedAt: number
  discarded: boolean
  /** Lets go what only the recording needed. */
  release(): void
}

export interface LoopGesture {
  pointer?: number
  /** Whether the rail holds that pointer, so that losing it can be noticed. */
  captured?: boolean
  key?: string
  released?: boolean
}

export interface LoopCapture {
  gesture: LoopGesture
  startedAt: number
  /** When the forward pass ended; null while it runs. */
  finishedAt: number | null
  finish(at?: number): void
  cancelled: AbortController
}

export interface TorchSwitch {
  track: MediaStreamTrack
  on: boolean
  /** The torch must not stay on, whatever it takes. */
  ensureOff: boolean
  over: AbortController
}

/** The flash of the capture under way. */
export interface FlashTake {
  track: MediaStreamTrack
  requested: boolean
  over: AbortController
}

interface Flash {
  automatic: boolean
  switching: TorchSwitch | null
  take: FlashTake | null
  /** A track that doesn't say whether its torch is on: it has no flash. */
  unreadable: MediaStreamTrack | null
  /** The light of a torch that has just gone off must not be metered. */
  meterAfter: number
  meter: Surface | null
}

export interface Camera {
  readonly options: StoryCameraOptions
  readonly closed: AbortSignal
  readonly dialog: HTMLDialogElement
  readonly part: CameraParts
  readonly renderer: EffectRenderer
  readonly videoTypes: readonly string[]
  readonly starts: NewestOnly
  readonly choices: NewestOnly
  readonly flash: Flash
  stream: MediaStream | null
  /** The camera's picture plays and may be drawn. */
  ready: boolean
  facing: string
  mode: CameraMode
  /** In the rail's order. */
  effects: readonly StoryEffect[]
  /** What rail and caption show; `active` is what is drawn. They differ while an effect loads. */
  effectId: string
  active: PreparedEffect
  loading: boolean
  busy: boolean
  clip: VideoClip | null
  microphone: MediaStream | null
  loop: LoopCapture | null
  bookmarks: Set<string>
  /** A small picture of what the camera saw first, as a data address. */
  thumbnail: string
  /** What lower parts of the camera ask of the ones above them. */
  ask: {
    dismiss(): void
    /** Opens the camera's stream anew with its torch off. */
    restart(reportsFailure: boolean): void
  }
}

type Given = Pick<Camera, 'options' | 'closed' | 'dialog' | 'part' | 'renderer' | 'videoTypes' | 'bookmarks' | 'ask'>

export const newCamera = (given: Given): Camera => ({
  ...given,
  starts: newestOnly(),
  choices: newestOnly(),
  flash: { automatic: false, switching: null, take: null, unreadable: null, meterAfter: 0, meter: null },
  stream: null,
  ready: false,
  facing: 'environment',
  mode: 'photo',
  effects: builtInEffects,
  effectId: natural.id,
  active: natural,
  loading: false,
  busy: false,
  clip: null,
  microphone: null,
  loop: null,
  thumbnail: '',
})

/** While a capture runs, effect, mode, facing and library stay as they are. */
export const isLocked = (camera: Camera): boolean => camera.busy || camera.clip !== null

export const isMirrored = (camera: Camera): boolean => camera.facing === 'user'

export const trackOf = (camera: Camera): MediaStreamTrack | null => camera.stream?.getVideoTracks()[0] ?? null

export const isFilmingLoop = (camera: Camera): boolean => camera.loop?.finishedAt === null

/** Writes the status line; '' empties and hides it. Failures are whole sentences, and marked. */
export function say(camera: Camera, text: string): void {
  if (camera.closed.aborted) return
  setText(camera.part.status, text)
  camera.part.status.hidden = !text
  camera.part.status.classList.toggle('is-error', text.endsWith('.'))
}

export function stopTracks(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop()
}

/** Draws this very frame for a capture; throws when there is none. */
export function drawForCapture(camera: Camera): void {
  if (!camera.renderer.draw(performance.now(), isMirrored(camera), true)) throw new Error('The camera has no frame')
}

/** Ends a running video, which then goes to the composer. */
export function endClip({ begun, recorder }: VideoClip): void {
  void begun.then(() => recorder.state !== 'inactive' && recorder.stop())
}

/** Ends a running video without keeping it. */
export function discardClip(camera: Camera): void {
  const { clip } = camera
  if (!clip) return
  clip.discarded = true
  if (clip.recorder.state !== 'inactive') clip.recorder.stop()
}

export const cancelLoop = (camera: Camera): void => camera.loop?.cancelled.abort()
