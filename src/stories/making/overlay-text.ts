/** Writing a text for a story: a field over the dimmed picture that looks like the text will, and all that changes it. */
import alignCentre from '../../../art/icons/align-center.svg'
import alignLeft from '../../../art/icons/align-left.svg'
import alignRight from '../../../art/icons/align-right.svg'
import readAloud from '../../../art/icons/read-aloud.svg'
import { icon } from '../../core/icons.ts'
import { setText } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import type { StoryOverlay } from '../lists/story-model.ts'
import { mentionList } from './overlay-mentions.ts'
import { kvdStoryFitWord, kvdStoryPaintText, kvdStoryTextFonts, storyAligns, storyStyles } from './story-overlays.ts'

const kvdStoryTextColors = {
  Fehér: '#ffffff',
  Fekete: '#17171b',
  Kék: '#3b9cff',
  Zöld: '#56d65b',
  Sárga: '#ffd447',
  Narancs: '#ff8845',
  Piros: '#fd5054',
  Rózsaszín: '#ff74ad',
  Lila: '#b789ff',
}
const suggestion = 'Javasolt szín'

const newText: StoryOverlay = {
  kind: 'text',
  text: '',
  x: 0.5,
  y: 0.5,
  scale: 1,
  rotation: 0,
  font: 'classic',
  color: '#ffffff',
  style: 'plain',
  align: 'center',
}

const longestText = 240
const mostLines = 10
/** The field never gets lower than one line, in pixels, and leaves a little air around it. */
const lowestField = 44
const fieldAir = 10
/** Keeps the height of a last line that is still empty. */
const emptyLine = '\u200b'

interface TextDesk {
  element: HTMLElement
  /** Begins with a copy of the given text; without one with a new text. */
  open(text: StoryOverlay | undefined, suggestedColour: string): void
  /** What is written now, for the layer. */
  written(): StoryOverlay
  close(): void
  dispose(): void
}

export function textDesk(dialog: HTMLElement, finish: () => void): TextDesk {
  const element = buildDesk()
  const part = <Part extends HTMLElement = HTMLElement>(name: string): Part => element.querySelector<Part>(`.${name}`)!
  const area = part('kvdStoryTextInputArea')
  const field = part('kvdStoryTextField')
  const preview = part('kvdStoryTextPreview')
  const input = part<HTMLTextAreaElement>('kvdStoryTextInput')
  const read = part<HTMLButtonElement>('kvdStoryReadText')
  const wheel = part('kvdStoryColorWheel')
  const background = part('kvdStoryTextBackground')
  const align = part('kvdStoryTextAlign')
  const suggested = part('kvdStorySwatch')
  const custom = part<HTMLInputElement>('kvdStoryCustomColor')
  const mentions = mentionList(part('kvdStoryTextMention'), part('kvdStoryTextPeople'), input)
  const end = new AbortController()
  let value: StoryOverlay = newText

  function change(look: Partial<StoryOverlay>): void {
    Object.assign(value, look)
    updateText()
  }

  function updateText(): void {
    for (const text of [input, preview]) kvdStoryPaintText(text, value)
    background.dataset.style = preview.dataset.style
    align.dataset.align = preview.style.textAlign
    custom.value = preview.style.getPropertyValue('--story-ink')
    for (const button of element.querySelectorAll<HTMLElement>('.kvdStoryFontRow > button')) {
      button.ariaPressed = String(button.dataset.font === preview.dataset.font)
    }
    for (const swatch of element.querySelectorAll<HTMLElement>('.kvdStorySwatch')) {
      swatch.ariaPressed = String(swatch.dataset.color === value.color)
    }
    part('kvdStorySuggestedColor').hidden = suggested.dataset.color !== value.color
    resizeInput()
  }

  function resizeInput(): void {
    const text = input.value
    field.style.maxHeight = `${Math.max(lowestField, area.clientHeight - fieldAir)}px`
    preview.toggleAttribute('data-empty', !text)
    setText(preview.firstElementChild, text ? text.replace(/\n$/, `\n${emptyLine}`) : input.placeholder)
    kvdStoryFitWord(field, text, value.font)
    preview.scrollTop = input.scrollTop
    read.disabled = !text.trim() || !('speechSynthesis' in window)
  }

  function showPalette(isShown: boolean): void {
    wheel.ariaPressed = String(isShown)
    part('kvdStoryPaletteRow').hidden = !isShown
    part('kvdStoryFontRow').hidden = isShown
    mentions.close()
  }

  /** The visible area ends where the keyboard begins. */
  function positionHud(): void {
    if (element.hidden || !visualViewport) return
    const { top, bottom } = dialog.getBoundingClientRect()
    const { offsetTop, height } = visualViewport
    element.style.setProperty('--story-hud-shift', `${Math.max(0, offsetTop - top)}px`)
    element.style.setProperty('--story-keyboard', `${Math.max(0, bottom - height - offsetTop)}px`)
    resizeInput()
  }

  function speak(): void {
    const speech = new SpeechSynthesisUtterance(input.value)
    speech.lang = 'hu-HU'
    speechSynthesis.cancel()
    speechSynthesis.speak(speech)
  }

  input.addEventListener('input', () => {
    keepLines(input)
    resizeInput()
  })
  input.addEventListener('scroll', () => (preview.scrollTop = input.scrollTop))
  read.addEventListener('click', speak)
  wheel.addEventListener('click', () => showPalette(wheel.ariaPressed !== 'true'))
  background.addEventListener('click', () => change({ style: after(storyStyles, background.dataset.style) }))
  align.addEventListener('click', () => change({ align: after(storyAligns, align.dataset.align) }))
  custom.addEventListener('input', () => change({ color: custom.value }))
  part('kvdStoryTextDone').addEventListener('click', finish)
  part('kvdStoryTextOptions').addEventListener('click', ({ target }) => {
    const { font, color } = (target as Element).closest<HTMLElement>('[data-font], [data-color]')?.dataset ?? {}
    if (font) change({ font })
    else if (color) change({ color })
  })
  // The keyboard stays open while the member tries looks.
  element.addEventListener('mousedown', (event) => {
    if ((event.target as Element).closest('button:not(.kvdStoryTextDone)')) event.preventDefault()
  })
  visualViewport?.addEventListener('resize', positionHud, end)
  visualViewport?.addEventListener('scroll', positionHud, end)
  document.fonts.addEventListener('loadingdone', () => element.hidden || resizeInput(), end)

  return {
    element,
    open(text, suggestedColour) {
      value = { ...(text ?? newText) }
      input.value = value.text
      suggested.dataset.color = suggestedColour
      suggested.style.setProperty('--swatch', suggestedColour)
      input.placeholder = mentions.offer() ? 'Kezdj el írni vagy @megjelölni' : 'Kezdj el írni'
      showPalette(false)
      element.hidden = false
      updateText()
      positionHud()
      input.focus({ preventScroll: true })
      input.setSelectionRange(input.value.length, input.value.length)
    },
    written: () => ({ ...value, text: input.value.trim() }),
    close() {
      input.blur()
      if ('speechSynthesis' in window) speechSynthesis.cancel()
      element.hidden = true
    },
    dispose: () => end.abort(),
  }
}

