/** Where a text stands that was written anew: at its old place, which may have too little room for it. */
import { clamp } from '../../core/clamp.ts'
import { mediaSize } from '../ground/media-size.ts'
import type { LayerPlacement, StageSource, StoryLayer, StoryLayerSpec } from '../story-layer.ts'

/** In parts of the picture's width and height. */
interface Share {
  x: number
  y: number
}

/** Of the picture, for what was rounded. */
const tolerance = 0.01

/** A text that lay within the picture stays there, smaller if need be; one that was laid over its edge does so still. */
export function placeFor(text: StoryLayerSpec, layer: StoryLayer, media: StageSource): LayerPlacement {
  const { angle } = layer
  const [width, height] = mediaSize(media)
  const [inkWidth, inkHeight] = mediaSize(text.art)
  const middle = middleOf(text, layer, width / height)
  const before = spaceOf(layer.width * layer.scale, layer.aspect, angle, width / height)
  if (!isWithin(layer, before)) return { ...middle, scale: layer.scale, angle }
  const whole = spaceOf(text.width, inkHeight / inkWidth, angle, width / height)
  const scale = Math.min(layer.scale, 1 / whole.x, 1 / whole.y)
  const inside = (side: keyof Share) => clamp(middle[side], (whole[side] * scale) / 2, 1 - (whole[side] * scale) / 2)
  return { x: inside('x'), y: inside('y'), scale, angle }
}

/** It grows away from the side to which its lines are aligned. */
function middleOf(text: StoryLayerSpec, { x, y, width, scale, angle }: StoryLayer, pictureAspect: number): Share {
  const away = { left: 1, center: 0, right: -1 }[text.value!.align]
  const shift = (away * (text.width - width) * scale) / 2
  return { x: x + shift * Math.cos(angle), y: y + shift * Math.sin(angle) * pictureAspect }
}

/** What a turned layer takes of the picture. */
function spaceOf(width: number, aspect: number, angle: number, pictureAspect: number): Share {
  const [across, down] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  return { x: width * (across + aspect * down), y: width * (down + aspect * across) * pictureAspect }
}

const isWithin = (middle: Share, space: Share): boolean =>
  (['x', 'y'] as const).every((side) => Math.abs(middle[side] - 0.5) + space[side] / 2 <= 0.5 + tolerance)
