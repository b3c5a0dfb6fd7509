/** The excerpt editor's layout: the story with its timeline, and the card of the track below it. */
import cardClear from '../../../art/icons/card-clear.svg'
import cardDark from '../../../art/icons/card-dark.svg'
import cardLight from '../../../art/icons/card-light.svg'
import replaceIcon from '../../../art/icons/replace.svg'
import none from '../../../art/icons/restrict.svg'
import star from '../../../art/icons/star-filled.svg'
import trash from '../../../art/icons/trash.svg'
import vinyl from '../../../art/icons/vinyl.svg'
import { clamp } from '../../core/clamp.ts'
import { icon } from '../../core/icons.ts'
import { build, html, type Markup } from '../../core/text.ts'
import { percent } from './excerpt-stage.ts'
import { lengthOf, type Excerpt } from './excerpt.ts'
import { musicTime } from './story-music-clip-186.ts'
import { musicLabels, musicStyles } from './story-music-sticker-186.ts'

/** The others show how they write. */
const styleIcons: Record<string, string> = {
  none,
  vinyl,
  'card-light': cardLight,
  'card-dark': cardDark,
  'card-clear': cardClear,
}

/**
 * Builds the elements without listeners, so whoever uses them finds them by class; renaming a
 * class here breaks `renderRange` and the gestures. The sliders have no values, and the range no
 * place, until `renderRange` has run. Each star stands at its share of the whole recording: 30 s
 * of 120 s is at 25%. It also carries its time in seconds as `data-time`, and its label counts
 * from 1.
 */
export function buildEditor(music: { name?: string; artist?: string }, duration: number, stars: number[]): HTMLElement {
  const { name, artist } = musicLabels(music)
  return build(html`
    <div class="me-layout">
      <div class="me-stage">
        <canvas class="me-preview" aria-hidden="true"></canvas>
        <button type="button" class="me-change-cover" aria-label="Borítókép választása"></button>
        <div class="me-actions">
          <button type="button" class="me-cancel" aria-label="Mégsem">Mégsem</button>
          <button type="button" class="me-remove" aria-label="Zene eltávolítása">${icon(trash)}</button>
          <button type="button" class="me-done" aria-label="Kész">Kész</button>
        </div>
        <div class="me-styles" role="group" aria-label="Zenematrica stílusa">${musicStyles.map(styleButton)}</div>
        <div class="me-overview">
          <span class="me-overline"></span><span class="me-oversegment"></span>
          ${stars.map(
            (time, at) => html`
              <button
                type="button"
                class="me-highlight"
                data-time="${time}"
                style="left: ${(100 * time) / duration}%"
                aria-label="Kiemelt részlet ${at + 1} · ${musicTime(time)}"
              >
                ${icon(star)}
              </button>
            `,
          )}
        </div>
        <div class="me-wave">
          ${handle('move', 'Kijelölt részlet mozgatása', html`<span class="me-played"></span>`)}
          <canvas class="me-bars" aria-hidden="true"></canvas>
          ${handle('start', 'Részlet kezdete')}${handle('end', 'Részlet vége')}
          <output class="me-time-hint" hidden></output>
        </div>
        <input type="file" class="me-cover-file" accept="image/*" hidden />
      </div>
      <div class="me-track">
        <button type="button" class="me-replace round" aria-label="Zene cseréje">${icon(replaceIcon)}</button>
        <button type="button" class="me-summary" aria-label="Másik zene választása">
          <strong>${name}</strong><span>${artist}</span><small>Koppints ide a módosításhoz.</small>
        </button>
        <button type="button" class="me-audition">
          <canvas width="144" height="144"></canvas><span class="me-symbol"></span>
        </button>
      </div>
    </div>
  `)
}

/**
 * `data-style` carries the id, by which a press can be told apart. A style without an entry in
 * `styleIcons` shows the letters instead of an icon.
 */
const styleButton = ({ id, label }: { id: string; label: string }): Markup => html`
  <button type="button" class="me-style" data-style="${id}" aria-label="${label}">
    ${styleIcons[id] ? icon(styleIcons[id]) : 'Aa'}
  </button>
`

/**
 * `data-handle` is what the gestures read, both for presses and for keys, so `name` must be one of
 * the `Handle` values. The `tabindex` lets a handle take the focus, without which the arrow keys
 * would never reach it. Anything in `content` counts as part of the handle when pressed.
 */
const handle = (name: string, label: string, content?: Markup): Markup => html`
  <div class="me-handle me-${name}" data-handle="${name}" role="slider" tabindex="0" aria-label="${label}">
    ${content}
  </div>
`

/**
 * Shows the same range on two scales: on the timeline relative to the visible stretch, and on the
 * overview relative to the whole recording. It only updates existing elements, so it can run at
 * every movement of a drag without disturbing the pointer or the focus.
 */
export function renderRange(layout: HTMLElement, excerpt: Excerpt): void {
  const { start, end, minimum, duration, from, span } = excerpt
  const length = lengthOf(excerpt)
  const part = (name: string) => layout.querySelector<HTMLElement>(`.me-${name}`)!
  // With a view from 0 to 20 s, a start at 5.4 s is at 27% and an end at 14.6 s at 73%. During a
  // drag the range can leave the view, which stands still then; clamping keeps the marks at its
  // edge.
  const place = (time: number) => percent(clamp((time - from) / span, 0, 1))
  part('wave').style.setProperty('--me-start', place(start))
  part('wave').style.setProperty('--me-end', place(end))
  // An excerpt of 12 s that starts at 30 s in a recording of 120 s begins at 25% and is 10% wide.
  Object.assign(part('oversegment').style, { left: percent(start / duration), width: percent(length / duration) })
  // These limits match the clamping in `editEdge` and should change along with it. With an end at
  // 14.6 s and a minimum of 1 s, the start can go up to 13.6 s.
  setSlider(part('start'), 0, end - minimum, start)
  setSlider(part('end'), start + minimum, duration, end)
  // The middle handle's value is the excerpt's start, so its highest value is the last start at
  // which the full length still fits: 110.8 s for 9.2 s out of 120 s.
  setSlider(part('move'), 0, duration - length, start)
  part('time-hint').textContent = `${musicTime(start)} – ${musicTime(end)}`
}

function setSlider(slider: HTMLElement, least: number, most: number, value: number): void {
  slider.ariaValueMin = least.toFixed(3)
  slider.ariaValueMax = most.toFixed(3)
  slider.ariaValueNow = value.toFixed(3)
  // The bare number of seconds is hard to follow when read aloud, so assistive technology gets the
  // time as text as well.
  slider.ariaValueText = musicTime(value)
}
