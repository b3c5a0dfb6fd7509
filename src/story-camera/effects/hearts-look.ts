/** Hearts as if drawn by hand: outlines at the edges of the picture, filled ones rising through it. */
import type { Surface } from '../ground/drawing-surface.ts'
import type { MakeLook } from './effect-view.ts'

/** Centre as fractions of the picture's sides, size as one of its width, angle in radians. */
const edgeHearts = [
  [0.02, 0.06, 0.23, -0.42],
  [0.83, -0.02, 0.21, 0.53],
  [1.02, 0.14, 0.17, 0.18],
  [0.98, 0.91, 0.23, -0.48],
  [0.03, 0.99, 0.29, 0.24],
  [0.13, 0.89, 0.16, -0.55],
] as const
/**
 * Reaches about one unit to each side of the origin, so the scale in drawHeart is roughly half the
 * heart's width in pixels.
 */
const heart =
  'M.04 .82C-.39 .52-1.05-.04-.87-.57C-.7-1-.16-.95 .02-.47C.32-.99 .96-.83 .91-.36C.93 .04 .35 .56 .04 .82Z'
const edgeColour = 'rgb(243 160 255)'
const risingColours = ['#ff36d1', '#fb82f2', '#f445b1']
const risingHearts = 5

export const makeHearts: MakeLook = ({ output, width, height }) => {
  const outline = new Path2D(heart)
  return (elapsed) => {
    const seconds = elapsed / 1000
    output.save()
    output.globalAlpha = 0.56
    for (const [x, y, size, angle] of edgeHearts) {
      // The heart's own y, and its x in the next line, shift the sine, so the hearts sway out of
      // step.
      const centreY = (y + 0.011 * Math.sin(seconds + 7 * y)) * height
      const turned = angle + 0.09 * Math.sin(0.8 * seconds + 3 * x)
      drawHeart(output, outline, x * width, centreY, size * width, turned, edgeColour, false)
    }
    for (let i = 0; i < risingHearts; i++) drawRisingHeart(output, outline, width, height, seconds, i)
    output.restore()
  }
}

function drawRisingHeart(
  output: Surface,
  outline: Path2D,
  width: number,
  height: number,
  seconds: number,
  i: number,
): void {
  // One rise takes 4 seconds, and the hearts are 0.213 of a rise apart. At 0 seconds heart 0 has
  // phase 0.12 and stands at 0.97 of the height, while heart 4, at 0.972, is almost gone at the
  // top.
  const phase = (0.25 * seconds + 0.213 * i + 0.12) % 1
  const x = width * (0.13 + ((0.347 * i) % 0.74) + 0.063 * Math.sin(5 * phase + i))
  const y = height * (1.12 - 1.25 * phase)
  const size = width * (0.029 + 0.022 * (i % 3))
  // Fades in over the first twelfth of the rise and out over the last tenth, which hides the jump
  // from the top back to the bottom. The dots below are drawn with the same alpha.
  output.globalAlpha = Math.min(1, 12 * phase, 10 * (1 - phase))
  drawHeart(output, outline, x, y, size, 0.3 * Math.sin(1.8 * seconds + i), risingColours[i % 3]!, true)
  for (let n = 1; n <= 5; n++) {
    output.fillStyle = n % 2 ? '#ff8de0' : '#fff1fa'
    output.beginPath()
    const dotX = x + size * Math.sin(i + 2 * n + 4 * phase)
    // The dots trail below the heart, half a size apart, and shrink with n, but their radius stays
    // at 0.65 pixels or more.
    output.arc(dotX, y + 0.5 * n * size, Math.max(0.65, size * (0.11 - 0.011 * n)), 0, 2 * Math.PI)
    output.fill()
  }
}

function drawHeart(
  output: Surface,
  outline: Path2D,
  x: number,
  y: number,
  size: number,
  angle: number,
  colour: string,
  isFilled: boolean,
): void {
  // Line widths, turns and the clip that follow are in the heart's own units and last until
  // restore. Without it, hatch's clip would cut off everything drawn later.
  output.save()
  output.translate(x, y)
  output.rotate(angle)
  output.scale(size, size)
  output.lineJoin = 'round'
  output.strokeStyle = colour
  output.lineWidth = isFilled ? 0.095 : 0.026
  output.stroke(outline)
  if (isFilled) hatch(output, outline, colour)
  else strokeAgain(output, outline)
  output.restore()
}

function hatch(output: Surface, outline: Path2D, colour: string): void {
  output.clip(outline)
  output.lineWidth = 0.12
  // Slanted strokes 0.18 apart, every third one pale; the clip above trims their ends to the
  // heart.
  for (let k = -6; k <= 7; k++) {
    output.strokeStyle = k % 3 ? colour : '#ffd0f7'
    output.beginPath()
    output.moveTo(0.18 * k - 0.6, 0.97)
    output.lineTo(0.18 * k + 0.66, -1)
    output.stroke()
  }
}

/** A second line beside the first, as a quick pen draws it. */
function strokeAgain(output: Surface, outline: Path2D): void {
  output.translate(0.095, -0.04)
  output.rotate(0.09)
  output.lineWidth = 0.015
  output.stroke(outline)
}
