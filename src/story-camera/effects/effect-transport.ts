/** A video's play button and position while an effect covers its own controls. */
import { build, html } from '../../core/text.ts'

interface EffectTransport {
  show(shown: boolean): void
}

export function addEffectVideoControls(
  frame: HTMLElement,
  video: HTMLVideoElement,
  signal: AbortSignal,
): EffectTransport {
  const bar = build(html`
    <div class="studio-effect-transport" hidden>
      <button type="button"></button>
      <input type="range" min="0" step="0.01" aria-label="Videó pozíciója" />
    </div>
  `)
  const button = bar.querySelector('button')!
  const slider = bar.querySelector('input')!
  frame.append(bar)

  for (const event of ['play', 'pause', 'ended', 'timeupdate', 'durationchange'])
    video.addEventListener(event, refresh, { signal })
  // The button's text is not changed here: the play and pause events call refresh, so it also
  // follows a video that something else starts. A refused play() is swallowed and leaves the
  // button as it was.
  button.addEventListener('click', () => (isResting(video) ? void video.play().catch(() => {}) : video.pause()))
  slider.addEventListener('input', () => (video.currentTime = slider.valueAsNumber))
  // Aborting hands the native controls back and removes the bar; the same signal drops the
  // listeners on the video.
  signal.addEventListener('abort', () => {
    video.controls = true
    bar.remove()
  })

  function refresh(): void {
    const resting = isResting(video)
    button.textContent = resting ? '▶\uFE0E' : 'Ⅱ'
    button.ariaLabel = resting ? 'Videó lejátszása' : 'Videó szüneteltetése'
    // The duration is NaN before the metadata arrives and infinite for a live stream; both disable
    // the slider.
    slider.disabled = !(Number.isFinite(video.duration) && video.duration > 0)
    // Set before the value, because a range input limits its value to its maximum.
    slider.max = String(slider.disabled ? 0 : video.duration)
    slider.valueAsNumber = video.currentTime
  }

  return {
    show(shown) {
      video.controls = !shown
      bar.hidden = !shown
      if (shown) refresh()
    },
  }
}

const isResting = (video: HTMLVideoElement): boolean => video.paused || video.ended
