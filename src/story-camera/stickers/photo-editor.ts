/** Makes a sticker of a photo: whole, as a circle or a heart, or with the subject cut out, by a worker or by hand. */
import { clamp } from '../../core/clamp.ts'
import { build, html } from '../../core/text.ts'
import { fitInside, longerSide } from '../ground/media-size.ts'
import { cutAlong, cutSubject, photoCanvas, shapePhoto } from './photo-sticker.ts'
import { cropInk, sticker } from './sticker-art.ts'
import type { PickerView } from './sticker-view.ts'

const modes = {
  original: 'Eredeti',
  subject: 'Téma kivágása',
  circle: 'Kör',
  heart: 'Szív',
  lasso: 'Körberajzolás',
}

type Mode = keyof typeof modes
type Drawing = HTMLCanvasElement

const widest = 0.43
/** Between two points of a drawn line, in pixels of the photo. */
const leastStep = 1.5
/** A smaller cut was a slip of the finger. */
const smallestCut = 2

export async function editPhoto(file: File, { body, signal, choosePhoto, pick }: PickerView): Promise<void> {
  const view = buildView()
  const preview = view.querySelector('canvas')!
  const status = view.querySelector<HTMLElement>('[role="status"]')!
  const add = view.querySelector<HTMLButtonElement>('.stickers-add')!
  let output: Drawing | null = null
  add.addEventListener('click', () => {
    // The second value limits tall pictures: 400 × 800 gives 0.235, while a square would give 0.47
    // and is held at 0.43.
    if (output) pick(sticker('Fotómatrica', output, Math.min(widest, (0.47 * output.width) / output.height)))
  })
  view.querySelector('.stickers-other')!.addEventListener('click', choosePhoto)
  body.append(view)

  // The view is already on the page while the photo opens. An abort also ends up as null here, so
  // it has to be told apart before a failure is reported.
  const photo = await photoCanvas(file, signal).catch(() => null)
  if (signal.aborted) return
  if (!photo) {
    status.textContent = 'Ezt a képet nem sikerült megnyitni. Válassz másik fotót.'
    return
  }
  let mode: Mode = 'original'
  // Holds a controller from the start, so that enter can abort whatever came before without asking
  // whether a cut is running.
  let cutting = new AbortController()
  // Both cuts are kept while the editor is open, so coming back to a mode shows its result at
  // once.
  let subject: Drawing | null = null
  let handCut: Drawing | null = null
  signal.addEventListener('abort', () => cutting.abort())
  const buttons = view.querySelector('.stickers-modes')!
  for (const [key, label] of Object.entries(modes)) {
    const button = build(html`<button type="button" data-mode="${key}">${label}</button>`)
    button.addEventListener('click', () => enter(key as Mode))
    buttons.append(button)
  }
  followLasso(preview, photo, {
    isOn: () => mode === 'lasso',
    // Shows the whole photo again and takes the result away, so nothing can be added while a line
    // is being drawn.
    begin: () => show(photo, null),
    end(line) {
      // A line that was lost, or that cuts out too little, leaves the former cut in place;
      // entering the mode again then shows it.
      handCut = (line && cutOrNull(() => cutAlong(photo, line), smallestCut)) ?? handCut
      enter('lasso')
    },
  })
  enter('original')

  // Setting the size also clears the canvas. The result is kept apart from the picture shown,
  // since the photo may be on view when there is nothing to add.
  function show(picture: Drawing, result: Drawing | null, words = ''): void {
    preview.width = picture.width
    preview.height = picture.height
    preview.getContext('2d')!.drawImage(picture, 0, 0)
    output = result
    add.disabled = !result
    status.textContent = words
  }

  function enter(next: Mode): void {
    // Comes first: a cut still running must not put its result over the mode chosen now. As
    // showSubject then returns without tidying up, the busy mark is removed here.
    cutting.abort()
    mode = next
    view.dataset.mode = mode
    view.ariaBusy = null
    for (const button of buttons.querySelectorAll<HTMLElement>('button'))
      button.ariaPressed = String(button.dataset.mode === mode)
    if (mode === 'subject') return void showSubject()
    if (mode === 'lasso') {
      const words = handCut ? 'Új kijelöléshez rajzold körbe ismét a témát.' : 'Rajzold körbe a fotón, amit kivágnál.'
      return show(handCut ?? photo!, handCut, words)
    }
    // A constant keeps the narrowed type inside the arrow function below, which the variable mode
    // would lose.
    const shape = mode
    const cut = cutOrNull(() => (shape === 'original' ? cropInk(photo!) : shapePhoto(photo!, shape)))
    const empty = shape === 'original' ? 'A fotó teljesen átlátszó.' : 'A kivágás teljesen átlátszó.'
    show(cut ?? photo!, cut, cut ? '' : empty)
  }

  async function showSubject(): Promise<void> {
    // A failed cut leaves subject null, so choosing the mode again makes another attempt.
    if (subject) return show(subject, subject)
    const job = (cutting = new AbortController())
    show(photo!, null, 'A téma kivágása…')
    view.ariaBusy = 'true'
    const cut = await cutSubject(photo!, job.signal).catch(() => null)
    // Another mode has taken over the preview, or the editor has closed.
    if (job.signal.aborted) return
    view.ariaBusy = null
    subject = cut
    show(cut ?? photo!, cut, cut ? '' : 'A témát kézzel is körberajzolhatod.')
  }
}

