/** A finished text becomes a layer of the size, and at the place, that the member saw while writing. */
import { clamp } from '../../core/clamp.ts'
import { cutToInk } from '../ground/ink.ts'
import type { StoryLayerSpec, StoryTextValue } from '../story-layer.ts'
import { paintText, type TextLayout } from './text-paint.ts'

const mostWidth = 1440
const mostHeight = 4096
/** Of the picture's height. */
const tallest = 0.97

interface Places {
  /** The picture. */
  picture: DOMRect
  /** The left edge of the field. */
  left: number
  /** The middle of the field as it lies without a keyboard. */
  middle: number
}

/** Null when there is nothing to see. */
export function textLayer(
  layout: TextLayout,
  value: StoryTextValue,
  { picture, left, middle }: Places,
): StoryLayerSpec | null {
  const scale = Math.min(mostWidth / layout.width, mostHeight / layout.height)
  const drawing = document.createElement('canvas')
  // A space after the last word, as after a name, would push its line away from the edge.
  paintText(drawing, { ...layout, lines: layout.lines.map((line) => line.trimEnd()) }, value, scale)
  const ink = cutToInk(drawing, 1)
  if (!ink) return null
  const { art } = ink
  const ratio = art.height / art.width
  const width = Math.min(art.width / scale, (tallest * picture.height) / ratio) / picture.width
  const height = (width * picture.width * ratio) / picture.height
  const x = left + (ink.left + art.width / 2) / scale
  const y = middle - layout.height / 2 + (ink.top + art.height / 2) / scale
  return {
    kind: 'text',
    value: { ...value },
    label: value.text,
    art,
    width,
    x: value.align === 'center' ? 0.5 : inside((x - picture.left) / picture.width, width),
    y: inside((y - picture.top) / picture.height, height),
  }
}

const inside = (middle: number, size: number): number => clamp(middle, size / 2, 1 - size / 2)
