/** Looks whose red, green and blue part ways: a leak of light into the camera, and a picture that breaks up. */
import { makeSurface, tint } from '../ground/drawing-surface.ts'
import type { EffectView, Look, MakeLook } from './effect-view.ts'

const channels = ['#ff0000', '#00ff00', '#0000ff']

/** Paints each colour of the frame beside the others, `fringe` pixels apart; `isRadial` spreads them to the edges. */
function splitColours(view: EffectView, fringe: number, direction: number, isRadial: boolean): void {
  const { output, frame, cutOut, width, height } = view
  // The copies below are added to what is already there, so the output must start black. Where all
  // three meet, their sum gives the frame's own colours again.
  output.fillStyle = '#000'
  output.fillRect(0, 0, width, height)
  for (let channel = 0; channel < channels.length; channel++) {
    cutOut.drawImage(frame.canvas, 0, 0)
    tint(cutOut, 'multiply', channels[channel]!)
    const spread = isRadial ? 1.5 * (2 - channel) * fringe : 0
    // Without spread and with direction 1, red, green and blue start at 0, -fringe and -2 *
    // fringe; the extra width of 2 * fringe still covers the right edge. With isRadial, red is
    // drawn 8 fringes wider than the picture, green 5 and blue 2, so the colours part more towards
    // the edges.
    const x = (1 - channel) * fringe * direction - fringe - spread
    output.globalCompositeOperation = 'lighter'
    output.drawImage(cutOut.canvas, x, -spread, width + 2 * (fringe + spread), height + 2 * spread)
    output.globalCompositeOperation = 'source-over'
  }
}

export const makeLightLeak: MakeLook = (view) => {
  const { output, width, height } = view
  const fringe = Math.max(1, 0.0055 * width)
  const glow = (red: number, green: number, blue: number, opacity: number): CanvasGradient => {
    const gradient = output.createRadialGradient(0, 0, 0, 0, 0, 1)
    gradient.addColorStop(0, `rgb(${red} ${green} ${blue} / ${opacity})`)
    gradient.addColorStop(1, `rgb(${red} ${green} ${blue} / 0)`)
    return gradient
  }
  const orange = glow(255, 133, 22, 0.56)
  const pink = glow(247, 48, 157, 0.31)
  const green = glow(27, 190, 160, 0.21)

  /** Centre and radii as fractions of the picture's sides. */
  function shine(gradient: CanvasGradient, x: number, y: number, radiusX: number, radiusY: number): void {
    // Stretches the unit circle of the gradient into an ellipse at the given place, so gradients
    // made once serve every position. This replaces the whole transform; the save and restore
    // around the three calls bring the old one back.
    output.setTransform(radiusX * width, 0, 0, radiusY * height, x * width, y * height)
    output.fillStyle = gradient
    output.fillRect(-1, -1, 2, 2)
  }

  return (elapsed) => {
    const wave = Math.sin(elapsed / 1450)
    const drift = Math.cos(elapsed / 2050)
    splitColours(view, fringe, 1, true)
    tint(output, 'screen', 'rgb(30 56 30 / 0.33)')
    output.save()
    output.globalCompositeOperation = 'screen'
    shine(orange, 0.82 + 0.17 * wave, -0.06 + 0.05 * drift, 0.87, 0.46)
    shine(pink, 1.05 + 0.09 * drift, 0.54 + 0.14 * wave, 0.66, 0.74)
    shine(green, -0.12 + 0.09 * wave, 0.85, 0.65, 0.57)
    output.restore()
  }
}

/** When the picture breaks up, in milliseconds of each round. */
const bursts = [
  [0, 120],
  [550, 690],
  [2170, 2270],
] as const
const roundMs = 2470
const tickMs = 64

export function isGlitching(elapsed: number): boolean {
  // The end of a burst no longer belongs to it: 3050 ms is phase 580 and inside the second burst,
  // while phase 690 is calm.
  const phase = elapsed % roundMs
  return bursts.some(([from, to]) => phase >= from && phase < to)
}

export const makeGlitch: MakeLook = (view): Look => {
  const { output, frame, cutOut, width, height } = view
  // A tile has one tinted row and the rest clear; a height of 1920 gives tiles of 7 rows.
  const scanLine = makeSurface(1, Math.max(3, Math.round(height / 260)))
  scanLine.fillStyle = 'rgb(16 5 32 / 0.13)'
  scanLine.fillRect(0, 0, 1, 1)
  const scanLines = output.createPattern(scanLine.canvas, 'repeat')!
  return (elapsed) => {
    const tick = Math.floor(elapsed / tickMs)
    // At a width of 1080 the fringe goes through 13, 19 and 26 pixels from tick to tick.
    const fringe = Math.max(1, Math.round(width * (0.012 + 0.006 * (tick % 3))))
    const direction = tick % 2 ? -1 : 1
    // The bands are written into the frame itself, so they are read from this untouched copy;
    // otherwise overlapping bands would be shifted twice. splitColours must come after them, as it
    // reads the changed frame and paints over cutOut.
    cutOut.drawImage(frame.canvas, 0, 0)
    for (let band = 0; band < 4; band++) {
      const isBroad = band % 2 === 0
      const y = Math.floor(height * ((0.12 + 0.271 * band + 0.083 * tick) % 0.95))
      // Near the bottom the band is cut short so that it ends with the picture.
      const bandHeight = Math.min(height - y, Math.max(1, Math.round(height * (isBroad ? 0.093 : 0.028))))
      const shift = Math.round((isBroad ? 2 : -2.8) * fringe * direction)
      frame.drawImage(cutOut.canvas, 0, y, width, bandHeight, shift, y, width, bandHeight)
    }
    splitColours(view, fringe, direction, false)
    output.fillStyle = scanLines
    output.fillRect(0, 0, width, height)
  }
}
