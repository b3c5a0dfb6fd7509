/** What a member hears while editing: the story's music and voice-over, in step with the video where there is one. */
import { level, type StoryMix } from '../sound/audio-mix.ts'

interface Voice {
  audio: HTMLAudioElement
  address: string
}

export interface StudioSound {
  readonly mix: StoryMix
  apply(mix: StoryMix | null): void
  /** Rests or goes on, as the editor is now. */
  resume(): void
}

interface Editor {
  isResting(): boolean
  /** Whatever plays in the editor may go on. */
  resumed(): void
  changed(mix: StoryMix): void
  signal: AbortSignal
}

/** The video looped when its position jumps back by more than this. */
const loopedSeconds = 0.1

export function studioSound(
  media: HTMLImageElement | HTMLVideoElement,
  { isResting, resumed, changed, signal }: Editor,
): StudioSound {
  const video = media instanceof HTMLVideoElement ? media : null
  let mix: StoryMix = { volume: 1 }
  let voices: Voice[] = []
  let lastTime = 0

  video?.addEventListener('play', restart, { signal })
  video?.addEventListener('pause', pause, { signal })
  // After a jump the tracks stand at the old position; a paused video leaves them silent until its
  // `play` event.
  video?.addEventListener('seeked', () => video.paused || restart(), { signal })
  video?.addEventListener('timeupdate', followVideo, { signal })
  signal.addEventListener('abort', release)

  return {
    // A getter, because `apply` replaces the object: whoever keeps the result holds the mix of
    // that moment.
    get mix() {
      return mix
    },
    apply,
    resume() {
      if (isResting()) {
        video?.pause()
        return pause()
      }
      // `play` clears `paused` at once, so the `restart` below already finds the video running.
      // One that neither loops nor has tracks isn't started here.
      if (video && (video.loop || voices.length)) play(video)
      restart()
      resumed()
    },
  }

  function apply(next: StoryMix | null): void {
    mix = next ?? { volume: 1 }
    changed(mix)
    release()
    if (video) video.volume = level(mix.volume)
    for (const key of ['music', 'voice'] as const) {
      const track = mix[key]
      if (!track?.blob) continue
      const address = URL.createObjectURL(track.blob)
      const audio = new Audio(address)
      audio.volume = level(track.gain)
      audio.loop = key === 'music'
      // Until the metadata arrives the duration is NaN and the track can't be placed, so it is
      // lined up again then.
      audio.addEventListener('loadedmetadata', restart)
      voices.push({ audio, address })
    }
    if (video && voices.length) video.currentTime = 0
    restart()
  }

  function release(): void {
    // `splice(0)` empties the list while handing over its entries, so a second release finds
    // nothing to do.
    for (const { audio, address } of voices.splice(0)) {
      audio.removeEventListener('loadedmetadata', restart)
      audio.pause()
      audio.removeAttribute('src')
      audio.load()
      URL.revokeObjectURL(address)
    }
  }

  function followVideo(): void {
    // From 9.9 s to 0.1 s counts as a loop, as 0.1 < 9.8; from 5.00 s to 4.95 s doesn't.
    const looped = video!.currentTime < lastTime - loopedSeconds
    lastTime = video!.currentTime
    if (looped) restart()
  }

  function restart(): void {
    if (isResting() || video?.paused) return pause()
    const now = video?.currentTime ?? 0
    for (const { audio } of voices) {
      const { duration, loop } = audio
      // At 70 s, music of 30 s stands at 10 s, while a voice-over of 12 s is set to its end and
      // not played. Beside a picture `now` is 0, so tracks begin at their start.
      if (Number.isFinite(duration)) audio.currentTime = loop ? now % duration : Math.min(now, duration)
      if (loop || !Number.isFinite(duration) || now < duration) play(audio)
    }
  }

  function pause(): void {
    for (const { audio } of voices) audio.pause()
  }
}

/** The platform may want a tap first. */
const play = (media: HTMLMediaElement): void => void media.play().catch(() => {})
