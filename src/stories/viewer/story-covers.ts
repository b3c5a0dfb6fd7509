/** The stills that stand for stories in the archive. */
import { isDeviceStory, kvdChatStoryMediaPath, type Story } from '../lists/story-model.ts'

/** Where the sheet lets it cover its avatar or tile. */
const mark = 'kvdChatStoryThumbnail'
/** Past the first frame, which is often black. */
const previewMoment = '#t=0.15'

/** A still of the story, or a silent video that shows one. Addresses of device stories are made once, in the given map. */
export function kvdChatStoryThumbnail(
  story: Story,
  urls: Map<string, string>,
  archived = false,
): HTMLImageElement | HTMLVideoElement {
  if (isDeviceStory(story)) {
    const still = story.thumbnail?.size ? story.thumbnail : undefined
    const address = urlOf(story.id, still ?? story.file, urls)
    return still || story.kind === 'image' ? lazyImage(address) : preview(address + previewMoment, archived)
  }
  const media = kvdChatStoryMediaPath(story, archived)
  // Its tile is too large for a small still.
  if (story.kind === 'image') return lazyImage(media)
  const image = lazyImage(`${media}&poster=1`)
  image.onerror = () => image.replaceWith(preview(media + previewMoment))
  return image
}

export function kvdChatStoryPruneThumbnailUrls(urls: Map<string, string>, keep: ReadonlySet<string> = new Set()): void {
  for (const [id, url] of urls) {
    if (keep.has(id)) continue
    URL.revokeObjectURL(url)
    urls.delete(id)
  }
}

function urlOf(id: string, still: Blob, urls: Map<string, string>): string {
  const url = urls.get(id) ?? URL.createObjectURL(still)
  urls.set(id, url)
  return url
}

/** One that can't be loaded leaves what it covered. */
function lazyImage(address: string): HTMLImageElement {
  const image = new Image()
  image.className = mark
  image.alt = ''
  image.decoding = 'async'
  image.loading = 'lazy'
  image.ariaHidden = 'true'
  image.onerror = () => image.remove()
  image.src = address
  return image
}

/** In the archive a video waits for its tile to come on screen. */
function preview(address: string, waits = false): HTMLVideoElement {
  const video = document.createElement('video')
  video.className = mark
  video.muted = true
  video.playsInline = true
  video.preload = 'auto'
  video.ariaHidden = 'true'
  video.onerror = () => video.remove()
  if (waits) video.dataset.storyPreviewSrc = address
  else video.src = address
  return video
}