function buildDesk(): HTMLElement {
  const fonts = Object.entries(kvdStoryTextFonts)
  const colours = Object.entries({ [suggestion]: '', ...kvdStoryTextColors })
  return build(
    html`<div class="kvdStoryTextHud" hidden>
      <div class="kvdStoryTextTop">
        <div class="kvdStoryTextTools">
          <button type="button" class="kvdStoryReadText" aria-label="Felolvasás előnézete">${icon(readAloud)}</button>
          <button type="button" class="kvdStoryColorWheel" aria-label="Színválasztó"></button>
          <button type="button" class="kvdStoryTextBackground" aria-label="Szövegháttér"><span>Aa</span></button>
          <button type="button" class="kvdStoryTextAlign" aria-label="Szöveg igazítása">
            ${[alignLeft, alignCentre, alignRight].map(icon)}
          </button>
        </div>
        <button type="button" class="kvdStoryTextDone">Kész</button>
      </div>
      <div class="kvdStoryTextInputArea">
        <div class="kvdStoryTextField">
          <div class="kvdStoryTextPreview" aria-hidden="true"><span></span></div>
          <textarea
            class="kvdStoryTextInput"
            rows="1"
            maxlength="${longestText}"
            aria-label="Történet szövege"
          ></textarea>
        </div>
      </div>
      <div class="kvdStoryTextOptions">
        <div class="kvdStoryFontRow">
          ${fonts.map(([key, { label }]) => html`<button type="button" data-font="${key}">${label}</button>`)}
        </div>
        <div class="kvdStoryPaletteRow" hidden>
          <span class="kvdStorySuggestedColor">${suggestion}</span>
          <div class="kvdStoryPalette">
            ${colours.map(
              ([label, colour]) =>
                html`<button
                  type="button"
                  class="kvdStorySwatch"
                  aria-label="${label}"
                  data-color="${colour}"
                  style="--swatch:${colour}"
                ></button>`,
            )}
            <input type="color" class="kvdStoryCustomColor" aria-label="Egyéni szín" />
          </div>
        </div>
        <div class="kvdStoryTextPeople" role="group" aria-label="Megjelölhető személyek" hidden></div>
        <button type="button" class="kvdStoryTextMention" aria-label="Személy megjelölése" aria-expanded="false">
          @ Személy megjelölése
        </button>
      </div>
    </div>`,
  )
}

const after = <Choice extends string>(choices: readonly Choice[], present: string | undefined): Choice =>
  choices[(choices.indexOf(present as Choice) + 1) % choices.length]!

/** Drops the lines that are too many; the caret stays. */
function keepLines(input: HTMLTextAreaElement): void {
  const lines = input.value.split('\n')
  if (lines.length <= mostLines) return
  const caret = input.selectionEnd
  input.value = lines.slice(0, mostLines).join('\n')
  input.setSelectionRange(caret, caret)
}
