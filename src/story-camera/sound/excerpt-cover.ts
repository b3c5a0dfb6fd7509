/** The picture on the music's sticker: what the track brought, one that the member chose, or a drawn one. */
import { newestOnly } from '../../core/newest-only.ts'
import type { StoryMusicTrack } from './audio-mix.ts'
import { fallbackCover, loadCover } from './story-music-sticker-186.ts'

interface ExcerptCover {
  /** What the track keeps. */
  readonly value: StoryMusicTrack['cover']
  /** A square, ready to be drawn. */
  readonly picture: HTMLCanvasElement
  readonly isLoading: boolean
  choose(file: File): Promise<void>
}

interface Followers {
  closed: AbortSignal
  /** Another picture. */
  changed(): void
  /** Loading began or ended. */
  turned(): void
  notice(text: string): void
}

export function excerptCover(music: StoryMusicTrack, { closed, changed, turned, notice }: Followers): ExcerptCover {
  const loads = newestOnly()
  // This one object is changed in place later on, so callers must read `picture`, `value` and
  // `isLoading` from it afresh rather than keep copies. The drawn cover stands in until a stored
  // one has loaded.
  const cover = { value: music.cover ?? null, picture: fallbackCover(music), isLoading: false, choose }
  if (cover.value) void restore()
  return cover

  async function restore(): Promise<void> {
    const isNewest = loads.begin()
    // A stored cover that can't be opened leaves the drawn picture in place, without a notice, and
    // `value` as it was.
    const picture = await loadCover(cover.value).catch(() => null)
    if (!picture || !isNewest() || closed.aborted) return
    cover.picture = picture
    changed()
  }

  async function choose(file: File): Promise<void> {
    const isNewest = loads.begin()
    const counts = () => isNewest() && !closed.aborted
    cover.isLoading = true
    turned()
    try {
      const picture = (await loadCover(file))!
      // Encoded before anything is assigned, so `value` and `picture` change together, or not at
      // all if either step fails.
      const value = await encode(picture)
      if (!counts()) return
      Object.assign(cover, { value, picture })
      changed()
      notice('')
    } catch {
      if (counts()) notice('Ezt a képet nem sikerült borítóként megnyitni.')
    }
    // A choice that a newer one has overtaken leaves `isLoading` on, because the newer one is
    // still loading and will turn it off itself.
    if (!counts()) return
    cover.isLoading = false
    turned()
  }
}

function encode(picture: HTMLCanvasElement): Promise<Blob> {
  // `toBlob` reports failure as null; the rejection takes it to the `catch` in `choose`.
  return new Promise((resolve, reject) =>
    picture.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('No picture'))), 'image/webp', 0.9),
  )
}
