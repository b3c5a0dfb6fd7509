/** Makes the picture by which members know a film before they play it. */
import { wait } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { isTooLargeFilm } from '../../message-view/media/films.ts'

/** The first frames are often black. */
const atSecond = 0.5
const longestSide = 640
/** A film that this browser can't play goes without one. */
const longestWaitMs = 4000

export async function stillOf(file: File): Promise<Blob | null> {
  if (!file.type.startsWith('video/')) return null
  const film = document.createElement('video')
  Object.assign(film, { muted: true, playsInline: true, preload: 'auto', src: URL.createObjectURL(file) })
  const still = await guardAsync(() => Promise.race([draw(film), wait(longestWaitMs)]))
  URL.revokeObjectURL(film.src)
  film.removeAttribute('src')
  film.load()
  return still ?? null
}

async function draw(film: HTMLVideoElement): Promise<Blob | null> {
  const isShown = await new Promise<boolean>((done) => {
    // iPhones load no more until somebody plays the film, or moves in it.
    film.onloadedmetadata = () => {
      if (isTooLargeFilm(film)) done(false)
      else film.currentTime = Math.min(atSecond, film.duration / 2)
    }
    film.onseeked = () => done(true)
    film.onerror = () => done(false)
  })
  if (!isShown || !film.videoWidth) return null
  const scale = Math.min(1, longestSide / Math.max(film.videoWidth, film.videoHeight))
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(film.videoWidth * scale)
  canvas.height = Math.round(film.videoHeight * scale)
  canvas.getContext('2d')!.drawImage(film, 0, 0, canvas.width, canvas.height)
  return new Promise((done) => canvas.toBlob(done, 'image/jpeg', 0.8))
}
