/**
 * The sound page of the story editor. It holds the mixer, the music library, the excerpt editor and the voice-over, one
 * at a time, and works on a copy of the mix until the member is done.
 */
import playIcon from '../../../art/icons/play.svg'
import { icon } from '../../core/icons.ts'
import { isLaidOut } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { whenPageRests } from '../ground/page-rest.ts'
import { linkSheet } from '../module-folder.ts'
import type { StudioPage } from '../story-layer.ts'
import { level, type StoryMix } from './audio-mix.ts'
import { createAudition } from './audition.ts'
import { mixerPage } from './mixer-page.ts'
import { musicPages } from './music-choice.ts'
import { previewSource } from './preview-visual.ts'
import type { PageName, SoundMixerOptions, SoundPanel, StartPage } from './sound-panel.ts'
import { soundPreview } from './sound-preview.ts'
import { voicePage } from './voice-page.ts'

export {
  createStoryAudioMix,
  storyStillDuration,
  type StoryAudioMix,
  type StoryMix,
  type StoryMusicTrack,
  type StoryVoiceTrack,
} from './audio-mix.ts'
export type { PaintStory, SoundMixerOptions } from './sound-panel.ts'

const labels: Record<PageName, string> = {
  mixer: 'Hangkeverés',
  music: 'Zenetár',
  trim: 'Zenerészlet',
  voice: 'Szinkron',
}

const soundFiles = 'audio/*,.mp3,.aac,.m4a,.ogg,.opus,.wav,.flac,.weba'

// Modules that import this one wait here, so the panel can't be opened before this has settled.
await linkSheet('kvd-story-mix-186', 'story-mix-186.css')

export function openSoundMixer(options: SoundMixerOptions): StudioPage {
  const { dialog, openMusic } = options
  // Remembered before the panel takes the focus, so that `close` can give it back.
  const opener = document.activeElement as HTMLElement | null
  const life = new AbortController()
  const closed = life.signal
  const root = buildPanel()
  const part = (name: string) => root.querySelector<HTMLElement>(`.mx-${name}`)!
  const status = part('status')
  const { visual, release } = previewSource(options.media)
  let context: AudioContext | null = null
  // One for each opened page: `open` aborts the last page's before it starts the next, and `close`
  // aborts the final one.
  let pageOver = new AbortController()
  let stepBack = () => {}

  // Made in two steps, hence the cast: the audition and the preview need the panel, and the panel
  // holds both. Until they are set below, nothing may call `open` or `close`, which use them.
  const panel = {
    root,
    options,
    visual,
    mix: workingCopy(options.value),
    page: 'mixer' as PageName,
    getContext: () => (context ??= new AudioContext()),
    open,
    notice,
    async finish() {
      // If this fails, `close` is not reached, and the panel stays open with the mix as it was.
      await options.onDone(panel.mix)
      close()
    },
    cancel() {
      close()
      options.onCancel()
    },
    back,
  } as { -readonly [Key in keyof SoundPanel]: SoundPanel[Key] }
  panel.audition = createAudition(root, notice, () => panel.preview.pause())
  panel.preview = soundPreview(panel, closed)
  const music = musicPages(panel)
  // The excerpt page is missing here on purpose of the type: whoever opens "trim" must pass its
  // start, as there is no default to fall back on.
  const pages: Partial<Record<PageName, StartPage>> = {
    mixer: mixerPage(panel),
    music: music.library,
    voice: voicePage(panel),
  }

  part('cancel').addEventListener('click', back)
  root.addEventListener('keydown', pressKey)
  // The dialog outlives the panel, so this listener needs the signal; those on the panel's own
  // elements go with them.
  dialog.addEventListener('close', close, { signal: closed })
  whenPageRests(() => {
    panel.preview.pause()
    panel.audition.stop()
  }, closed)
  // The panel must be in the document before the first `open`, or it could not take the focus.
  dialog.append(root)
  open(openMusic ? 'music' : 'mixer')
  if (openMusic && panel.mix.music) music.editCurrent(panel.mix.music)
  return { back, close }

  // The old page is ended and all sound stopped before the new one starts. `panel.page` must be
  // set before `start` runs, because the preview paints only while it says "mixer" or "voice".
  function open(page: PageName, start = pages[page]!): void {
    if (closed.aborted) return
    pageOver.abort()
    pageOver = new AbortController()
    panel.audition.stop()
    panel.preview.pause()
    notice('')
    panel.page = page
    root.dataset.view = page
    root.ariaLabel = labels[page]
    // The mixer and the voice-over share this section with the preview; the other two pages have
    // their own.
    part('work').hidden = page !== 'mixer' && page !== 'voice'
    part('library').hidden = page !== 'music'
    part('trim').hidden = page !== 'trim'
    stepBack = start(pageOver.signal)
    root.focus({ preventScroll: true })
  }

  function notice(text: string): void {
    status.textContent = text
    status.hidden = !text
  }

  function back(): boolean {
    if (closed.aborted) return false
    stepBack()
    return true
  }

  function close(): void {
    // A button, a step back and the dialog's own closing can all lead here, so a second call must
    // do nothing.
    if (closed.aborted) return
    life.abort()
    pageOver.abort()
    panel.audition.stop()
    panel.preview.pause()
    // Comes after the preview is paused, as it takes the source away from the video that was
    // playing.
    release()
    context?.close().catch(() => {})
    root.remove()
    if (opener?.isConnected && dialog.open) opener.focus({ preventScroll: true })
  }

  function pressKey(event: KeyboardEvent): void {
    if (event.key === 'Escape') {
      // Escape would otherwise close the whole dialog; here it is one step back within the panel.
      event.preventDefault()
      event.stopPropagation()
      back()
    } else if (event.key === 'Tab') keepFocus(root, event)
  }
}

