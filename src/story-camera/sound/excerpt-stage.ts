/** The story behind the excerpt editor, dimmed, with the music's sticker as it will stand there. */
import { fitInside, mediaSize } from '../ground/media-size.ts'
import type { StageSource, StoryLayerSpec } from '../story-layer.ts'
import type { PaintStory } from './sound-panel.ts'

const longestSide = 1000

interface StagePicture {
  media: StageSource | null
  sticker: StoryLayerSpec | null
  drawPreview?: PaintStory
  /** In milliseconds. */
  elapsed: number
}

/** `button` lies exactly over the sticker: a press on it changes the cover. */
export function paintStage(canvas: HTMLCanvasElement, button: HTMLElement, picture: StagePicture): void {
  const { clientWidth, clientHeight } = canvas
  // Before the canvas is laid out it has no size, and the scale below would divide by zero.
  if (!clientWidth || !clientHeight) return
  // A canvas of 400 by 800 at a density of 3 gets a scale of 1.25, so it is painted at 500 by
  // 1000.
  const scale = Math.min(devicePixelRatio || 1, 2, longestSide / Math.max(clientWidth, clientHeight))
  const width = Math.max(1, Math.round(clientWidth * scale))
  const height = Math.max(1, Math.round(clientHeight * scale))
  // Setting a canvas's size clears it and resets its state, even if the size is the same, so it is
  // done only on a change.
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const surface = canvas.getContext('2d')!
  const { media, sticker, drawPreview, elapsed } = picture
  const hasSize = media && mediaSize(media)[0] > 0
  const fit = hasSize ? fitInside(media, width, height) : { left: 0, top: 0, width, height }
  const time = media instanceof HTMLVideoElement ? media.currentTime * 1000 : elapsed

  if (drawPreview) drawPreview(canvas, time, media ?? undefined)
  else {
    surface.fillStyle = '#000'
    surface.fillRect(0, 0, width, height)
    if (hasSize && hasPicture(media)) surface.drawImage(media, fit.left, fit.top, fit.width, fit.height)
  }
  // Laid over the story but under the sticker, which keeps its full brightness.
  surface.fillStyle = 'rgb(0 0 0 / 0.3)'
  surface.fillRect(0, 0, width, height)
  if (!sticker) return

  const { art, x = 0.5, y = 0.5, scale: size = 1, angle = 0 } = sticker
  const [artWidth, artHeight] = mediaSize(art)
  // `sticker.width` is a share of the story's width, not of the canvas. At 500 pixels, a width of
  // 0.5 and a size of 1.2 give 300; art of 600 by 200 is then 100 high.
  const stickerWidth = fit.width * sticker.width * size
  const stickerHeight = (stickerWidth * artHeight) / artWidth
  const left = fit.left + fit.width * x
  const top = fit.top + fit.height * y
  surface.save()
  surface.translate(left, top)
  surface.rotate(angle)
  surface.drawImage(art, -stickerWidth / 2, -stickerHeight / 2, stickerWidth, stickerHeight)
  surface.restore()
  // Shares of the canvas hold at any pixel density. `left` and `top` are the sticker's middle and
  // not its corner, so the button has to be centred on that point.
  Object.assign(button.style, {
    left: percent(left / width),
    top: percent(top / height),
    width: percent(stickerWidth / width),
    height: percent(stickerHeight / height),
    rotate: `${angle}rad`,
  })
}

/**
 * A video has no frame to draw before this state, and the black ground shows until then.
 */
const hasPicture = (media: StageSource): boolean =>
  !(media instanceof HTMLVideoElement) || media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA

export const percent = (part: number): string => `${100 * part}%`
