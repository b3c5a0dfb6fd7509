/**
 * On a slow line photos come a few at a time, in the order in which they were asked for. The service worker hears here
 * which ones the member looks at: those come first.
 */
import { tellServiceWorker } from '../../core/wire/service-worker.ts'
import { followLogScroll } from '../log/member-scroll.ts'
import { rowsOnScreen } from '../rows/row-lookup.ts'

export function installPhotosInSight(): void {
  followLogScroll({ rests: () => bringFirst(...rowsOnScreen()) })
}

/** The photos in these elements. */
export function bringFirst(...places: HTMLElement[]): void {
  const photos = places.flatMap((place) => [...place.querySelectorAll('img')])
  const urls = photos.filter(({ complete }) => !complete).map(({ src }) => src)
  if (urls.length) tellServiceWorker({ type: 'KVD_QXCHAT_PHOTOS_IN_SIGHT', urls })
}
