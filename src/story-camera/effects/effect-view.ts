/** What every computed look paints with. */
import type { Surface } from '../ground/drawing-surface.ts'

export interface EffectView {
  readonly width: number
  readonly height: number
  /** What the member sees and every capture takes. */
  readonly output: Surface
  /** The source, filling the picture and mirrored where asked: looks read it. */
  readonly frame: Surface
  /** Free for every look to work on. */
  readonly cutOut: Surface
  /** Whether surfaces know colour filters. */
  readonly filters: boolean
}

/** Paints the whole output; `elapsed` is the effect's own time in milliseconds. */
export type Look = (elapsed: number) => void

/** Makes a look's surfaces and tables, once a renderer. */
export type MakeLook = (view: EffectView) => Look
