/** Small pieces of markup that several regions of the page share. */
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'

/** A button that shows a drawing and is named by its label alone. */
export const iconButton = (id: string, label: string, drawing: string): Markup =>
  html`<button type="button" id="${id}" class="round" aria-label="${label}">${icon(drawing)}</button>`
