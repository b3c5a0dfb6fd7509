/** The mixer: how loud the story's own sound, its music and its voice-over are. */
import infoIcon from '../../../art/icons/info.svg'
import microphone from '../../../art/icons/microphone.svg'
import music from '../../../art/icons/music.svg'
import speaker from '../../../art/icons/sound.svg'
import trash from '../../../art/icons/trash.svg'
import { icon } from '../../core/icons.ts'
import { fill, html, type Markup } from '../../core/text.ts'
import { level, type ChannelKey } from './audio-mix.ts'
import type { SoundPanel, StartPage } from './sound-panel.ts'

/**
 * The order here is the order of the cards and of the buttons that add music or a voice-over. The
 * keys are also those of the mix.
 */
const tracks = {
  music: { name: 'Zene', drawing: music },
  voice: { name: 'Szinkron', drawing: microphone },
}

type TrackKey = keyof typeof tracks

const failed = 'A keverés mentése nem sikerült.'

/**
 * Binds the page to the panel's elements and mix, and returns the function that starts it. The mix
 * is changed in place, so the sliders and the remove buttons take effect without a save; finish()
 * hands over to the panel.
 */
export function mixerPage(panel: SoundPanel): StartPage {
  const { mix, preview, audition, root } = panel
  const area = root.querySelector('.mx-panel')!
  const done = root.querySelector<HTMLButtonElement>('.mx-done')!
  // Only a video has sound of its own, so a picture gets neither the slider for it nor the button
  // that unfolds it.
  const isVideo = panel.visual instanceof HTMLVideoElement
  /** What the two buttons beside the title unfold. */
  const unfolded = { original: false, hint: false }

  return (over) => {
    done.ariaLabel = 'Kész'
    done.disabled = false
    done.addEventListener('click', finish, { signal: over })
    // Listened to on the area, not on the buttons, because render() replaces them. A press may
    // land on a drawing inside a button, hence closest().
    area.addEventListener('click', ({ target }) => press((target as Element).closest('button')), { signal: over })
    area.addEventListener('input', ({ target }) => slide(target as HTMLInputElement), { signal: over })
    render()
    void preview.play()
    return panel.cancel
  }

  // The button stays disabled while the panel finishes, so a second press can't start another
  // round. Only a failure enables it again; otherwise the next start of the page does.
  async function finish(): Promise<void> {
    done.disabled = true
    try {
      await panel.finish()
    } catch {
      done.disabled = false
      panel.notice(failed)
    }
  }

  // Builds the whole panel from the mix. It runs at the start and after a removal, not while a
  // slider moves, since that would replace the slider under the finger.
  function render(): void {
    const title = html`
      <div class="mx-panel-head">
        ${isVideo && unfoldButton('original', 'Eredeti hangerő', speaker)}
        <h2>Hangkeverés</h2>
        ${unfoldButton('hint', 'Tudnivalók a hangkeverésről', infoIcon)}
      </div>
    `
    fill(
      area,
      html`
        ${title}
        <div class="mx-panel-body">
          <p class="mx-hint" data-unfolds="hint">
            A zene ismétlődik, a szinkron egyszer hangzik el a történet elejétől. A képre koppintva meghallgathatod a
            keverést.
          </p>
          ${isVideo && original()}${keys.map((key) => mix[key] && card(key))}
          <div class="mx-add">${keys.map(action)}</div>
        </div>
      `,
    )
    // The markup leaves each output empty and the level unset; they are filled in from the
    // slider's value here.
    for (const slider of area.querySelectorAll('input')) showLevel(slider)
    // The new markup has everything unfolded, so the folded parts are hidden at once.
    fold()
  }

  // Brings the buttons and the parts in line with `unfolded`. Without a video the elements of
  // "original" don't exist, hence the optional calls.
  function fold(): void {
    for (const [name, isOpen] of Object.entries(unfolded)) {
      area.querySelector(`[data-unfold="${name}"]`)?.setAttribute('aria-expanded', String(isOpen))
      area.querySelector<HTMLElement>(`[data-unfolds="${name}"]`)?.toggleAttribute('hidden', !isOpen)
    }
  }

  // To be called only for a track that the mix holds.
  function card(key: TrackKey): Markup {
    const { name } = tracks[key]
    return html`
      <div class="mx-card">
        <div class="mx-track">
          ${audition.button(key, name)}
          <strong class="oneLine">${mix[key]!.name}</strong>
          <button type="button" class="mx-remove round" data-remove="${key}" aria-label="${name} eltávolítása">
            ${icon(trash)}
          </button>
        </div>
        ${levelControl(key, 'Hangerő', `${name} hangereje`)}
      </div>
    `
  }

  function original(): Markup {
    return html`
      <div class="mx-card" data-unfolds="original">${levelControl('original', 'Eredeti hang', 'Eredeti hangerő')}</div>
    `
  }

  function action(key: TrackKey): Markup {
    const { name, drawing } = tracks[key]
    const label = `${name} ${mix[key] ? 'cseréje' : 'hozzáadása'}`
    return html`
      <button type="button" data-open="${key}" aria-label="${label}">${icon(drawing)}<span>${label}</span></button>
    `
  }

  function levelControl(key: ChannelKey, caption: string, label: string): Markup {
    // The mix holds shares of one and the slider whole percents: a level of 0.704 shows as 70. The
    // mix itself keeps 0.704 until the slider is moved.
    const percent = Math.round(100 * level(key === 'original' ? mix.volume : mix[key]?.gain))
    return html`
      <label class="mx-level">
        <span>${caption}</span>
        <input type="range" min="0" max="100" value="${percent}" data-channel="${key}" aria-label="${label}" />
        <output></output>
      </label>
    `
  }

  // Tells the buttons apart by their data attributes; one without any of the four does nothing.
  function press(button: HTMLButtonElement | null): void {
    if (!button) return
    const { unfold, remove, open, id } = button.dataset as {
      unfold?: keyof typeof unfolded
      remove?: TrackKey
      open?: TrackKey
      id?: TrackKey
    }
    if (id) audition.listen(id, mix[id]!)
    if (open) panel.open(open)
    if (unfold) {
      unfolded[unfold] = !unfolded[unfold]
      fold()
    }
    if (remove) {
      // Stopped first, since the track that is being heard may be the one that goes.
      audition.stop()
      delete mix[remove]
      render()
      // The pressed button went with the old markup, and the focus with it, so the root takes the
      // focus without scrolling.
      root.focus({ preventScroll: true })
      void preview.play()
    }
  }

  // Writes the level to the mix, then to both players, so that the change is heard at once
  // whichever is playing: 35 on the slider becomes 0.35.
  function slide(slider: HTMLInputElement): void {
    const key = slider.dataset.channel as ChannelKey
    const amount = slider.valueAsNumber / 100
    if (key === 'original') mix.volume = amount
    else mix[key]!.gain = amount
    preview.setGain(key, amount)
    audition.setVolume(key, amount)
    showLevel(slider)
  }
}

/**
 * Declared below its use, which works because the page is rendered only after the module has run.
 */
const keys = Object.keys(tracks) as TrackKey[]

const unfoldButton = (name: string, label: string, drawing: string): Markup => html`
  <button type="button" class="round" data-unfold="${name}" aria-label="${label}">${icon(drawing)}</button>
`

/**
 * Shows the slider's value in three places: as text for screen readers, as a share of one for the
 * styles, and in the output beside it, which must share its parent.
 */
function showLevel(slider: HTMLInputElement): void {
  const text = `${slider.value}%`
  slider.ariaValueText = text
  slider.style.setProperty('--level', String(slider.valueAsNumber / 100))
  slider.parentElement!.querySelector('output')!.value = text
}
