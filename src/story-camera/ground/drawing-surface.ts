/** Drawing surfaces, and pictures that fill them. */
import { mediaSize } from './media-size.ts'

export type Surface = CanvasRenderingContext2D

/** What can be drawn through an effect. */
export type Picture = HTMLVideoElement | HTMLImageElement | HTMLCanvasElement | OffscreenCanvas | ImageBitmap

export function makeSurface(width: number, height: number, settings?: CanvasRenderingContext2DSettings): Surface {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  return canvas.getContext('2d', settings)!
}

/** Width and height of a picture as it is now; zeros while a video has no frame. */
export function pictureSize(picture: Picture): [number, number] {
  const isEmpty = picture instanceof HTMLVideoElement && picture.readyState < picture.HAVE_CURRENT_DATA
  return isEmpty ? [0, 0] : mediaSize(picture)
}

/** Draws the middle of a picture so that it fills the rectangle from (0, 0). */
export function drawCover(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  source: CanvasImageSource,
  width: number,
  height: number,
  sourceWidth: number,
  sourceHeight: number,
): void {
  const scale = Math.max(width / sourceWidth, height / sourceHeight)
  const cutWidth = width / scale
  const cutHeight = height / scale
  const x = (sourceWidth - cutWidth) / 2
  const y = (sourceHeight - cutHeight) / 2
  context.drawImage(source, x, y, cutWidth, cutHeight, 0, 0, width, height)
}

/** Covers a whole surface with one colour or gradient in a compositing mode. */
export function tint(surface: Surface, mode: GlobalCompositeOperation, style: string | CanvasGradient): void {
  surface.globalCompositeOperation = mode
  surface.fillStyle = style
  surface.fillRect(0, 0, surface.canvas.width, surface.canvas.height)
  surface.globalCompositeOperation = 'source-over'
}
