/**
 * What the story editor's pages hand to each other: the layers that a member lays over a picture or a video, and the
 * stage that carries them. A page makes a layer without knowing where it will stand; the stage fills in the rest.
 */
import type { PreparedEffect, StoryEffect } from './effects/effects-185.ts'

export type LayerSurface = CanvasRenderingContext2D

/** Paints a layer into the box at a moment of its life, in milliseconds. */
export type LayerPainter = (
  surface: LayerSurface,
  x: number,
  y: number,
  width: number,
  height: number,
  elapsed: number,
) => void

type LayerArt = HTMLCanvasElement | HTMLImageElement

/** Where a layer stands: its centre in fractions of the picture, its size factor, its turn in radians. */
export interface LayerPlacement {
  x: number
  y: number
  scale: number
  angle: number
}

interface LayerContent {
  kind: 'text' | 'sticker' | 'music'
  label: string
  /** The picture at full resolution. A layer without one is not added. */
  art: LayerArt
  /** At scale 1, as a fraction of the picture's width. */
  width: number
  /** The layer changes with time; it then has a painter. */
  animated?: boolean
  draw?: LayerPainter
  /** What a text layer was made of, for editing it again. */
  value?: StoryTextValue
  /** Called when the layer leaves for good. */
  dispose?(): void
}

/** A layer as a page of the editor makes it. */
export type StoryLayerSpec = LayerContent & Partial<LayerPlacement>

/** A layer on the stage, or one that was taken off it and kept. */
export interface StoryLayer extends LayerContent, LayerPlacement {
  /** Height divided by width. */
  aspect: number
  /** Its element, while it is on the stage. */
  node?: HTMLButtonElement
}

export interface StoryTextValue {
  text: string
  font: string
  style: 'plain' | 'background' | 'outline'
  /** "#" and six lower-case hexadecimal digits. */
  color: string
  align: 'left' | 'center' | 'right'
}

export type StageSource = HTMLImageElement | HTMLVideoElement | HTMLCanvasElement

/** An effect that is ready to be drawn. */
export interface StageEffect {
  definition: StoryEffect
  prepared: PreparedEffect
  animated: boolean
}

export interface StoryStage {
  /** In stacking order, bottom first. */
  readonly layers: readonly StoryLayer[]
  readonly effect: StageEffect | null
  /** Adds a layer, or replaces `previous` in its place. */
  add(spec: StoryLayerSpec | null | undefined, previous?: StoryLayer | null): StoryLayer | null
  /** Composes picture, effect and layers. `source` stands in for the composer's own media. */
  draw(canvas: HTMLCanvasElement, elapsed?: number, source?: StageSource, excludeKind?: StoryLayer['kind']): void
  select(layer: StoryLayer | null): void
  remove(layer: StoryLayer): void
  /** Takes every layer off the stage. They stay usable: whoever asked owns them now. */
  detach(): StoryLayer[]
  prepareEffect(definition: StoryEffect | null | undefined): Promise<StageEffect | null>
  setEffect(effect: StageEffect | null): void
  dispose(): void
}

/** One page of the editor, while it is open. */
export interface StudioPage {
  /** One level back; at the top the page ends itself. False when it was closed already. */
  back(): boolean
  /** Removes the page at once; none of its callbacks runs. */
  close(): void
}

/** Somebody whom a story can name. */
export interface StoryPerson {
  name: string
  label: string
  /** A picture address, or nothing. */
  avatar: string
}
