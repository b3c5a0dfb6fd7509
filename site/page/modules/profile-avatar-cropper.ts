/**
 * Cuts a member's face out of a picture. A bundle of its own, which the chat loads when the first picture is picked. The
 * canvas shows at every moment what will be sent: a square of the picture, of which others see the circle.
 */
import type { AvatarCropper } from '../../../src/account/profile-picture.ts'
import { publish } from '../../../src/core/page.ts'
import { build, html } from '../../../src/core/text.ts'

/** In px, of the finished picture. */
const size = 512
const quality = 0.9
const closest = 5
/** Share of the square by which a key moves it. */
const keyStep = 0.04

const arrows: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-keyStep, 0],
  ArrowRight: [keyStep, 0],
  ArrowUp: [0, -keyStep],
  ArrowDown: [0, keyStep],
}

publish('KVDProfileAvatarCropper', { crop } satisfies AvatarCropper)

async function crop(file: File): Promise<{ blob: Blob; name: string } | null> {
  const picture = await createImageBitmap(file)
  const dialog = build<HTMLDialogElement>(markup)
  const canvas = dialog.querySelector('canvas')!
  try {
    followHands(dialog, canvas, picture)
    document.body.append(dialog)
    dialog.showModal()
    const isDone = await new Promise((resolve) => {
      dialog.addEventListener('close', () => resolve(dialog.returnValue === 'done'))
    })
    if (!isDone) return null
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', quality))
    if (!blob) throw new Error('The picture could not be written')
    return { blob, name: 'avatar.jpg' }
  } finally {
    dialog.remove()
    picture.close()
  }
}

const markup = html`<dialog class="avatarCropper" aria-label="Profilkép igazítása">
  <form method="dialog">
    <strong>Profilkép igazítása</strong>
    <canvas width="${size}" height="${size}" tabindex="0" role="img" aria-label="A kép a nyilakkal mozgatható"></canvas>
    <input type="range" min="1" max="${closest}" step="0.01" value="1" aria-label="Nagyítás" />
    <div>
      <button class="answer">Mégse</button>
      <button class="answer primary" value="done">Kész</button>
    </div>
  </form>
</dialog>`

function followHands(dialog: HTMLElement, canvas: HTMLCanvasElement, picture: ImageBitmap): void {
  const slider = dialog.querySelector('input')!
  const drawing = canvas.getContext('2d')!
  drawing.imageSmoothingQuality = 'high'
  const shorter = Math.min(picture.width, picture.height)
  const middle = { x: picture.width / 2, y: picture.height / 2 }

  /** Moves the square by shares of itself and never beyond the picture. */
  function show(right = 0, down = 0): void {
    const side = shorter / Number(slider.value)
    middle.x = Math.min(Math.max(middle.x + right * side, side / 2), picture.width - side / 2)
    middle.y = Math.min(Math.max(middle.y + down * side, side / 2), picture.height - side / 2)
    // What is see-through would turn black.
    drawing.fillStyle = '#fff'
    drawing.fillRect(0, 0, size, size)
    drawing.drawImage(picture, middle.x - side / 2, middle.y - side / 2, side, side, 0, 0, size, size)
  }

  function zoom(factor: number): void {
    slider.value = String(Number(slider.value) * factor)
    show()
  }

  const fingers = new Map<number, PointerEvent>()
  const apart = () => {
    const [one, other] = [...fingers.values()]
    return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0
  }
  canvas.addEventListener('pointerdown', (event) => {
    canvas.setPointerCapture(event.pointerId)
    fingers.set(event.pointerId, event)
  })
  canvas.addEventListener('pointermove', (event) => {
    const before = fingers.get(event.pointerId)
    if (!before) return
    const distance = apart()
    fingers.set(event.pointerId, event)
    const share = canvas.clientWidth * fingers.size
    show((before.clientX - event.clientX) / share, (before.clientY - event.clientY) / share)
    if (distance) zoom(apart() / distance)
  })
  for (const end of ['pointerup', 'pointercancel'] as const) {
    canvas.addEventListener(end, ({ pointerId }) => fingers.delete(pointerId))
  }
  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      zoom(Math.exp(-event.deltaY / 500))
    },
    { passive: false },
  )
  slider.addEventListener('input', () => show())
  // What lies below the dialog listens to the same keys.
  dialog.addEventListener('keydown', (event) => {
    event.stopPropagation()
    const step = event.target === canvas && arrows[event.key]
    if (!step) return
    event.preventDefault()
    show(...step)
  })
  show()
}
