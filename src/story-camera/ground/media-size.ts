/** Measures of pictures and videos, and of what fits into what. */

type Sized = HTMLVideoElement | HTMLImageElement | { width: number; height: number }

/** Width and height of what an element shows, 0 while they aren't known. */
export function mediaSize(source: Sized): [width: number, height: number] {
  if (source instanceof HTMLVideoElement) return [source.videoWidth, source.videoHeight]
  if (source instanceof HTMLImageElement) return [source.naturalWidth, source.naturalHeight]
  return [source.width, source.height]
}

export const longerSide = (source: Sized): number => Math.max(...mediaSize(source))

/** A drawing surface with the shape of the source, not longer than the limit and never enlarged. */
export function scaledCanvas(source: Sized, limit: number): HTMLCanvasElement {
  const ratio = Math.min(1, limit / Math.max(1, longerSide(source)))
  const canvas = document.createElement('canvas')
  const [width, height] = mediaSize(source)
  canvas.width = Math.max(1, Math.round(width * ratio))
  canvas.height = Math.max(1, Math.round(height * ratio))
  return canvas
}

/** The largest box of the source's shape that fits, in the middle. */
export function fitInside(source: Sized, width: number, height: number) {
  const [mediaWidth, mediaHeight] = mediaSize(source)
  const scale = Math.min(width / mediaWidth, height / mediaHeight)
  const fitted = { width: mediaWidth * scale, height: mediaHeight * scale }
  return { left: (width - fitted.width) / 2, top: (height - fitted.height) / 2, ...fitted }
}
