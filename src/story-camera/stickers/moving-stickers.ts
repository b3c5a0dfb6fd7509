/** Stickers that move: a drawn one that beats, flickers or sways, with sparkles that rise behind it. */
import { makeSurface } from '../ground/drawing-surface.ts'
import type { LayerPainter } from '../story-layer.ts'
import { sticker, symbolArt, symbolSide, type Sticker, type SymbolKey } from './sticker-art.ts'

export const motions = {
  love: 'Dobogó szív',
  stars: 'Csillogás',
  fire: 'Lobogó láng',
  rainbow: 'Lebegő szivárvány',
  hello: 'Integető üdvözlet',
  confetti: 'Ünneplés',
}

/** The drawings' own unit: everything happens on a square of this side. */
const units = 128
const turn = 2 * Math.PI
/**
 * The pose and the sparkles repeat at different periods, so the two drift against each other.
 */
const cycleMs = 1650
const riseMs = 1450

/**
 * A four-pointed star around the origin, reaching 1 unit up and down; drawSparkle scales it to
 * size.
 */
const sparkle = () => new Path2D('M0-1Q.17-.2 .833 0Q.17.2 0 1Q-.17.2-.833 0Q-.17-.2 0-1z')
const sparkleColours = ['#fff4ae', '#ffe0ee', '#d1c5ff']

interface MovingSticker extends Sticker {
  draw: LayerPainter
}

export async function motionSticker(key: keyof typeof motions, label: string): Promise<MovingSticker> {
  const still = await symbolArt(key)
  // Depends on nothing but its arguments and the loaded picture, so any moment can be drawn in any
  // order.
  const draw: LayerPainter = (surface, x, y, width, height, elapsed = 0) => {
    surface.save()
    surface.translate(x, y)
    surface.scale(width / units, height / units)
    // Drawn before the symbol, so that they lie behind it.
    for (let at = 0; at < 3; at++) drawSparkle(surface, at, elapsed, key === 'fire' ? '#ffca76' : sparkleColours[at]!)
    const { scale, angle, lift } = poseAt(key, (turn * (elapsed % cycleMs)) / cycleMs)
    // Brings the longer side to 118 units before the pose: at a scale of 0.8 it fills 94.4 of the
    // 128, which leaves room to sway and grow.
    const fit = (118 / Math.max(still.width, still.height)) * scale
    // The origin moves to the middle first, so that the turn and the scale work around the
    // symbol's centre.
    surface.translate(units / 2, units / 2 + lift)
    surface.rotate(angle)
    surface.scale(fit, fit)
    surface.drawImage(still, -still.width / 2, -still.height / 2)
    surface.restore()
  }
  const first = makeSurface(symbolSide, symbolSide)
  // The pose at time 0 serves as the still picture of the sticker.
  draw(first, 0, 0, symbolSide, symbolSide, 0)
  return { ...sticker(label, first.canvas, 0.31), animated: true, draw }
}

function poseAt(key: SymbolKey, phase: number): { scale: number; angle: number; lift: number } {
  const pose = { scale: 0.8, angle: 0, lift: 0 }
  // Two beats in a cycle. Cutting off the negative half and cubing the rest gives short swellings,
  // from 0.8 up to 0.92, with a pause between them.
  if (key === 'love') return { ...pose, scale: 0.8 + 0.12 * Math.max(0, Math.cos(2 * phase - 0.8)) ** 3 }
  if (key === 'stars') return { ...pose, scale: 0.8 + 0.1 * Math.sin(phase), angle: 0.13 * Math.cos(phase) }
  if (key === 'fire') return { ...pose, scale: 0.8 + 0.06 * Math.cos(2 * phase), angle: 0.09 * Math.sin(phase) }
  // The rainbow, the greeting and the confetti share this swaying and floating.
  return { ...pose, angle: 0.09 * Math.sin(phase), lift: 4 * Math.cos(phase) }
}

function drawSparkle(surface: CanvasRenderingContext2D, at: number, elapsed: number, colour: string): void {
  // The part of the climb that is done, from 0 to 1, with the three sparkles a third apart.
  // Opacity is 0 at both ends, so the jump back to the bottom can't be seen.
  const time = (elapsed / riseMs + at / 3) % 1
  const size = 2.3 + 3.7 * time
  surface.save()
  surface.translate([14, 108, 94][at]! + 3 * Math.sin(time * turn + at), 92 - 64 * time - 4 * at)
  surface.scale(size, size)
  surface.globalAlpha = 0.9 * Math.sin(time * Math.PI)
  surface.fillStyle = colour
  surface.fill(sparkle())
  surface.restore()
}
