/**
 * A picture or a video of the phone as the page's galleries get it: a small JPEG in Base64, "" for what can't be read,
 * and a video's length.
 */
import { drawCover, makeSurface } from '../../src/story-camera/ground/drawing-surface.ts'

const longest = 87_384

interface SmallPicture {
  jpeg: string
  durationMs?: number
}

export async function smallPicture(file: File, width: number): Promise<SmallPicture> {
  if (!file.type.startsWith('video/')) {
    const picture = await createImageBitmap(file).catch(() => null)
    return { jpeg: picture ? encode(picture, width) : '' }
  }
  const video = document.createElement('video')
  const address = URL.createObjectURL(file)
  try {
    const hasPicture = await load(video, address)
    const seconds = Number.isFinite(video.duration) ? video.duration : 0
    return { jpeg: hasPicture ? encode(await createImageBitmap(video), width) : '', durationMs: seconds * 1000 }
  } finally {
    URL.revokeObjectURL(address)
  }
}

function load(video: HTMLVideoElement, address: string): Promise<boolean> {
  return new Promise((resolve) => {
    video.onloadeddata = () => resolve(true)
    video.onerror = () => resolve(false)
    video.muted = true
    video.preload = 'auto'
    video.src = address
  })
}

/** Fills a tile that is higher than wide. */
function encode(picture: ImageBitmap, width: number): string {
  const height = Math.round((width * 4) / 3)
  const surface = makeSurface(width, height)
  drawCover(surface, picture, width, height, picture.width, picture.height)
  for (let quality = 0.8; quality > 0.1; quality -= 0.15) {
    const jpeg = surface.canvas.toDataURL('image/jpeg', quality).split(',')[1]!
    if (jpeg.length <= longest) return jpeg
  }
  return ''
}
