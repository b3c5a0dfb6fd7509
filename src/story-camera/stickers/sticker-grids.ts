/** The moving stickers and the emoji. */
import { build, html } from '../../core/text.ts'
import { makeSurface } from '../ground/drawing-surface.ts'
import { motions, motionSticker } from './moving-stickers.ts'
import { emojiArt, sticker } from './sticker-art.ts'
import { addGrid, addTile, type PickerView } from './sticker-view.ts'

const previewSide = 192
const repaintMs = 80

export function fillMotions({ body, signal, pick }: PickerView): void {
  const grid = addGrid(body, 3)
  // One start for all previews, so they run on the same clock however late each one is ready.
  const begun = performance.now()
  // Read once as the view opens. With reduced motion each preview is painted a single time, at
  // moment 0.
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  // Nothing waits here: `add` puts its tile in the grid before its first `await`, so the tiles
  // keep the order of `motions` whichever sticker is ready first.
  for (const [key, label] of Object.entries(motions)) void add(key as keyof typeof motions, label)

  async function add(key: keyof typeof motions, label: string): Promise<void> {
    const preview = makeSurface(previewSide, previewSide)
    const making = motionSticker(key, label)
    // The tile and the preview share one promise. A tap before the sticker is ready is kept and
    // picks it as soon as it is.
    addTile(grid, label, preview.canvas, () => void making.then(pick))
    const { draw } = await making
    const paint = () => {
      // A hidden page skips the painting but keeps the timer, so the preview goes on by itself
      // when the page is seen again.
      if (document.hidden) return
      preview.clearRect(0, 0, previewSide, previewSide)
      draw(preview, 0, 0, previewSide, previewSide, isCalm ? 0 : performance.now() - begun)
    }
    paint()
    // The view may have gone during the `await`. Its abort event would then be over, and a timer
    // started now would never be cleared.
    if (isCalm || signal.aborted) return
    const timer = setInterval(paint, repaintMs)
    signal.addEventListener('abort', () => clearInterval(timer))
  }
}

const emoji = {
  Arcok: {
    '😀': 'Vidám',
    '🥰': 'Szerelmes',
    '😂': 'Könnyes nevetés',
    '😘': 'Puszi',
    '😎': 'Menő',
    '🥹': 'Meghatott',
    '🤩': 'Elragadtatott',
    '🤭': 'Kuncogás',
    '😇': 'Angyal',
    '🥳': 'Bulizás',
    '😴': 'Álmos',
    '🤯': 'Ledöbbent',
  },
  'Szívek és kezek': {
    '❤️': 'Piros szív',
    '🩷': 'Rózsaszín szív',
    '💜': 'Lila szív',
    '💔': 'Tört szív',
    '🫶': 'Szív kézzel',
    '👏': 'Taps',
    '🙌': 'Éljen',
    '✌️': 'Béke',
  },
  Díszek: {
    '✨': 'Szikrák',
    '🌈': 'Szivárvány emoji',
    '🔥': 'Tűz',
    '🎉': 'Ünnep',
    '🌻': 'Napraforgó',
    '🌙': 'Hold',
    '⚡': 'Villám',
    '🦋': 'Pillangó',
    '🎧': 'Fejhallgató',
    '🎶': 'Hangjegyek',
    '🪩': 'Diszkógömb',
    '📸': 'Fényképezőgép',
  },
}

export function fillEmoji({ body, pick }: PickerView): void {
  for (const [title, group] of Object.entries(emoji)) {
    body.append(build(html`<h3>${title}</h3>`))
    const grid = addGrid(body, 5)
    for (const [sign, label] of Object.entries(group)) {
      const content = html`<span class="stickers-emoji">${sign}</span>`
      // The grid shows the emoji as text; the canvas is drawn only for the one that is tapped.
      addTile(grid, label, content, () => pick(sticker(label, emojiArt(sign))))
    }
  }
}
