/** Paints a story's text: while it is written, and once more, larger, when it is done. */
import type { StoryTextValue } from '../story-layer.ts'
import { contrast } from './text-look.ts'

/** The text as its field breaks it, in pixels of the page. */
export interface TextLayout {
  lines: string[]
  width: number
  height: number
  /** Free at both sides. */
  margin: number
  /** The face as a drawing surface takes it. */
  font: string
  size: number
  /** Of the first line. */
  baseline: number
  lineHeight: number
}

export function paintText(
  canvas: HTMLCanvasElement,
  layout: TextLayout,
  { style, color, align, font }: StoryTextValue,
  scale: number,
): void {
  const { lines, width, height, margin, size, baseline, lineHeight } = layout
  canvas.width = Math.max(1, Math.ceil(width * scale))
  canvas.height = Math.max(1, Math.ceil(height * scale))
  const surface = canvas.getContext('2d')!
  const edge = contrast(color)
  const isNeon = font === 'neon'
  surface.scale(scale, scale)
  Object.assign(surface, { font: layout.font, fillStyle: color, strokeStyle: edge, lineJoin: 'round' })
  if (style === 'outline') surface.lineWidth = size * (isNeon ? 0.052 : 0.145)
  if (style === 'plain') shine()
  lines.forEach((line, at) => {
    if (!line) return
    const ink = surface.measureText(line)
    const room = width - 2 * margin - ink.width
    const x = margin + { left: 0, center: room / 2, right: room }[align]
    const y = baseline + at * lineHeight
    if (style === 'background') band(ink, x, y)
    if (style === 'outline') surface.strokeText(line, x, y)
    surface.fillStyle = style === 'background' ? edge : color
    surface.fillText(line, x, y)
  })

  /** Shadows are measured in pixels of the drawing, whatever its scale. */
  function shine(): void {
    if (isNeon) {
      surface.shadowColor = color === '#000000' ? '#e1ddeb' : color
      surface.shadowBlur = 0.105 * size * scale
      return
    }
    surface.shadowColor = edge === '#ffffff' ? '#ffffff77' : '#00000080'
    surface.shadowBlur = 0.08 * size * scale
    surface.shadowOffsetY = 0.035 * size * scale
  }

  function band(ink: TextMetrics, x: number, y: number): void {
    const left = Math.min(0, -ink.actualBoundingBoxLeft) - 0.065 * size
    const right = Math.max(ink.width, ink.actualBoundingBoxRight) + 0.065 * size
    const up = Math.max(0.76 * size, ink.actualBoundingBoxAscent) + 0.035 * size
    const down = Math.max(0.18 * size, ink.actualBoundingBoxDescent) + 0.035 * size
    surface.fillStyle = color
    surface.beginPath()
    surface.roundRect(x + left, y - up, right - left, up + down, 0.16 * size)
    surface.fill()
  }
}
