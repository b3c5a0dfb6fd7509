/** The drawings behind the stickers: ready-made ones, emoji, and labels with a mark. */
import angry from '../../../art/stickers/angry.svg'
import arrow from '../../../art/stickers/arrow.svg'
import blush from '../../../art/stickers/blush.svg'
import confetti from '../../../art/stickers/confetti.svg'
import fire from '../../../art/stickers/fire.svg'
import hello from '../../../art/stickers/hello.svg'
import hug from '../../../art/stickers/hug.svg'
import laugh from '../../../art/stickers/laugh.svg'
import like from '../../../art/stickers/like.svg'
import love from '../../../art/stickers/love.svg'
import rainbow from '../../../art/stickers/rainbow.svg'
import stars from '../../../art/stickers/stars.svg'
import wow from '../../../art/stickers/wow.svg'
import { clamp } from '../../core/clamp.ts'
import { makeSurface } from '../ground/drawing-surface.ts'
import { cutToInk } from '../ground/ink.ts'
import { loadPicture } from '../ground/load-picture.ts'
import type { StoryLayerSpec } from '../story-layer.ts'

/**
 * Every key of `reactions` and `decorations` needs a drawing here. The home view casts those keys
 * to `SymbolKey`, so a key without a drawing would still compile and only fail in `symbolArt`, at
 * `replace`.
 */
const drawings = { like, love, laugh, wow, hug, angry, blush, stars, rainbow, fire, arrow, hello, confetti }

export type SymbolKey = keyof typeof drawings

export const reactions = {
  like: 'Tetszik',
  love: 'Imádom',
  laugh: 'Nevetés',
  wow: 'Meglepődés',
  hug: 'Ölelés',
  angry: 'Mérges',
  blush: 'Piruló szív',
}

export const decorations = {
  stars: 'Csillagok',
  rainbow: 'Szivárvány',
  fire: 'Láng',
  arrow: 'Nyíl',
  hello: 'Szia!',
  confetti: 'Konfetti',
}

export const symbolSide = 256
const emojiSide = 200
/** Less than this of 255 can't be seen. */
const faintest = 8

export interface Sticker extends StoryLayerSpec {
  art: HTMLCanvasElement
}

export const sticker = (label: string, art: HTMLCanvasElement, width = 0.26): Sticker => ({
  kind: 'sticker',
  label,
  art,
  width,
})

/** Cuts the transparent margin off. Fails when nothing else is there. */
export function cropInk(drawing: HTMLCanvasElement): HTMLCanvasElement {
  // The library view catches this error and shows a message; `symbolArt` passes it on as a
  // rejected promise, and `emojiArt` throws it straight to its caller.
  const ink = cutToInk(drawing, faintest)
  if (!ink) throw new Error('empty-sticker')
  return ink.art
}

export async function symbolArt(key: SymbolKey): Promise<HTMLCanvasElement> {
  // Without a size of its own a drawing can't be painted everywhere.
  const drawing = drawings[key].replace('<svg ', `<svg width="${symbolSide}" height="${symbolSide}" `)
  // Encoding is needed because a bare `#`, as in a colour, would end the data address early.
  const picture = await loadPicture(`data:image/svg+xml,${encodeURIComponent(drawing)}`)
  const surface = makeSurface(symbolSide, symbolSide, { willReadFrequently: true })
  surface.drawImage(picture, 0, 0)
  return cropInk(surface.canvas)
}

export function emojiArt(emoji: string): HTMLCanvasElement {
  const surface = makeSurface(emojiSide, emojiSide, { willReadFrequently: true })
  Object.assign(surface, {
    font: '144px "Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji", sans-serif',
    textAlign: 'center',
    textBaseline: 'middle',
  })
  // Three pixels below the centre of the 200 pixel square. The margin is cut off afterwards, so
  // the place only matters for keeping the sign inside the surface.
  surface.fillText(emoji, emojiSide / 2, 103)
  return cropInk(surface.canvas)
}

const lettering = '700 47px system-ui, Roboto, sans-serif'
const lineHeight = 55
const widestLine = 650
const markSide = 47

/** A paper-white label with a coloured mark. The mark is one of our line icons. */
export function badge(label: string, mark: string, colour: string): Sticker {
  // One pixel is enough to measure text; the real size follows from the wrapped lines.
  const surface = makeSurface(1, 1)
  const { canvas } = surface
  surface.font = lettering
  const lines = wrapCaption(surface, label, widestLine)
  // The text starts at 81 and keeps 35 free on its right, together 116: a widest line of 284.2
  // gives 285 + 116 = 401. The label must hold at least one word, since the maximum of no lines is
  // -Infinity.
  canvas.width = Math.ceil(Math.max(...lines.map((line) => surface.measureText(line).width))) + 116
  // One line would need 85 and gets the minimum of 92; two lines get 140.
  canvas.height = Math.max(92, lines.length * lineHeight + 30)
  const middle = canvas.height / 2
  surface.fillStyle = '#fffdfa'
  surface.roundRect(1, 1, canvas.width - 2, canvas.height - 2, 26)
  surface.fill()
  // Giving a canvas a new size resets its context, so the font has to be set a second time.
  Object.assign(surface, { font: lettering, textBaseline: 'middle', fillStyle: '#202126' })
  // Lines spread evenly around the middle: two lines on a height of 140 sit at 42.5 and 97.5.
  lines.forEach((line, at) => surface.fillText(line, 81, middle + (at - (lines.length - 1) / 2) * lineHeight))
  surface.translate(21, middle - markSide / 2)
  // The mark is drawn in units of a 24 by 24 square, so the line width of 2.3 comes out at about
  // 4.5 pixels.
  surface.scale(markSide / 24, markSide / 24)
  Object.assign(surface, { strokeStyle: colour, lineWidth: 2.3, lineCap: 'round', lineJoin: 'round' })
  // Only path data is taken from the mark; circles or lines in it would not appear. The paths
  // become one, so each should start with an absolute move.
  surface.stroke(new Path2D(Array.from(mark.matchAll(/ d="([^"]+)"/g), ([, path]) => path).join('')))
  // A canvas of 401 gives 0.495. Those under 219 pixels stay at 0.27, those over 688 at 0.85.
  return sticker(label, canvas, clamp(canvas.width / 810, 0.27, 0.85))
}

/** Breaks between words, and within a word only where it is too long by itself. */
function wrapCaption(surface: CanvasRenderingContext2D, text: string, room: number): string[] {
  // Measures with whatever font the surface has, so `badge` sets the lettering before it calls
  // this.
  const fits = (line: string) => surface.measureText(line).width <= room
  const lines: string[] = []
  let line = ''
  for (const word of text.split(/\s+/).filter(Boolean)) {
    if (line && !fits(`${line} ${word}`)) {
      lines.push(line)
      line = ''
    }
    if (fits(word)) {
      line += line ? ` ${word}` : word
      continue
    }
    // Goes by code points, so a surrogate pair stays whole. A sign wider than the room still gets
    // a line, because an empty line takes anything. The rest of the word stays in `line`, and the
    // next word may follow it there.
    for (const sign of word) {
      if (line && !fits(line + sign)) {
        lines.push(line)
        line = ''
      }
      line += sign
    }
  }
  return line ? [...lines, line] : lines
}
