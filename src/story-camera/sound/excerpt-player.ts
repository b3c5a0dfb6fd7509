/** Plays the chosen excerpt over and over, and a video story silently along with it. */
import { clamp } from '../../core/clamp.ts'
import { newestOnly } from '../../core/newest-only.ts'
import type { StageSource } from '../story-layer.ts'
import { lengthOf, type Excerpt } from './excerpt.ts'

const tickMs = 40

export interface ExcerptPlayer {
  readonly isPlaying: boolean
  /** Within the excerpt, in seconds. */
  position(): number
  /** Where the next playing begins. */
  jump(position: number): void
  play(): Promise<void>
  pause(): void
}

interface Sources {
  music: AudioBuffer
  excerpt: Excerpt
  media: StageSource | null
  getContext(): AudioContext
  /** The player may not start now. */
  isResting(): boolean
  /** It began or stopped. */
  turned(): void
  /** Time went by. */
  moved(): void
  failed(): void
}

export function excerptPlayer(sources: Sources): ExcerptPlayer {
  const { music, excerpt, media, getContext, isResting, turned, moved, failed } = sources
  const video = media instanceof HTMLVideoElement ? media : null
  const run = newestOnly()
  let player: AudioBufferSourceNode | null = null
  // In the audio context's time, while `offset` is in seconds from the excerpt's start. Together
  // they give the position, since the source node doesn't report one.
  let startedAt = 0
  let offset = 0

  return {
    get isPlaying() {
      return player !== null
    },
    position,
    jump(position) {
      offset = position
    },
    play,
    pause,
  }

  function position(): number {
    if (!player) return offset
    // The remainder follows the loop: from 3 s in, after 9 s of a 10 s excerpt, the position is 2
    // s.
    return (offset + Math.max(0, player.context.currentTime - startedAt)) % lengthOf(excerpt)
  }

  function pause(): void {
    run.end()
    // Must come before `player` is cleared, as `position()` counts the time gone by only while
    // there is a player.
    offset = position()
    player?.stop()
    player?.disconnect()
    player = null
    video?.pause()
    turned()
  }

  async function play(): Promise<void> {
    if (isResting()) return
    pause()
    const isCurrent = run.begin()
    try {
      const context = getContext()
      if (context.state !== 'running') await context.resume()
      // Resuming may take a while, and a pause, a newer `play` or a rest may have come in between.
      if (!isCurrent() || isResting()) return
      startPlayer(context)
      playVideo()
      turned()
      follow(isCurrent)
    } catch {
      if (!isCurrent()) return
      pause()
      failed()
    }
  }

  function startPlayer(context: AudioContext): void {
    // A source node can be started only once, so each start needs a new one. It takes the loop's
    // bounds from the excerpt now; later changes to the excerpt need another `play`.
    const next = context.createBufferSource()
    next.buffer = music
    next.loop = true
    next.loopStart = excerpt.start
    next.loopEnd = excerpt.end
    next.connect(context.destination)
    startedAt = context.currentTime
    // The excerpt may have been shortened since the last pause. The offset stays at least one
    // sample before the end: 8 s in an excerpt now 5 s long becomes just under 5 s.
    offset = clamp(offset, 0, Math.max(0, lengthOf(excerpt) - 1 / music.sampleRate))
    next.start(startedAt, excerpt.start + offset)
    player = next
  }

  function playVideo(): void {
    if (!video) return
    video.muted = true
    video.loop = true
    if (video.readyState && video.duration > 0 && Number.isFinite(video.duration))
      video.currentTime = offset % video.duration
    // If the browser refuses the video, the music goes on without it.
    video.play().catch(() => {})
  }

  function follow(isCurrent: () => boolean): void {
    let movedAt = performance.now()
    requestAnimationFrame(function step(now) {
      // The loop has no other way to stop: `pause` ends the run, and the next frame returns
      // without asking for another.
      if (!isCurrent()) return
      if (now - movedAt >= tickMs) {
        movedAt = now
        moved()
      }
      requestAnimationFrame(step)
    })
  }
}