/**
 * Turns a failed cut and one that is too small into the same null. With a limit of 2, a strip of 2
 * × 50 is refused and 3 × 3 passes.
 */
function cutOrNull(cut: () => Drawing, moreThan = 0): Drawing | null {
  try {
    const drawing = cut()
    return Math.min(drawing.width, drawing.height) > moreThan ? drawing : null
  } catch {
    return null
  }
}

interface Lasso {
  isOn(): boolean
  begin(): void
  /** Null when the line was lost on the way, or is too short to enclose anything. */
  end(line: Path2D | null): void
}

/**
 * The points are non-null exactly while a line is being drawn, from the press until the pointer
 * capture is lost. The listeners stay for all modes and ask isOn.
 */
function followLasso(preview: Drawing, photo: Drawing, { isOn, begin, end }: Lasso): void {
  let points: { x: number; y: number }[] | null = null

  preview.addEventListener('pointerdown', (event) => {
    // A second press during a line, a further finger and any button but the main one are ignored.
    if (!isOn() || points || !event.isPrimary || event.button) return
    begin()
    // The line goes on when the pointer leaves the canvas, and the loss of this capture becomes
    // the one place where it ends.
    preview.setPointerCapture(event.pointerId)
    points = [pointOf(event)]
  })
  preview.addEventListener('pointermove', (event) => {
    if (!points || !event.isPrimary || !isOn()) return
    const point = pointOf(event)
    const last = points.at(-1)!
    // Measured from the last point kept, so slow movement still adds up: three moves of 0.6 pixels
    // one way keep the third, at 1.8.
    if (Math.hypot(point.x - last.x, point.y - last.y) < leastStep) return
    points.push(point)
    drawLine(preview, photo, lineThrough(points))
  })
  // Released or lost: after both the capture ends.
  let isReleased = false
  // Comes before the capture is lost. A cancelled pointer sends no pointerup, so its line ends as
  // null.
  preview.addEventListener('pointerup', ({ isPrimary }) => (isReleased = isPrimary))
  preview.addEventListener('lostpointercapture', ({ isPrimary }) => {
    // Another finger may touch the photo and leave it.
    if (!isPrimary) return
    const drawn = isReleased && points && points.length > 2 ? lineThrough(points) : null
    // If the mode changed during the line, the points are dropped without a word, so that end
    // doesn't lead back to the lasso.
    const wasDrawing = points && isOn()
    points = null
    isReleased = false
    if (wasDrawing) end(drawn)
  })

  /** The preview shows the whole photo in its middle. */
  function pointOf({ clientX, clientY }: PointerEvent) {
    const box = preview.getBoundingClientRect()
    const { left, top, width } = fitInside(photo, box.width, box.height)
    // From pixels of the page to pixels of the photo: a photo 960 wide shown at 320 has a scale of
    // 3, so 10 pixels from its edge become 30. Points beyond the edge are held at it.
    const scale = photo.width / width
    return {
      x: clamp((clientX - box.left - left) * scale, 0, photo.width),
      y: clamp((clientY - box.top - top) * scale, 0, photo.height),
    }
  }
}

/**
 * The first lineTo on an empty path just sets its start. The path is left open; clipping closes it
 * with a straight line from the last point to the first.
 */
function lineThrough(points: readonly { x: number; y: number }[]): Path2D {
  const line = new Path2D()
  for (const { x, y } of points) line.lineTo(x, y)
  return line
}

/**
 * Paints the photo over the former line and draws the new one whole. A white stroke on a wider
 * dark one shows up on light and dark photos alike.
 */
function drawLine(preview: Drawing, photo: Drawing, line: Path2D): void {
  const surface = preview.getContext('2d')!
  // Grows with the photo, because the preview is scaled to fit: a longer side of 960 gives 8, and
  // the white stroke 3.68.
  const width = Math.max(3, longerSide(photo) / 120)
  surface.drawImage(photo, 0, 0)
  Object.assign(surface, { lineCap: 'round', lineJoin: 'round', lineWidth: width, strokeStyle: '#282331' })
  surface.stroke(line)
  Object.assign(surface, { lineWidth: 0.46 * width, strokeStyle: '#fff' })
  surface.stroke(line)
}

/**
 * The group of modes starts empty and is filled once the photo is open, so no mode can be entered
 * before that.
 */
const buildView = (): HTMLElement =>
  build(html`
    <div class="stickers-cut">
      <canvas role="img" aria-label="A fotómatrica előnézete" data-sticker-photo-preview></canvas>
      <div class="stickers-modes" role="group"></div>
      <p class="stickers-status" role="status">Fotó megnyitása…</p>
      <div class="stickers-actions">
        <button type="button" class="stickers-other">Másik fotó</button>
        <button type="button" class="stickers-add" disabled>Hozzáadás</button>
      </div>
    </div>
  `)
