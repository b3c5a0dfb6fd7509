/**
 * The colour wheel of the profile dialog. Touching it shows the colour at once on everything that is the member's;
 * letting go saves it.
 */
import { guard } from '../core/guard.ts'
import { $, page } from '../core/page.ts'
import { fill, html } from '../core/text.ts'
import { chooseOwnColour, kvdQxSetOwnBubbleColor } from './bubble-colours.ts'
import { kvdQxBubbleKeyToHex, kvdQxHexNormalize, kvdQxHexToBubbleKey } from './colour-keys.ts'
import { colourAt, placeOf } from './colour-wheel.ts'
import { kvdQxGetBubbleColorKey } from './member-colours.ts'

const swatches = ['#ff8a00', '#ffc49b', '#f4e2cf', '#ececff', '#78a8ff', '#c57bff', '#ec6fe4', '#ff5f52']

const swatch = (colour: string) =>
  html`<button
    type="button"
    class="kvdPelorixBubbleRgbSwatch"
    data-hex="${colour}"
    style="--swatch:${colour}"
    aria-label="Bubiszín ${colour}"
  ></button>`

/** Builds the picker into the place that the page keeps for it, if it does. */
export function kvdQxRenderBubbleColorPicker(): void {
  const grid = $('kvdPelorixBubbleColorGrid')
  if (!grid) return
  fill(
    grid,
    html`<div class="kvdPelorixBubbleRgbBox">
      <div class="kvdPelorixBubbleRgbWheelWrap">
        <div id="kvdPelorixBubbleRgbWheel" class="kvdPelorixBubbleRgbWheel" title="Színtárcsa">
          <i id="kvdPelorixBubbleRgbCursor" class="kvdPelorixBubbleRgbCursor" aria-hidden="true"></i>
        </div>
      </div>
      <div class="kvdPelorixBubbleRgbTools">
        <div id="kvdPelorixBubbleRgbPreview" class="kvdPelorixBubbleRgbPreview">Saját bubi</div>
        <div id="kvdPelorixBubbleRgbHex" class="kvdPelorixBubbleRgbHex"></div>
      </div>
      <div class="kvdPelorixBubbleRgbSwatches">${swatches.map(swatch)}</div>
    </div>`,
  )
  const wheel = $('kvdPelorixBubbleRgbWheel')!
  wireWheel(wheel)
  grid.querySelector('.kvdPelorixBubbleRgbSwatches')!.addEventListener('click', pickSwatch)
  // The wheel gets its size when the dialog opens; the colour may have changed on another device since.
  new ResizeObserver(() => showOnWheel(kvdQxBubbleKeyToHex(kvdQxGetBubbleColorKey()))).observe(wheel)
}

/** Shows a colour on everything that is the member's; with `saveNow` the server learns it too. */
export function kvdQxRgbPickerPreview(choice: string, saveNow: boolean): void {
  const colour = kvdQxHexNormalize(choice)
  const key = kvdQxHexToBubbleKey(colour)
  chooseOwnColour(key)
  showOnWheel(colour)
  if (saveNow) void kvdQxSetOwnBubbleColor(key)
}

function showOnWheel(colour: string): void {
  page.panel.style.setProperty('--kvd-current-bubble-solid', colour)
  for (const button of document.querySelectorAll<HTMLElement>('.kvdPelorixBubbleRgbSwatch')) {
    button.classList.toggle('is-active', button.dataset.hex === colour)
  }
  const label = $('kvdPelorixBubbleRgbHex')
  if (label) label.textContent = colour.toUpperCase()
  const wheel = $('kvdPelorixBubbleRgbWheel')
  if (!wheel) return
  const { x, y } = placeOf(colour, radiusOf(wheel.getBoundingClientRect()))
  wheel.style.setProperty('--kvd-rgb-x', `${x}px`)
  wheel.style.setProperty('--kvd-rgb-y', `${y}px`)
}

function wireWheel(wheel: HTMLElement): void {
  let dragging = false
  let picked = ''
  const pick = (event: MouseEvent, saveNow: boolean) => {
    picked = colourUnder(wheel, event)
    kvdQxRgbPickerPreview(picked, saveNow)
  }
  wheel.addEventListener('pointerdown', (event) => {
    leaveNameInput()
    dragging = true
    // Refused when the finger is up already.
    guard(() => wheel.setPointerCapture(event.pointerId))
    pick(event, false)
  })
  wheel.addEventListener('pointermove', (event) => {
    if (dragging) pick(event, false)
  })
  wheel.addEventListener('pointerup', (event) => {
    if (dragging) pick(event, true)
    dragging = false
  })
  wheel.addEventListener('pointercancel', () => {
    if (dragging) kvdQxRgbPickerPreview(picked, true)
    dragging = false
  })
  wheel.addEventListener('click', (event) => {
    leaveNameInput()
    pick(event, true)
  })
}

function pickSwatch(event: Event): void {
  const chosen = (event.target as Element).closest<HTMLElement>('.kvdPelorixBubbleRgbSwatch')
  if (!chosen) return
  leaveNameInput()
  kvdQxRgbPickerPreview(chosen.dataset.hex || swatches[0]!, true)
}

/** A focused name field would bring up the phone's keyboard over the wheel. */
function leaveNameInput(): void {
  const input = $('kvdPelorixProfileNameInput')
  if (document.activeElement === input) input?.blur()
}

const radiusOf = (box: DOMRect): number => Math.min(box.width, box.height) / 2

function colourUnder(wheel: HTMLElement, event: MouseEvent): string {
  const box = wheel.getBoundingClientRect()
  const fromCentre = {
    x: event.clientX - (box.left + box.width / 2),
    y: event.clientY - (box.top + box.height / 2),
  }
  return colourAt(fromCentre, radiusOf(box))
}