const buildPanel = (): HTMLElement =>
  build(html`
    <section id="kvdStorySoundMixer" class="kvd-sound-mixer" role="dialog" aria-modal="true" tabindex="-1">
      <div class="mx-work">
        <div class="mx-head">
          <button type="button" class="mx-cancel" aria-label="Mégsem">Mégsem</button>
          <button type="button" class="mx-done">Kész</button>
        </div>
        <div class="mx-stage">
          <button type="button" class="mx-frame"><canvas width="432" height="768"></canvas>${icon(playIcon)}</button>
        </div>
        <div class="mx-panel"></div>
      </div>
      <section class="mx-library" aria-label="Zenetár"></section>
      <section class="mx-trim"></section>
      <p class="mx-status" role="status" hidden></p>
      <audio preload="none"></audio>
      <input type="file" class="mx-file" accept="${soundFiles}" hidden />
    </section>
  `)

/** Tracks without a recording are none. */
function workingCopy(value: StoryMix): StoryMix {
  // The mix and its tracks are copied, so a changed gain doesn't reach the editor's value before
  // the member is done. The recordings themselves are shared.
  const mix: StoryMix = { ...value, volume: level(value.volume) }
  for (const key of ['music', 'voice'] as const) {
    const track = mix[key]
    if (track?.blob) mix[key] = { ...track, gain: level(track.gain) }
    else delete mix[key]
  }
  return mix
}

/** The composer below must not take the focus while the panel covers it. */
function keepFocus(root: HTMLElement, event: KeyboardEvent): void {
  const all = root.querySelectorAll<HTMLElement>('button:enabled, input:enabled')
  const shown = [...all].filter(isLaidOut)
  const [first, last] = [shown[0], shown.at(-1)]
  const active = document.activeElement
  // Only the ends are handled: Tab on the last control goes to the first, Shift+Tab on the first
  // or on the panel itself to the last. In between, or with no control laid out, the browser moves
  // the focus.
  const next = event.shiftKey ? (active === first || active === root) && last : active === last && first
  if (!next) return
  event.preventDefault()
  next.focus()
}
