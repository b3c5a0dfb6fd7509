/** The drawings of the music sticker. All measures are pixels of the drawing. */
import { makeSurface, type Surface } from '../ground/drawing-surface.ts'

const sans = 'Roboto, Arial, sans-serif'

type Box = [left: number, top: number, width: number, height: number]

type Paint = (name: string, artist: string, cover: HTMLCanvasElement) => HTMLCanvasElement

const capitals = (text: string): string => text.toLocaleUpperCase('hu')

/** By the ids of the styles. */
export const musicArt = {
  type: typographic(`600 60px ${sans}`, 72),
  serif: typographic('italic 700 68px Georgia, serif', 16),
  bold: typographic(`italic 900 68px ${sans}`, 16, capitals),
  vinyl: record,
  'card-light': card('#f7fafc', '#303737', '#92999d'),
  'card-dark': card('#26282b', '#fff', '#bdc2c9'),
  'card-clear': card('', '#fff', '#ced2d9cc'),
} satisfies Record<string, Paint>

function card(ground: string, titleInk: string, artistInk: string): Paint {
  return (name, artist, cover) => {
    const surface = makeSurface(800, 184)
    // With a ground the clip spans the whole card, so the cover is rounded at its left corners
    // only; without one just the cover's 184 pixel square is painted, rounded at all four.
    within(surface, [0, 0, ground ? 800 : 184, 184], 22, () => {
      surface.fillStyle = ground
      if (ground) surface.fillRect(0, 0, 800, 184)
      surface.drawImage(cover, 0, 0, 184, 184)
    })
    if (!ground) shadow(surface, '#0007', 3)
    textLine(surface, capitals(name), [214, 72, 565], `600 69px ${sans}`, titleInk, 0.7)
    note(surface, 214, 117, 26, artistInk)
    textLine(surface, capitals(artist), [251, 133, 522], `600 37px ${sans}`, artistInk, 0.68)
    return surface.canvas
  }
}

function typographic(titleFont: string, corner: number, written = (name: string) => name): Paint {
  return (name, artist, cover) => {
    const surface = makeSurface(800, 182)
    const box: Box = [4, 19, 144, 144]
    within(surface, box, corner, () => surface.drawImage(cover, ...box))
    // Set after the cover is drawn, so that only the two texts cast it.
    shadow(surface, 'rgb(0 0 0 / 0.85)', 7, 2)
    textLine(surface, written(name), [170, 70, 618], titleFont, '#fff', 0.93)
    textLine(surface, artist, [172, 134, 614], `500 35px ${sans}`, '#fafafa')
    return surface.canvas
  }
}

function record(name: string, artist: string, cover: HTMLCanvasElement): HTMLCanvasElement {
  const surface = makeSurface(600, 446)
  const circle = (radius: number) => {
    surface.beginPath()
    surface.arc(360, 167, radius, 0, 2 * Math.PI)
  }
  const shine = surface.createLinearGradient(180, 30, 460, 307)
  const stops = { 0: '#101113', 0.35: '#41434a', 0.52: '#121316', 0.72: '#34363d', 1: '#0e0f10' }
  // The entries arrive as 0, 1, 0.35, 0.52, 0.72, because integer keys go first; a gradient sorts
  // its stops by offset, so that does no harm.
  for (const [at, colour] of Object.entries(stops)) shine.addColorStop(Number(at), colour)
  surface.fillStyle = shine
  circle(152)
  surface.fill()
  surface.strokeStyle = '#ffffff23'
  // Fourteen grooves, from 65 to 143 in steps of 6: outside the label's radius of 48 and inside
  // the disc's 152.
  for (let radius = 65; radius <= 143; radius += 6) {
    circle(radius)
    surface.stroke()
  }
  const label: Box = [312, 119, 96, 96]
  // A corner of 48 is half of 96 and turns the square into a circle. Its middle, 312 + 48 and 119
  // + 48, is the disc's own centre at 360, 167.
  within(surface, label, 48, () => surface.drawImage(cover, ...label))
  surface.fillStyle = '#151619'
  circle(5)
  surface.fill()
  const sleeve: Box = [88, 19, 285, 296]
  // Painted last, so it covers the disc up to x = 88 + 285 = 373; the disc reaches on to 360 + 152
  // = 512.
  within(surface, sleeve, 10, () => surface.drawImage(cover, ...sleeve))
  shadow(surface, '#000a', 6)
  surface.textAlign = 'center'
  textLine(surface, name, [300, 359, 580], `700 46px ${sans}`, '#fff')
  textLine(surface, artist, [300, 413, 572], `500 29px ${sans}`, '#e5e6e8')
  return surface.canvas
}

