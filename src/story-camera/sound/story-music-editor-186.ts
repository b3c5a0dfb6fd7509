/**
 * Cuts an excerpt out of a recording: over the story, with the sticker that will show it there. What the member hears
 * while choosing is what the story will loop.
 */
import pauseIcon from '../../../art/icons/pause.svg'
import playIcon from '../../../art/icons/play.svg'
import { icon } from '../../core/icons.ts'
import { fill } from '../../core/text.ts'
import { whenPageRests } from '../ground/page-rest.ts'
import { linkSheet } from '../module-folder.ts'
import type { StageSource, StoryLayerSpec, StudioPage } from '../story-layer.ts'
import type { StoryMusicTrack } from './audio-mix.ts'
import { excerptCover } from './excerpt-cover.ts'
import { followGestures } from './excerpt-gestures.ts'
import { excerptPlayer } from './excerpt-player.ts'
import { buildEditor, renderRange } from './excerpt-screen.ts'
import { paintStage, percent } from './excerpt-stage.ts'
import { paintWave } from './excerpt-waveform.ts'
import { centerView, createExcerpt, highlights, lengthOf, moveTo } from './excerpt.ts'
import type { PaintStory } from './sound-panel.ts'
import { clipWav } from './story-music-clip-186.ts'
import { musicLabels, musicStyle, renderMusicSticker } from './story-music-sticker-186.ts'

export { makeMusicSticker } from './story-music-sticker-186.ts'

/** What a member chose: times are those of the decoded recording. */
interface Edits {
  start: number
  end: number
  style: string
  cover: StoryMusicTrack['cover']
}

export type EditedMusic = Edits & Required<Pick<StoryMusicTrack, 'name' | 'artist' | 'blob' | 'duration' | 'trimmed'>>

interface MusicEditorOptions {
  panel: HTMLElement
  music: StoryMusicTrack & { buffer: AudioBuffer }
  /** The story's, in seconds. */
  initialLength: number
  getContext(): AudioContext
  /** Draws the story without its music sticker. */
  drawPreview?: PaintStory
  media: StageSource | null
  onCancel(): void
  onSave(edited: EditedMusic): void | Promise<void>
  onRemove(): void
  /** Another track is wanted. */
  onReplace(edits: Edits): void
  notice?(text: string): void
}

interface ExcerptEditorHandle extends StudioPage {
  pause(): void
}

const mediaEvents = ['load', 'loadeddata', 'loadedmetadata', 'seeked', 'resize']

// Importers wait for this, so the editor can't open before it has settled.
await linkSheet('story-music-editor-style-186', 'story-music-editor-186.css')

