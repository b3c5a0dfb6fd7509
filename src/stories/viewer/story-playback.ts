/**
 * How a story runs in the viewer: a film for its own length, a picture for eight seconds. Whoever holds it stops it, and
 * it goes on from there.
 */
import pauseSign from '../../../art/icons/pause.svg'
import playSign from '../../../art/icons/play.svg'
import { icon } from '../../core/icons.ts'
import { fill } from '../../core/text.ts'
import type { StoryMedia } from '../lists/story-media.ts'

const pictureMs = 8000

interface Player {
  dialog: HTMLDialogElement
  media: StoryMedia
  /** Grows along its segment of the progress track. */
  progress: HTMLElement
  button: HTMLButtonElement
  /** Something else than the member's own pause holds the story. */
  isHeld(): boolean
  /** The viewer's sheet covers the story; for an owner the button is in there. */
  sheet(): 'closed' | 'open' | 'open with button'
  /** After every change, and when the story is over. */
  followed(): void
  ended(): void
}

interface StoryPlayback {
  /** Brings the story into the state that everybody who holds it asks for. */
  sync(): void
  /** The media is there. */
  start(): void
  /** For good. */
  stop(): void
  /** By its button. */
  readonly isPaused: boolean
  readonly hasEnded: boolean
}

export function storyPlayback(player: Player): StoryPlayback {
  const { dialog, media, button } = player
  const film = media instanceof HTMLVideoElement ? media : undefined
  let isReady = false
  let isPaused = false
  /** A picture's time. */
  let time: Animation | undefined

  const hasEnded = (): boolean => (film ? film.ended : time?.playState === 'finished')

  function showsPause(): boolean {
    if (player.sheet() === 'open with button') return isPaused || hasEnded()
    return film ? film.paused : time !== undefined && time.playState !== 'running'
  }

  function paintButton(): void {
    const label = showsPause() ? 'Lejátszás' : 'Szünet'
    button.disabled = !isReady || player.sheet() === 'open' || (!film && !time)
    if (button.ariaLabel === label) return
    button.ariaLabel = label
    fill(button, icon(label === 'Szünet' ? pauseSign : playSign))
  }

  function sync(): void {
    if (!dialog.open || !isReady) return
    const rests = isPaused || player.isHeld()
    if (film) {
      if (rests) film.pause()
      else if (film.paused && !film.ended) void playFilm(film)
    } else if (time && !hasEnded()) {
      if (rests) time.pause()
      else time.play()
    }
    paintButton()
    player.followed()
  }

  /** Browsers may refuse sound that nobody has pressed for: the film then waits for its button. */
  async function playFilm(film: HTMLVideoElement): Promise<void> {
    const refusal: unknown = await film.play().catch((reason) => reason)
    if (!(refusal instanceof Error) || refusal.name === 'AbortError' || !dialog.open || !film.paused) return
    isPaused = true
    paintButton()
  }

  function toggle(): void {
    isPaused = !showsPause()
    if (!isPaused && hasEnded()) {
      if (film) film.currentTime = 0
      else time!.currentTime = 0
    }
    sync()
  }

  function startPicture(): void {
    time = player.progress.animate({ transform: ['scaleX(0)', 'scaleX(1)'] }, { duration: pictureMs, fill: 'forwards' })
    time.onfinish = () => {
      player.ended()
      paintButton()
    }
  }

  /** Firefox takes what it has played of some recordings for their length. */
  function showFilmTime({ currentTime, duration, buffered }: HTMLVideoElement): void {
    if (!(duration > 0) || !Number.isFinite(duration)) return
    const length = Math.max(duration, buffered.length && buffered.end(buffered.length - 1))
    player.progress.style.transform = `scaleX(${Math.min(1, currentTime / length)})`
  }

  button.addEventListener('click', toggle)
  for (const event of ['play', 'pause']) film?.addEventListener(event, paintButton)
  film?.addEventListener('timeupdate', () => showFilmTime(film))
  film?.addEventListener('ended', player.ended)
  paintButton()
  return {
    sync,
    start() {
      isReady = true
      if (!film) startPicture()
      sync()
    },
    stop() {
      isReady = false
      time?.cancel()
      film?.pause()
      paintButton()
    },
    get isPaused() {
      return isPaused
    },
    get hasEnded() {
      return hasEnded()
    },
  }
}
