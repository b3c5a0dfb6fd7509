/**
 * Photos, stickers, gifts and pictures of links that did not load. A sign or nothing stands in their place until they
 * are loaded again: when the network or the page returns, and when their conversation opens.
 */
import { atMostEvery } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import { followNetwork } from '../../core/wire/network.ts'

const photos =
  '.kvdPelorixFileImage, .kvdPelorixMediaGroupImg, .kvdChatStickerImage, .kvdPelorixPreviewThumb, ' +
  '.kvdQxGiftMini img, .kvdQxGiftMini image'
const betweenTriesMs = 5000

export function installBrokenPhotos(): void {
  const mark = ({ type, target }: Event) => {
    if (target instanceof Element && target.matches(photos)) target.classList.toggle('is-broken', type === 'error')
  }
  // Neither event bubbles, but both can be caught on their way down.
  for (const outcome of ['error', 'load']) page.log.addEventListener(outcome, mark, true)
  followNetwork({ reached: (wasOffline) => wasOffline && loadPhotosAgain() })
}

const mayTry = atMostEvery(betweenTriesMs)

/** For a page that is back: several events tell of one return. */
export function wakePhotos(): void {
  if (mayTry()) loadPhotosAgain()
}

/** One that failed while its conversation was left has told nobody. */
export function loadPhotosAgain(): void {
  for (const photo of page.log.querySelectorAll<HTMLImageElement & SVGImageElement>(photos)) {
    // Gifts that are cut out of a photo are drawings, which say nothing of how they have loaded.
    const isDrawing = photo.localName === 'image'
    const address = isDrawing ? 'href' : 'src'
    const hasFailed = isDrawing ? photo.matches('.is-broken') : photo.complete && !photo.naturalWidth
    if (hasFailed) photo.setAttribute(address, photo.getAttribute(address)!)
  }
}
