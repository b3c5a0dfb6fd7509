/** The picture of a story that covers a face in the rail, or fills the member's own card. */
import { guardAsync } from '../../core/guard.ts'
import { html, noMarkup, type Markup } from '../../core/text.ts'
import { followNetwork } from '../../core/wire/network.ts'
import { kvdChatStoryCaptureThumbnail } from '../lists/story-media.ts'
import { isDeviceStory, kvdChatStoryMediaPath, type Story } from '../lists/story-model.ts'

const coverClass = 'kvdChatStoryThumbnail'
/** Not seen before it stands still. */
const movingClass = 'is-moving'

/**
 * Nothing for a story that has none. The place where covers stand has to be given to `watchCovers`. Whole photos for all
 * faces would keep a slow line busy for a minute; on the card a small still would be a blur.
 */
export function kvdStoryCoverImage187(story: Story, place: 'face' | 'card' = 'face'): Markup {
  const isWhole = place === 'card' && story.kind === 'image'
  const onServer = kvdChatStoryMediaPath(story) + (isWhole ? '' : '&poster=1')
  const address = isDeviceStory(story) ? addressOnDevice(story) : onServer
  if (!address) return noMarkup
  return html`<img
    class="${coverClass} ${mayMove(story) && movingClass}"
    src="${address}"
    alt=""
    loading="lazy"
    decoding="async"
    aria-hidden="true"
  />`
}

/** Of photos none does; a GIF on the home page would keep every device busy that shows it. */
function mayMove({ kind, file, thumbnail, file_mime }: Story): boolean {
  const type = (thumbnail?.size ? thumbnail : file)?.type ?? file_mime
  return kind === 'image' && type !== undefined && type !== 'image/jpeg'
}

function addressOnDevice({ kind, file, thumbnail }: Story): string {
  const still = thumbnail?.size ? thumbnail : kind === 'image' ? file : undefined
  return still?.type.startsWith('image/') ? URL.createObjectURL(still) : ''
}

/**
 * A cover that doesn't load leaves the face below it until the network is back; one that has loaded needs its address no
 * more.
 */
export function watchCovers(place: HTMLElement): void {
  for (const end of ['load', 'error']) {
    place.addEventListener(end, ({ target }) => target instanceof HTMLImageElement && settle(target, end), true)
  }
  followNetwork({ reached: (wasOffline) => wasOffline && loadCoversAgain() })
}

/** Covers that did not load, by what keeps their places. */
let missing: [place: Comment, image: HTMLImageElement][] = []

function takeAway(image: HTMLImageElement): void {
  const place = new Comment()
  image.replaceWith(place)
  missing = missing.filter(([{ isConnected }]) => isConnected)
  missing.push([place, image])
}

function loadCoversAgain(): void {
  const covers = missing
  missing = []
  for (const [place, image] of covers) {
    image.src = image.getAttribute('src')!
    place.replaceWith(image)
  }
}

function settle(image: HTMLImageElement, end: string): void {
  if (!image.classList.contains(coverClass)) return
  if (end === 'error') takeAway(image)
  else if (image.classList.contains(movingClass)) void guardAsync(() => standStill(image))
  if (image.src.startsWith('blob:')) URL.revokeObjectURL(image.src)
}

/** The file is decoded beside the page: drawn from its element, a large one would hold everything for a second. */
async function standStill(image: HTMLImageElement): Promise<void> {
  const file = await fetch(image.src)
  const picture = await createImageBitmap(await file.blob())
  const still = await kvdChatStoryCaptureThumbnail(picture, false)
  picture.close()
  if (!still || !image.isConnected) return image.remove()
  image.classList.remove(movingClass)
  image.src = URL.createObjectURL(still)
}
