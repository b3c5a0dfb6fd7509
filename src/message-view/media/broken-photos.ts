/**
 * Photos and stickers that did not load. A sign stands in their place until they are loaded again: when the network or
 * the page returns, and when their conversation opens.
 */
import { atMostEvery } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import { followNetwork } from '../../core/wire/network.ts'

const photos = '.kvdPelorixFileImage, .kvdPelorixMediaGroupImg, .kvdChatStickerImage'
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
  for (const photo of page.log.querySelectorAll<HTMLImageElement>(photos)) {
    if (photo.complete && !photo.naturalWidth) photo.setAttribute('src', photo.getAttribute('src')!)
  }
}
