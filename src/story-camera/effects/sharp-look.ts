/** Sharpening: what the picture has more than its own soft copy is put on top of it once more. */
import { makeSurface, tint } from '../ground/drawing-surface.ts'
import type { MakeLook } from './effect-view.ts'

export const makeSharp: MakeLook = ({ output, frame, cutOut, width, height }) => {
  const soft = makeSurface(Math.max(1, Math.round(width / 3)), Math.max(1, Math.round(height / 3)), { alpha: false })
  return () => {
    soft.drawImage(frame.canvas, 0, 0, soft.canvas.width, soft.canvas.height)
    cutOut.drawImage(soft.canvas, 0, 0, width, height)
    tint(cutOut, 'difference', '#fff')
    cutOut.globalAlpha = 0.5
    cutOut.drawImage(frame.canvas, 0, 0)
    cutOut.globalAlpha = 1
    output.globalCompositeOperation = 'hard-light'
    output.globalAlpha = 0.76
    output.drawImage(cutOut.canvas, 0, 0)
    output.globalAlpha = 1
    output.globalCompositeOperation = 'source-over'
  }
}
