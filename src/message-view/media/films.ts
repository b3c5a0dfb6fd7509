/**
 * What holds for the films of others wherever they play: none is shown that no device can bear, and whoever hears one
 * hears nothing else.
 */
import { playAlone } from './voice-card.ts'

/** A film of a few megabytes may need gigabytes to be shown. */
const longestSide = 8192
const longestShortSide = 4320

export const filmTooLarge = 'Ez a videó túl nagy felbontású, ezért nem játszható le.'

export function isTooLargeFilm({ videoWidth, videoHeight }: HTMLVideoElement): boolean {
  const sides = [videoWidth, videoHeight]
  return Math.max(...sides) > longestSide || Math.min(...sides) > longestShortSide
}

/** For a film that has yet to load. `refused`: it was too large, and is gone from its player. */
export function watchFilm(film: HTMLVideoElement, refused: () => void): void {
  const look = (event: Event) => {
    if (!isTooLargeFilm(film)) return
    event.stopImmediatePropagation()
    letFilmGo(film)
    refused()
  }
  // It may also grow while it plays.
  for (const event of ['resize', 'loadedmetadata']) film.addEventListener(event, look)
  const beHeard = () => film.paused || film.muted || playAlone(film)
  for (const event of ['play', 'volumechange']) film.addEventListener(event, beHeard)
}

/** Without this a film would go on loading, unseen. */
export function letFilmGo(film: HTMLVideoElement): void {
  film.pause()
  film.removeAttribute('src')
  film.load()
}