export function openMusicEditor(options: MusicEditorOptions): ExcerptEditorHandle {
  const { panel, music, media, notice = () => {} } = options
  const { buffer } = music
  // Written as a negation so that NaN is refused too. It comes before the panel or the video is
  // touched, so there is nothing to undo.
  if (!(buffer.duration > 0)) throw new Error('A kiválasztott zene üres.')
  // One object that is changed in place: the player, the gestures and the drawing all work on this
  // same excerpt.
  const excerpt = createExcerpt(buffer, options.initialLength, music)
  const layout = buildEditor(music, buffer.duration, highlights(buffer, lengthOf(excerpt)))
  const part = <T extends HTMLElement = HTMLElement>(name: string) => layout.querySelector<T>(`.me-${name}`)!
  const button = (name: string) => part<HTMLButtonElement>(name)
  // Taken before the player gets hold of the video, so that `close` can restore it.
  const restoreVideo = media instanceof HTMLVideoElement ? keepPlayback(media) : () => {}
  const life = new AbortController()
  const { signal } = life
  let style = musicStyle(music.style)
  let sticker: StoryLayerSpec | null = null
  let isSaving = false
  // `updateSticker` and `allow` read `cover` themselves, so these callbacks may run only once it
  // has been assigned.
  const cover = excerptCover(music, { closed: signal, changed: updateSticker, turned: allow, notice })

  const player = excerptPlayer({
    music: buffer,
    excerpt,
    media,
    getContext: options.getContext,
    isResting: () => signal.aborted || isSaving || document.hidden,
    turned: renderTransport,
    moved() {
      renderPlayed()
      renderStage()
    },
    failed: () => notice('A zenerészlet lejátszásához koppints a borítón lévő lejátszás gombra.'),
  })
  const gestures = followGestures({ excerpt, player, layout, isSaving: () => isSaving, render, rearrange })

  panel.classList.add('me-editor')
  panel.replaceChildren(layout)
  part('cancel').addEventListener('click', back)
  part('remove').addEventListener('click', () => leave(options.onRemove))
  part('done').addEventListener('click', () => void save())
  part('replace').addEventListener('click', replace)
  part('summary').addEventListener('click', replace)
  part('audition').addEventListener('click', () => (player.isPlaying ? player.pause() : void player.play()))
  part('change-cover').addEventListener('click', () => part('cover-file').click())
  part('cover-file').addEventListener('change', changeCover)
  part('styles').addEventListener('click', changeStyle)
  part('styles').addEventListener('wheel', scrollStyles, { passive: true })
  part('overview').addEventListener('click', chooseCenter)
  // The media belongs to the caller and outlives the editor, so its listeners end with the signal.
  for (const name of mediaEvents) media?.addEventListener(name, renderStage, { signal })
  whenPageRests(player.pause, signal)
  const sizes = new ResizeObserver(render)
  // The observer also reports once right after this, so `render` runs again as soon as the stage
  // has been measured.
  sizes.observe(part('stage'))
  // The sticker has to exist before the stage is drawn in full.
  updateSticker()
  render()
  renderTransport()
  void player.play()
  return { pause: player.pause, back, close }

  function render(): void {
    renderRange(layout, excerpt)
    paintWave(part<HTMLCanvasElement>('bars'), buffer, excerpt)
    renderPlayed()
    renderStage()
  }

  function renderPlayed(): void {
    // The position counts in seconds from the excerpt's start: 3.75 of 15 seconds gives 0.25. It
    // is capped at 1 so that the bar can't outgrow its track.
    part('played').style.width = percent(Math.min(1, player.position() / lengthOf(excerpt)))
  }

  function renderTransport(): void {
    const { isPlaying } = player
    part('audition').ariaLabel = `Zenerészlet ${isPlaying ? 'szüneteltetése' : 'lejátszása'}`
    part('audition').ariaPressed = String(isPlaying)
    fill(part('symbol'), icon(isPlaying ? pauseIcon : playIcon))
    renderPlayed()
  }

  function renderStage(): void {
    // A late event or callback may still arrive after closing.
    if (signal.aborted) return
    const { drawPreview } = options
    const elapsed = player.position() * 1000
    paintStage(part<HTMLCanvasElement>('preview'), part('change-cover'), { media, sticker, drawPreview, elapsed })
  }

  function updateSticker(): void {
    // The chosen style overrides the one the music came with. Without a sticker there is no cover
    // on the stage to press, so its button is hidden.
    sticker = renderMusicSticker({ ...music, style }, cover.picture)
    part('change-cover').hidden = !sticker
    for (const each of layout.querySelectorAll<HTMLElement>('.me-style'))
      each.ariaPressed = String(each.dataset.style === style)
    // The button that plays and pauses carries the cover too, and is redrawn along with the
    // sticker.
    const canvas = part('audition').querySelector('canvas')!
    canvas.getContext('2d')!.drawImage(cover.picture, 0, 0, canvas.width, canvas.height)
    renderStage()
  }

  /** Plays on from the excerpt's start, if it played. */
  function rearrange(change: () => void): void {
    // Read before the pause, which would change it. The player is halted and put back to the start
    // before `change` moves the excerpt it plays from.
    const wasPlaying = player.isPlaying
    player.pause()
    player.jump(0)
    change()
    centerView(excerpt)
    render()
    if (wasPlaying) void player.play()
  }

  function chooseCenter({ target }: Event): void {
    const star = (target as Element).closest<HTMLElement>('.me-highlight')
    // Puts the highlight in the middle: one at 60 seconds with an excerpt of 15 asks for a start
    // of 52.5. Near the beginning the result can be negative and is passed on like that.
    if (star && !isSaving) rearrange(() => moveTo(excerpt, Number(star.dataset.time) - lengthOf(excerpt) / 2))
  }

  function changeStyle({ target }: Event): void {
    const chosen = (target as Element).closest<HTMLElement>('.me-style')
    if (!chosen || isSaving) return
    style = musicStyle(chosen.dataset.style)
    updateSticker()
    chosen.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  /** A mouse wheel turns one way only. */
  function scrollStyles({ deltaX, deltaY }: WheelEvent): void {
    // A vertical turn moves the row sideways. A wheel or touchpad that reports a sideways movement
    // already scrolls by itself, so nothing is added.
    part('styles').scrollBy({ left: deltaX ? 0 : deltaY })
  }

  function changeCover(): void {
    const chooser = part<HTMLInputElement>('cover-file')
    const [file] = chooser.files!
    // Emptied after the file is taken, because choosing the same file again would otherwise raise
    // no "change" event.
    chooser.value = ''
    if (file && !isSaving) void cover.choose(file)
  }

  function allow(): void {
    // These three hand the cover on, so they also wait while it loads; the others are blocked only
    // during saving.
    for (const name of ['done', 'replace', 'summary']) button(name).disabled = isSaving || cover.isLoading
    for (const name of ['remove', 'audition', 'cancel']) button(name).disabled = isSaving
  }

  async function save(): Promise<void> {
    if (signal.aborted || cover.isLoading || isSaving) return
    // Set before the first wait, so a second press returns at once. The gestures and the player
    // are halted so that the excerpt stays still while it is cut.
    isSaving = true
    gestures.drop()
    player.pause()
    allow()
    try {
      const { start, end } = excerpt
      const clip = await clipWav(buffer, start, end)
      // If the editor was closed while the clip was being cut, nothing is handed over. The
      // `finally` below runs all the same.
      if (signal.aborted) return
      await options.onSave({ ...musicLabels(music), start, end, style, cover: cover.value, ...clip, trimmed: true })
    } catch (failure) {
      if (signal.aborted) return
      const isFull = (failure as Error).name === 'QuotaExceededError'
      notice(isFull ? 'Nincs elég hely a zenerészlet mentéséhez.' : 'A zenerészlet mentése sikertelen. Próbáld újra.')
    } finally {
      // Reached after success too, so the buttons work again if the caller leaves the editor open.
      isSaving = false
      allow()
    }
  }

  // Only pauses and passes on; closing is left to the caller, through the handle's `close`.
  function leave(to: () => void): void {
    if (isSaving || signal.aborted) return
    player.pause()
    to()
  }

  function replace(): void {
    const { start, end } = excerpt
    if (!cover.isLoading) leave(() => options.onReplace({ start, end, style, cover: cover.value }))
  }

  function back(): boolean {
    // False only once the editor is closed. During saving the answer is true although `leave` does
    // nothing, so the step counts as handled and the member stays here.
    if (signal.aborted) return false
    leave(options.onCancel)
    return true
  }

  function close(): void {
    if (signal.aborted) return
    // Comes first, so that the player counts as resting and the stage is no longer drawn while the
    // rest is taken down.
    life.abort()
    player.pause()
    sizes.disconnect()
    // Only after the player has paused, so that the video's own settings are the last ones
    // written.
    restoreVideo()
    panel.classList.remove('me-editor')
    layout.remove()
  }
}

/** The answer puts the video back as it was. */
function keepPlayback(video: HTMLVideoElement): () => void {
  const { muted, loop, currentTime } = video
  return () => {
    Object.assign(video, { muted, loop })
    // A video without metadata can't be put back to a moment, so the seek is left out.
    if (video.readyState && Number.isFinite(currentTime)) video.currentTime = currentTime
  }
}
