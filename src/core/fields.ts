/** Fields that several rooms need. */
import { html, type Markup } from './text.ts'

/**
 * The hint is also the accessible name, since this markup brings no label.
 */
export const searchField = (hint = 'Keresés'): Markup =>
  html`<input
    type="search"
    class="searchField"
    placeholder="${hint}"
    aria-label="${hint}"
    autocomplete="off"
    spellcheck="false"
  />`