/**
 * Restoring is what lifts the clip again, and it also undoes whatever drawing state `paint` has
 * set.
 */
function within(surface: Surface, box: Box, corner: number, paint: () => void): void {
  surface.save()
  surface.beginPath()
  surface.roundRect(...box, corner)
  surface.clip()
  paint()
  surface.restore()
}

/**
 * Stays in force for everything drawn afterwards, so call it once the parts that need no shadow
 * are done.
 */
function shadow(surface: Surface, colour: string, blur: number, down = 0): void {
  Object.assign(surface, { shadowColor: colour, shadowBlur: blur, shadowOffsetY: down })
}

/** A long text gets up to 15 % narrower before it is cut. */
function textLine(
  surface: Surface,
  text: string,
  [x, y, room]: [number, number, number],
  font: string,
  colour: string,
  compression = 1,
): void {
  // The font has to be set before anything is measured, as `measureText` goes by the current one.
  Object.assign(surface, { font, fillStyle: colour, textBaseline: 'middle' })
  const widthOf = (part: string) => surface.measureText(part).width * compression
  const asked = widthOf(text)
  // With a room of 565, a text of 600 is squeezed by 565 / 600, as 600 * 0.85 = 510 would fit. One
  // of 700 would still need 595, so it keeps its given compression and is cut instead.
  if (asked > room && asked * 0.85 <= room) compression *= room / asked
  // A squeezed text is exactly as wide as the room, and the small allowance keeps rounding from
  // cutting it.
  const fits = (part: string) => widthOf(part) <= room + 0.001
  surface.save()
  surface.translate(x, y)
  surface.scale(compression, 1)
  surface.fillText(fits(text) ? text : shortened(text, fits), 0, 0)
  surface.restore()
}

function shortened(text: string, fits: (part: string) => boolean): string {
  // Split by code points, so a cut never leaves half a surrogate pair.
  const letters = [...text]
  const beginning = (length: number) => `${letters.slice(0, length).join('').trimEnd()}…`
  let kept = 0
  let tooLong = letters.length
  // Halves the span between a length that is kept and one that is too long. Zero counts as fitting
  // without a test, so at worst the ellipsis stands alone.
  while (tooLong - kept > 1) {
    const middle = (kept + tooLong) >> 1
    if (fits(beginning(middle))) kept = middle
    else tooLong = middle
  }
  return beginning(kept)
}

function note(surface: Surface, x: number, y: number, size: number, ink: string): void {
  surface.save()
  surface.translate(x, y)
  // The paths are drawn on a grid of 24 units; a size of 26 enlarges them by 26 / 24.
  surface.scale(size / 24, size / 24)
  surface.fillStyle = ink
  surface.fill(twoNotes())
  surface.restore()
}

function twoNotes(): Path2D {
  const notes = new Path2D('M7 5 22 2V17H19.5V8L9.5 10V20H7z')
  for (const [across, down] of [
    [6, 20],
    [18.5, 17],
  ] as const) {
    // Each head is a path of its own, because `ellipse` on the shared path would first draw a line
    // to it from the last point.
    const head = new Path2D()
    head.ellipse(across, down, 3.6, 2.8, -0.35, 0, 2 * Math.PI)
    notes.addPath(head)
  }
  return notes
}
