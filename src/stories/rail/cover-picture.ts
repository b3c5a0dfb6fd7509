/** The picture of a story that covers a face in the rail, or fills the member's own card. */
import { html, noMarkup, type Markup } from '../../core/text.ts'
import { isDeviceStory, kvdChatStoryMediaPath, type Story } from '../lists/story-model.ts'

const coverClass = 'kvdChatStoryThumbnail'

/** Nothing for a story that has none. The place where covers stand has to be given to `watchCovers`. */
export function kvdStoryCoverImage187(story: Story): Markup {
  const address = isDeviceStory(story) ? addressOnDevice(story) : addressOnServer(story)
  if (!address) return noMarkup
  return html`<img class="${coverClass}" src="${address}" alt="" loading="lazy" decoding="async" aria-hidden="true" />`
}

const addressOnServer = (story: Story): string =>
  kvdChatStoryMediaPath(story) + (story.kind === 'video' ? '&poster=1' : '')

function addressOnDevice({ kind, file, thumbnail }: Story): string {
  const still = thumbnail?.size ? thumbnail : kind === 'image' ? file : undefined
  return still?.type.startsWith('image/') ? URL.createObjectURL(still) : ''
}

/** A cover that doesn't load leaves the face below it; one that has loaded needs its address no more. */
export function watchCovers(place: HTMLElement): void {
  for (const end of ['load', 'error']) {
    place.addEventListener(end, ({ target }) => target instanceof HTMLImageElement && settle(target, end), true)
  }
}

function settle(image: HTMLImageElement, end: string): void {
  if (!image.classList.contains(coverClass)) return
  if (image.src.startsWith('blob:')) URL.revokeObjectURL(image.src)
  if (end === 'error') image.remove()
}
