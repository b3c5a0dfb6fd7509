/** One layer of a story that is being edited, and the limits that an edit keeps. */
import { clamp } from '../../core/clamp.ts'
import type { StoryOverlay } from '../lists/story-model.ts'

export interface EditedLayer {
  value: StoryOverlay
  element: HTMLElement
}

export const kvdStoryMinimumScale = { emoji: 0.15, text: 0.4 }
export const largestScale = 4

export const keptScale = (kind: StoryOverlay['kind'], scale: number): number =>
  clamp(scale, kvdStoryMinimumScale[kind], largestScale)

/** The centre of a layer stays on the picture, where a finger can reach it. */
export const keptPlace = (part: number): number => clamp(part, 0.025, 0.975)

/** Back into the range from -180 up to 180 degrees. */
export const keptTurn = (degrees: number): number => ((degrees + 540) % 360) - 180
