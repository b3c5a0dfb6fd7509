/** The element that shows a story's picture or video. */
import { guard } from '../../core/guard.ts'

export type StoryMedia = HTMLImageElement | HTMLVideoElement

/** Its own width and height in pixels; 0 until they are known. */
export const mediaSize = (media: StoryMedia): [width: number, height: number] =>
  media instanceof HTMLVideoElement ? [media.videoWidth, media.videoHeight] : [media.naturalWidth, media.naturalHeight]

const thumbnailSide = 288
const thumbnailGround = '#202124'

/** A small still of what it shows; nothing when it can't be drawn, or not yet. */
export function kvdChatStoryCaptureThumbnail(
  media: StoryMedia | ImageBitmap,
  isVideo: boolean,
): Promise<Blob | null> | undefined {
  const [width, height] = media instanceof ImageBitmap ? [media.width, media.height] : mediaSize(media)
  if (!width || !height) return undefined
  if (isVideo && (media as HTMLVideoElement).readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return undefined
  const scale = Math.min(1, thumbnailSide / Math.max(width, height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.fillStyle = thumbnailGround
  context.fillRect(0, 0, canvas.width, canvas.height)
  return guard(() => {
    context.drawImage(media, 0, 0, canvas.width, canvas.height)
    return new Promise((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.83))
  })
}
