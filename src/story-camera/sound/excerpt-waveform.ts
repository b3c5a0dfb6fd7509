/** The timeline's bars. However long the stretch is, each reads only some frames of it. */
import { loudness } from './clip-wav.ts'
import type { Excerpt } from './excerpt.ts'

const bars = 33
/**
 * For each channel, and roughly: the stride is rounded down, so somewhat more frames may be read.
 */
const readsPerBar = 190
const sharpest = 2.75
const chosen = '#fff'
const beside = '#ffffff38'
const outside = '#ffffff0b'

export function paintWave(canvas: HTMLCanvasElement, music: AudioBuffer, excerpt: Excerpt): void {
  const { clientWidth, clientHeight } = canvas
  if (!clientWidth || !clientHeight) return
  const density = Math.min(devicePixelRatio || 1, sharpest)
  // Setting the size also clears the bars painted before.
  canvas.width = Math.round(clientWidth * density)
  canvas.height = Math.round(clientHeight * density)
  const surface = canvas.getContext('2d')!
  const { width, height } = canvas
  const step = width / bars
  surface.lineWidth = 0.46 * step
  surface.lineCap = 'round'
  for (let bar = 0; bar < bars; bar++) {
    // The moment at the bar's middle, which decides its colour too. In a view from 0 to 20 s, bar
    // 16 stands for 10 s.
    const time = excerpt.from + ((bar + 0.5) / bars) * excerpt.span
    const amplitude = loudnessAt(music, time, excerpt.span / bars)
    const isChosen = excerpt.start <= time && time <= excerpt.end
    surface.strokeStyle = isChosen ? chosen : amplitude === null ? outside : beside
    // The round caps add half a line width at each end, so one width is taken off. At a height of
    // 100, an amplitude of 0.25 gives 31 in all; silence leaves a dot.
    const half = (height * (0.06 + 0.5 * Math.sqrt(amplitude ?? 0)) - surface.lineWidth) / 2
    const x = (bar + 0.5) * step
    surface.beginPath()
    surface.moveTo(x, height / 2 - Math.max(0, half))
    surface.lineTo(x, height / 2 + Math.max(0, half))
    surface.stroke()
  }
}

/** From 0 to 1; null beside the recording. */
function loudnessAt(music: AudioBuffer, time: number, slice: number): number | null {
  const { sampleRate, length } = music
  const first = Math.max(0, Math.floor((time - slice / 2) * sampleRate))
  const last = Math.min(length, Math.ceil((time + slice / 2) * sampleRate))
  // The view may reach beyond the recording, and a slice wholly outside has no frames to read.
  if (first >= last) return null
  const { mean, peak } = loudness(music, first, last, readsPerBar)
  // The weighted sum can pass 1: a mean of 0.7 with a peak of 1 gives 1.235, which is cut to 1.
  return Math.min(1, mean * 1.55 + peak * 0.15)
}
