/** Shapes cut out of a photo. */
import heart from '../../../art/stickers/photo-heart.svg'
import { drawCover, makeSurface } from '../ground/drawing-surface.ts'
import { loadPicture } from '../ground/load-picture.ts'
import { longerSide, scaledCanvas } from '../ground/media-size.ts'
import { fileAddress } from '../module-folder.ts'
import { cropInk } from './sticker-art.ts'

const longestPhoto = 960
const largestShape = 760

/** The photo at the size at which it is worked on. Fails when it can't be opened, or isn't wanted any more. */
export async function photoCanvas(file: Blob, signal: AbortSignal): Promise<HTMLCanvasElement> {
  const picture = await loadPicture(file)
  signal.throwIfAborted()
  const canvas = scaledCanvas(picture, longestPhoto)
  canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas
}

export function shapePhoto(photo: HTMLCanvasElement, shape: 'circle' | 'heart'): HTMLCanvasElement {
  const side = Math.min(photo.width, photo.height, largestShape)
  const surface = makeSurface(side, side)
  const outline = new Path2D()
  if (shape === 'circle') outline.arc(64, 64, 63.8, 0, 2 * Math.PI)
  else outline.addPath(new Path2D(/ d="([^"]+)"/.exec(heart)![1]))
  surface.scale(side / 128, side / 128)
  surface.clip(outline)
  drawCover(surface, photo, 128, 128, photo.width, photo.height)
  return cropInk(surface.canvas)
}

/** The photo inside a drawn line. */
export function cutAlong(photo: HTMLCanvasElement, line: Path2D): HTMLCanvasElement {
  const surface = makeSurface(photo.width, photo.height)
  surface.clip(line)
  surface.drawImage(photo, 0, 0)
  return cropInk(surface.canvas)
}

const workSide = 512
const patienceMs = 45_000

/** The photo without its background, as a worker finds it. Fails when there is no clear subject. */
export async function cutSubject(photo: HTMLCanvasElement, signal: AbortSignal): Promise<HTMLCanvasElement> {
  const address = fileAddress('../sticker-model-4/worker')
  if (signal.aborted || new URL(address).origin !== location.origin) throw new Error('cutout-unavailable')
  const work = makeSurface(workSide, workSide, { willReadFrequently: true })
  const scale = workSide / longerSide(photo)
  const w = Math.max(1, Math.round(photo.width * scale))
  const h = Math.max(1, Math.round(photo.height * scale))
  const bounds = { w, h, x: (workSide - w) >> 1, y: (workSide - h) >> 1 }
  work.fillStyle = '#777'
  work.fillRect(0, 0, workSide, workSide)
  work.drawImage(photo, bounds.x, bounds.y, w, h)
  const pixels = work.getImageData(0, 0, workSide, workSide)
  const alpha = await askWorker(address, { id: 1, rgba: pixels.data.buffer, bounds, point: null }, signal)

  const mask = new ImageData(workSide, workSide)
  for (let at = 0; at < alpha.length; at++) mask.data[4 * at + 3] = alpha[at]!
  work.putImageData(mask, 0, 0)
  const surface = makeSurface(photo.width, photo.height)
  surface.drawImage(photo, 0, 0)
  surface.globalCompositeOperation = 'destination-in'
  surface.drawImage(work.canvas, bounds.x, bounds.y, w, h, 0, 0, photo.width, photo.height)
  return cropInk(surface.canvas)
}

export interface CutoutRequest {
  id: number
  /** 512 × 512 pixels, which the worker takes over. */
  rgba: ArrayBufferLike
  /** The photo's place among them. */
  bounds: { w: number; h: number; x: number; y: number }
  point: null
}

/** Opacities of the pixels, from 0 for the background to 255. */
export interface CutoutReply {
  id: number
  alpha: ArrayLike<number>
}

/** One worker for one photo: whatever happens, it is gone afterwards. */
async function askWorker(address: string, request: CutoutRequest, signal: AbortSignal): Promise<ArrayLike<number>> {
  const worker = new Worker(address)
  const end = new AbortController()
  try {
    return await new Promise((resolve, reject) => {
      const fail = (reason: string) => () => reject(new Error(reason))
      const timer = setTimeout(fail('cutout-timeout'), patienceMs)
      end.signal.addEventListener('abort', () => clearTimeout(timer))
      signal.addEventListener('abort', () => reject(signal.reason), end)
      worker.addEventListener('error', (event) => {
        // A photo without a clear subject is no failure of ours.
        event.preventDefault()
        reject(new Error('cutout-unavailable'))
      })
      worker.addEventListener('message', ({ data }: MessageEvent<CutoutReply>) => {
        if (data?.id !== request.id) return
        if (data.alpha?.length === workSide * workSide) resolve(data.alpha)
        else reject(new Error('cutout-empty'))
      })
      worker.postMessage(request, [request.rgba as ArrayBuffer])
    })
  } finally {
    end.abort()
    worker.terminate()
  }
}
