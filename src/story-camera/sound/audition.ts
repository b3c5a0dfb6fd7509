/** Listening to one track at a time, wherever the sound panel lists some. */
import pauseIcon from '../../../art/icons/pause.svg'
import playIcon from '../../../art/icons/play.svg'
import { icon } from '../../core/icons.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { fill, html, type Markup } from '../../core/text.ts'
import { level } from './audio-mix.ts'

interface Audible {
  blob?: Blob
  url?: string
  gain?: number
}

export interface Audition {
  /** The button that plays and stops a track. Whoever shows it calls `listen` when it is pressed. */
  button(id: string, label: string): Markup
  listen(id: string, track: Audible): void
  setVolume(id: string, volume: number): void
  stop(): void
}

/**
 * `current` is the id of the playing track and is empty while nothing plays; `address` is the
 * object URL made for a blob. Both belong to the one audio element in `root`, so starting a track
 * ends the one before it.
 */
export function createAudition(root: HTMLElement, notice: (text: string) => void, silence: () => void): Audition {
  const audio = root.querySelector('audio')!
  const run = newestOnly()
  let current = ''
  let address = ''
  audio.addEventListener('ended', stop)

  return {
    button(id, label) {
      const isPlaying = id === current
      return html`
        <button
          type="button"
          class="mx-audition round"
          data-id="${id}"
          data-label="${label}"
          data-listening="${String(isPlaying)}"
          aria-label="${nameOf(label, isPlaying)}"
        >
          ${icon(isPlaying ? pauseIcon : playIcon)}
        </button>
      `
    },
    listen(id, track) {
      // Read before `stop()`, which clears `current`. A press on the playing track therefore only
      // stops it, and a press on another one stops the first and starts the second.
      const isPlaying = id === current
      stop()
      if (!isPlaying) void play(id, track)
    },
    setVolume(id, volume) {
      if (id === current) audio.volume = volume
    },
    stop,
  }

  async function play(id: string, { blob, url = '', gain }: Audible): Promise<void> {
    silence()
    const isCurrent = run.begin()
    // An object URL keeps its blob in memory until `stop` revokes it. The track's `url` counts
    // only when there is no blob.
    address = blob ? URL.createObjectURL(blob) : ''
    audio.src = address || url
    audio.volume = level(gain)
    current = id
    refresh()
    try {
      await audio.play()
    } catch {
      // Stopping while `audio.play()` is still pending rejects its promise. That is no failure to
      // report, and `stop()` here would end the track that has started since.
      if (!isCurrent()) return
      stop()
      notice('Ezt a hangot nem sikerült lejátszani.')
    }
  }

  function stop(): void {
    run.end()
    if (!current) return
    current = ''
    audio.pause()
    audio.removeAttribute('src')
    // Without a source, `load()` makes the element let go of the old track.
    audio.load()
    URL.revokeObjectURL(address)
    refresh()
  }

  function refresh(): void {
    // Updates the buttons in place, so the list that holds them need not be drawn again.
    for (const button of root.querySelectorAll<HTMLElement>('.mx-audition')) {
      const { id, label } = button.dataset
      const isPlaying = id === current
      button.dataset.listening = String(isPlaying)
      button.ariaLabel = nameOf(label!, isPlaying)
      fill(button, icon(isPlaying ? pauseIcon : playIcon))
    }
  }
}

const nameOf = (label: string, isPlaying: boolean): string =>
  `${label} ${isPlaying ? 'szüneteltetése' : 'meghallgatása'}`
