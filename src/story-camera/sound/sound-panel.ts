/** The story's sound panel, as far as its pages share it: mixer, music library, excerpt editor and voice-over. */
import type { StageSource } from '../story-layer.ts'
import type { ChannelKey, StoryMix } from './audio-mix.ts'
import type { Audition } from './audition.ts'
import type { PreviewMedia } from './preview-visual.ts'

/** Composes the story at a moment, in milliseconds. The visual stands in for the composer's own media. */
export type PaintStory = (canvas: HTMLCanvasElement, elapsed: number, visual?: StageSource) => void

export interface SoundMixerOptions {
  dialog: HTMLDialogElement
  media: PreviewMedia
  /** Whose excerpts and bookmarks are kept; "" for nobody's. */
  owner: string
  value: StoryMix
  /** Starts in the music library, and ends with the first choice there. */
  openMusic: boolean
  drawPreview?: PaintStory
  /** The same without the music's sticker. */
  drawMusicBackdrop?: PaintStory
  /** A video's length. */
  durationMs?: number
  onDone(mix: StoryMix): void | Promise<void>
  onCancel(): void
}

export interface SoundPreview {
  /** From a moment of the story, in seconds. Quiet: without its sound, for whoever speaks over it. */
  play(from?: number, isQuiet?: boolean): Promise<void>
  pause(): void
  /** Back at the start, still. */
  rewind(): void
  /** The story's length in seconds, when its picture has one. */
  knownLength(): number | undefined
  length(): number
  setGain(key: ChannelKey, amount: number): void
}

export type PageName = 'mixer' | 'music' | 'trim' | 'voice'

/** Starts a page with the signal that ends it. The answer is its step back. */
export type StartPage = (over: AbortSignal) => () => void

export interface SoundPanel {
  readonly root: HTMLElement
  readonly options: SoundMixerOptions
  /** The panel's own copy: the editor hears of it when the member is done. */
  readonly mix: StoryMix
  readonly page: PageName
  readonly visual: StageSource | null
  readonly preview: SoundPreview
  readonly audition: Audition
  /** Made with the first press that needs it. */
  getContext(): AudioContext
  open(page: PageName, start?: StartPage): void
  notice(text: string): void
  /** Hands the mix over and closes; fails when the editor can't take it. */
  finish(): Promise<void>
  /** Closes without a result. */
  cancel(): void
  /** One step back; false when the panel is closed already. */
  back(): boolean
}
