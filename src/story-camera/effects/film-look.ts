/** Old film: grain that jumps about fifteen times a second, a warm cast, and the rounded gate of a projector. */
import { makeSurface, tint, type Surface } from '../ground/drawing-surface.ts'
import type { EffectView, MakeLook } from './effect-view.ts'

const grainSize = 73
const grainMs = 65

export const makeFilm: MakeLook = (view) => {
  const { output, width, height } = view
  const gate = paintGate(view).canvas
  const grain = output.createPattern(paintGrain().canvas, 'repeat')!
  return (elapsed) => {
    const tick = Math.floor(elapsed / grainMs)
    // Tick 6, from 390 ms on, moves the grain by 78 % 73 = 5 and 114 % 73 = 41 pixels. As 73 is
    // prime, 73 different offsets pass before they repeat.
    const right = (13 * tick) % grainSize
    const down = (19 * tick) % grainSize
    output.save()
    output.globalCompositeOperation = 'soft-light'
    output.globalAlpha = 0.14
    output.fillStyle = grain
    output.translate(right, down)
    // Starting at minus the offset undoes the translation, so the rectangle covers exactly the
    // picture while the pattern's origin has moved.
    output.fillRect(-right, -down, width, height)
    output.restore()
    tint(output, 'multiply', '#fff3ee')
    output.drawImage(gate, 0, 0)
  }
}

function paintGate({ width, height, filters }: EffectView): Surface {
  const gate = makeSurface(width, height)
  gate.fillStyle = '#070609'
  gate.fillRect(0, 0, width, height)
  const inset = 0.034 * width
  // From here the fill erases: it cuts the window out of the solid dark sheet. With filters the
  // rim is blurred, by about 3.4 pixels at a width of 1080.
  gate.globalCompositeOperation = 'destination-out'
  if (filters) gate.filter = `blur(${Math.max(1, width / 320)}px)`
  gate.beginPath()
  gate.roundRect(inset, inset, width - 2 * inset, height - 2 * inset, 0.048 * width)
  gate.fill()
  gate.globalCompositeOperation = 'source-over'
  if (filters) gate.filter = 'none'
  // Maps -1 to 1 onto the picture, so the round gradient becomes an ellipse. The corners lie 1.41
  // from the middle, just inside its end at 1.42.
  gate.setTransform(width / 2, 0, 0, height / 2, width / 2, height / 2)
  const vignette = gate.createRadialGradient(0, 0, 0.38, 0, 0, 1.42)
  vignette.addColorStop(0, 'rgb(41 20 25 / 0)')
  vignette.addColorStop(0.6, 'rgb(41 20 25 / 0.04)')
  vignette.addColorStop(1, 'rgb(22 11 14 / 0.32)')
  gate.fillStyle = vignette
  gate.fillRect(-1, -1, 2, 2)
  return gate
}

/** The same noise on every device. */
function paintGrain(): Surface {
  const grain = makeSurface(grainSize, grainSize)
  const pixels = grain.createImageData(grainSize, grainSize)
  let state = 31
  for (let i = 0; i < pixels.data.length; i += 4) {
    // Math.imul and >>> 0 keep the state an unsigned 32-bit number, whose top byte becomes the
    // grey. The first step gives 1065504498, a grey of 63.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    pixels.data.fill(state >>> 24, i, i + 3)
    pixels.data[i + 3] = 255
  }
  grain.putImageData(pixels, 0, 0)
  return grain
}
