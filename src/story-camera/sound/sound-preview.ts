/** The sound panel's picture of the story, which plays with the mix as it is being made. */
import { newestOnly } from '../../core/newest-only.ts'
import { fitInside, mediaSize } from '../ground/media-size.ts'
import { createStoryAudioMix, storyStillDuration, type StoryAudioMix } from './audio-mix.ts'
import type { SoundPanel, SoundPreview } from './sound-panel.ts'

const paintMs = 32
const seekSeconds = 0.01
const mediaEvents = ['load', 'loadeddata', 'resize', 'seeked']

export function soundPreview(panel: SoundPanel, closed: AbortSignal): SoundPreview {
  const { options, visual } = panel
  const video = visual instanceof HTMLVideoElement ? visual : null
  const frame = panel.root.querySelector<HTMLButtonElement>('.mx-frame')!
  const canvas = frame.querySelector('canvas')!
  // Each `play` takes a check from here and asks it again after waiting, so that a pause or a
  // newer `play` in the meantime stops the older one from going on.
  const run = newestOnly()
  let mix: StoryAudioMix | null = null
  /** An element gives its sound to one context, once. */
  let original: AudioNode | null = null
  let isRunning = false
  let elapsed = 0

  for (const name of mediaEvents) visual?.addEventListener(name, paint, { signal: closed })
  frame.addEventListener('click', () => {
    if (isRunning) return pause()
    panel.audition.stop()
    // At the end it starts over, otherwise it goes on from where it was paused. The voice page
    // plays without the story's sound.
    void play(elapsed >= length() ? 0 : elapsed, panel.page === 'voice')
  })

  return { play, pause, rewind, knownLength, length, setGain: (key, amount) => mix?.setGain(key, amount) }

  function knownLength(): number | undefined {
    const seconds = [Number(options.durationMs) / 1000, video?.duration]
    // A missing `durationMs` becomes NaN, and a video's duration is NaN before its metadata and
    // may be infinite; the search passes over all of these.
    return seconds.find((length) => length! > 0 && Number.isFinite(length))
  }

  function length(): number {
    return knownLength() ?? storyStillDuration(panel.mix)
  }

  function isShown(): boolean {
    return !closed.aborted && (panel.page === 'mixer' || panel.page === 'voice')
  }

  // Leaves `elapsed` alone, so the next press can go on from there. The mix is dropped, and `play`
  // builds a new one.
  function pause(): void {
    run.end()
    video?.pause()
    mix?.stop()
    mix = null
    turn(false)
  }

  function turn(on: boolean): void {
    isRunning = on
    frame.dataset.playing = String(on)
    frame.ariaLabel = on ? 'Előnézet szüneteltetése' : 'Előnézet lejátszása'
  }

  function rewind(): void {
    pause()
    elapsed = 0
    // Before the metadata is there, there is nothing to seek in. After a seek, the "seeked" event
    // paints the right picture.
    if (video?.readyState) video.currentTime = 0
    paint()
  }

  async function play(from = 0, isQuiet = false): Promise<void> {
    pause()
    if (!isShown() || document.hidden) return
    const isCurrent = run.begin()
    elapsed = Math.max(0, from)
    turn(true)
    try {
      // False means that this run was overtaken; it leaves without cleaning up, because the state
      // now belongs to whoever overtook it.
      if (!isQuiet && !(await prepareSound(isCurrent))) return
      if (video && !(await startVideo(video, isQuiet, isCurrent))) return
      mix?.start(undefined, elapsed)
      follow(isQuiet, isCurrent)
    } catch {
      // Pausing a video rejects a `play` that is still pending, so the failure of an overtaken run
      // is no news for the member.
      if (!isCurrent()) return
      pause()
      paint()
      panel.notice('Az előnézetet érintéssel indíthatod újra.')
    }
  }

  async function prepareSound(isCurrent: () => boolean): Promise<boolean> {
    // A still without music or voice has nothing to sound, so no audio context is made for it.
    if (!video && !panel.mix.music && !panel.mix.voice) return true
    const context = panel.getContext()
    if (video) original ??= context.createMediaElementSource(video)
    await context.resume()
    if (!isCurrent()) return false
    const built = await createStoryAudioMix(context, panel.mix, original)
    if (isCurrent()) mix = built
    else built.stop()
    return isCurrent()
  }

  async function startVideo(video: HTMLVideoElement, isMuted: boolean, isCurrent: () => boolean): Promise<boolean> {
    video.muted = isMuted
    if (video.readyState && Math.abs(video.currentTime - elapsed) > seekSeconds) video.currentTime = elapsed
    await video.play()
    return isCurrent()
  }

  function follow(isQuiet: boolean, isCurrent: () => boolean): void {
    // Set back by what has already been played: going on from 4 seconds puts the start 4000 ms
    // ago, and the first step reads about 4 again.
    const startedAt = performance.now() - elapsed * 1000
    let paintedAt = -Infinity
    requestAnimationFrame(function step() {
      if (!isCurrent()) return
      const now = performance.now()
      elapsed = video ? video.currentTime : (now - startedAt) / 1000
      // On a screen of 60 frames a second this paints every second frame, as two frames take about
      // 33 ms.
      if (now - paintedAt > paintMs) {
        paintedAt = now
        paint()
      }
      // A quiet still has no end of its own and runs until it is paused. A quiet video stops at
      // its end, while with sound the story begins again.
      const isOver = video ? video.ended : !isQuiet && elapsed >= length()
      if (!isOver) return void requestAnimationFrame(step)
      if (isQuiet) pause()
      else void play()
    })
  }

  function paint(): void {
    if (!isShown()) return
    if (options.drawPreview) return options.drawPreview(canvas, elapsed * 1000, visual ?? undefined)
    const surface = canvas.getContext('2d')!
    surface.fillRect(0, 0, canvas.width, canvas.height)
    // Until the media has a size, the canvas shows only its filled ground.
    if (!visual || !mediaSize(visual)[0]) return
    const { left, top, width, height } = fitInside(visual, canvas.width, canvas.height)
    surface.drawImage(visual, left, top, width, height)
  }
}
